#pragma once

#include <cstdint>
#include <string>

#include "zem/core/zemlog.h"
#include "zem/core/zemremotecalc.h"

// How this library uses calculation processes. Failures are logged for whoever asks.
namespace zem {

// A start-up record for a library whose entries' names begin alike. It names no report entry.
_ZEMRCParam MakeRCParam(const std::string& module, const std::string& entry_stem,
                        const std::string& request);
ZEMErrorCode_ StartRemoteCalc(_ZEMRCParam& param, LogPlace place, RemoteCalcHandle& handle);
ZEMErrorCode_ ShareRemoteMemory(void* handle, _ZEMRCMemInfo& info, LogPlace place,
                                uint8_t*& memory);

}  // namespace zem
