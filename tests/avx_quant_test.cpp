/*
 * Runs quantised convolutions, sums, pooling, linear and recurrent layers in their vector forms.
 * Most tests compare them with PlainRoad, which runs the same net without vectors; the others work
 * out the codes by themselves, from the rules for saturation, rounding and halving. Tests collect
 * Expected pairs of a row and its output, and ExpectWithEachVectorType runs these under each
 * instruction set. Further tests split the work among threads, merge layers, or feed a recurrent
 * layer step by step, and ask for the same bits. Two watch time and memory.
 */
#include <algorithm>
#include <climits>
#include <cmath>
#include <ctime>

#include "tests/avx_support.h"
#include "tests/quant_rows.h"
#include "zem/engine/zemcontext.h"

// The vector forms of quantised layers, against their plain roads and against their own rules.
namespace zem::test {
namespace {

// In kInt8 both weights and activations are codes; in kWeights the activations stay floats, so its
// rows give scales for the weights only.
constexpr ZEMRunningMode_ kInt8 = ZEMRUNNINGMODE_AVX2_INT8;
constexpr ZEMRunningMode_ kWeights = ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32;
// Scales of this mode are steps, the value of one code, while those of kInt8 are codes per unit: a
// step of 0.25 here is a scale of 4 there. It also has zero points.
constexpr ZEMRunningMode_ kUint8 = ZEMRUNNINGMODE_QAT_AVX2_UINT8;

using AvxQuant = AvxTest;

// Asks for the vector mode but forbids AVX while the net runs, so that the layers take their plain
// code under the same mode, weights and table. That differs from asking for one of the C modes.
Blob PlainRoad(const LayerCase& row, ZEMRunningMode_ mode) {
  const Context ctx;
  Engine engine(ctx, NetOf(row, mode), row.inputs);
  // Must live until Run is over; it comes after the engine has got its net.
  const RuledOut plain({ZEMRUNNINGMODE_AVX});
  // One blob from the start gives at(0) something to return if Run fails before it fills the list;
  // the failure is reported above.
  std::vector<Blob> outputs(1);
  EXPECT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
  return outputs.at(0);
}

// A row together with the output it must give, so that an output worked out once can be checked
// under many instruction sets.
struct Expected {
  LayerCase row;
  Blob output;
};

void ExpectOutputs(const Context& ctx, const std::vector<Expected>& cases, ZEMRunningMode_ mode,
                   const char* name) {
  for (const Expected& c : cases) {
    SCOPED_TRACE(c.row.type + " " + c.row.params + c.row.json + ", " + name);
    std::vector<Blob> outputs;
    // Each case gets a new engine on the shared context. A failure leaves this function at once,
    // before outputs[0] could be read from an empty list, and skips the cases that follow.
    ASSERT_EQ(ZEM_OK, Engine(ctx, NetOf(c.row, mode), c.row.inputs).Run(c.row.inputs, outputs));
    ExpectBlob(c.output, outputs[0], 0);
  }
}

void ExpectWithEachVectorType(const std::vector<Expected>& cases, ZEMRunningMode_ mode) {
  // One context for all, so that a net meets other instructions than those that it was packed for.
  const Context ctx(3);
  WithEachVectorType([&](const char* name) { ExpectOutputs(ctx, cases, mode, name); });
  // Declared after the loop, since it holds until the function ends and would otherwise take the
  // dot products from those runs too. The context below is a new one, made under this restriction.
  const WithoutVnni no_dot_products;
  ExpectOutputs(Context(3), cases, mode, "8 lanes, fused, no dot products");
}

// n, inputs, h, w, outputs; kernel, stride, pad and dilation, each down and across; groups.
constexpr Geometry kDense[] = {
    {2, 3, 5, 9, 5, 3, 3, 1, 1, 1, 1, 1, 1, 1},  {1, 4, 7, 25, 8, 3, 3, 2, 2, 1, 1, 1, 1, 1},
    {1, 1, 1, 1, 4, 3, 3, 1, 1, 1, 1, 1, 1, 1},  {1, 9, 7, 7, 12, 3, 3, 1, 1, 2, 2, 1, 1, 1},
    {2, 6, 3, 8, 13, 1, 1, 1, 1, 0, 0, 1, 1, 1}, {1, 5, 9, 20, 33, 2, 3, 1, 3, 0, 4, 3, 2, 1},
    {1, 2, 6, 9, 70, 3, 3, 1, 1, 0, 0, 1, 1, 1}, {1, 7, 4, 100, 17, 1, 1, 2, 2, 0, 0, 1, 1, 1},
    {1, 2, 2, 65, 1, 1, 5, 1, 1, 2, 0, 1, 1, 1}, {2, 9, 5, 100, 3, 3, 3, 1, 1, 1, 1, 1, 1, 1},
};
// Each output sums 130 x 3 x 3 = 1170 products, far more than in the table above, and the strides
// differ: 2 down, 1 across.
constexpr Geometry kInBandsAndStrips = {1, 130, 50, 70, 8, 3, 3, 2, 1, 2, 1, 1, 1, 1};
// Groups are the last number. Where it equals the inputs and outputs, each channel is convolved
// alone; the last entry has 2 groups of 3 inputs and 19 outputs.
constexpr Geometry kGrouped[] = {
    {2, 3, 6, 33, 3, 3, 3, 1, 1, 1, 1, 1, 1, 3}, {1, 2, 9, 70, 2, 3, 3, 2, 2, 1, 0, 1, 1, 2},
    {1, 2, 5, 7, 2, 5, 5, 1, 1, 2, 4, 1, 1, 2},  {1, 2, 300, 9, 2, 5, 5, 2, 2, 2, 2, 1, 1, 2},
    {1, 3, 4, 25, 3, 3, 3, 1, 1, 2, 2, 2, 2, 3}, {2, 6, 4, 7, 38, 3, 3, 1, 1, 1, 1, 1, 1, 2},
};

TEST_F(AvxQuant, Int8AndInt8WeightsConvolutionsGiveTheBitsOfTheirPlainRoads) {
  std::vector<Geometry> all = {kInBandsAndStrips};
  all.insert(all.end(), std::begin(kDense), std::end(kDense));
  all.insert(all.end(), std::begin(kGrouped), std::end(kGrouped));
  std::vector<Expected> codes, floats;
  for (const Geometry& g : all) {
    // The input is made of whole codes times 0.25, so at a scale of 4 each value gives back its
    // code.
    const Blob input = g.Input(RandomCodes(g.n * g.inputs * g.h * g.w, -128, 1), 0.25);
    std::vector<int> places = RandomCodes(g.outputs * g.row(), -128, 2);
    // Few stay large, more for each next 16 outputs: pairs of bytes sometimes hold their sums.
    for (size_t i = 0; i < places.size(); ++i) {
      // Among the first 16 outputs one place in 9 keeps its size; among outputs 64 to 69 of the
      // widest case it is 5 in 9.
      if (i % 9 > i / (16 * g.row())) places[i] /= 2;
    }
    const std::string weights = Bytes(places);
    // Random sums grow like the square root of the number of their terms, so the scales grow with
    // it and the output codes keep a similar spread for each geometry.
    const std::vector<float> scales = Rising(g.outputs, 30 * std::sqrt(g.row()));
    LayerCase row = {"Convolution", "", {input}, {input}, "", g.Json()};
    // Weights for codes start with a word and end with integer biases. With float activations,
    // below, there is no such word and the biases are floats, so the string is built anew.
    row.weights = Word(0) + weights + Words(RandomCodes(g.outputs, 1000, 3));
    row = With(row, {{4}, {2}, scales}, true);
    // The plain result is taken here once, before any instruction set is ruled out by the loops at
    // the end.
    codes.push_back({row, PlainRoad(row, kInt8)});
    row.weights = weights + Floats(Noise(1, 1, 1, g.outputs).values);
    row = With(row, {.weights = scales});
    floats.push_back({row, PlainRoad(row, kWeights)});
  }
  ExpectWithEachVectorType(codes, kInt8);
  ExpectWithEachVectorType(floats, kWeights);
}

// Where 0 stands as 128, 127 stands as 255, and 255 x (64 + 65) is just beyond 16 bits.
TEST_F(AvxQuant, Int8SumsAreExactWherePairsWouldJustSaturate) {
  const Geometry g = {1, 2, 1, 1, 4, 1, 1, 1, 1, 0, 0, 1, 1, 1};
  const Blob input = g.Input({127, 127}, 1);
  std::vector<Expected> cases;
  for (const int sign : {1, -1}) {
    LayerCase row = {"Convolution", "", {input}, {input}, "", g.Json()};
    // The true sum is 127 x 129 = 16383, and the bias brings it to 7. Cut at 32767, the pair would
    // lose 128 and the result would be -121. The negative sign tests the lower end in the same
    // way.
    std::vector<int> weights, bias(4, sign * (7 - 127 * (64 + 65)));
    for (int o = 0; o < 4; ++o) weights.insert(weights.end(), {sign * 64, sign * 65});
    row.weights = Word(0) + Bytes(weights) + Words(bias);
    const float seven = 7 * sign;
    cases.push_back(
        {With(row, {{1}, {1}, {1, 1, 1, 1}}, true), {1, 4, 1, 1, {seven, seven, seven, seven}}});
  }
  ExpectWithEachVectorType(cases, kInt8);
}

// Only what lies inside the input counts; a pair of channels' products saturates at 16 bits.
Blob ConvolveInPairs(const Geometry& g, const std::vector<int>& input, int zero,
                     const std::vector<int>& weights) {
  // Called for the shape of the output alone; the loop replaces each value.
  Blob out = g.Convolve(input, weights, [](int, int) { return 0.0f; });
  const int taps = g.kernel_h * g.kernel_w;
  for (size_t i = 0; i < out.values.size(); ++i) {
    // Planes are counted through the whole batch: divided by the outputs this gives the picture,
    // and the remainder is the output channel.
    const int plane = i / (out.h * out.w);
    int sum = 0;
    for (int k = 0; k < taps; ++k) {
      // Output row 3 with stride 2, border 1 and kernel row 2 reads input row 3 x 2 - 1 + 2 = 7.
      const int y = i / out.w % out.h * g.stride_h - g.pad_y + k / g.kernel_w * g.dilate_y;
      const int x = i % out.w * g.stride_w - g.pad_x + k % g.kernel_w * g.dilate_x;
      // Leaves out the products as well as the correction for the zero point, so the border adds
      // exactly nothing.
      if (y < 0 || y >= g.h || x < 0 || x >= g.w) continue;
      // With an odd number of inputs the last channel makes a pair by itself.
      for (int first = 0; first < g.inputs; first += 2) {
        int pair = 0;
        for (int c = first; c < std::min(first + 2, g.inputs); ++c) {
          const int weight = weights[(plane % g.outputs * g.inputs + c) * taps + k];
          // The code is taken as an unsigned byte, by adding the zero point. Two bytes of 255 with
          // weights of 127 give 64770, which is cut to 32767 below.
          pair += weight * (input[((plane / g.outputs * g.inputs + c) * g.h + y) * g.w + x] + zero);
          // The correction stays outside the cut, so a pair that fits adds exactly weight x code,
          // and one that does not keeps its error.
          sum -= weight * zero;
        }
        sum += std::clamp(pair, -32768, 32767);
      }
    }
    out.values[i] = sum;
  }
  return out;
}

TEST_F(AvxQuant, Uint8ConvolutionsSaturateInPairsAndRoundToEven) {
  std::vector<Expected> cases;
  const auto add = [&](const Geometry& g, int zero, bool small, bool relu) {
    // Codes start at minus the zero point, which makes the smallest stored byte 0.
    const std::vector<int> input = RandomCodes(g.n * g.inputs * g.h * g.w, -zero, 1);
    std::vector<int> weights = RandomCodes(g.outputs * g.row(), -128, 2);
    // Of many channels only one place stays large, so that both kinds of steps occur in one tile.
    for (size_t i = 0; i < weights.size(); ++i) {
      // Halved weights lie between -64 and 63, so a pair reaches at most 255 x 128 = 32640 in size
      // and is not cut.
      if (small || (g.inputs > 100 && i % 9 != 0)) weights[i] /= 2;
    }
    const std::vector<int> biases = RandomCodes(g.outputs, -1000, 3);
    std::vector<float> steps = Rising(g.outputs, 0.02f / std::sqrt(g.row()));
    // The first output has a step of 1, so its sums are halved and each odd one lies between two
    // codes. The last output has so large a step that nearly any sum runs to one end of the range.
    steps[0] = 1;  // ties
    steps.back() = 1e30;
    Blob codes = ConvolveInPairs(g, input, zero, weights);
    for (size_t i = 0; i < codes.values.size(); ++i) {
      const int channel = i / (codes.h * codes.w) % g.outputs;
      // The bias joins after the pairs have been cut, and the ReLU works on the sum before it is
      // rounded.
      const float sum = std::max(codes.values[i] + biases[channel], relu ? 0 : -INFINITY);
      // Input step 0.25 over output step 0.5 gives the half. With a step of 1, a sum of 5 gives
      // 2.5, rounds to code 2 and stands for 1.0; a sum of 7 gives 3.5, code 4 and 2.0. The limits
      // are the bytes 0 and 255 less the zero point 100.
      codes.values[i] = std::clamp(std::nearbyint(sum * (steps[channel] / 2)), -100.0f, 155.0f) / 2;
    }
    const LayerCase row = Uint8({relu ? "ConvolutionReLU" : "Convolution",
                                 "",
                                 {g.Input(input, 0.25)},
                                 {codes},
                                 Bytes(weights) + Words(biases),
                                 g.Json()},
                                {{0.25}, {0.5}, steps, {zero}, {100}});
    cases.push_back({row, codes});
    // The comparison with the plain road is made only where no pair can be cut. There the two may
    // differ by one code, which is 0.5.
    if (!small) return;
    const Blob plain = PlainRoad(row, kUint8);
    for (size_t i = 0; i < codes.values.size(); ++i)
      ASSERT_NEAR(plain.values[i], codes.values[i], 0.5) << g.Json();
  };
  for (const Geometry& g : kDense) {
    add(g, 0, false, false);
    add(g, 77, true, true);
    // Full weights with a high zero point, with ReLU for odd numbers of outputs.
    add(g, 200, false, g.outputs % 2);
  }
  add(kInBandsAndStrips, 200, false, false);
  add({1, 130, 30, 70, 8, 1, 1, 1, 1, 0, 0, 1, 1, 1}, 77, false,
      false);  // the same without a border
  ExpectWithEachVectorType(cases, kUint8);
}

// With an output step of 2, 5 + 0 gives 2.5 and rounds to code 2, which is 4; the third pixel has
// the same sum but goes up to 3, which is 6. The middle one gives 200, is held at 155 and comes
// out as 310.
TEST_F(AvxQuant, Uint8SumsRoundToEvenButForTheLastBytes) {
  // Pixels have 4 bytes: the third is behind the last whole 8.
  const LayerCase ties =
      Uint8({"Eltwise", "1 0", {Row({5, 200, 5}), Row({0, 200, 0})}, {Row({4, 310, 6})}},
            {{1, 1}, {2}, {}, {9, 0}, {100}});
  // Sums of 1e30 fit no integer, so this shows that they are brought into range at the right end:
  // 155 for the positive one, -100 for the negative.
  LayerCase huge =
      Uint8({"Eltwise", "1 2 1e30 -1e30", {Row({1, 0}), Row({0, 1})}, {Row({155, -100})}},
            {{1, 1}, {1}, {}, {9, 0}, {100}});
  CheckQuantisedLayers({ties, huge}, kUint8, 0);
}

TEST_F(AvxQuant, Uint8LayersWithoutRoundingGiveTheCodesOfTheirPlainRoads) {
  const auto codes = [](int channels, uint32_t seed) {
    const std::vector<int> values = RandomCodes(30 * channels, -100, seed);
    return Blob{2, channels, 3, 5, {values.begin(), values.end()}};
  };
  // Steps of 1 and whole factors keep each sum a whole number, so nothing is left to round. In the
  // second set the output zero point is 90, which moves the range of its codes to -90 to 165.
  const Scales one = {{1}, {1}, {}, {100}, {100}}, two = {{1, 1}, {1}, {}, {100, 100}, {90}};
  for (const int c : {1, 6, 12, 45}) {
    const Blob x = codes(c, 1);
    // The x in the place of the output is not compared; what counts is the plain road.
    // PixelShuffle gets 4 or 9 times the channels, as it spends them on its factor squared.
    for (const LayerCase& row : {Uint8({"Eltwise", "1 2 1 -2", {x, codes(c, 2)}, {x}}, two),
                                 Uint8({"Eltwise", "1 2 -1 1", {x, codes(1, 2)}, {x}}, two),
                                 Uint8({"Pooling", "0 3 2 1 0", {x}, {x}}, one),
                                 Uint8({"PixelShuffle", "2", {codes(4 * c, 1)}, {x}}, one),
                                 Uint8({"PixelShuffle", "3", {codes(9 * c, 1)}, {x}}, one)}) {
      SCOPED_TRACE(row.type + " " + row.params + ", " + std::to_string(c) + " channels");
      ExpectBlob(PlainRoad(row, kUint8), OutputOf(row, kUint8), 0);
    }
  }
}

// Half of the values are ties, which a row's or a tensor's last few round otherwise.
TEST_F(AvxQuant, LightLayersGiveTheSameBitsInBands) {
  const auto blob = [](int channels, int rows, uint32_t seed) {
    Blob blob = {1, channels, rows, 171, {}};
    // Makes odd whole numbers from 1 to 127: code 10 becomes 5, which at a scale of 0.5 is 2.5, a
    // tie.
    for (const int code : RandomCodes(channels * rows * blob.w, 0, seed))
      blob.values.push_back(code / 4 * 2 + 1);
    return blob;
  };
  const Blob x = blob(3, 101, 1), other = blob(3, 101, 2), plane = blob(1, 301, 3);
  const Scales uint8 = {{1, 1}, {4}, {}, {9, 9}, {20}};
  const float two = 2 - 1e-5f;  // the step of float pixels is a little longer
  const struct {
    ZEMRunningMode_ mode;
    LayerCase row;
    // The type in which the caller hands over and receives the data; only the last case changes
    // it, to pixels with their channels together.
    ZEMDataType_ host = ZEM_FP32;
  } cases[] = {
      {kInt8, With({"ReLU", "0", {x}, {x}}, {{0.5}, {0.25}})},
      {kInt8, With({"PReLU", "3", {x}, {x}, Floats({0.5, -1, 2})}, {{0.5}, {0.25}})},
      {kInt8, With({"Concat", "", {x, other}, {x}}, {{0.5, 0.25}, {0.5}})},
      {kInt8, With({"Eltwise", "1 0", {x, other}, {x}}, {{0.5, 0.25}, {0.25}})},
      {kInt8, With({"Eltwise", "1 0", {blob(3, 1, 4), x}, {x}}, {{0.5, 0.25}, {0.25}})},
      {kUint8, Uint8({"Eltwise", "1 0", {x, other}, {x}}, uint8)},
      {kUint8, Uint8({"Eltwise", "1 0", {x, blob(1, 101, 4)}, {x}}, uint8)},
      {kUint8,
       Uint8({"Eltwise", "1 0", {plane, plane}, {plane}}, {{two, two}, {4}, {}, {9, 9}, {20}}),
       ZEM_FP32_NHWC},
  };
  for (const auto& c : cases) {
    Net net = NetOf(c.row, c.mode);
    net.input_type = net.output_type = c.host;
    SCOPED_TRACE(c.row.type + " " + std::to_string(&c - cases));
    const Blob expected = OutputOf(net, c.row.inputs);
    // Different thread counts put the band ends in different places. If the last values of a band
    // were rounded like the last of a tensor, the ties there would give other codes.
    for (const int threads : {2, 3, 5})
      ExpectBlob(expected, OutputOf(net, c.row.inputs, threads), 0);
  }
}

// Scales that leave no ties, which vectors round otherwise.
TEST_F(AvxQuant, UpsamplingSumsAndPoolingGiveTheCodesOfTheirPlainRoads) {
  const auto picture = [](int channels, int h, int w, uint32_t seed) {
    Blob blob = {2, channels, h, w, {}};
    for (const int code : RandomCodes(2 * channels * h * w, -128, seed))
      blob.values.push_back(code / 2.0f);
    return blob;
  };
  const Blob dense = picture(5, 70, 64, 1), ragged = picture(5, 43, 75, 2);
  std::vector<Expected> cases;
  // Stores the row first and fills in its output after, because the plain road needs the row with
  // its scales.
  const auto add = [&](const LayerCase& row, const Scales& scales) {
    cases.push_back({With(row, scales), {}});
    cases.back().output = PlainRoad(cases.back().row, kInt8);
  };
  for (const char* factor : {"2 0", "0.3 0", "1.6 1", "8 0"}) {
    for (const Blob& image : {dense, ragged, picture(2, 5, 4, 3)})
      add({"Bilinearupsampling", factor, {image}, {}}, {{2.01371}, {2}});
  }
  for (const Blob& image : {dense, ragged}) {
    // The second input is either as large as the first or has a single value for each channel.
    const Blob other = picture(image.c, image.h, image.w, 4), single = picture(image.c, 1, 1, 5);
    for (const Blob& second : {other, single}) {
      add({"Eltwise", "0 0", {image, second}, {}}, {{2.01371, 2.11359}, {0.0625}});
      add({"Eltwise", "1 0", {image, second}, {}}, {{2.01371, 2.11359}, {1}});
      add({"Eltwise", "1 2 1 0.7", {image, second}, {}}, {{2.01371, 2.11359}, {1}});
      add({"Eltwise", "2 0", {image, second}, {}}, {{2.01371, 2.11359}, {2}});
    }
  }
  for (const Blob& image : {picture(37, 40, 64, 6), picture(17, 23, 45, 7)})
    add({"Pooling", "1 0 1 0 1", {image}, {}}, {{2.01371}, {64}});
  for (const char* windows :
       {"0 3 2 1 0", "0 2 2 0 0", "0 3 1 1 0", "0 5 3 4 0", "0 2 1 3 0", "0 43 1 20 0"}) {
    // Even the smallest picture takes the windows of 43: it has 5 x 4 values, and 20 on each side
    // make it 45 x 44.
    for (const Blob& image : {dense, ragged, picture(2, 5, 4, 3)})
      add({"Pooling", windows, {image}, {}}, {{2}, {2}});
  }
  ExpectWithEachVectorType(cases, kInt8);
}

// A description of a few lines may ask for windows and borders of any width.
TEST_F(AvxQuant, PoolingInWideWindowsTakesLittleTime) {
  const auto pooling = [](int width, int kernel, int border) {
    Blob in = {1, 1, 1, width, std::vector<float>(width)};
    // Only a window that reaches the last column finds the 7.
    in.values.back() = 7;
    LayerCase row = {"Pooling", "", {in}, {}};
    row.json = R"({"pooling_type": 0, "kernel_h": 1, "kernel_w": )" + std::to_string(kernel) +
               R"(, "stride": 1, "pad_h_begin": 0, "pad_w_begin": )" + std::to_string(border) +
               R"(, "pad_h_end": 0, "pad_w_end": 0, "global_pooling": 0})";
    row.scales = {{1}, {1}};
    return row;
  };
  const KVConfig key("enable_mem_reuse", "0");  // a sanitizer would fill what the border needs
  // Measures processor time, so the work of other threads counts too and waiting does not.
  const std::clock_t start = std::clock();
  // Kernel and width are the same million, which leaves a single window.
  ExpectBlob({1, 1, 1, 1, {7}}, OutputOf(pooling(1'000'000, 1'000'000, 0), kInt8), 0);
  // One column and a border of INT_MAX together are more than an int holds, and the layer must
  // refuse.
  EXPECT_EQ(ZEM_FAILED, TryLayer(pooling(1, INT_MAX, INT_MAX), kInt8));  // as in floats
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
}

// A border, a convolution, what maps its codes, a border, another convolution and a 1x1 layer:
// steps that merge give the codes that they give between outputs.
TEST_F(AvxQuant, MergingChangesNoCode) {
  constexpr int kChannels = 18;
  const auto floats = [](int count) { return Floats(Noise(1, 1, 1, count).values); };
  // The layer between the two convolutions, its parameters and weights, and where needed the scale
  // of the convolution before it and the value of the border behind it.
  const struct {
    std::string type, json, weights;
    float scale = 60;  // of the convolution
    std::string border = "0";
  } cases[] = {
      {"ReLU", R"("slope":0)", ""},
      {"ReLUX", R"("slope":1.5)", ""},
      {"ReLUX", R"("slope":1.5)", "", 60, "0.7"},
      {"ReLU", R"("slope":0.25)", "", 41},
      {"PReLU", R"("num_slope":18)", floats(kChannels), 55},
      {"Scale", R"("input_channel_cnt":18,"scale_bias":1)", floats(2 * kChannels)},
      {"HSwish", "", ""},
  };
  // Gives one row above and two below; left and right are chosen by the caller. The text ends with
  // a comma so that the border's value can follow.
  const auto pad = [](int left, int right) {
    return R"("PadOnNBegin":0,"PadOnNEnd":0,"PadOnCBegin":0,"PadOnCEnd":0,"PadOnHBegin":1,)"
           R"("PadOnHEnd":2,"PadOnWBegin":)" +
           std::to_string(left) + R"(,"PadOnWEnd":)" + std::to_string(right) + ",";
  };
  for (const auto& c : cases) {
    // The sign only carries the stride: -18 means 18 groups as well, but with steps of 2.
    for (const int group : {1, kChannels, -kChannels}) {  // the last one halves the size
      const int stride = group < 0 ? 2 : 1;
      const Geometry g = {2, kChannels, 37, 79, kChannels, 3, 3, 1, 1, 1, 1, 1, 1, std::abs(group)};
      Geometry second = g, points = g;
      second.stride_h = second.stride_w = stride;
      // Stride 1 gets a border of 1 and stride 2 gets none.
      second.pad_y = second.pad_x = 2 - stride;
      points.kernel_h = points.kernel_w = points.group = 1;
      points.pad_y = points.pad_x = 0;
      const auto kernel = [&](const Geometry& g) {
        // Weights and biases are floats here, behind the leading word, and the table holds a scale
        // for each channel.
        return Word(0) + floats(kChannels * g.row() + kChannels);
      };
      // Strips the outer braces, since the text goes into a layer_param object that has its own.
      const auto conv = [](const Geometry& g) { return g.Json().substr(1, g.Json().size() - 2); };
      std::vector<std::string> layers, table;
      // Appends a layer that reads the output of the one before. Names are positions, so Input is
      // 0 and the last convolution 6; the table gets its entry at the same time and stays in step.
      const auto add = [&](const std::string& type, const std::string& json, float scale) {
        const std::string name = std::to_string(layers.size());
        const std::string inputs =
            layers.empty() ? R"(0,"input_blobs":[])"
                           : R"(1,"input_blobs":[")" + std::to_string(layers.size() - 1) + "\"]";
        layers.push_back(R"({"layer_type":")" + type + R"(","layer_name":")" + name +
                         R"(","input_blob_cnt":)" + inputs +
                         R"(,"output_blob_cnt":1,"output_blobs":[")" + name +
                         R"("],"layer_param":{)" + json + "}}");
        table.push_back(TableEntry(type, name, {{}, {scale}, Rising(kChannels, 40)}));
      };
      add("Input", "", 64);
      // With a column more, other floats stand at a row's end, where ties are rounded otherwise.
      add("Pad", pad(0, stride - 1) + R"("ConstantValue":0)", 64);
      add("Convolution", conv(g), c.scale);
      add(c.type, c.json, 60);
      // Scale and PReLU bring weights, and there the border has 47 where the layer before it has
      // 60, so its codes must be scaled again. Elsewhere both have 60.
      add("Pad", pad(3, 260) + R"("ConstantValue":)" + c.border, c.weights.empty() ? 60 : 47);
      add("Convolution", conv(second), 30);
      add("Convolution", conv(points), 30);
      // The weights must follow in the order of the layers that read them.
      const std::string weights = kernel(g) + c.weights + kernel(second) + kernel(points);
      Net merged = {"", {"0"}, {"6"}, weights, kInt8, true, Table(table)};
      for (const std::string& layer : layers)
        merged.text += (merged.text.empty() ? "" : ",") + layer;
      merged.text = R"({"layer_cnt":7,"layer_info":[)" + merged.text + "]}";
      Net apart = merged;
      // Asking for each value in between keeps the steps apart. Output 6 stays first, because the
      // comparison reads the first one.
      apart.outputs = {"6", "1", "2", "3", "4", "5"};
      Blob input = Noise(2, kChannels, g.h, g.w);
      // Multiples of 1/128 at a scale of 64 give whole or half codes, so many of them are ties.
      for (float& x : input.values) x = std::round(x * 128) / 128;
      WithEachVectorType([&](const char* name) {
        SCOPED_TRACE(c.type + " " + c.json + ", " + std::to_string(group) + " groups, " + name);
        const Blob expected = OutputOf(apart, {input});
        for (const int threads : {1, 3})
          ExpectBlob(expected, OutputOf(merged, {input}, threads), 0);
      });
    }
  }
}

