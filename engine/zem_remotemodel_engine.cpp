#include "zem/engine/zem_remotemodel_engine.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <sstream>
#include <type_traits>
#include <utility>

#include <json/json.h>

#include "core/remote_calc.h"
#include "engine/engine_factories.h"
#include "net/json_document.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemcore_remotecalc_entry.h"
#include "zem/engine/zemcore_remotecalc_utils.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRemoteModelEngine";
constexpr int kMaxBlobs = std::extent_v<decltype(_ZEMRCMemInfo::input_offsets)>;

// Adds a blob's size in bytes. False when its elements can't be counted in 32 bits.
bool AddSize(const ZEMBlobDimension_& dim, uint64_t element_size, std::vector<uint64_t>& sizes) {
  uint64_t count = 1;
  for (const int32_t extent : {dim.n, dim.c, dim.h, dim.w}) {
    if (extent < 0) return false;
    count *= extent;
    if (count > static_cast<uint64_t>(std::numeric_limits<int32_t>::max())) return false;
  }
  sizes.push_back(count * element_size);
  return true;
}

ZEMErrorCode_ TooLarge(const char* what) {
  ZEM_LOG(kLogError, kTag, "%s too large for a process of its own", what);
  return ZEM_INVALID_ARGUMENT;
}

using OwnedContext = std::unique_ptr<void, decltype(&ZEMUninitialize)>;

// For an engine that never calculates: no workers, and no usage reports.
ZEMErrorCode_ MakePassingContext(OwnedContext& ctx) {
  ZEMInitParam_* param = nullptr;
  ZEMErrorCode_ code = ZEMGetInitParam4CPU(1, &param);
  if (code != ZEM_OK) return code;
  void* made = nullptr;
  code = ZEMInitialize(param, &made);
  if (code != ZEM_OK) {
    FreeInitParam(param);
    return code;
  }
  ctx.reset(made);
  ZEMSetCustomReport(made, [](const char*, unsigned char*, int) {});
  return ZEM_OK;
}

}  // namespace

_ZEMRCMemInfo PlaceBlobs(const std::vector<uint64_t>& inputs,
                         const std::vector<uint64_t>& outputs) {
  _ZEMRCMemInfo info{};
  info.input_count = static_cast<int32_t>(inputs.size());
  info.output_count = static_cast<int32_t>(outputs.size());
  for (size_t i = 0; i < inputs.size(); ++i) {
    info.input_offsets[i] = info.input_bytes;
    info.input_bytes += inputs[i];
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    info.output_offsets[i] = info.input_bytes + info.output_bytes;
    info.output_bytes += outputs[i];
  }
  return info;
}

ZEMErrorCode_ MakeRemoteEngine(ZEMContextInterface* ctx, ZEMModelEngineParam_* param,
                               std::unique_ptr<ZEMEngine>& engine) {
  auto made = std::make_unique<ZEMRemoteModelEngine>(ctx);
  const ZEMErrorCode_ code = made->Initialize(param);
  engine = std::move(made);
  return code;
}

ZEMErrorCode_ ZEMRemoteModelEngine::Initialize(ZEMModelEngineParam_* param) {
  if (!param) return ZEM_INVALID_ARGUMENT;
  const std::unique_ptr<ZEMModelDesc> desc(std::exchange(param->model_desc, nullptr));
  std::free(std::exchange(param->extra_param, nullptr));  // nothing reads it in modes that run here
  if (desc && !desc->layers.empty()) {
    ZEM_LOG(kLogError, kTag, "layers described in memory can't go to another process");
    return ZEM_NOT_SUPPORTED;
  }
  const bool is_image = param->input_data_type == ZEM_UINT8_IMAGE;
  if ((param->input_data_type != ZEM_FP32 && !is_image) || param->output_data_type != ZEM_FP32) {
    ZEM_LOG(kLogError, kTag, "another process takes ZEM_FP32 or ZEM_UINT8_IMAGE, gives ZEM_FP32");
    return ZEM_NOT_SUPPORTED;
  }
  if (!HasBlobLists(*param)) {
    ZEM_LOG(kLogError, kTag, "blob names or dimensions nil");
    return ZEM_INVALID_ARGUMENT;
  }
  if (param->input_count > kMaxBlobs || param->output_count > kMaxBlobs) {
    return TooLarge("the number of blobs is");
  }
  std::vector<uint64_t> input_sizes;
  for (int i = 0; i < param->input_count; ++i) {
    if (!AddSize(param->input_dim[i], is_image ? 1 : sizeof(float), input_sizes)) {
      return TooLarge("an input is");
    }
  }

  RemoteCalcHandle handle;
  ZEMErrorCode_ code = Start(*param, handle);
  if (code == ZEM_OK) code = FindOutputs(*param);
  if (code == ZEM_OK) code = ShareMemory(input_sizes, handle.get());
  if (code == ZEM_OK) handle_ = std::move(handle);
  return code;
}

