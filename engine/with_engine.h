#pragma once

#include <source_location>

#include "core/guarded.h"
#include "zem/engine/zemengine.h"
#include "zem/engine/zemhandlemonitor.h"

namespace zem {

// The body of a C function that takes an engine handle: 14 unless it is a live engine.
template <typename Operation>
ZEMErrorCode_ WithEngine(void* handle, Operation operation,
                         std::source_location where = std::source_location::current()) {
  const LogPlace place("zem.zemenginewrapper", where);
  return Guarded(place, [&] {
    if (!ZEMHandleMonitor::IsValid(ZEM_HANDLE_ENGINE, handle)) {
      ZEM_LOG_AT(kLogError, place, "the engine handle:%llu is not legal",
                 reinterpret_cast<unsigned long long>(handle));
      return ZEM_ILLEGAL_HANDLE;
    }
    return operation(*static_cast<ZEMEngineInterface*>(handle));
  });
}

}  // namespace zem