// The second one takes its input a few channels at a time, and these have tables of their own.
TEST_F(AvxQuant, DepthwiseLayersBehindEachOtherKeepTheirChannels) {
  constexpr int kChannels = 40;
  const Geometry g = {1, kChannels, 61, 107, kChannels, 3, 3, 1, 1, 1, 1, 1, 1, kChannels};
  const std::string conv = std::to_string(kChannels) + " 3 1 1 1 " + std::to_string(kChannels) +
                           " " + std::to_string(9 * kChannels);
  const auto floats = [](int count) { return Floats(Noise(1, 1, 1, count).values); };
  // Nine weights and one bias for each channel, as each is convolved alone.
  const std::string kernel = Word(0) + floats(10 * kChannels);
  // The same kernel string serves both convolutions, with the slopes of the PReLU between them.
  // Each channel has a scale of its own in the table, so tables taken for the wrong channels would
  // change the codes.
  Net net = {"Input x 0 1 x\nConvolution a 1 1 x a " + conv + "\nPReLU b 1 1 a b " +
                 std::to_string(kChannels) + "\nConvolution c 1 1 b c " + conv,
             {"x"},
             {"c"},
             kernel + floats(kChannels) + kernel,
             kInt8,
             true};
  const auto entry = [](const std::string& type, const std::string& name) {
    return TableEntry(type, name, {{}, {50}, Rising(kChannels, 40)});
  };
  net.table = Table({entry("Input", "x"), entry("Convolution", "a"), entry("PReLU", "b"),
                     entry("Convolution", "c")});
  const Blob input = Noise(1, kChannels, g.h, g.w);
  // One thread against three, bit by bit.
  ExpectBlob(OutputOf(net, {input}), OutputOf(net, {input}, 3), 0);
}

