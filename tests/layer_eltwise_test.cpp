/*
 * Tests two layers that combine pictures element by element: Eltwise, which multiplies, adds or
 * takes the largest, and ImgFusion, which blends two pictures by a third. Expected values are
 * written out by hand, or summed by a small reference where sizes of 1 are repeated. Rows that the
 * block modes can't compute carry kRefusedInBlocks, so that CheckLayers gets the refusal to expect
 * along with the result. Further tests look at error codes, log lines and the number of operations
 * reported.
 */
#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// These modes take two inputs, whose planes are of one size or a single pixel.
const Otherwise kRefusedInBlocks = {
    {ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32}, ZEM_NOT_SUPPORTED};

TEST(Eltwise, CombinesItsInputs) {
  // The first elements 1, 4 and -2 give the product -8, the sum 3 and the largest 4. With the
  // coefficients 1, -1 and 0.5 the sum is 1 - 4 - 1 = -4.
  const Blob a = {1, 1, 1, 3, {1, -5, 3}};
  const Blob b = {1, 1, 1, 3, {4, -2, 0}};
  const Blob c = {1, 1, 1, 3, {-2, -4, 6}};
  std::vector<LayerCase> rows = {
      {"Eltwise", "0 0", {a, b, c}, {{1, 1, 1, 3, {-8, -40, 0}}}, "", R"({"op_type": 0})"},
      {"Eltwise", "1 0", {a, b, c}, {{1, 1, 1, 3, {3, -11, 9}}}},
      {"Eltwise", "2 0", {a, b, c}, {{1, 1, 1, 3, {4, -2, 6}}}},
      {"Eltwise",
       "1 3 1 -1 0.5",
       {a, b, c},
       {{1, 1, 1, 3, {-4, -5, 6}}},
       "",
       R"({"op_type": 1, "num_coeffs": 3, "num_coeffs_param": [1, -1, 0.5]})"},
      {"Eltwise", "2 0", {a, a}, {a}},
  };
  for (LayerCase& row : rows) {
    // The block modes take two inputs, so the rows with three expect a refusal there. The last row
    // has two and expects none.
    if (row.inputs.size() > 2) row.otherwise.push_back(kRefusedInBlocks);
  }
  CheckLayers(rows);
}

// Sums of two inputs whose sizes of 1 are repeated, on either side.
TEST(Eltwise, RepeatsSizesOfOne) {
  const struct {
    ZEMBlobDimension_ a, b;  // n, c, h, w
  } pairs[] = {
      {{2, 3, 2, 9}, {2, 1, 2, 9}}, {{2, 3, 2, 9}, {2, 3, 1, 1}}, {{2, 3, 2, 9}, {2, 3, 2, 1}},
      {{2, 3, 1, 9}, {2, 1, 4, 1}}, {{1, 1, 1, 9}, {1, 5, 1, 1}}, {{2, 1, 1, 1}, {2, 1, 1, 1}},
  };
  std::vector<LayerCase> rows;
  for (const auto& pair : pairs) {
    const Blob a = Noise(pair.a.n, pair.a.c, pair.a.h, pair.a.w, 1);
    const Blob b = Noise(pair.b.n, pair.b.c, pair.b.h, pair.b.w, 2);
    // Each size is the larger of the two. The batch comes from a alone, as both inputs of a pair
    // have the same.
    Blob sum = {a.n, std::max(a.c, b.c), std::max(a.h, b.h), std::max(a.w, b.w), {}};
    for (int n = 0; n < sum.n; ++n) {
      for (int i = 0; i < sum.c * sum.h * sum.w; ++i) {
        // The remainder leaves an index alone where the sizes agree and makes it 0 where the
        // blob's size is 1, which repeats that element.
        const auto at = [&](const Blob& blob) {
          const int ch = i / (sum.h * sum.w) % blob.c;
          const int y = i / sum.w % sum.h % blob.h;
          return blob.values[((n * blob.c + ch) * blob.h + y) * blob.w + i % sum.w % blob.w];
        };
        sum.values.push_back(at(a) + at(b));
      }
    }
    std::vector<Otherwise> otherwise;
    // Planes that differ are refused in blocks unless one is a single pixel. That holds for 2 x 9
    // with 2 x 1 and for 1 x 9 with 4 x 1, but not for 2 x 9 with 1 x 1.
    if ((a.h != b.h || a.w != b.w) && a.h * a.w > 1 && b.h * b.w > 1) {
      otherwise.push_back(kRefusedInBlocks);
    }
    rows.push_back({"Eltwise", "1 0", {a, b}, {sum}, "", "", otherwise});
    // The same pair the other way round, since either side may be the one that is repeated.
    rows.push_back({"Eltwise", "1 0", {b, a}, {sum}, "", "", otherwise});
  }
  CheckLayers(rows);
}

