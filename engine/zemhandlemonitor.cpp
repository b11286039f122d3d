#include "zem/engine/zemhandlemonitor.h"

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMHandleMonitor";

}  // namespace

ZEMHandleMonitor::ZEMHandleMonitor()
    : handles_{{ZEM_HANDLE_CONTEXT, {}},
               {ZEM_HANDLE_ENGINE, {}},
               {ZEM_HANDLE_COMPLEX_CONTEXT, {}},
               {ZEM_HANDLE_SCHEDULER_CONTEXT, {}}} {}

// Never destroyed: static destructors of the host may still release engines.
ZEMHandleMonitor& ZEMHandleMonitor::Instance() {
  static ZEMHandleMonitor& monitor = *new ZEMHandleMonitor;
  return monitor;
}

std::set<uint64_t>* ZEMHandleMonitor::LiveHandles(int type, uint64_t handle) {
  const auto live = handles_.find(type);
  if (live != handles_.end()) return &live->second;
  ZEM_LOG(kLogError, kTag, "the handle type is not legal, type:%d, handle:%llu", type,
          static_cast<unsigned long long>(handle));
  return nullptr;
}

// Requests ask for their handles: they mustn't wait for the host's log. When that throws there is
// no object, so its handle isn't live yet.
void ZEMHandleMonitor::Register(int type, void* handle) {
  ZEMHandleMonitor& monitor = Instance();
  const auto number = reinterpret_cast<unsigned long long>(handle);
  std::set<uint64_t>* live = monitor.LiveHandles(type, number);
  if (!live) return;
  ZEM_LOG(kLogInfo, kTag, "regist handle,type:%d handle:%llu", type, number);
  std::lock_guard lock(monitor.mutex_);
  live->insert(number);
}

void ZEMHandleMonitor::Unregister(int type, void* handle) {
  ZEMHandleMonitor& monitor = Instance();
  const auto number = reinterpret_cast<unsigned long long>(handle);
  std::set<uint64_t>* live = monitor.LiveHandles(type, number);
  if (!live) return;
  {
    std::lock_guard lock(monitor.mutex_);
    live->erase(number);
  }
  ZEM_LOG(kLogInfo, kTag, "unregist handle, type:%d handle:%llu", type, number);
}

bool ZEMHandleMonitor::IsValid(int type, void* handle) {
  ZEMHandleMonitor& monitor = Instance();
  std::lock_guard lock(monitor.mutex_);
  const auto live = monitor.handles_.find(type);
  return live != monitor.handles_.end() &&
         live->second.count(reinterpret_cast<unsigned long long>(handle)) > 0;
}

}  // namespace zem
