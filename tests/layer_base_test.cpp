/*
 * Checks the behaviour that layers inherit from ZEMLayer, and the ParamReader that turns a
 * parameter list into fields. The LayerBase tests call a bare layer without an engine: blob names,
 * scale tables and weights go in through the loaders, and accessors or OpenLayer show what was
 * stored. Two later tests go through the output dimension, which TwoOutputs overrides, to memory
 * counts and buffers. The ParamReader tests send token lists and JSON through one shared template,
 * so both sources are compared in the same printed form.
 */
#include "zem/net/zemlayer.h"

#include <sstream>

#include <gmock/gmock.h>
#include <json/json.h>

#include "net/json_document.h"
#include "net/param_reader.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"

namespace zem {
namespace {

using test::LogLines;
using testing::ElementsAre;
using testing::IsEmpty;

Json::Value Json(const std::string& text) {
  std::istringstream stream(text);
  Json::Value root;
  // EXPECT and not ASSERT, because ASSERT returns without a value and can't stand in a function
  // that has a result. A text that doesn't parse fails the test, but the caller still gets a root
  // to go on with.
  EXPECT_TRUE(ReadJson(stream, root)) << text;
  return root;
}

// Opens what only subclasses see.
struct OpenLayer : ZEMLayer {
  std::vector<float> weight_scales() const { return weight_scale_; }
  using ZEMLayer::ReadWeights;
  using ZEMLayer::weight_int8_zero_point_;
  using ZEMLayer::weight_uint8_zero_point_;
};

// A load takes its tokens off the front of the list, so each row also says how many stay. The
// first two are the input and output counts, followed by that many names. "2", "1", "a", "b"
// promises three names but has two, and both stay in the list. After -1 three tokens stay, because
// that count ends the load before the second one is taken. Two counts of 2147483647 would overflow
// a 32-bit sum.
TEST(LayerBase, ReadsBlobListsFromTokens) {
  const struct {
    std::list<std::string> tokens;
    ZEMErrorCode_ code;
    size_t left;
  } cases[] = {
      {{"1", "1", "a", "b"}, ZEM_OK, 0},
      {{"1", "1", "a", "b", "7", "0.5"}, ZEM_OK, 2},
      {{"x", "0", "7"}, ZEM_OK, 1},
      {{}, ZEM_PARAM_FAILED, 0},
      {{"1"}, ZEM_PARAM_FAILED, 0},
      {{"2", "1", "a", "b"}, ZEM_PARAM_FAILED, 2},
      {{"-1", "2", "a", "b"}, ZEM_PARAM_FAILED, 3},
      {{"2147483647", "2147483647", "a"}, ZEM_PARAM_FAILED, 1},
      {{"99999999999999999999", "0", "a"}, ZEM_PARAM_FAILED, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.tokens));
    ZEMLayer layer;
    std::list<std::string> tokens = c.tokens;
    EXPECT_EQ(layer.LoadParam(tokens, false), c.code);
    EXPECT_EQ(tokens.size(), c.left);
  }

