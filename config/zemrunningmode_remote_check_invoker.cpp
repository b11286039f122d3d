#include <algorithm>
#include <limits>

#include <json/json.h>

#include "config/remote_probe.h"
#include "core/device_module.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRunningModeRemoteCheck";

std::string DescribeRequest(ZEMRunningMode_ request) {
  Json::Value root;
  root["running_mode"] = request;
  if (IsD3DRunningMode(request) || request == kProbeD3D12) {
    SendSoftwareDeviceKey(root);
    Json::Value& blocked = root["gpu_block_list"];
    for (const int index : GetGlobalInstance()->core_config().blocked_gpus()) {
      blocked.append(std::to_string(index));
    }
  }
  return Json::StyledWriter().write(root);
}

}  // namespace

ZEMErrorCode_ ZEMRunningModeRemoteCheck::Check(int running_mode, uint32_t timeout_ms,
                                               ZEMUnsupportedCode_* code) {
  constexpr auto kNoResult = static_cast<ZEMErrorCode_>(10013);
  constexpr uint32_t kLongest = std::numeric_limits<int>::max();
  const RemoteProbe probe{"zem_core.dll", "ZEMCoreRunningModeCheckEntry", kTag};
  Json::Value answer;
  const ZEMErrorCode_ result =
      probe.Run(DescribeRequest(static_cast<ZEMRunningMode_>(running_mode)),
                static_cast<int>(std::min(timeout_ms, kLongest)), answer);
  if (result != ZEM_OK) return result;
  if (!answer["result"].isInt()) {
    ZEM_LOG(kLogError, kTag, "no result in jresult");
    return kNoResult;
  }
  *code = static_cast<ZEMUnsupportedCode_>(answer["result"].asInt());
  return ZEM_OK;
}

}  // namespace zem