// Convolutions of codes never make a copy of their input with its border.
TEST_F(AvxQuant, ConvolutionsOfCodesNeedNoMemoryForTheirBorder) {
  // Measures what a net with one convolution reserves, without running it.
  const auto need = [](ZEMRunningMode_ mode, int kernel) {
    // The border is half the kernel, 0 for 1 and 1 for 3, so the output has 30 x 50 values in both
    // nets and a copied border would be the main difference.
    const Geometry g = {1, 2, 30, 50, 2, kernel, kernel, 1, 1, kernel / 2, kernel / 2, 1, 1, 1};
    const LayerCase row = {"Convolution",       "",      {Noise(1, 2, 30, 50)}, {},
                           std::string(100, 0), g.Json()};
    const Context ctx;
    const Engine engine(ctx, NetOf(With(row, {{1}, {1}, {1, 1}, {0}, {0}}, true), mode),
                        row.inputs);
    // The memory can only be asked for once the net has been set up.
    EXPECT_EQ(ZEM_OK, engine.create_code());
    uint64_t bytes = 0;
    static_cast<ZEMContextInterface*>(ctx.handle())->GetTensorMemCache(bytes);
    return bytes;
  };
  for (const ZEMRunningMode_ mode :
       {ZEMRUNNINGMODE_C_INT8, kInt8, ZEMRUNNINGMODE_QAT_C_UINT8, kUint8})
    EXPECT_EQ(need(mode, 1), need(mode, 3)) << mode;
  // With float activations the larger kernel does need more, which shows that the measure would
  // notice a border.
  EXPECT_LT(need(kWeights, 1), need(kWeights, 3));
}

