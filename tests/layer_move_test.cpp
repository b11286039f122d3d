// Layers that give their input's elements new places.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "tests/net_harness.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/layers/cpu/zempermute.h"
#include "zem/layers/cpu/zemsplit.h"

namespace zem::test {
namespace {

// A position in a blob. It serves both for a place in the output and for the input place its
// element comes from.
struct Place {
  int b, ch, y, x;
};

float At(const Blob& blob, const Place& p) {
  // Batch, channel, row, column, with the column moving fastest. In a blob of 2 x 12 x 5 x 13, the
  // place {1, 2, 0, 3} is ((1 * 12 + 2) * 5 + 0) * 13 + 3 = 913. The place isn't checked, so a
  // rule has to stay inside the input.
  return blob.values[((p.b * blob.c + p.ch) * blob.h + p.y) * blob.w + p.x];
}

// A blob of the given size whose elements come from where `source` says.
Blob Moved(const Blob& in, int n, int c, int h, int w, std::function<Place(Place)> source) {
  Blob out = {n, c, h, w, {}};
  for (int b = 0; b < n; ++b) {
    for (int ch = 0; ch < c; ++ch) {
      for (int y = 0; y < h; ++y) {
        // The loops run in storage order, so appending puts each element where it belongs. The
        // rule is asked with the output's place and answers with the input's.
        for (int x = 0; x < w; ++x) out.values.push_back(At(in, source({b, ch, y, x})));
      }
    }
  }
  return out;
}

TEST(MovingLayers, TakeTheRightElements) {
  // Shuffle sees two groups of three channels, 0 1 2 and 3 4 5, and takes one from each in turn.
  const Blob six = {1, 6, 1, 1, {0, 1, 2, 3, 4, 5}};
  // Permute's text gives the sources of width, height and channel in that order, where 0 is the
  // channel, 1 the height and 2 the width of the input. In the first case output channel 0 is
  // therefore column 0 of all input channels: 1, 3, 5.
  const Blob box = {1, 3, 1, 2, {1, 2, 3, 4, 5, 6}};
  // With split_repeat each element is doubled in place along the width, 1 1 2 2 rather than 1 2 1
  // 2, yet the channels still repeat as a block. Gather reads only the first element of each index
  // channel, so the nines don't matter, and 1.9 counts as 1.
  CheckLayers({
      {"Shuffle", "2", {six}, {{1, 6, 1, 1, {0, 3, 1, 4, 2, 5}}}, "", R"({"group": 2})"},
      {"PixelShuffle", "2", {{1, 4, 1, 1, {1, 2, 3, 4}}}, {{1, 1, 2, 2, {1, 2, 3, 4}}}},
      // Width from height, height from channel, channel from width.
      {"Permute", "1 0 2", {box}, {{1, 2, 3, 1, {1, 3, 5, 2, 4, 6}}}},
      {"Permute",
       "",
       {box},
       {{1, 2, 1, 3, {1, 3, 5, 2, 4, 6}}},
       "",
       R"({"c_dim": 2, "h_dim": 1, "w_dim": 0})"},
      // An axis that nobody takes stays at 0; of two that take the same, channels come first.
      {"Permute", "0 1 0", {box}, {{1, 3, 1, 3, {1, 1, 1, 3, 3, 3, 5, 5, 5}}}},
      {"Repeat",
       "",
       {{1, 1, 1, 2, {1, 2}}},
       {{1, 1, 1, 4, {1, 2, 1, 2}}},
       "",
       R"({"repeat_param": [1, 1, 1, 2]})"},
      {"Repeat",
       "",
       {{1, 2, 1, 2, {1, 2, 3, 4}}},
       {{1, 4, 1, 4, {1, 1, 2, 2, 3, 3, 4, 4, 1, 1, 2, 2, 3, 3, 4, 4}}},
       "",
       R"({"repeat_param": [1, 2, 1, 2], "split_repeat": true})"},
      {"Gather",
       "",
       {{1, 3, 1, 1, {10, 20, 30}}, {1, 2, 1, 2, {2, 9, 1.9, 9}}},
       {{1, 2, 1, 1, {30, 20}}}},
  });
}

TEST(MovingLayers, KeepToTheirRuleInAnySize) {
  const Blob in = Noise(2, 12, 5, 13);
  // The same 780 elements per batch: 4 * 3 * 65 equals 12 * 5 * 13. Reshape changes sizes and
  // leaves the order of the values alone.
  const Blob flat = {2, 4, 3, 65, in.values};
  const Blob few = Noise(2, 5, 3, 7);  // in a row they fit a texture at the second size too
  // Small itself, but with very long results: 13 columns become 611 at a stride of 47, and 78000
  // at a magnification of 6000.
  const Blob pair = Noise(1, 1, 2, 13);
  const Blob deep = Noise(2, 37, 3, 9);
  // Builds the expected output from the given size and rule, so each row below states its layer's
  // rule a second time, independently of the layer.
  const auto row = [](const char* type, const char* params, const char* json, const Blob& in, int n,
                      int c, int h, int w, std::function<Place(Place)> source) {
    return LayerCase{type, params, {in}, {Moved(in, n, c, h, w, source)}, "", json};
  };
  // In Slice, negative bounds count from the back and an end of 0 means up to the end: -9 to 8 on
  // a width of 13 is 4 to 8. A Fetch count of -1 takes all channels from the start on, here 10 and
  // 11. Shuffle with 3 groups of 4 channels puts input channel 4 in output channel 1.
  CheckLayers({
      row("Slice", "1 3", R"({"start": 1, "end": 3})", in, 2, 2, 5, 13,
          [](Place p) { return Place(p.b, p.ch + 1, p.y, p.x); }),
      row("Slice", "", R"({"start": -1, "end": 0, "axis": 0})", in, 1, 12, 5, 13,
          [](Place p) { return Place(1, p.ch, p.y, p.x); }),
      row("Slice", "", R"({"start": 1, "end": -1, "axis": 2})", in, 2, 12, 3, 13,
          [](Place p) { return Place(p.b, p.ch, p.y + 1, p.x); }),
      row("Slice", "", R"({"start": -9, "end": 8, "axis": 3})", in, 2, 12, 5, 4,
          [](Place p) { return Place(p.b, p.ch, p.y, p.x + 4); }),
      row("Fetch", "2 3", R"({"start": 2, "fetch_cnt": 3})", in, 2, 3, 5, 13,
          [](Place p) { return Place(p.b, p.ch + 2, p.y, p.x); }),
      row("Fetch", "10 -1", "", in, 2, 2, 5, 13,
          [](Place p) { return Place(p.b, p.ch + 10, p.y, p.x); }),
      row("Permute", "0 2 1", "", deep, 2, 3, 9, 37,
          [](Place p) { return Place(p.b, p.x, p.ch, p.y); }),
      row("Permute", "0 1 2", "", deep, 2, 9, 3, 37,
          [](Place p) { return Place(p.b, p.x, p.y, p.ch); }),
      row("Shuffle", "3", "", in, 2, 12, 5, 13,
          [](Place p) { return Place(p.b, p.ch % 3 * 4 + p.ch / 3, p.y, p.x); }),
      row("PixelShuffle", "2", R"({"group": 2, "platform": "cpu"})", in, 2, 3, 10, 26,
          [](Place p) { return Place(p.b, p.ch * 4 + p.y % 2 * 2 + p.x % 2, p.y / 2, p.x / 2); }),
      row("Repeat", "", R"({"repeat_param": [1, 2, 3, 2]})", in, 2, 24, 15, 26,
          [](Place p) { return Place(p.b, p.ch % 12, p.y % 5, p.x % 13); }),
      row("NearestUnsampling", "2", R"({"stride_h": 2, "stride_w": 2})", in, 2, 12, 10, 26,
          [](Place p) { return Place(p.b, p.ch, p.y / 2, p.x / 2); }),
      row("NearestUnsampling", "", R"({"stride_h": 41, "stride_w": 47})", pair, 1, 1, 82, 611,
          [](Place p) { return Place(0, 0, p.y / 41, p.x / 47); }),
      row("Stretch2d", "", R"({"magnification": 6000})", pair, 1, 1, 2, 78000,
          [](Place p) { return Place(0, 0, p.y, p.x / 6000); }),
      {"Reshape", "65 3 4", {in}, {flat}, "", R"({"w": -1, "h": 3, "c": 4})"},
      {"Reshape", "", {flat}, {in}, "", R"({"n": 0, "w": 13, "h": 5, "c": -1})"},
      {"Reshape",
       "",
       {few},
       {{1, 1, 1, 210, few.values}},
       "",
       R"({"n": 1, "w": -1, "h": 1, "c": 1})"},
  });
}

TEST(MovingLayers, GatherFromTheWeightsFile) {
  // Shaped as 2 channels of 4 x 3, so channel 1 begins at element 12.
  const std::vector<float> data = Noise(1, 1, 1, 24).values;
  const std::vector<float> second(data.begin() + 12, data.end());
  const std::string data_keys = R"("data_use_weight": true, "data_weight_len": 24,
                               "data_weight_shape": [1, 2, 4, 3], )";
  const std::string index_keys = R"("idx_use_weight": true, "idx_weight_len": 2,
                                "idx_weight_shape": [2, 1, 1, 1], "axis": 1})";
  // Two batches with one index each: batch 0 takes channel 2 and batch 1 takes channel 1, which
  // the rule below writes as 2 - p.b.
  const Blob input = Noise(2, 3, 2, 5);
  // When the data comes from the file, the layer's input is the index. When both do, the data
  // comes first and the indices after it. That data has a single batch, so only the first index is
  // used, and neither the 7 nor the input's 0 has an effect.
  CheckLayers({
      {"Gather",
       "",
       {{1, 1, 1, 1, {1}}},
       {{1, 1, 4, 3, second}},
       Floats(data),
       "{" + data_keys + R"("idx_use_weight": false, "axis": 1})"},
      {"Gather",
       "",
       {input},
       {Moved(input, 2, 1, 2, 5, [](Place p) { return Place(p.b, 2 - p.b, p.y, p.x); })},
       Floats({2, 1}),
       R"({"data_use_weight": false, )" + index_keys},
      {"Gather",
       "",
       {{1, 1, 1, 1, {0}}},
       {{1, 1, 4, 3, second}},
       Floats(data) + Floats({1, 7}),
       "{" + data_keys + index_keys},
  });
}

