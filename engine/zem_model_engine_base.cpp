#include "zem/engine/zem_model_engine_base.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "core/running_modes.h"
#include "platform/platform.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zemcontext.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMModelEngine";

struct FreeBlock {
  void operator()(void* block) const { std::free(block); }
};

std::string Text(const char* text) { return text ? text : ""; }

// Hosts may write backslashes. From here on a path is one that every way to open a file takes.
std::string Path(const char* path) { return platform::NativePath(Text(path)); }

std::vector<std::string> Texts(const char** texts, int count) {
  std::vector<std::string> copies;
  for (int i = 0; i < count; ++i) copies.push_back(Text(texts[i]));
  return copies;
}

// Answers for the mode as the host gave it, since mode 32 takes no table while the default that
// leads to it does.
bool IsQuantised(ZEMRunningMode_ mode) {
  return IsInt8RunningMode(mode) || IsWtInt8ActFp32RunningMode(mode) || IsUint8RunningMode(mode) ||
         IsArmInt8QATRunningMode(mode) || IsArmInt7QATRunningMode(mode);
}

ZEMRunningMode_ ResolveRunningMode(ZEMRunningMode_ mode, ZEMContextInterface* ctx) {
  constexpr ZEMRunningMode_ (*kDefaults[])(ZEMContextInterface*) = {
      GetDefaultRunningMode,
      GetINT8DefaultRunningMode,
      GetWtsInt8ActFp32DefaultRunningMode,
      GetQatU8DefaultRunningMode,
      GetNCxHWCxWtsInt8ActFp32DefaultRunningMode,
      GetX86NCxDefaultRunningMode,
  };
  const int selector = -1 - mode;
  return selector >= 0 && selector < 6 ? kDefaults[selector](ctx) : mode;
}

bool AllowsInplace(ZEMRunningMode_ mode) { return !(GetModeRow(mode).classes & kModeNeverInplace); }

// A host that forgets these gets ZEM_OK from every request, yet no data.
void WarnOfEmptyRequests(const ZEMModelEngineParamInner& param) {
  if (param.output_blobs.empty())
    ZEM_LOG(kLogWarning, kTag, "output_count:0, requests give nothing");
  for (size_t i = 0; i < param.input_dim.size(); ++i) {
    if (param.input_dim[i].n == 0)
      ZEM_LOG(kLogWarning, kTag, "the input %s is empty: its n is 0", param.input_blobs[i].c_str());
  }
}

}  // namespace

bool HasBlobLists(const ZEMModelEngineParam_& param) {
  return (param.input_count <= 0 || (param.input_blobs && param.input_dim)) &&
         (param.output_count <= 0 || param.output_blobs);
}

bool HasNullBuffer(void** buffers, size_t count) {
  return count > 0 && (!buffers || std::count(buffers, buffers + count, nullptr) > 0);
}

void EngineParamDeleter::operator()(ZEMModelEngineParam_* copy) const {
  DestroyModelEngineParam(copy);
  delete copy;
}

OwnedEngineParam CopyForInnerEngine(const ZEMModelEngineParam_* param) {
  if (!param) return nullptr;
  OwnedEngineParam copy(new ZEMModelEngineParam_{});
  CopyModelEngineParam(copy.get(), param);
  return copy;
}

void FreeHandedOver(std::initializer_list<ZEMModelEngineParam_*> params) {
  for (const ZEMModelEngineParam_* param : params) {
    if (!param) continue;
    const ZEMModelDesc* const description = param->model_desc;
    void* const block = param->extra_param;
    for (ZEMModelEngineParam_* sharer : params) {
      if (sharer && sharer->model_desc == description) sharer->model_desc = nullptr;
      if (sharer && sharer->extra_param == block) sharer->extra_param = nullptr;
    }
    delete description;
    std::free(block);
  }
}