TEST_F(AvxQuant, Int8LinearCountsOddCodesAsTheNextEvenWhereItHalves) {
  constexpr int kOutputs = 19;
  const struct {
    const char* keys;
    // Whether odd codes are counted as even in the whole blocks of 32 inputs, and in what is left
    // behind them. Width 33 has one code in the tail, and width 31 is nothing but tail.
    bool halves_whole, halves_tail;
  } forms[] = {
      {"", true, true},
      {R"("dynamic_quantization": true, "weight_qat_method": "per_tensor")", true, true},
      {R"("dynamic_quantization": true, "weight_qat_method": "per_channel")", true, false},
      {R"("dynamic_quantization": true, "weight_qat_method": "per_channel", "reduce_range": false)",
       false, false},
  };
  for (const int width : {31, 32, 33, 100}) {
    std::vector<int> input = RandomCodes(3 * width, -128, 1);
    // Leaves room for the step to the next even code: 125 becomes 126, so the largest size stays
    // 127 and a dynamic scale does not move.
    for (int& code : input) code = std::clamp(code, -126, 126);
    input[0] = -127;  // a dynamic net's scale is 1 then, and stays it
    input[1] = 127;
    std::vector<int> weights = RandomCodes(kOutputs * width, -128, 2);
    // The two codes of size 127 are there for the scale alone; with weights of 0 they add nothing,
    // whether they are halved or not.
    for (int o = 0; o < kOutputs; ++o) weights[o * width] = weights[o * width + 1] = 0;
    for (const auto& form : forms) {
      SCOPED_TRACE(std::to_string(width) + " " + form.keys);
      LayerCase row = With({"Linear",
                            std::to_string(width) + " 19",
                            {{1, 3, 1, width, {input.begin(), input.end()}}},
                            {Row({0})},
                            Bytes(weights) + Floats(Noise(1, 1, 1, kOutputs).values)},
                           {{1}, {1}, Rising(kOutputs, 70 * std::sqrt(width))}, true);
      row.table_keys = form.keys;
      // Taken before the input is changed below, since the row is used for both runs.
      const Blob actual = OutputOf(row, kInt8);
      for (int i = 0; i < 3 * width; ++i) {
        const bool halved = i % width < width / 32 * 32 ? form.halves_whole : form.halves_tail;
        // Adding the lowest bit takes 5 to 6 and -5 to -4, and leaves even codes as they are. The
        // plain mode then gets the rounded codes and must reach the same bits.
        if (i > 1 && halved) row.inputs[0].values[i] += input[i] & 1;
      }
      ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_C_INT8), actual, 0);
    }
  }
}

