#define ZEM_LOG_FILE "zemutils"

#include <atomic>
#include <string>
#include <string_view>

#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.Utils";

// Only the text "0" switches off; an absent key counts as on.
bool IsSwitchedOff(std::string_view key) {
  std::string value;
  return GetGlobalInstance()->core_config().GetKVConfig(key, &value) == ZEM_OK && value == "0";
}

}  // namespace

bool IsEnableMemReuse() { return !IsSwitchedOff("enable_mem_reuse"); }

bool IsEnableMemPingpong() {
  static std::atomic<bool> logged{false};
  if (!IsEnableMemReuse()) return false;
  if (!IsSwitchedOff("enable_mem_pingpong")) return true;
  if (!logged.exchange(true)) {
    ZEM_LOG(kLogInfo, kTag, "mem pinpong is diabled by config file");
  }
  return false;
}

}  // namespace zem
