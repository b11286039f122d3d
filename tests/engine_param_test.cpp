/*
 * Builds engines from hand-filled parameter structs that name a missing model file, so the
 * checking, resolving and copying of the parameter can be observed without loading a net. The
 * tests start from BaseParam and change a few fields. Those interested in the resolved values
 * construct ZEMModelEngineImpl directly and read its inner parameter, even after a refusal. Those
 * interested in ownership go through the C functions and look at what is left in the caller's
 * struct. Some expected modes depend on the CPU the tests run on.
 */
#include <cstdlib>

#include <gtest/gtest.h>
#include <json/value.h>

#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/config/zemdevinfo.h"
#include "zem/engine/zemmodelengineimpl.h"
#include "zem/net/zemmodeldesc.h"

namespace zem::test {
namespace {

// The parameter is checked before any model file is looked at; a good one fails at the missing
// file.
constexpr ZEMErrorCode_ kAccepted = ZEM_MODEL_FILE_FAILED;

ZEMModelEngineParam_ BaseParam() {
  ZEMModelEngineParam_ param{};
  param.param_file = "/missing/net.param";
  param.input_data_type = ZEM_FP32;
  param.output_data_type = ZEM_FP32;
  return param;
}

TEST(EngineParam, Checks) {
  // The expected modes follow the CPU. For mode -6, FMA gives 45, AVX without FMA gives 44, which
  // is then refused, and a CPU with neither falls back to 0, which is accepted.
  const bool avx2 = ZEMDevInfo::IsSupportAVX2Inner();
  const int without_fma = ZEMDevInfo::IsSupportAVXInner() ? 44 : 0;
  const int in_blocks = ZEMDevInfo::IsSupportFMAInner() ? 45 : without_fma;
  // A negative mode is a request that the CPU resolves: -1 becomes 2 with AVX2 and 0 without. The
  // table name survives in the rows for -2 and -4, while mode 0 given "t" ends up with an empty
  // one.
  const struct {
    int mode;
    const char* table;
    bool int8bin;
    int training_tool;
    const char* message;  // null: accepted
    int resolved_mode;
    const char* kept_table;
  } cases[] = {
      {0, "t", false, 0, nullptr, 0, ""},
      {-1, nullptr, false, 3, nullptr, avx2 ? 2 : 0, ""},
      {-2, "t", true, 0, nullptr, avx2 ? 15 : 14, "t"},
      {-3, "", false, -1, nullptr, avx2 ? 23 : 22, ""},
      {-4, "t", false, 1, nullptr, avx2 ? 28 : 27, "t"},
      {-6, nullptr, false, 0, in_blocks == 44 ? "the runningmode :44 is not supported" : nullptr,
       in_blocks, ""},
      {14, nullptr, false, 0, "ZEMRUNNINGMODE_INT8 found no table_file", 14, ""},
      {0, nullptr, true, 0, "can not use int8.bin without ZEMRUNNINGMODE_INT8", 0, ""},
      {32, "t", true, 0, "can not use int8.bin without ZEMRUNNINGMODE_INT8", 32, ""},
      {0, nullptr, false, 4, "unknown training tool 4", 0, ""},
      {32, nullptr, false, 0, "the runningmode :32 is not supported", 32, ""},
      {12, nullptr, false, 0, "the runningmode :12 is not supported", 12, ""},
      {60, nullptr, false, 0, "the runningmode :60 is not supported", 60, ""},
  };
  const Context ctx;
  for (const auto& c : cases) {
    SCOPED_TRACE("running mode " + std::to_string(c.mode));
    ZEMModelEngineParam_ param = BaseParam();
    param.running_mode = c.mode;
    param.table_file = c.table;
    param.use_int8bin = c.int8bin;
    param.training_tool = c.training_tool;
    const LogLines log;
    ZEMModelEngineImpl engine(static_cast<ZEMContextInterface*>(ctx.handle()));
    const ZEMErrorCode_ code = engine.Initialize(&param);
    if (c.message) {
      // Two refusal codes are possible, so the logged message is what tells one reason from
      // another.
      EXPECT_TRUE(code == ZEM_INVALID_ARGUMENT || code == ZEM_NOT_SUPPORTED) << code;
      EXPECT_TRUE(log.Has(c.message));
    } else {
      EXPECT_TRUE(log.Has("the runningmode [" + std::to_string(c.resolved_mode)));
    }
    const ZEMModelEngineParamInner& inner = engine.inner_engine_param();
    // These hold after a refusal too: the inner parameter is filled with the resolved mode before
    // the checks end.
    EXPECT_EQ(c.resolved_mode, inner.running_mode);
    EXPECT_EQ(c.kept_table, inner.table_file);
    // Training tool 0 stands for the default and becomes 2; other values stay as given, even the
    // refused 4.
    EXPECT_EQ(c.training_tool == 0 ? 2 : c.training_tool, inner.training_tool);
  }
}

// Refused or not: what an engine object was made for is taken over, anything else stays ours.
TEST(EngineParam, TakesOverDescriptionAndExtraBlock) {
  const Context ctx;
  // A taken pointer is nulled in the caller's struct, which is how the caller knows what is still
  // its own.
  const auto create = [&](int mode, bool taken) {
    ZEMModelEngineParam_ param = BaseParam();
    param.running_mode = mode;
    param.extra_param = std::malloc(3 * sizeof(int32_t));
    ASSERT_EQ(ZEM_OK, ZEMGetModelDesc(&param.model_desc));
    void* engine = nullptr;
    // Creation fails in each case here, yet may still hand out an engine.
    EXPECT_NE(ZEM_OK, ZEMModelEngineCreate(ctx.handle(), &param, &engine));
    EXPECT_EQ(taken, engine != nullptr);
    EXPECT_EQ(taken, param.extra_param == nullptr);
    EXPECT_EQ(taken, param.model_desc == nullptr);
    // An engine from a failed creation still has to be destroyed; a null handle gives
    // ZEM_ILLEGAL_HANDLE.
    EXPECT_EQ(taken ? ZEM_OK : ZEM_ILLEGAL_HANDLE, ZEMModelEngineDestroy(engine));
    // Both calls do nothing on null, so they release just what was not taken.
    std::free(param.extra_param);
    delete param.model_desc;
  };
  create(ZEMRUNNINGMODE_C, true);
  create(ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32 + 100, true);
  create(ZEMRUNNINGMODE_TRT, false);
  create(ZEMRUNNINGMODE_OPENVINO_CPU, true);
}

TEST(EngineParam, ExtraBlockOfCudaModes) {
  const Context ctx;
  for (const int mode : {0, 9}) {
    ZEMModelEngineParam_ param = BaseParam();
    param.running_mode = mode;
    param.inplace_mode = 1;
    auto* sizes = static_cast<int32_t*>(std::malloc(3 * sizeof(int32_t)));
    sizes[0] = 4, sizes[1] = 5, sizes[2] = -6;
    param.extra_param = sizes;
    ZEMModelEngineImpl engine(static_cast<ZEMContextInterface*>(ctx.handle()));
    // The result is not looked at: the model file is missing, but the inner fields are filled by
    // then.
    engine.Initialize(&param);
    const Json::Value& extra = engine.inner_engine_extra_param();
    EXPECT_EQ(mode == 0, extra.isNull());
    // In-place work survives in mode 0 and is switched off in mode 9, the one that keeps the extra
    // block.
    EXPECT_EQ(mode == 0, engine.inner_engine_param().inplace);
    if (mode == 0) continue;
    EXPECT_EQ(-6, extra["CudaThreadGroupSize"][2].asInt());
  }
}

TEST(EngineParam, MissingArrays) {
  const Context ctx;
  ZEMModelEngineParam_ param = BaseParam();
  // One input is announced but there is no array of names. The refusal still leaves a handle that
  // Destroy accepts.
  param.input_count = 1;
  void* engine = nullptr;
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineCreate(ctx.handle(), &param, &engine));
  EXPECT_EQ(ZEM_OK, ZEMModelEngineDestroy(engine));
}

}  // namespace
}  // namespace zem::test