ZEMErrorCode_ ZEMModelEngine::DoProcessInplace(void**) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ ZEMModelEngine::Initialize(ZEMModelEngineParam_* param) {
  if (!param) {
    ZEM_LOG(kLogError, kTag, "Initialize failed:param nil");
    return ZEM_INVALID_ARGUMENT;
  }
  ZEMModelEngineParamInner& inner = inner_engine_param_;
  inner.model_desc.reset(std::exchange(param->model_desc, nullptr));
  const std::unique_ptr<void, FreeBlock> extra(std::exchange(param->extra_param, nullptr));

  if (!HasBlobLists(*param)) {
    ZEM_LOG(kLogError, kTag, "Initialize failed:blob names or dimensions nil");
    return ZEM_INVALID_ARGUMENT;
  }

  const auto asked_mode = static_cast<ZEMRunningMode_>(param->running_mode);
  const bool quantised = IsQuantised(asked_mode);
  inner.training_tool = param->training_tool == 0 ? 2 : param->training_tool;
  inner.running_mode = ResolveRunningMode(asked_mode, ctx());
  inner.inplace = param->inplace_mode == 1 && AllowsInplace(inner.running_mode);
  inner.param_file = Path(param->param_file);
  inner.hyper_param_file = Path(param->hyper_param_file);
  inner.bin_file = Path(param->bin_file);
  inner.table_file = quantised ? Path(param->table_file) : "";
  inner.config_file = Path(param->config_file);
  inner.use_int8bin = param->use_int8bin;
  inner.data_report_tag = Text(param->data_report_tag);
  inner.input_blobs = Texts(param->input_blobs, param->input_count);
  inner.output_blobs = Texts(param->output_blobs, param->output_count);
  inner.input_dim.assign(param->input_dim, param->input_dim + inner.input_blobs.size());
  inner.input_data_type = static_cast<ZEMDataType_>(param->input_data_type);
  inner.output_data_type = static_cast<ZEMDataType_>(param->output_data_type);
  if (extra) ParseExtraParam(extra.get());

  if (inner.training_tool >= 4) {
    ZEM_LOG(kLogError, kTag, "unknown training tool %d", param->training_tool);
    return ZEM_INVALID_ARGUMENT;
  }
  if (quantised && !param->table_file) {
    ZEM_LOG(kLogError, kTag, "ZEMRUNNINGMODE_INT8 found no table_file");
    return ZEM_INVALID_ARGUMENT;
  }
  if (!quantised && inner.use_int8bin) {
    ZEM_LOG(kLogError, kTag, "can not use int8.bin without ZEMRUNNINGMODE_INT8");
    return ZEM_INVALID_ARGUMENT;
  }
  int supported = 0;
  ZEMIsSupportModelRunningMode(inner.running_mode, &supported);
  if (!supported) {
    ZEM_LOG(kLogError, kTag, "the runningmode :%d is not supported", inner.running_mode);
    return ZEM_NOT_SUPPORTED;
  }
  if (!ctx()->is_inited_for_running_mode(inner.running_mode)) {
    const ZEMInitParam_* init_param = ctx()->init_param();
    ZEM_LOG(kLogError, kTag, "the runningmode:%d is not match init type:%d", inner.running_mode,
            init_param ? init_param->type : -1);
    return ZEM_INVALID_ARGUMENT;
  }
  WarnOfEmptyRequests(inner);
  inner.may_share_net = !param->disable_net_cache;
  ZEM_LOG(kLogDebug, kTag, "the runningmode [%d],%s", inner.running_mode, inner.param_file.c_str());
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngine::ParseExtraParam(void* extra) {
  const ZEMRunningMode_ mode = inner_engine_param_.running_mode;
  if (mode != ZEMRUNNINGMODE_CUDA_FP32 && mode != ZEMRUNNINGMODE_CUDA_FP16) return ZEM_OK;
  int32_t group_size[3];
  std::memcpy(group_size, extra, sizeof(group_size));
  Json::Value sizes(Json::arrayValue);
  for (const int32_t size : group_size) sizes.append(size);
  inner_engine_extra_param_["CudaThreadGroupSize"] = sizes;
  return ZEM_OK;
}

}  // namespace zem
