/*
 * Checks the Pad layer: constant and reflected borders, and the cached mode, in which the border
 * on top or at the left holds the end of the previous request. Json builds the parameters for the
 * single rows as well as for the net that is run as a stream. That stream test needs its pieces in
 * order and one engine for the four of them.
 */
#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// Only the four sides count.
std::string Json(int top, int left, int bottom, int right, const std::string& more = "") {
  const auto key = [](const char* name, int value) {
    return "\"" + std::string(name) + "\": " + std::to_string(value) + ", ";
  };
  // The batch and channel entries are not zero, yet the expected shapes keep both sizes, which
  // shows that they are ignored. `more` must start with a comma, as it follows the last entry.
  return "{" + key("PadOnNBegin", 3) + key("PadOnCBegin", -3) + key("PadOnHBegin", top) +
         key("PadOnWBegin", left) + key("PadOnNEnd", 1) + key("PadOnCEnd", 2) +
         key("PadOnHEnd", bottom) + key("PadOnWEnd", right) + "\"ConstantValue\": 7" + more + "}";
}

TEST(PadLayer, AddsABorder) {
  const Blob row = {1, 1, 1, 3, {1, 2, 3}};
  const Blob planes = {2, 1, 2, 1, {1, 2, 3, 4}};
  const std::string reflect = R"(, "PadMode": 1)";
  const std::string cached = R"(, "CacheMode": 1)";
  std::vector<LayerCase> rows = {
      {"Pad", "", {row}, {{1, 1, 1, 7, {3, 2, 1, 2, 3, 2, 1}}}, "", Json(0, 2, 0, 2, reflect)},
      {"Pad", "", {row}, {{1, 1, 2, 4, {7, 1, 2, 3, 7, 7, 7, 7}}}, "", Json(0, 1, 1, 0)},
      {"Pad", "", {planes}, {{2, 1, 3, 1, {7, 1, 2, 7, 3, 4}}}, "", Json(1, 0, 0, 0)},
      // Without a side that a stream could continue, the border is a plain one.
      {"Pad", "", {row}, {{1, 1, 1, 4, {1, 2, 3, 7}}}, "", Json(0, 0, 0, 1, cached)},
  };
  // This must run before the cached row is added, because that row gets no exception for this
  // mode.
  for (LayerCase& plain : rows) {
    plain.otherwise.push_back({{ZEMRUNNINGMODE_FMA_NC8HWC8_FP32}, ZEM_NO_KERNEL});
  }
  // After the stream was cleared it begins with zeros again.
  rows.push_back({"Pad", "", {row}, {{1, 1, 1, 5, {0, 0, 1, 2, 3}}}, "", Json(0, 2, 0, 0, cached)});
  CheckLayers(rows);
}

TEST(PadLayer, CarriesAStreamFromRequestToRequest) {
  const std::string text = R"({"layer_cnt": 2, "layer_info": [
      {"layer_type": "Input", "layer_name": "i", "input_blob_cnt": 0, "output_blob_cnt": 1,
       "input_blobs": [], "output_blobs": ["in"]},
      {"layer_type": "Pad", "layer_name": "p", "input_blob_cnt": 1, "output_blob_cnt": 1,
       "input_blobs": ["in"], "output_blobs": ["out"], "layer_param": )" +
                           Json(2, 0, 0, 0, R"(, "CacheMode": 1)") + "}]}";
  const Blob pieces[] = {
      {1, 1, 2, 1, {1, 2}}, {1, 1, 2, 1, {3, 4}}, {1, 1, 2, 1, {5, 6}}, {1, 1, 2, 1, {7, 8}}};
  // Each output is the last two rows of the stream so far, followed by the new piece. The first
  // request has zeros there and not the ConstantValue of 7.
  const std::vector<float> expected[] = {{0, 0, 1, 2}, {1, 2, 3, 4}, {3, 4, 5, 6}, {5, 6, 7, 8}};
  const Context ctx;
  // The second engine gets the net of the first.
  for (int run = 0; run < 2; ++run) {
    Engine engine(ctx, {text, {"in"}, {"out"}}, {pieces[0]});
    for (int i = 0; i < 4; ++i) {
      std::vector<Blob> outputs;
      ASSERT_EQ(ZEM_OK, engine.Run({pieces[i]}, outputs));
      ExpectBlob({1, 1, 4, 1, expected[i]}, outputs[0], 0);
    }
  }
}

TEST(PadLayer, RefusesWhatDoesNotFit) {
  // A reflected border does not repeat the edge value, so a width of 3 can give at most 2 columns
  // and 3 are refused. INT32_MAX plus the width of 3 does not fit in an int32. A cached border may
  // lie on top or at the left, but not on both.
  const struct {
    std::string json;
    ZEMErrorCode_ code;
  } cases[] = {
      {Json(0, 0, -1, 0), ZEM_PARAM_FAILED},
      {Json(1, 1, 0, 0, R"(, "CacheMode": 1)"), ZEM_PARAM_FAILED},
      {Json(1, 0, 0, 0, R"(, "PadMode": 2)"), ZEM_NO_KERNEL},
      {Json(0, 3, 0, 0, R"(, "PadMode": 1)"), ZEM_FAILED},
      {Json(0, INT32_MAX, 0, 0), ZEM_FAILED},
      {R"({"PadOnNBegin": 0})", ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Pad", "", {Noise(1, 1, 3, 3)}, {}, "", c.json})) << c.json;
  }
  const LogLines log;
  EXPECT_EQ(ZEM_PARAM_FAILED, TryLayer({"Pad", "0 0 1 1 0 0 0 0 0", {Noise(1, 1, 3, 3)}, {}}));
  EXPECT_TRUE(log.Has("this layer only support on json file!"));
}

}  // namespace
}  // namespace zem::test
