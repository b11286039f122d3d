#define ZEM_LOG_FILE "zemutils"

#include <atomic>

#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.Utils";

}  // namespace

bool IsEnableMemReuse() { return !GetGlobalInstance()->core_config().is_mem_reuse_off(); }

bool IsEnableMemPingpong() {
  static std::atomic<bool> logged{false};
  if (!IsEnableMemReuse()) return false;
  if (!GetGlobalInstance()->core_config().is_mem_pingpong_off()) return true;
  if (!logged.exchange(true)) {
    ZEM_LOG(kLogInfo, kTag, "mem pinpong is diabled by config file");
  }
  return false;
}

}  // namespace zem