TEST(MovingLayers, RefuseWhatDoesNotFit) {
  // Six channels of 4 x 5, 120 elements. Hence Shuffle can't make 4 groups, PixelShuffle lacks a
  // multiple of 4 channels, and Reshape can't get 120 out of 5 * 4 * 5 or find a whole number for
  // 5 * 7 * -1. Two unknown sizes get a code of their own.
  const Blob in = Noise(1, 6, 4, 5);
  const Blob three = {1, 3, 1, 1, {1, 2, 3}};
  // With three channels the valid indices are 0 to 2. NAN and 1e30 have no int value, and
  // converting them would be undefined in C++, so they have to be refused as floats.
  const auto gather = [&](float index) {
    return LayerCase{"Gather", "", {three, {1, 1, 1, 1, {index}}}, {}};
  };
  const struct {
    LayerCase layer;
    ZEMErrorCode_ code;
  } cases[] = {
      // Parameters that can't be right.
      {{"Slice", "1", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Slice", "1 2 3", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Slice", "", {in}, {}, "", R"({"start": 1})"}, ZEM_PARAM_FAILED},
      {{"Fetch", "-1 2", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Fetch", "0 -2", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Permute", "0 1 3", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Shuffle", "0", {in}, {}}, ZEM_PARAM_FAILED},
      {{"PixelShuffle", "2 2", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Reshape", "1 1", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Repeat", "1 1 1 2", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Repeat", "", {in}, {}, "", R"({"repeat_param": [2, 1, 1, 1]})"}, ZEM_PARAM_FAILED},
      {{"Repeat", "", {in}, {}, "", R"({"repeat_param": [1, 1, 1]})"}, ZEM_PARAM_FAILED},
      {{"Repeat", "", {in}, {}, "", R"({"repeat_param": 2})"}, ZEM_PARAM_FAILED},
      {{"NearestUnsampling", "0", {in}, {}}, ZEM_PARAM_FAILED},
      {{"NearestUnsampling", "", {in}, {}, "", R"({"stride_h": 2})"}, ZEM_PARAM_FAILED},
      {{"Stretch2d", "2 2", {in}, {}}, ZEM_PARAM_FAILED},
      {{"Stretch2d", "", {in}, {}, "", R"({"magnification": -1})"}, ZEM_PARAM_FAILED},
      {{"Gather", "", {in}, {}}, ZEM_PARAM_FAILED},  // text: no index
      {{"Gather",
        "",
        {in, in},
        {},
        "",
        R"({"data_use_weight": false, "idx_use_weight": false, "axis": 0})"},
       ZEM_PARAM_FAILED},
      {{"Gather",
        "",
        {in},
        {},
        Floats({0}),
        R"({"data_use_weight": false, "idx_use_weight": true, "idx_weight_len": 1,
            "idx_weight_shape": [1, 2, 1, 1], "axis": 1})"},
       ZEM_PARAM_FAILED},
      // Inputs of another size than the parameters need.
      {{"Slice", "3 3", {in}, {}}, ZEM_FAILED},
      {{"Slice", "3 7", {in}, {}}, ZEM_FAILED},
      {{"Slice", "-7 0", {in}, {}}, ZEM_FAILED},
      {{"Slice", "", {in}, {}, "", R"({"start": 0, "end": 1, "axis": 4})"}, ZEM_INVALID_ARGUMENT},
      {{"Fetch", "5 2", {in}, {}}, ZEM_FAILED},
      {{"Fetch", "7 -1", {in}, {}}, ZEM_FAILED},
      {{"Permute", "1 1 1", {{1, 0, 4, 5, {}}}, {}}, ZEM_FAILED},
      {{"Shuffle", "4", {in}, {}}, ZEM_FAILED},
      {{"PixelShuffle", "2", {in}, {}}, ZEM_FAILED},
      {{"Reshape", "5 4 5", {in}, {}}, ZEM_FAILED},
      {{"Reshape", "5 7 -1", {in}, {}}, ZEM_FAILED},
      {{"Reshape", "5 4 0", {in}, {}}, ZEM_FAILED},
      {{"Reshape", "-1 -1 6", {in}, {}}, ZEM_INVALID_ARGUMENT},
      {{"NearestUnsampling", "2147483647", {in}, {}}, ZEM_FAILED},
      {gather(3), ZEM_FAILED},
      {gather(-1), ZEM_FAILED},
      {gather(NAN), ZEM_FAILED},
      {gather(1e30f), ZEM_FAILED},
      {{"Gather", "", {Noise(2, 3, 1, 1), {1, 1, 1, 1, {0}}}, {}}, ZEM_FAILED},
  };
  // Collects the lines of all cases together. The counts after the loop rely on just one case
  // causing each message, so a new case with the same mistake would change them.
  const LogLines log;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.layer.type + " " + c.layer.params + c.layer.json);
    EXPECT_EQ(c.code, TryLayer(c.layer));
  }
  EXPECT_EQ(1, log.Count("param_tokens.size() is 3"));      // Slice
  EXPECT_EQ(1, log.Count("the param_tokens.size() is 2"));  // PixelShuffle
}

// 1.9 becomes 1, and -0.9 becomes 0 and is valid, although -1 is refused.
TEST(MovingLayers, GatherCutsAnIndexTowardsZero) {
  CheckLayers({{"Gather",
                "",
                {{1, 2, 1, 1, {5, 7}}, {1, 2, 1, 1, {1.9f, -0.9f}}},
                {{1, 2, 1, 1, {7, 5}}}}});
}

TEST(MovingLayers, FillFurtherOutputsWithZeros) {
  const Blob in = {1, 2, 1, 1, {5, 7}};
  std::vector<LayerCase> rows = {
      {"Reshape", "2 1 1", {in}, {{1, 1, 1, 2, {5, 7}}}},
      {"Concat", "", {in, in}, {{1, 4, 1, 1, {5, 7, 5, 7}}}},
      {"Fetch", "1 1", {in}, {{1, 1, 1, 1, {7}}}},
      {"NearestUnsampling", "2", {in}, {{1, 2, 2, 2, {5, 5, 5, 5, 7, 7, 7, 7}}}},
      {"Permute", "0 1 2", {in}, {{1, 1, 1, 2, {5, 7}}}},
      {"Shuffle", "2", {in}, {in}},
      {"Repeat", "", {in}, {{1, 2, 1, 2, {5, 5, 7, 7}}}, "", R"({"repeat_param": [1, 1, 1, 2]})"},
  };
  for (LayerCase& row : rows) {
    SCOPED_TRACE(row.type);
    // Further outputs have the size of the first, so its shape is reused and only the values are
    // cleared.
    Blob zeros = row.outputs[0];
    zeros.values.assign(zeros.values.size(), 0);
    // Keeps the real output in front and adds two blobs of zeros behind it.
    row.outputs.resize(3, zeros);

    Net unread = NetOf(row);
    // The layer still has three outputs, but the net now hands out only the first. The result has
    // to be right even if nobody asks for the others.
    unread.outputs.resize(1);
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(unread, row.inputs, outputs));
    ExpectBlob(row.outputs[0], outputs[0], 0);
  }
  CheckLayers(rows);
}