  // With true the blob lists are skipped: the call succeeds and leaves all five tokens, so the
  // same list can then be loaded with false.
  ZEMLayer layer;
  std::list<std::string> tokens = {"2", "1", "a", "b", "c"};
  EXPECT_EQ(layer.LoadParam(tokens, true), ZEM_OK);
  EXPECT_EQ(tokens.size(), 5u);
  EXPECT_EQ(layer.LoadParam(tokens, false), ZEM_OK);
  EXPECT_THAT(layer.input_blobs(), ElementsAre("a", "b"));
  EXPECT_THAT(layer.output_blobs(), ElementsAre("c"));
}

// The count decides how many names are taken: a count of 1 takes one of two, and a count of 3
// fails because there are only two. A failed load must leave the layer without inputs, even when
// some names were there.
TEST(LayerBase, ReadsBlobListsFromJson) {
  const struct {
    const char* text;
    ZEMErrorCode_ code;
    int inputs;
  } cases[] = {
      {"{}", ZEM_OK, 0},
      {R"({"input_blob_cnt": 1, "input_blobs": ["a", "b"]})", ZEM_OK, 1},
      {R"({"input_blob_cnt": 3, "input_blobs": ["a", "b"]})", ZEM_PARAM_FAILED, 0},
      {R"({"input_blob_cnt": 2000000000})", ZEM_PARAM_FAILED, 0},
      {R"({"input_blob_cnt": -1, "input_blobs": ["a"]})", ZEM_PARAM_FAILED, 0},
      {R"({"output_blob_cnt": 1})", ZEM_PARAM_FAILED, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    ZEMLayer layer;
    Json::Value param = Json(c.text);
    EXPECT_EQ(layer.LoadParamJson(param, false), c.code);
    EXPECT_EQ(static_cast<int>(layer.input_blobs().size()), c.inputs);
  }
}

// The short form of LoadTable stores the reciprocals of weight_scale, 1 / 0.5 = 2 and 1 / 4 =
// 0.25, and leaves output_scale empty. The long form stores both lists as they stand, and its
// weight scales replace the earlier ones instead of joining them.
TEST(LayerBase, ReadsScalesOfBothTableForms) {
  OpenLayer layer;
  layer.set_output_blobs({"a", "b"});
  Json::Value table = Json(R"({"output_scale": [2, 3.5], "weight_scale": [0.5, 4]})");
  ASSERT_EQ(layer.LoadTable(table, false, ""), ZEM_OK);
  EXPECT_THAT(layer.weight_scales(), ElementsAre(2.0f, 0.25f));
  EXPECT_THAT(layer.output_scale(), IsEmpty());

  ASSERT_EQ(layer.LoadTable(table, false, false, true, ""), ZEM_OK);
  EXPECT_THAT(layer.weight_scales(), ElementsAre(0.5f, 4.0f));
  EXPECT_THAT(layer.output_scale(), ElementsAre(2.0f, 3.5f));

  // The layer still has two output blobs, so a table with no output_scale, or with one value, is
  // refused. With dynamic quantization the same tables are accepted.
  LogLines log;
  for (const char* text : {"{}", R"({"output_scale": [2]})"}) {
    Json::Value other = Json(text);
    EXPECT_EQ(layer.LoadTable(other, false, false, true, ""), ZEM_PARAM_FAILED);
    EXPECT_EQ(layer.LoadTable(other, false, /*dynamic_quantization=*/true, true, ""), ZEM_OK);
  }
  EXPECT_TRUE(log.Has("table file found no output_scale"));
  EXPECT_TRUE(log.Has("output_blob num not equal size of table"));
}

// Both loaders read the same table but keep zero points on different ranges. The int8 one
// subtracts 128, so 128 becomes 0, 0 becomes -128 and 255 becomes 127.
TEST(LayerBase, ReadsStaticTables) {
  Json::Value table = Json(R"({
      "input_tensor_qat_scale": [0.5], "input_tensor_qat_zero": [128],
      "output_tensor_qat_scale": [0.25, 2], "output_tensor_qat_zero": [0, 255],
      "weight_qat_scale": [3], "weight_qat_zero": [0, 0]})");
  OpenLayer layer;
  layer.set_input_blobs({"a"});
  layer.set_output_blobs({"b", "c"});
  ASSERT_EQ(layer.LoadTable4StaticQuantization(table, ""), ZEM_OK);
  EXPECT_THAT(layer.input_scale(), ElementsAre(0.5f));
  EXPECT_THAT(layer.output_scale(), ElementsAre(0.25f, 2.0f));
  EXPECT_THAT(layer.input_uint8_zero_point(), ElementsAre(128));
  EXPECT_THAT(layer.output_uint8_zero_point(), ElementsAre(0, 255));
  EXPECT_THAT(layer.weight_scales(), ElementsAre(3.0f));
  EXPECT_THAT(layer.weight_uint8_zero_point_, ElementsAre(0, 0));

  ASSERT_EQ(layer.LoadTableForStaticInt8Quant(table, ""), ZEM_OK);
  EXPECT_THAT(layer.input_int8_zero_point(), ElementsAre(0));
  EXPECT_THAT(layer.output_int8_zero_point(), ElementsAre(-128, 127));

  // A weight zero point of 1 suits the uint8 loader, while the int8 loader refuses it.
  table["weight_qat_zero"][1] = 1;
  EXPECT_EQ(layer.LoadTable4StaticQuantization(table, ""), ZEM_OK);
  EXPECT_EQ(layer.LoadTableForStaticInt8Quant(table, ""), ZEM_TABLE_FAILED);

  // A list that doesn't fit the blobs ends the load; the lists before it count.
  table["input_tensor_qat_scale"][0] = 8;
  table["output_tensor_qat_zero"].append(1);
  LogLines log;
  EXPECT_EQ(layer.LoadTable4StaticQuantization(table, ""), ZEM_TABLE_FAILED);
  EXPECT_TRUE(log.Has("output_zero_point num not equal size of table"));
  // The new 8 is already in place when the zero points are refused, so the old values can't be
  // counted on after a failed load.
  EXPECT_THAT(layer.input_scale(), ElementsAre(8.0f));
}

// The stream holds three floats, or 12 bytes, and a refused count must leave the array null. 1 <<
// 62 is a special case: times 4 bytes it makes 2^64, which wraps to 0 in 64 bits, so a check on
// the product alone would let it through. 1 << 40 doesn't wrap, but would ask for 4 TiB if memory
// were taken before the check.
TEST(LayerBase, ReadsNoMoreWeightsThanThereAre) {
  const float values[] = {1, 2, 3};
  const std::string bytes(reinterpret_cast<const char*>(values), sizeof(values));
  for (const int64_t count : {int64_t{-1}, int64_t{4}, int64_t{1} << 62, int64_t{1} << 40}) {
    std::istringstream stream(bytes);
    std::shared_ptr<float> array;
    LogLines log;
    EXPECT_EQ(OpenLayer::ReadWeights(stream, count, 0, array, "test"), ZEM_MODEL_FILE_FAILED);
    EXPECT_TRUE(log.Has("read bin file, failed, only 12 bytes could be readed"));
    EXPECT_EQ(array, nullptr);
  }
  std::istringstream stream(bytes);
  std::shared_ptr<float> array;
  // These reads follow each other in one stream. The second takes 2 and 3 and asks for two more
  // elements behind them, which must be 0. Then the stream is used up: a count of 0 still succeeds
  // and a count of 1 fails.
  ASSERT_EQ(OpenLayer::ReadWeights(stream, 1, 0, array, "test"), ZEM_OK);
  ASSERT_EQ(OpenLayer::ReadWeights(stream, 2, 2, array, "test"), ZEM_OK);
  EXPECT_THAT(std::vector<float>(array.get(), array.get() + 4), ElementsAre(2, 3, 0, 0));
  EXPECT_EQ(OpenLayer::ReadWeights(stream, 0, 1, array, "test"), ZEM_OK);
  EXPECT_EQ(OpenLayer::ReadWeights(stream, 1, 0, array, "test"), ZEM_MODEL_FILE_FAILED);
}

// Two outputs, the second twice as wide.
struct TwoOutputs : OpenLayer {
  // The base class works out the shape, then the width is multiplied by index + 1. Output 0 keeps
  // w and output 1 gets 2 * w, so code that used one shape for both outputs would be noticed. The
  // base's code is passed on, so its failures still reach the caller.
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override {
    const ZEMErrorCode_ code = ZEMLayer::GetOutputblobDimension(index, dim, inputs);
    dim.w *= index + 1;
    return code;
  }
  using ZEMLayer::GenerateOutputBlobDataForSameShape;
  using ZEMLayer::GenerateOutputBlobDataForSameShapeInplaceMode;
};

TEST(LayerBase, CountsTheMemoryOfItsOutputs) {
  TwoOutputs layer;
  ZEMLayer::Tensors inputs = {test::MakeTensor(1, 2, 3, 8)};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>(), std::make_shared<ZEMTensor>()};
  ZEMCalcResourceRequirement requirement;
  // The 7 is a marker. With true the requirement isn't touched; with false it is overwritten, not
  // added to, by the sum for the two outputs, 8 and 16 wide.
  requirement.cpu_mem_size = 7;
  ASSERT_EQ(layer.GetCalcResourceRequirement(nullptr, inputs, outputs, true, requirement), ZEM_OK);
  EXPECT_EQ(requirement.cpu_mem_size, 7u);
  ASSERT_EQ(layer.GetCalcResourceRequirement(nullptr, inputs, outputs, false, requirement), ZEM_OK);
  ZEMCalcResourceRequirement narrow;
  ZEMCalcResourceRequirement wide;
  test::MakeTensor(1, 2, 3, 8)->CalcRequirement(ZEM_FP32, narrow);
  test::MakeTensor(1, 2, 3, 16)->CalcRequirement(ZEM_FP32, wide);
  EXPECT_EQ(requirement.cpu_mem_size, narrow.cpu_mem_size + wide.cpu_mem_size);

