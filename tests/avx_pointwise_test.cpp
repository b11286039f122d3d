/*
 * Compares the AVX forms of activations, scalings, sums, joins and upsampling with the plain
 * layers, value by value. LayersAt builds one row for each kind of layer at a given size, and the
 * first three tests run these rows at sizes that reach row ends, empty rows and bands of threads.
 * The other tests bring their own inputs: the ends of the float range, large angles, an exact tanh
 * and shapes that must be refused. WithEachVectorType repeats a check for each instruction set and
 * passes its name for the trace.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "tests/avx_support.h"

namespace zem::test {
namespace {

using AvxPointwise = AvxTest;

Blob Row(std::vector<float> values) { return {1, 1, 1, static_cast<int>(values.size()), values}; }

// Every kernel, and every way of repeating an input, at one size. `c` is a multiple of 4.
std::vector<LayerCase> LayersAt(int c, int h, int w) {
  // The last argument is a seed, so x, y and z have the same shape but different values.
  const Blob x = Noise(2, c, h, w), y = Noise(2, c, h, w, 2), z = Noise(2, c, h, w, 3);
  const auto weights = [](int count) { return Floats(Noise(1, 1, 1, count, 4).values); };
  const std::string channels = std::to_string(c);
  // Counts both images of the batch. Fma gets two weights for each of these values: 168 values of
  // 2 x 4 x 3 x 7 need 336.
  const int total = x.values.size();
  // Alpha and the second picture of ImgFusion are larger than the first one, each by its own
  // amount, so the three inputs have rows of different lengths. The alphas run from 0, which shows
  // the second picture, to 255, which shows the first.
  Blob alpha = Noise(1, 1, h + 1, w + 9, 5);
  for (float& a : alpha.values) a = 255 * std::abs(a);
  std::vector<LayerCase> rows = {
      {"ReLU", "0", {x}, {}},
      {"ReLU", "0.1", {x}, {}},
      {"ReLUX", "0.5", {x}, {}},
      {"Clip", "", {x}, {}, "", R"({"min": -0.3, "max": 0.6})"},
      {"PReLU", "1", {x}, {}, weights(1)},
      {"PReLU", channels, {x}, {}, weights(c)},
      {"Scale", channels + " 0", {x}, {}, weights(c)},
      {"Scale", channels + " 1", {x}, {}, weights(2 * c)},
      {"TorchBn", channels + " 0", {x}, {}, weights(c) + Floats(std::vector(c, 2.0f))},
      {"ELU", "0.5", {x}, {}},
      {"Sigmoid", "", {x}, {}},
      {"HSigmoid", "", {x}, {}},
      {"HSwish", "", {x}, {}},
      {"Tanh", "0 0 0", {x}, {}},
      {"Fma", "", {x}, {}, weights(2 * total), "{\"total\":" + std::to_string(total) + "}"},
      {"CplxBN", "", {x}, {}, weights(3 * c), "{\"middle_num\":" + std::to_string(c / 2) + "}"},
      {"ImgFusion", "", {Noise(1, 4, h, w), Noise(1, 3, h + 2, w + 17, 2), alpha}, {}},
      {"Eltwise", "1 3 0.5 -1 3", {x, y, z}, {}},
      {"Eltwise", "1 0", {x, y, z}, {}},
      {"Eltwise", "0 0", {x, y, z}, {}},
      {"Eltwise", "2 0", {x, y, z}, {}},
      {"Eltwise", "1 2 2 -1", {Noise(2, c, h, 1), Noise(2, 1, 1, w, 2)}, {}},
      {"Concat", "", {x, y}, {}},
      {"Concat", "", {x, y}, {}, "", R"({"axis": 2})"},
      {"Concat", "", {x, y}, {}, "", R"({"axis": 3})"},
      {"PixelShuffle", "2", {x}, {}},
      {"NearestUnsampling", "2", {x}, {}},
      {"NearestUnsampling", "3", {x}, {}},
      {"NearestUnsampling", "", {x}, {}, "", R"({"stride_h": 3, "stride_w": 2})"},
  };
  for (const char* operation : {"0", "1", "2", "3"}) rows.push_back({"ESF", operation, {x}, {}});
  // One value for each channel, one plane for all channels, one row and one column. Each stands
  // once as the second and once as the first input; with the factors 2 and -1, inputs in the wrong
  // order would change the result.
  for (const Blob& part :
       {Noise(2, c, 1, 1), Noise(2, 1, h, w), Noise(2, c, 1, w), Noise(2, c, h, 1)}) {
    rows.push_back({"Eltwise", "1 2 2 -1", {y, part}, {}});
    rows.push_back({"Eltwise", "1 2 2 -1", {part, y}, {}});
  }
  return rows;
}

TEST_F(AvxPointwise, AgreeWithThePlainLayersAtEveryKindOfRowEnd) {
  // Below, at and just beyond one vector of 8 floats, and one beyond two of them.
  for (const int width : {1, 7, 8, 9, 17}) {
    // Single columns are taken in pieces of 64.
    for (const LayerCase& row : LayersAt(4, width == 1 ? 19 : 3, width)) {
      SCOPED_TRACE(row.type + " " + row.params + row.json + ", width " + std::to_string(width));
      // Taken once, outside the loop over vector types, as the plain result does not depend on
      // them.
      const Blob plain = OutputOf(row, ZEMRUNNINGMODE_C);
      WithEachVectorType([&](const char* name) {
        SCOPED_TRACE(name);
        ExpectBlob(plain, OutputOf(row, ZEMRUNNINGMODE_AVX), 3e-7);
      });
    }
  }
}

// A build with the address sanitizer fails those that write nevertheless.
TEST_F(AvxPointwise, WriteNothingInRowsWithoutColumns) {
  // Some other inputs still have columns, such as the alpha of ImgFusion with 9. Only the return
  // codes are compared, since there may be no output to look at.
  for (const LayerCase& row : LayersAt(4, 3, 0)) {
    EXPECT_EQ(TryLayer(row, ZEMRUNNINGMODE_C), TryLayer(row, ZEMRUNNINGMODE_AVX))
        << row.type << " " << row.params << row.json;
  }
}

TEST_F(AvxPointwise, GiveTheSameBitsInBandsAndWithEightLanes) {
  for (const auto& rows : {LayersAt(4, 131, 89), LayersAt(4, 1337, 1)}) {
    for (const LayerCase& row : rows) {
      SCOPED_TRACE(row.type + " " + row.params + row.json);
      const Blob in_bands = OutputOf(row, ZEMRUNNINGMODE_AVX, 3);
      // Must stay below the run in bands: that one may take 16 lanes, this one may not. Set
      // earlier, it would leave two results of eight lanes and compare bands alone.
      const RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
      ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_AVX), in_bands, 0);
    }
  }
}

TEST_F(AvxPointwise, AtTheEndsOfTheirRanges) {
  // With slope 0 a NaN becomes 0, and Clip turns it into its minimum, but with slope 0.5 it stays
  // NaN. The sigmoid of -200 is near 1e-87, too small for a float, so 0 is expected, and that of
  // 50 rounds to 1.
  const Blob ends = Row({NAN, -INFINITY, -200, 0, 50, INFINITY});
  const Blob front = Noise(1, 3, 2, 9), back = Noise(1, 3, 2, 9, 2);
  const auto all = [](float alpha) { return Blob{1, 1, 2, 9, std::vector(18, alpha)}; };
  const std::vector<LayerCase> rows = {
      {"ReLU", "0", {ends}, {Row({0, 0, 0, 0, 50, INFINITY})}},
      {"ReLU", "0.5", {ends}, {Row({NAN, -INFINITY, -100, 0, 50, INFINITY})}},
      {"ReLUX", "6", {ends}, {Row({0, 0, 0, 0, 6, 6})}},
      {"Clip", "-1 6", {ends}, {Row({-1, -1, -1, 0, 6, 6})}},
      {"Sigmoid", "", {ends}, {Row({NAN, 0, 0, 0.5, 1, 1})}},
      {"Tanh", "0 0 0", {ends}, {Row({NAN, -1, -1, 0, 1, 1})}},
      {"ESF", "3", {Row({NAN, -1, 0, 1, INFINITY})}, {Row({NAN, NAN, -INFINITY, 0, INFINITY})}},
      {"ImgFusion", "", {front, back, all(255)}, {front}},
      {"ImgFusion", "", {front, back, all(0)}, {back}},
  };
  WithEachVectorType([&](const char* name) {
    for (const LayerCase& row : rows) {
      SCOPED_TRACE(row.type + " " + row.params + ", " + name);
      ExpectBlob(row.outputs[0], OutputOf(row, ZEMRUNNINGMODE_AVX), 1e-37);
    }
  });
}

TEST_F(AvxPointwise, HardFunctionsHaveThePlainLayersBits) {
  Blob in = Noise(1, 1, 5, 29);
  // Takes the noise beyond -3 and 3, where the hard functions bend.
  for (float& value : in.values) value *= 5;
  const float ends[] = {NAN, -INFINITY, INFINITY, -0.0f, 0, -3, 3, -1e-40f, -3e38f, 3e38f};
  // Each of the ten special values comes four times, always with two ordinary neighbours behind
  // it; the last one goes to place 117 of 145.
  for (int i = 0; i < 40; ++i) in.values[3 * i] = ends[i % 10];
  for (const char* type : {"HSigmoid", "HSwish"}) {
    const LayerCase row = {type, "", {in}, {}};
    const Blob plain = OutputOf(row, ZEMRUNNINGMODE_C);
    WithEachVectorType([&](const char* name) {
      // Compares bytes instead of numbers, so -0 and 0 count as different and a NaN must have the
      // same bits.
      EXPECT_EQ(Floats(plain.values), Floats(OutputOf(row, ZEMRUNNINGMODE_AVX).values))
          << type << ", " << name;
    });
  }
}

TEST_F(AvxPointwise, LargeAnglesKeepTheirDigitsInEveryLane) {
  Blob angles = Noise(1, 1, 16, 16);
  const float large[] = {1e6, -1e9, 49'999, 3e38, INFINITY};
  // Steps of 17 in a 16 x 16 plane follow the diagonal, so each column gets one large angle, with
  // small ones beside it in the same row.
  for (int i = 0; i < 16; ++i) angles.values[17 * i] = large[i % 5];
  Blob cosines = angles, sines = angles;
  // Doubles keep the reference exact enough for angles such as 1e9. The cosine and sine of
  // infinity are NaN.
  for (float& value : cosines.values) value = std::cos(double{value});
  for (float& value : sines.values) value = std::sin(double{value});
  CheckLayers({{"ESF", "0", {angles}, {cosines}}, {"ESF", "1", {angles}, {sines}}});
}

TEST_F(AvxPointwise, TanhIsExactWhereItMayNotApproximate) {
  // Without the key, a small difference from the plain layer is allowed; with it the tolerance is
  // 0.
  const LayerCase row = {"Tanh", "", {Noise(1, 2, 3, 17)}, {}, "", R"({"approximate": false})"};
  ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_C), OutputOf(row, ZEMRUNNINGMODE_AVX), 0);
}

TEST_F(AvxPointwise, RefuseUnderTheirOwnNames) {
  const Blob x = Noise(1, 2, 3, 4);
  // What a refused row must return, and two pieces of text that its log must hold. TorchBn is
  // expected to report under the tag of Scale. The CplxBN row has the 12 weights of 4 channels
  // while its input has 2.
  const struct {
    LayerCase row;
    ZEMErrorCode_ code;
    const char* tag;
    const char* text;
  } cases[] = {
      {{"Eltwise", "1 0", {x, Noise(1, 2, 1, 4), x}, {}},
       ZEM_NOT_SUPPORTED,
       "zem.ZEMEltwiseAVX",
       "AVX eltwise not support boradcast more than two tenser, tensor[1]:[2,1,4]"},
      {{"Eltwise", "1 0", {x, Noise(1, 2, 2, 4)}, {}},
       ZEM_NOT_SUPPORTED,
       "zem.ZEMEltwiseAVX",
       "[2,2,4] != [2,3,4]"},
      {{"ESF", "4", {x}, {}}, ZEM_NOT_SUPPORTED, "zem.ZEMESFAVX", "not support op_type[4]."},
      {{"ImgFusion", "", {x, x, x}, {}},
       ZEM_NOT_SUPPORTED,
       "zem.ZEMImgFusionAVX",
       "3 channel get 2"},
      {{"CplxBN", "", {x}, {}, Floats(std::vector(12, 1.0f)), R"({"middle_num": 2})"},
       ZEM_FAILED,
       "zem.ZEMCplxBNAVX",
       "2 channels"},
      {{"TorchBn", "1 0", {x}, {}, Floats({0, 1})},
       ZEM_FAILED,
       "zem.ZEMScaleAVX",
       "input:[1,2,3,4]"},
  };
  for (const auto& c : cases) {
    // A new log for each case, so that a line of an earlier case cannot satisfy this one.
    const LogLines log;
    EXPECT_EQ(c.code, TryLayer(c.row, ZEMRUNNINGMODE_AVX)) << c.text;
    EXPECT_TRUE(log.Has(c.tag) && log.Has(c.text)) << c.text;
  }
}

}  // namespace
}  // namespace zem::test
