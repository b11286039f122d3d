#include "zem/engine/zemcore_remotecalc_utils.h"

#include <limits>
#include <string>

#include "core/device_module.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zemcontext.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCoreRemoteCalcUtils";

Json::Value Texts(const char** texts, int count) {
  Json::Value list(Json::arrayValue);
  for (int i = 0; i < count; ++i) list.append(texts[i]);
  return list;
}

// The memory switches of the host, which only travel when they are off.
void ApplySwitch(const Json::Value& in, const char* key, const char* off, const char* on) {
  const Json::Value& value = in[key];
  if (!value.isInt()) {
    ZEM_LOG(kLogInfo, kTag, "%s", on);
  } else if (value.asInt() == 0) {
    ZEM_LOG(kLogInfo, kTag, "%s", off);
    ZEMSetKVConfig(key, "0");
  }
}

// ---- the checks of a converter

bool Read(const Json::Value& value, int32_t& number, int32_t least = INT32_MIN,
          int32_t most = INT32_MAX) {
  if (!value.isInt()) return false;
  number = value.asInt();
  return number >= least && number <= most;
}

bool Read(const Json::Value& value, const char*& text) {
  if (!value.isString()) return false;
  text = value.asCString();
  return true;
}

bool Read(const Json::Value& value, std::vector<const char*>& texts) {
  if (!value.isArray()) return false;
  texts.assign(value.size(), nullptr);
  for (Json::ArrayIndex i = 0; i < value.size(); ++i) {
    if (!Read(value[i], texts[i])) return false;
  }
  return true;
}

bool Read(const Json::Value& value, std::vector<ZEMBlobDimension_>& dims) {
  if (!value.isArray()) return false;
  dims.clear();
  for (const Json::Value& dim : value) {
    if (!dim.isArray() || dim.size() < 4) return false;
    dims.push_back({dim[0].asInt(), dim[1].asInt(), dim[2].asInt(), dim[3].asInt()});
  }
  return true;
}

}  // namespace

ZEMErrorCode_ GenerateInitParamJsonObject(void* ctx, ZEMRunningMode_ mode, Json::Value& out) {
  if (IsGpuRunningMode(mode) && !IsD3DRunningMode(mode)) {
    ZEM_LOG(kLogError, kTag, "the mode:%d is not supported", mode);
    return ZEM_NOT_SUPPORTED;
  }
  if (!ctx) {
    ZEM_LOG(kLogError, kTag, "the ctx is nullptr");
    return ZEM_FAILED;
  }
  out["init_param_type"] = IsD3DRunningMode(mode) ? kInitD3D : kInitCpu;
  out["paralle_task_cnt"] = 0;
  out["acc_thread_cnt"] = ThreadCount(static_cast<ZEMContextInterface*>(ctx)->init_param());
  const ZEMCoreConfig& config = GetGlobalInstance()->core_config();
  if (config.is_block_list_set()) {
    Json::Value& blocked = out["block_gpu_list"] = Json::arrayValue;
    for (const int index : config.blocked_gpus()) blocked.append(index);
  }
  SendSoftwareDeviceKey(out);
  if (!IsEnableMemReuse()) out["enable_mem_reuse"] = 0;
  if (!IsEnableMemPingpong()) out["enable_mem_pingpong"] = 0;
  return ZEM_OK;
}

ZEMErrorCode_ JsonToZEMInitParam(const Json::Value& in, bool apply_block_list,
                                 ZEMInitParam_** out) {
  if (in["init_param_type"].isNull()) {
    ZEM_LOG(kLogError, kTag, "no init param type field");
    return ZEM_FAILED;
  }
  const int type = in["init_param_type"].asInt();
  if (type != kInitCpu && type != kInitD3D) {
    ZEM_LOG(kLogError, kTag, "init_param_type %d is not support", type);
    return ZEM_FAILED;
  }
  if (in["acc_thread_cnt"].isNull()) {
    ZEM_LOG(kLogError, kTag, "no acc thread cnt field");
    return ZEM_FAILED;
  }
  const int thread_count = in["acc_thread_cnt"].asInt();
  ApplySwitch(in, "enable_mem_reuse", "the mem reuse is disabled", "the mem reuse is enabled");
  ApplySwitch(in, "enable_mem_pingpong", "the mem pingpong is disabled",
              "the mem pingpong is enbled");
  if (type == kInitCpu) return ZEMGetInitParam4CPU(thread_count, out);

  ReceiveSoftwareDeviceKey(in);
  const Json::Value& gpus = in["gpu_list"];
  const int gpu = gpus.isArray() && !gpus.empty() ? gpus[0].asInt() : -1;
  const Json::Value& blocked = in["block_gpu_list"];
  if (apply_block_list && blocked.isArray()) {
    std::vector<std::string> indices;
    for (const Json::Value& index : blocked) indices.push_back(std::to_string(index.asInt()));
    GetGlobalInstance()->core_config().SetGpuBlockList(indices);
  }
  return ZEMGetInitParam4D3D(thread_count, gpu, out);
}