  LogLines log;
  // Without inputs the dimension call fails. Its code, 18, appears in the log, while the caller
  // gets ZEM_FAILED.
  inputs.clear();
  EXPECT_EQ(layer.GetCalcResourceRequirement(nullptr, inputs, outputs, false, requirement),
            ZEM_FAILED);
  EXPECT_TRUE(log.Has("GetOutputblobDimension failed, ret:18"));
}

TEST(LayerBase, PreparesBuffersForAForwardPass) {
  test::Resource resource;
  std::shared_ptr<ZEMRTResource> rt = resource.rt();
  TwoOutputs layer;
  ZEMLayer::Tensors inputs = {test::MakeTensor(1, 1, 1, 2)};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>(), std::make_shared<ZEMTensor>()};
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  // With true only shapes are set: the second output becomes 2 * 2 = 4 wide and both buffers stay
  // null.
  ASSERT_EQ(layer.GenerateOutputBlobDataForSameShape(rt, true, ZEM_FP32, inputs, outputs, in, out),
            ZEM_OK);
  EXPECT_EQ(in, nullptr);
  EXPECT_EQ(out, nullptr);
  EXPECT_EQ(outputs[1]->w(), 4);

  float values[] = {3, 4};
  ASSERT_EQ(inputs[0]->SyncFromCustomBuff(rt, ZEM_FP32, ZEM_FP32, values), ZEM_OK);
  // With false the buffers come too. The input was filled before this call, so its second value,
  // 4, can be read through in, while out is a different buffer.
  ASSERT_EQ(layer.GenerateOutputBlobDataForSameShape(rt, false, ZEM_FP32, inputs, outputs, in, out),
            ZEM_OK);
  EXPECT_EQ(static_cast<float*>(in->data())[1], 4);
  EXPECT_TRUE(outputs[0]->IsDataTypeValid(ZEM_FP32));
  EXPECT_NE(in, out);

  std::shared_ptr<ZEMBuff> both;
  // In place, one buffer serves both roles. It is the input's own, so writing a result there
  // overwrites the input.
  ASSERT_EQ(layer.GenerateOutputBlobDataForSameShapeInplaceMode(rt, false, ZEM_FP32, inputs, both),
            ZEM_OK);
  EXPECT_EQ(both, in);
}

