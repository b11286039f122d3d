#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>

#include "zem_core.h"

enum ZEMHandleType_ : int32_t {
  ZEM_HANDLE_CONTEXT = 0,
  ZEM_HANDLE_ENGINE = 1,
  ZEM_HANDLE_COMPLEX_CONTEXT = 2,
  ZEM_HANDLE_SCHEDULER_CONTEXT = 3,
};

namespace zem {

// Which contexts and engines are alive, so that a stale handle is refused and not called through.
class ZEM_API ZEMHandleMonitor {
 public:
  static void Register(int type, void* handle);
  static void Unregister(int type, void* handle);
  static bool IsValid(int type, void* handle);

 private:
  ZEMHandleMonitor();
  static ZEMHandleMonitor& Instance();
  // Null, and a log line, for a kind that doesn't exist.
  std::set<uint64_t>* LiveHandles(int type, uint64_t handle);

  std::map<int, std::set<uint64_t>> handles_;
  std::mutex mutex_;
};

}  // namespace zem
