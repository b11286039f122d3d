/*
 * Checks an Einsum layer against equations written with letters, such as bij and bjk giving bik.
 * Resolve translates an equation into the JSON numbers that the layer reads, and Evaluate computes
 * the same equation by brute force for the expected output. Both start from the same Equation but
 * share no index arithmetic, so a mistake in one shows up as a difference. The second test takes
 * the JSON of one equation, changes a piece of it or the second input, and expects a particular
 * error code.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>

#include "tests/net_harness.h"

namespace zem::test {
namespace {

// A letter for each of an input's axes that have a meaning; the others have a size of 1.
struct Equation {
  // A letter's place in its string is the number of the axis it stands for, in the order n, c, h,
  // w.
  std::array<std::string, 2> inputs;
  std::string output;
};

bool Has(const std::string& letters, char letter) {
  return letters.find(letter) != std::string::npos;
}

std::array<int, 4> SizesOf(const Blob& blob) { return {blob.n, blob.c, blob.h, blob.w}; }

// The comma and blank between the numbers matter: the test of refusals below finds pieces of this
// text by exact comparison.
std::string List(const std::vector<int>& numbers) {
  std::string text;
  for (const int number : numbers) text += (text.empty() ? "" : ", ") + std::to_string(number);
  return "[" + text + "]";
}

// The parameters that the layer wants: letters of the output first, then those that both inputs
// have; letters that one input has alone are summed at once.
std::string Resolve(const Equation& equation) {
  // For bij and bjk giving bik, b is in both inputs, so its sizes are to be compared and its
  // source is [0, 0, 1, 0], two pairs of input and axis. The letters i and k have one source each,
  // [0, 1] and [1, 2].
  std::string two_sizes;
  std::string sizes;
  for (const char letter : equation.output) {
    std::vector<int> source;
    for (int i = 0; i < 2; ++i) {
      const size_t axis = equation.inputs[i].find(letter);
      if (axis != std::string::npos) source.insert(source.end(), {i, static_cast<int>(axis)});
    }
    two_sizes +=
        std::string(two_sizes.empty() ? "" : ", ") + (source.size() == 4 ? "true" : "false");
    sizes += (sizes.empty() ? "" : ", ") + List(source);
  }
  std::string json = R"({"out_axis_num": )" + std::to_string(equation.output.size()) +
                     R"(, "out_size_need_compare": [)" + two_sizes + R"(], "out_size_info": [)" +
                     sizes + "]";
  for (int i = 0; i < 2; ++i) {
    const std::string& own = equation.inputs[i];
    const std::string& other = equation.inputs[1 - i];
    // The order of this input's letters after rearranging. For the example above it is bij for the
    // first input and bkj for the second.
    std::string copy;
    for (const char letter : equation.output)
      copy += Has(own, letter) ? std::string(1, letter) : "";
    // Both rounds go through the first input's letters, so that the summed ones stand in the same
    // order at the end of both copies.
    for (const char letter : equation.inputs[0]) {
      if (!Has(equation.output, letter) && Has(own, letter) && Has(other, letter)) copy += letter;
    }
    std::vector<int> transpose;
    // Axes without a letter take the places after the copy's letters, so bij sends its fourth axis
    // to place 3.
    int unused = static_cast<int>(copy.size());
    for (size_t axis = 0; axis < 4; ++axis) {
      if (axis >= own.size()) {
        transpose.push_back(unused < 4 ? unused++ : -1);
      } else {
        // A letter that only this input has, and that the output lacks, isn't found in the copy.
        // The cast then turns npos into -1.
        transpose.push_back(static_cast<int>(copy.find(own[axis])));
      }
    }
    // Says for each output axis where its letter lies in the copy, with -1 for letters that this
    // input lacks and for axes beyond the output's. The example gives [0, 1, -1, -1] and [0, -1,
    // 1, -1].
    std::vector<int> map;
    for (const char letter : equation.output) map.push_back(static_cast<int>(copy.find(letter)));
    map.resize(4, -1);
    const std::string number = std::to_string(i);
    json += R"(, "transpose_ipt)" + number + R"(": )" + List(transpose) + R"(, "ipt)" + number +
            R"(_map": )" + List(map);
  }
  return json + "}";
}

// Goes through all values of all letters. A size of 1 is repeated.
Blob Evaluate(const Equation& equation, const std::vector<Blob>& inputs) {
  // A letter's range is the larger of its sizes in the two inputs, which is how an axis of size 1
  // comes to be repeated.
  std::map<char, int> sizes;
  for (int i = 0; i < 2; ++i) {
    for (size_t axis = 0; axis < equation.inputs[i].size(); ++axis) {
      int& size = sizes[equation.inputs[i][axis]];
      size = std::max(size, SizesOf(inputs[i])[axis]);
    }
  }
  std::array<int, 4> out = {1, 1, 1, 1};
  for (size_t i = 0; i < equation.output.size(); ++i) out[i] = sizes[equation.output[i]];
  // Sums are kept in double and become float only in the returned blob, so long sums lose little
  // here.
  std::vector<double> sums(out[0] * out[1] * out[2] * out[3]);

  std::map<char, int> at;
  // Turns the letters' current values into a place in a blob. An axis of size 1 or without a
  // letter stays at 0, whatever its letter's value is.
  const auto index = [&](const std::string& letters, const std::array<int, 4>& extents) {
    int place = 0;
    for (size_t axis = 0; axis < 4; ++axis) {
      const int step = axis < letters.size() && extents[axis] > 1 ? at[letters[axis]] : 0;
      place = place * extents[axis] + step;
    }
    return place;
  };
  // Goes one level deeper for each letter and adds one product once all have a value. The lambda
  // receives itself as an argument because it can't name itself. The first case below, with b 2, i
  // 3, j 5 and k 11, adds 330 products.
  const auto visit = [&](const auto& self, std::map<char, int>::iterator letter) -> void {
    if (letter == sizes.end()) {
      double product = 1;
      for (int i = 0; i < 2; ++i) {
        product *= inputs[i].values[index(equation.inputs[i], SizesOf(inputs[i]))];
      }
      sums[index(equation.output, out)] += product;
      return;
    }
    for (int i = 0; i < letter->second; ++i) {
      at[letter->first] = i;
      self(self, std::next(letter));
    }
  };
  visit(visit, sizes.begin());
  return {out[0], out[1], out[2], out[3], {sums.begin(), sums.end()}};
}

TEST(Einsum, GivesWhatItsEquationSays) {
  const struct {
    Equation equation;
    Blob first, second;
  } cases[] = {
      {{{"bij", "bjk"}, "bik"}, Noise(2, 3, 5, 1), Noise(2, 5, 11, 1)},
      {{{"bij", "bkj"}, "bki"}, Noise(2, 3, 5, 1), Noise(2, 4, 5, 1)},
      {{{"bhqd", "bhkd"}, "bhqk"}, Noise(2, 3, 4, 6), Noise(2, 3, 9, 6)},
      {{{"i", "j"}, "ij"}, Noise(4, 1, 1, 1), Noise(9, 1, 1, 1)},
      {{{"i", "j"}, "ji"}, Noise(4, 1, 1, 1), Noise(9, 1, 1, 1)},
      {{{"nchw", "nchw"}, "nchw"}, Noise(2, 3, 4, 9), Noise(2, 3, 4, 9)},
      {{{"nchw", "whcn"}, "nchw"}, Noise(2, 3, 4, 9), Noise(9, 4, 3, 2)},
      {{{"bid", "bid"}, "bi"}, Noise(2, 3, 10, 1), Noise(2, 3, 10, 1)},
      {{{"bijk", "bk"}, "bk"}, Noise(2, 3, 4, 5), Noise(2, 5, 1, 1)},
      {{{"ij", "ij"}, "i"}, Noise(3, 7, 1, 1), Noise(3, 7, 1, 1)},
      // Rows without padding, which are used where they lie unless they must be rearranged.
      {{{"nchw", "nchw"}, "nchw"}, Noise(2, 3, 4, 16), Noise(2, 3, 4, 16, 2)},
      {{{"nchw", "ncwh"}, "nchw"}, Noise(2, 3, 8, 8), Noise(2, 3, 8, 8, 2)},
      {{{"nchw", "nchw"}, "nch"}, Noise(2, 3, 7, 24), Noise(2, 3, 7, 24, 2)},
      {{{"nchw", "nw"}, "nw"}, Noise(2, 3, 4, 8), Noise(2, 8, 1, 1, 2)},
      // Long sums, of few rows and of many.
      {{{"bid", "bid"}, "bi"}, Noise(2, 9, 37, 1), Noise(2, 9, 37, 1, 2)},
      {{{"d", "id"}, "i"}, Noise(17, 1, 1, 1), Noise(7, 17, 1, 1, 2)},
      {{{"bij", "bkj"}, "bik"}, Noise(2, 11, 13, 1), Noise(2, 27, 13, 1, 2)},
      {{{"bhqd", "bhkd"}, "bhqk"}, Noise(1, 1, 9, 261), Noise(1, 1, 17, 261, 2)},
      // Sizes of 1 are repeated, also along the innermost axis.
      {{{"nchw", "nchw"}, "nchw"}, Noise(2, 3, 4, 9), Noise(2, 1, 4, 1)},
      {{{"nchw", "nchw"}, "nchw"}, Noise(1, 3, 1, 1), Noise(2, 3, 4, 9)},
      {{{"bij", "bjk"}, "bik"}, Noise(1, 3, 5, 1), Noise(2, 5, 1, 1)},
      {{{"bij", "bkj"}, "bik"}, Noise(2, 1, 1, 1), Noise(2, 1, 1, 1)},
  };
  std::vector<LayerCase> rows;
  for (const auto& c : cases) {
    const std::vector<Blob> inputs = {c.first, c.second};
    // The parameter text stays empty, since the layer gets its numbers through the JSON.
    rows.push_back({"Einsum", "", inputs, {Evaluate(c.equation, inputs)}, "", Resolve(c.equation)});
  }
  CheckLayers(rows);
}

TEST(Einsum, RefusesWhatDoesNotFit) {
  const std::string product = Resolve({{"bij", "bjk"}, "bik"});
  // The product's parameters with one of them changed.
  const auto with = [&](const std::string& from, const std::string& to) {
    std::string text = product;
    const size_t at = text.find(from);
    // If the text isn't there, this names it before replace throws for a position beyond the end.
    EXPECT_NE(std::string::npos, at) << from;
    return text.replace(at, from.size(), to);
  };
  const Blob first = Noise(2, 3, 5, 1);
  const Blob second = Noise(2, 5, 4, 1);
  // The first row is the unchanged product, which shows that the others fail through their one
  // change. Numbers that are possible but don't fit each other or the inputs give ZEM_FAILED.
  // Lists of a wrong length, a missing name, or an input or axis number out of range give
  // ZEM_PARAM_FAILED.
  const struct {
    std::string json;
    Blob second;
    ZEMErrorCode_ code;
  } cases[] = {
      {product, second, ZEM_OK},
      {product, Noise(2, 6, 4, 1), ZEM_FAILED},  // sums of another length
      {product, Noise(3, 5, 4, 1), ZEM_FAILED},
      {product, Noise(2, 5, 4, 2), ZEM_FAILED},
      {with(R"("ipt0_map": [0, 1, -1, -1])", R"("ipt0_map": [0, 2, -1, -1])"), second, ZEM_FAILED},
      {with(R"("ipt0_map": [0, 1, -1, -1])", R"("ipt0_map": [0, 0, -1, -1])"), second, ZEM_FAILED},
      {with(R"("transpose_ipt0": [0, 1, 2, 3])", R"("transpose_ipt0": [0, 0, 2, 3])"), second,
       ZEM_FAILED},
      {with(R"("ipt1_map": [0, -1, 1, -1])", R"("ipt1_map": [0, -1, -1, -1])"), second, ZEM_FAILED},
      {with(R"("out_axis_num": 3)", R"("out_axis_num": 0)"), second, ZEM_PARAM_FAILED},
      {with(R"("out_axis_num": 3)", R"("out_axis_num": 5)"), second, ZEM_PARAM_FAILED},
      {with(R"("out_axis_num": 3)", R"("out_axis_num": 2)"), second, ZEM_PARAM_FAILED},
      {with("[0, 1], [1, 2]", "[0, 1], [2, 2]"), second, ZEM_PARAM_FAILED},
      {with("[0, 1], [1, 2]", "[0, 1], [1, 4]"), second, ZEM_PARAM_FAILED},
      {with("[0, 1], [1, 2]", "[0, 1], [1, 2, 0]"), second, ZEM_PARAM_FAILED},
      {with(R"("ipt1_map": [0, -1, 1, -1])", R"("ipt1_map": [0, -1, 4, -1])"), second,
       ZEM_PARAM_FAILED},
      {with(R"("ipt1_map": [0, -1, 1, -1])", R"("ipt1_map": [0, -1, 1])"), second,
       ZEM_PARAM_FAILED},
      {with("ipt1_map", "ipt2_map"), second, ZEM_PARAM_FAILED},
      // Nothing runs along the innermost axis.
      {R"({"out_axis_num": 2, "out_size_need_compare": [false, false],
           "out_size_info": [[0, 0], [0, 3]], "transpose_ipt0": [0, -1, -1, 1],
           "transpose_ipt1": [0, -1, -1, 1], "ipt0_map": [0, -1, -1, -1],
           "ipt1_map": [0, -1, -1, -1]})",
       second, ZEM_INVALID_ARGUMENT},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Einsum", "", {first, c.second}, {}, "", c.json})) << c.json;
  }
  // With neither text nor JSON the code is ZEM_FAILED, unlike that of a damaged description.
  EXPECT_EQ(ZEM_FAILED, TryLayer({"Einsum", "", {first, second}, {}}));
}

}  // namespace
}  // namespace zem::test
