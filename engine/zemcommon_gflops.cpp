#define ZEM_LOG_FILE "zemcommon"

#include <algorithm>

#include "zem/core/zemlog.h"
#include "zem/engine/zemcontext.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zemcommon";

bool HasNull(const char** texts, int count) {
  return !texts || std::any_of(texts, texts + std::max(count, 0), [](auto text) { return !text; });
}

ZEMErrorCode_ CalcOnContext(void* ctx, ZEMModelEngineParam_& param, double* gflops) {
  void* engine = nullptr;
  ZEMErrorCode_ code = ZEMModelEngineCreate(ctx, &param, &engine);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "create zem engine failed, ret:%d", code);
  } else {
    code = ZEMModelEngineDoCalcNetGflops(engine, nullptr, nullptr, gflops);
    if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "DoCalcNetGflops failed");
  }
  if (engine) ZEMModelEngineDestroy(engine);
  return code;
}

}  // namespace

ZEMErrorCode_ ZEMCalcNetGflops(const char* param_file, const char* bin_file,
                               const char** input_names, const ZEMBlobDimension_* input_dims,
                               int input_count, const char** output_names, int output_count,
                               double* gflops) {
  if (!param_file || !bin_file || !input_dims || !gflops || HasNull(input_names, input_count) ||
      HasNull(output_names, output_count)) {
    return ZEM_INVALID_ARGUMENT;
  }
  ZEMInitParam_* init_param = nullptr;
  ZEMErrorCode_ code = ZEMGetInitParam4CPU(1, &init_param);
  if (code != ZEM_OK) return code;
  void* ctx = nullptr;
  code = ZEMInitialize(init_param, &ctx);
  if (code != ZEM_OK) {
    FreeInitParam(init_param);
    ZEM_LOG(kLogError, kTag, "init zem failed, ret:%d", code);
    return code;
  }
  ZEMModelEngineParam_ param{};
  param.param_file = param_file;
  param.bin_file = bin_file;
  param.input_blobs = input_names;
  param.input_count = input_count;
  param.output_blobs = output_names;
  param.output_count = output_count;
  param.inplace_mode = 1;
  param.input_dim = const_cast<ZEMBlobDimension_*>(input_dims);  // only read
  param.running_mode = ZEMRUNNINGMODE_C;
  param.input_data_type = ZEM_FP32;
  param.output_data_type = ZEM_FP32;
  code = CalcOnContext(ctx, param, gflops);

  const ZEMErrorCode_ released = ZEMUninitialize(ctx);
  if (released != ZEM_OK) ZEM_LOG(kLogError, kTag, "destroy zem uninit failed, ret: %d", released);
  return code != ZEM_OK ? code : released;
}