TEST(Eltwise, RefusesWhatDoesNotGoTogether) {
  const Blob blob = Noise(1, 2, 3, 4);
  // A width of 1 isn't repeated when there are three inputs, as the second row shows. The
  // coefficients must match the inputs in number, and the tokens must match the count given before
  // them.
  const struct {
    const char* params;
    std::vector<Blob> inputs;
    ZEMErrorCode_ code;
  } cases[] = {
      {"1 0", {blob, blob, Noise(1, 2, 3, 5)}, ZEM_NOT_SUPPORTED},
      {"1 0", {blob, blob, Noise(1, 2, 3, 1)}, ZEM_NOT_SUPPORTED},
      {"1 0", {blob, Noise(1, 2, 3, 2)}, ZEM_NOT_SUPPORTED},
      {"1 0", {blob, Noise(2, 2, 3, 4)}, ZEM_NOT_SUPPORTED},
      {"1 2 1 1", {blob, blob, blob}, ZEM_NOT_SUPPORTED},
      {"0 2 1 1", {blob, blob, blob}, ZEM_OK},  // only a sum has coefficients
      {"3 0", {blob, blob}, ZEM_FAILED},
      {"1 2 1 1 1", {blob, blob}, ZEM_PARAM_FAILED},
      {"1 -1", {blob, blob}, ZEM_PARAM_FAILED},
      {"1", {blob, blob}, ZEM_PARAM_FAILED},
  };
  // One log spans the loop, and its lines are looked for afterwards.
  const LogLines log;
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Eltwise", c.params, c.inputs, {}})) << c.params;
  }
  EXPECT_TRUE(log.Has("[2,3,5] != [2,3,4]"));
  EXPECT_TRUE(log.Has("_num_coeffs:2, param_tokens.size();3"));
  for (const char* json : {R"({"op_type": 1, "num_coeffs": 2})", R"({"num_coeffs": 0})",
                           R"({"op_type": 1, "num_coeffs": 2, "num_coeffs_param": [1]})"}) {
    EXPECT_EQ(ZEM_PARAM_FAILED, TryLayer({"Eltwise", "", {blob, blob}, {}, "", json})) << json;
  }
}

TEST(Eltwise, CountsItsWork) {
  const Blob blob = Noise(1, 2, 3, 4);
  const struct {
    // Three inputs of 24 elements take two operations for each element, which makes 48.
    const char* params;
    double operations;  // of three inputs; comparisons don't count
  } cases[] = {{"0 0", 48}, {"1 0", 48}, {"2 0", 0}};
  for (const auto& c : cases) {
    const Context ctx;
    const std::string layer = std::string("Eltwise e 3 1 a b c out ") + c.params;
    const Engine engine(ctx, {"Input i 0 3 a b c\n" + layer, {"a", "b", "c"}, {"out"}},
                        {blob, blob, blob});
    // Starts at a value that no count can have, so that a result left unwritten can't pass for the
    // 0 of the last case.
    double gflops = -1;
    EXPECT_EQ(ZEM_OK, ZEMModelEngineDoCalcNetGflops(engine.handle(), nullptr, nullptr, &gflops));
    EXPECT_DOUBLE_EQ(c.operations / 1e9, gflops) << c.params;
  }
}

TEST(ImgFusion, LaysAForegroundOverABackground) {
  // The fourth channel must not show in the result, which has three.
  const Blob front = {1, 4, 1, 3, {10, 10, 10, 20, 20, 20, 30, 30, 30, 99, 99, 99}};
  // Larger than the foreground: the rest doesn't count.
  const Blob back = {
      1, 3, 2, 4, {0, 0, 0, 9, 9, 9, 9, 9, 5, 5, 5, 9, 9, 9, 9, 9, 0, 0, 0, 9, 9, 9, 9, 9}};
  // 255 shows the foreground alone and 0 the background alone. 51 is a fifth, so the last pixel of
  // the second channel is 20 * 0.2 + 5 * 0.8 = 8.
  const Blob alpha = {1, 1, 1, 3, {255, 0, 51}};
  CheckLayers(
      {{"ImgFusion", "", {front, back, alpha}, {{1, 3, 1, 3, {10, 0, 2, 20, 5, 8, 30, 0, 6}}}}});

  const Blob low = Noise(1, 3, 1, 4);
  // Each row breaks one demand on channels, batch or size, and the log must name the input or the
  // number at fault.
  const struct {
    std::vector<Blob> inputs;
    const char* line;
  } refused[] = {
      {{Noise(1, 2, 2, 4), back, alpha}, "more than 3 channel get 2"},
      {{back, Noise(1, 1, 2, 4), alpha}, "must has 3 channel get 1"},
      {{back, back, back}, "must has 1 channel get 3"},
      {{Noise(2, 3, 1, 3), back, alpha}, "input 0(Foreground) batch must be 1 get 2"},
      {{back, low, Noise(1, 1, 2, 4)}, "input 1(Background) is too low"},
      {{back, back, alpha}, "input 2(Alpha) is too low"},
  };
  for (const auto& c : refused) {
    const LogLines log;
    EXPECT_EQ(ZEM_NOT_SUPPORTED, TryLayer({"ImgFusion", "", c.inputs, {}}));
    EXPECT_TRUE(log.Has(c.line)) << c.line;
  }
}

}  // namespace
}  // namespace zem::test
