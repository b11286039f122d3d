#include <json/json.h>

#include "config/remote_probe.h"
#include "zem/config/zemdevinfo.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRemoteHWDecodeCheck";

}  // namespace

ZEMErrorCode_ ZEMHWDecodeRemoteCheck::Check(bool& supported) { return CheckImpl("", supported); }

ZEMErrorCode_ ZEMHWDecodeRemoteCheck::Check(const std::string& file_path, bool& supported) {
  return CheckImpl(file_path, supported);
}

ZEMErrorCode_ ZEMHWDecodeRemoteCheck::CheckImpl(const std::string& file_path, bool& supported) {
  supported = false;
  std::string request;
  if (!file_path.empty()) {
    Json::Value root;
    root["file_path"] = file_path;
    request = Json::StyledWriter().write(root);
  }
  const RemoteProbe probe{"zem.dll", "ZEMHWDecodeCheckEntry", kTag};
  Json::Value answer;
  const ZEMErrorCode_ code = probe.Run(request, timeout_ms_, answer);
  if (code != ZEM_OK) return code;
  supported = answer["support_code"] == 1;
  return ZEM_OK;
}

}  // namespace zem