ZEMErrorCode_ ZEMRemoteModelEngine::Start(const ZEMModelEngineParam_& param,
                                          RemoteCalcHandle& handle) {
  Json::Value root;
  ZEMErrorCode_ code = GenerateInitParamJsonObject(
      ctx(), static_cast<ZEMRunningMode_>(param.running_mode), root["init_param"]);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen initparam json failed");
    return code;
  }
  code = GenerateModelEngineParamJsonObject(&param, root["engine_param"]);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "model engine param to json failed, ret:%d", code);
    return code;
  }
  const std::string request = Json::StyledWriter().write(root);
  if (request.size() >= sizeof(_ZEMRCParam::param_text)) return TooLarge("the request is");

  _ZEMRCParam block = MakeRCParam("zem_core.dll", "ZEMCore_ZEMRemoteCalcEntry", request);
  if (param.remote_calc_tag) SetRecordText(block.remote_tag, param.remote_calc_tag);
  block.option = param.remote_calc_option;
  return StartRemoteCalc(block, kTag, handle);
}

// An engine of this process knows how large the outputs will be. By now the model has been loaded
// over there, so one that crashes at that never gets here. It has a context of its own, since the
// host's would keep the memory for its tensors.
ZEMErrorCode_ ZEMRemoteModelEngine::FindOutputs(const ZEMModelEngineParam_& param) {
  ZEMModelEngineParam_ copy = param;
  copy.use_remote_calc = false;
  copy.disable_net_cache = true;  // it won't be needed again
  if (IsGpuRunningMode(static_cast<ZEMRunningMode_>(param.running_mode))) {
    copy.running_mode = ZEMRUNNINGMODE_C;
  }
  OwnedContext local_ctx(nullptr, ZEMUninitialize);
  ZEMErrorCode_ code = MakePassingContext(local_ctx);
  void* made = nullptr;
  if (code == ZEM_OK) code = ZEMModelEngineCreate(local_ctx.get(), &copy, &made);
  const std::unique_ptr<void, decltype(&ZEMModelEngineDestroy)> local(made, ZEMModelEngineDestroy);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "create inner model engine failed, ret:%d", code);
    return code;
  }
  for (int i = 0; i < param.output_count; ++i) {
    Output output{param.output_blobs[i], {}};
    code = ZEMModelEngineGetBlobDimension(made, param.output_blobs[i], &output.dimension);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "get blob dim:%s failed, ret:%d", param.output_blobs[i], code);
      return code;
    }
    output_blobs_.push_back(std::move(output));
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRemoteModelEngine::ShareMemory(const std::vector<uint64_t>& input_sizes,
                                                void* handle) {
  std::vector<uint64_t> output_sizes;
  for (const Output& output : output_blobs_) {
    if (!AddSize(output.dimension, sizeof(float), output_sizes)) return TooLarge("an output is");
  }
  _ZEMRCMemInfo info = PlaceBlobs(input_sizes, output_sizes);
  uint8_t* base = nullptr;
  const ZEMErrorCode_ code = ShareRemoteMemory(handle, info, kTag, base);
  if (code != ZEM_OK) return code;
  for (size_t i = 0; i < input_sizes.size(); ++i) {
    inputs_.push_back({base + info.input_offsets[i], input_sizes[i]});
  }
  for (size_t i = 0; i < output_sizes.size(); ++i) {
    outputs_.push_back({base + info.output_offsets[i], output_sizes[i]});
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRemoteModelEngine::Request(int32_t custom_param) {
  if (!handle_) {
    ZEM_LOG(kLogError, kTag, "the remote calc svr is not inited");
    return ZEM_NOT_INITED;
  }
  const ZEMErrorCode_ code = ZEMRemoteCalcDoProcess(handle_.get(), custom_param);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "doprocess failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMRemoteModelEngine::DoProcess(void** inputs, void** outputs) {
  if (HasNullBuffer(inputs, inputs_.size()) || HasNullBuffer(outputs, outputs_.size())) {
    ZEM_LOG(kLogError, kTag, "an input or output buffer is null");
    return ZEM_INVALID_ARGUMENT;
  }
  for (size_t i = 0; i < inputs_.size(); ++i) {
    std::memcpy(inputs_[i].data, inputs[i], inputs_[i].size);
  }
  const ZEMErrorCode_ code = Request(kRemoteProcess);
  if (code != ZEM_OK) return code;
  for (size_t i = 0; i < outputs_.size(); ++i) {
    std::memcpy(outputs[i], outputs_[i].data, outputs_[i].size);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRemoteModelEngine::ClearCalcCache() { return Request(kRemoteClearCache); }

ZEMErrorCode_ ZEMRemoteModelEngine::GetBlobDimension(const char* name,
                                                     ZEMBlobDimension_& dimension) {
  if (!name) return ZEM_INVALID_ARGUMENT;
  const auto found = std::ranges::find(output_blobs_, name, &Output::name);
  if (found == output_blobs_.end()) {
    ZEM_LOG(kLogError, kTag, "not output blob:%s", name);
    return ZEM_FAILED;
  }
  dimension = found->dimension;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRemoteModelEngine::Config(const char* layer_name, const char* content) {
  Json::Value root;
  std::istringstream stream(content);
  if (!ReadJson(stream, root["config_content"])) {
    ZEM_LOG(kLogError, kTag, "parse json %s failed", content);
    return ZEM_FAILED;
  }
  root["config_layer_name"] = layer_name;
  const std::string text = Json::StyledWriter().write(root);
  _ZEMRCRuntimeParam param;
  if (text.size() >= sizeof(param.content)) return TooLarge("the configuration is");
  SetRecordText(param.content, text);
  const ZEMErrorCode_ code = ZEMRemoteCalcUpdateRuntimeParam(handle_.get(), &param);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "update remote param failed, ret:%d, content:%s", code, text.c_str());
  }
  return code;
}

}  // namespace zem