TEST_F(AvxQuant, LinearWithInt8WeightsReadsFirstRows) {
  // Inputs, outputs and channels; each channel of the input has two rows.
  for (const auto& [inputs, outputs, rows] : {std::tuple{5, 19, 1}, {33, 6, 5}}) {
    const LayerCase row = With(
        {"Linear",
         std::to_string(inputs) + " " + std::to_string(outputs),
         {Noise(1, rows, 2, inputs)},
         {Row({0})},
         Bytes(RandomCodes(inputs * outputs, -128, 2)) + Floats(Noise(1, 1, 1, outputs, 3).values)},
        {.weights = Rising(outputs, 90)});
    ExpectBlob(PlainRoad(row, kWeights), OutputOf(row, kWeights));
  }
}

LayerCase Lstm(int inputs, int units, int steps, float bias) {
  // Four gates, each with weights for the inputs and for the state: 37 inputs and 20 units make 4
  // x 20 x 57 = 4560 bytes. Behind them come two sets of four biases for each unit.
  const std::string direction = Bytes(RandomCodes(4 * units * (inputs + units), -128, 2)) +
                                Floats(std::vector<float>(8 * units, bias));
  return With({"LSTM",
               std::to_string(units) + " " + std::to_string(inputs) + " 1",
               {Noise(1, steps, 1, inputs)},
               {Row({0})},
               direction},
              {{127}, {127}, Rising(2 * units, 200)}, true);
}