// What a layer with one parameter of each kind makes of its list.
template <typename Source>
std::string ReadOneOfEach(Source& source) {
  // No row has -7 or "none" in its input, so a field that the reader left alone can be told from
  // one that it set. In the result line "8 -7 -7 0 none" the code is 8 and no field was set.
  int number = -7;
  float factor = -7;
  bool flag = false;
  std::string word = "none";
  ParamReader reader(source);
  // After the first failure the later calls in the chain leave their fields alone, and code()
  // reports the failure at the end. The 1 is the least number accepted, so 0 is refused.
  reader.OptionalInt("number", number, 1).Float("factor", factor).Flag("flag", flag);
  const ZEMErrorCode_ code = reader.OptionalText("word", word).code();
  std::ostringstream text;
  text << code << ' ' << number << ' ' << factor << ' ' << flag << ' ' << word;
  return text.str();
}

// Tokens have no names, so even the optional fields must be there: without the fourth token the
// code is 8, though the first three fields are already set. A number may have other characters
// behind it, "3x" giving 3, and tokens after the last field are ignored.
TEST(ParamReader, ReadsTokensInOrder) {
  const struct {
    std::list<std::string> tokens;
    const char* result;
  } cases[] = {
      {{"3", "0.5", "1", "sum", "more"}, "0 3 0.5 1 sum"},
      {{"3x", "+1e-1", "01", ""}, "0 3 0.1 1 "},
      {{"3", "0.5", "1"}, "8 3 0.5 1 none"},
      {{"0", "0.5", "1", "sum"}, "8 -7 -7 0 none"},
      {{"word", "0.5", "1", "sum"}, "8 -7 -7 0 none"},
  };
  for (const auto& c : cases) {
    std::list<std::string> tokens = c.tokens;
    EXPECT_EQ(ReadOneOfEach(tokens), c.result) << testing::PrintToString(c.tokens);
  }
}

// Here a key may really be left out: without "number" the field keeps -7 and the code is 0. A
// number of 0 is still refused, and a null factor ends the reading after number was stored. A flag
// of 2 doesn't count as set. The keys must stand under "layer_param", not beside it.
TEST(ParamReader, ReadsJsonByKey) {
  const struct {
    const char* text;
    const char* result;
  } cases[] = {
      {R"({"layer_param": {"number": 3, "factor": 0.5, "flag": 1, "word": "sum"}})",
       "0 3 0.5 1 sum"},
      {R"({"layer_param": {"factor": 1, "flag": 2}})", "0 -7 1 0 none"},
      {R"({"layer_param": {"number": 0, "factor": 1, "flag": 1}})", "8 -7 -7 0 none"},
      {R"({"layer_param": {"number": 3, "factor": null, "flag": 1}})", "8 3 -7 0 none"},
      {R"({"number": 3, "factor": 0.5, "flag": 1})", "8 -7 -7 0 none"},
  };
  for (const auto& c : cases) {
    Json::Value layer = Json(c.text);
    EXPECT_EQ(ReadOneOfEach(layer), c.result) << c.text;
  }
}

}  // namespace
}  // namespace zem