TEST(MovingLayers, SomeRefuseAFurtherOutput) {
  const Blob in = Noise(1, 2, 1, 1);
  // The second expected blob only makes the layer have two outputs. Its values don't matter, since
  // just the code is compared.
  const LayerCase rows[] = {
      {"Slice", "0 1", {in}, {in, in}},
      {"Stretch2d", "", {in}, {in, in}, "", R"({"magnification": 2})"},
      {"Gather", "", {in, {1, 1, 1, 1, {0}}}, {in, in}},
  };
  for (const LayerCase& row : rows) EXPECT_EQ(ZEM_FAILED, TryLayer(row)) << row.type;
}

// Where other layers own them, no loader has seen their parameters.
TEST(MovingLayers, RefuseWhatAnOwnerSetWrongly) {
  ZEMPermute permute;
  // The valid axes are 0 to 2. A loader answers a 3 with ZEM_PARAM_FAILED; here the size
  // calculation itself has to notice it, and it answers ZEM_FAILED.
  permute.set_c_dim(3);
  ZEMBlobDimension_ dim;
  EXPECT_EQ(ZEM_FAILED, permute.GetOutputblobDimension(0, dim, {MakeTensor(1, 2, 3, 4)}));
}

TEST(MovingLayers, SplitSharesItsInputsMemory) {
  const Resource resource;
  std::vector<std::shared_ptr<ZEMTensor>> inputs = {MakeTensor(1, 1, 2, 3)};
  // One output begins with another size and has to take over the input's. The other is the input
  // tensor itself, which has to survive being its own output.
  std::vector<std::shared_ptr<ZEMTensor>> outputs = {MakeTensor(1, 1, 1, 1), inputs[0]};
  // Gives the input a buffer first, so that there is one to share and to read below.
  inputs[0]->GenerateData(resource.rt(), ZEM_FP32, false, false);
  ASSERT_EQ(ZEM_OK, ZEMSplit().Forward(resource.rt(), false, inputs, outputs));
  for (const auto& output : outputs) {
    std::shared_ptr<ZEMBuff> in;
    std::shared_ptr<ZEMBuff> out;
    EXPECT_EQ(ZEM_OK, inputs[0]->GetDataBuff2Read(ZEM_FP32, in));
    EXPECT_EQ(ZEM_OK, output->GetDataBuff2Read(ZEM_FP32, out));
    // Compares the pointers, not the contents: a copy with equal values would fail.
    EXPECT_EQ(in, out);
    EXPECT_EQ(3, output->w());
  }
}

}  // namespace
}  // namespace zem::test