TEST_F(AvxQuant, Int8LstmSumsExactlyWhereItMustAndStaysFinite) {
  for (
      const char* keys :
      {"",
       R"("dynamic_quantization": true, "weight_qat_method": "per_channel", "reduce_range": false)"}) {
    for (const float bias : {0.0f, 30.0f}) {
      // Two biases of 30 open the gates fully, so the cell grows by about 1 in each of the 50
      // steps while the output stays near 1.
      LayerCase row = Lstm(37, 20, bias > 0 ? 50 : 3, bias);
      row.table_keys = keys;
      const Blob plain = PlainRoad(row, kInt8), actual = OutputOf(row, kInt8);
      ASSERT_EQ(plain.values.size(), actual.values.size());
      int different = 0;  // halved sums change most
      for (size_t i = 0; i < plain.values.size(); ++i) {
        ASSERT_NEAR(plain.values[i], actual.values[i], 0.01) << keys;
        different += std::fabs(plain.values[i] - actual.values[i]) > 1e-5;
      }
      // No value may be off by more than 0.01, and at most one by more than 1e-5.
      EXPECT_LE(different, 1) << keys;
    }
  }
}

double Sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

// The codes of the state have the scale of the output or, in a dynamic net, the one that fits it.
// Odd inputs and weights of one sign make the largest partial sums.
TEST_F(AvxQuant, Int8LstmGivesTheSumsOfItsCodes) {
  constexpr int kInputs = 1101, kUnits = 20, kSteps = 4;
  constexpr float kInputScale = 500, kOutputScale = 127;
  std::vector<int> x = RandomCodes(kSteps * kInputs, -128, 1);
  Blob input = {1, kSteps, 1, kInputs, {}};
  // Sets the lowest bit in x itself as well, so the sums below use the same odd codes that the net
  // receives.
  for (int& code : x) input.values.push_back((code |= 1) / kInputScale);
  std::vector<int> weights = RandomCodes(4 * kUnits * kInputs, -128, 2);
  for (size_t i = 0; i < weights.size(); ++i)
    weights[i] = (i / kInputs % 2 ? 1 : -1) * (127 - std::abs(weights[i]) / 8);
  const std::vector<int> recurrent = RandomCodes(4 * kUnits * kUnits, -128, 3);
  const std::vector<float> biases = Noise(1, 1, 1, 8 * kUnits, 4).values;
  std::vector<float> scales;  // of a unit's input weights and of its recurrent ones
  for (int unit = 0; unit < kUnits; ++unit)
    scales.insert(scales.end(), {400.0f + 20 * unit, 100.0f + 3 * unit});

  for (const bool dynamic : {false, true}) {
    Blob expected = {1, kSteps, 1, kUnits, {}};
    std::vector<double> state(kUnits), cell(kUnits);
    for (int step = 0; step < kSteps; ++step) {
      double state_scale = kOutputScale;
      // In the first step the state is all 0 and would give no range to divide by, so the output's
      // scale serves there. Later a state between -0.5 and 0.25 gets 127 / 0.5 = 254.
      if (dynamic && step > 0) {
        const auto [least, most] = std::ranges::minmax(state);
        state_scale = 127 / std::max(-least, most);
      }
      std::vector<int> codes;
      // All codes are taken before the loop over the units, which overwrites the state that the
      // other units still need.
      for (const double h : state) codes.push_back(std::lround(h * state_scale));
      for (int unit = 0; unit < kUnits; ++unit) {
        double gates[4];
        for (int gate = 0; gate < 4; ++gate) {
          // Rows are ordered by gate first and by unit second, in weights and biases alike.
          const int row = gate * kUnits + unit;
          int64_t of_input = 0, of_state = 0;
          for (int i = 0; i < kInputs; ++i)
            of_input += weights[row * kInputs + i] * x[step * kInputs + i];
          for (int i = 0; i < kUnits; ++i) of_state += recurrent[row * kUnits + i] * codes[i];
          // A sum of codes is divided by the scales of both its factors, which brings it back to
          // real units before the two biases are added.
          gates[gate] = of_input / (scales[2 * unit] * kInputScale) +
                        of_state / (scales[2 * unit + 1] * state_scale) + biases[row] +
                        biases[4 * kUnits + row];
        }
        // The rows hold the input gate, the forget gate, the new content and the output gate, in
        // this order. The cell must be updated first, because the state is read from its new
        // value.
        cell[unit] = Sigmoid(gates[1]) * cell[unit] + Sigmoid(gates[0]) * std::tanh(gates[2]);
        state[unit] = Sigmoid(gates[3]) * std::tanh(cell[unit]);
      }
      expected.values.insert(expected.values.end(), state.begin(), state.end());
    }
    LayerCase row = With({"LSTM",
                          std::to_string(kUnits) + " " + std::to_string(kInputs) + " 1",
                          {input},
                          {Row({0})},
                          Bytes(weights) + Bytes(recurrent) + Floats(biases)},
                         {{kInputScale}, {kOutputScale}, scales}, true);
    row.table_keys = std::string(R"("weight_qat_method": "per_channel", "reduce_range": false)") +
                     (dynamic ? R"(, "dynamic_quantization": true)" : "");
    // Both modes are held against the sums worked out in doubles, so an error that they share
    // would show too.
    for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_C_INT8, kInt8}) {
      const Blob actual = OutputOf(row, mode);
      ASSERT_EQ(expected.values.size(), actual.values.size());
      for (size_t i = 0; i < expected.values.size(); ++i) {
        // Half a code, and what changes when a state near a tie takes its other code.
        EXPECT_NEAR(expected.values[i], actual.values[i], 1 / kOutputScale)
            << "mode " << mode << ", dynamic " << dynamic << ", " << i;
      }
    }
  }
}