ZEMErrorCode_ GenerateModelEngineParamJsonObject(const ZEMModelEngineParam_* param,
                                                 Json::Value& out) {
  const auto text = [](const char* value, const char* otherwise = "") {
    return value ? value : otherwise;
  };
  out["training_tool"] = param->training_tool;
  out["param_file"] = text(param->param_file);
  out["bin_file"] = text(param->bin_file);
  out["table_file"] = text(param->table_file);
  out["hyper_param_file"] = text(param->hyper_param_file);
  out["config_file"] = text(param->config_file);
  out["use_int8bin"] = param->use_int8bin ? 1 : 0;
  out["input_blobs"] = Texts(param->input_blobs, param->input_count);
  out["output_blobs"] = Texts(param->output_blobs, param->output_count);
  out["inplace_mode"] = param->inplace_mode;
  Json::Value& dims = out["input_dim"] = Json::arrayValue;
  for (int i = 0; i < param->input_count; ++i) {
    const ZEMBlobDimension_& dim = param->input_dim[i];
    Json::Value& entry = dims.append(Json::arrayValue);
    for (const int32_t extent : {dim.n, dim.c, dim.h, dim.w}) entry.append(extent);
  }
  out["running_mode"] = param->running_mode;
  out["input_data_type"] = param->input_data_type;
  out["output_data_type"] = param->output_data_type;
  out["data_report_tag"] = text(param->data_report_tag, "zem_remote");
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngineParamJsonConverter::Convert(const Json::Value& in) {
  document_ = in;
  const Json::Value& root = document_;
  param_ = {};
  int32_t use_int8bin = 0;
  if (!Read(root["training_tool"], param_.training_tool, 0, 3) ||
      !Read(root["param_file"], param_.param_file) || !Read(root["bin_file"], param_.bin_file) ||
      !Read(root["table_file"], param_.table_file) ||
      !Read(root["hyper_param_file"], param_.hyper_param_file) ||
      !Read(root["config_file"], param_.config_file) || !Read(root["use_int8bin"], use_int8bin) ||
      !Read(root["input_blobs"], input_blobs_) || !Read(root["output_blobs"], output_blobs_) ||
      !Read(root["inplace_mode"], param_.inplace_mode) || !Read(root["input_dim"], input_dim_) ||
      input_dim_.size() < input_blobs_.size() ||
      !Read(root["running_mode"], param_.running_mode, kDefaultQatUint8, kProbeD3D12)) {
    return ZEM_FAILED;
  }
  const bool known_input =
      Read(root["input_data_type"], param_.input_data_type) &&
      (param_.input_data_type == ZEM_FP32 || param_.input_data_type == ZEM_UINT8_IMAGE);
  if (!known_input ||
      !Read(root["output_data_type"], param_.output_data_type, ZEM_FP32, ZEM_FP32)) {
    return ZEM_NOT_SUPPORTED;
  }
  if (!Read(root["data_report_tag"], param_.data_report_tag)) return ZEM_FAILED;
  param_.use_int8bin = use_int8bin == 1;
  param_.input_blobs = input_blobs_.data();
  param_.input_count = static_cast<int32_t>(input_blobs_.size());
  param_.output_blobs = output_blobs_.data();
  param_.output_count = static_cast<int32_t>(output_blobs_.size());
  param_.input_dim = input_dim_.data();
  return ZEM_OK;
}

}  // namespace zem