TEST_F(AvxQuant, LstmWithInt8WeightsGivesTheSameBitsInPieces) {
  const LayerCase row = Lstm(13, 12, 7, 0.1);
  const Blob whole = OutputOf(row, kWeights);
  ExpectBlob(PlainRoad(row, kWeights), whole);
  const Context ctx;
  // One engine for all steps: it must carry the state from run to run, and a new one would begin
  // again from the start.
  Engine engine(ctx, NetOf(row, kWeights), {Noise(1, 1, 1, 13)});
  for (int step = 0; step < 7; ++step) {
    const auto piece = [&](const Blob& blob) {
      // Cuts out one step. It serves input and output alike, as each has its own width.
      return Row({blob.values.begin() + step * blob.w, blob.values.begin() + (step + 1) * blob.w});
    };
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, engine.Run({piece(row.inputs[0])}, outputs));
    // Seven runs of one step must give the bits of one run of seven.
    ExpectBlob(piece(whole), outputs[0], 0);
  }
}

TEST_F(AvxQuant, RecurrentLayersWithInt8WeightsGiveTheSameBitsInBands) {
  LayerCase row = Lstm(7, 330, 5, 0.1);
  ExpectBlob(OutputOf(row, kWeights), OutputOf(row, kWeights, 3), 0);
  // The GRU keeps the weights and scales made for the LSTM. That does here, since it is only
  // compared with itself on three threads.
  row.type = "GRU";
  row.params = "";
  row.json = R"({"num_input": 7, "num_output": 330})";
  ExpectBlob(OutputOf(row, kWeights), OutputOf(row, kWeights, 3), 0);
}

}  // namespace
}  // namespace zem::test
