#pragma once

#include <optional>

#include "zem/core/zemglobal.h"
#include "zem_core.h"

// How the support queries of ZEMDevInfo answer.
namespace zem {

// Asks the query that belongs to a running mode; it may write a reason.
bool IsModeSupported(int mode, ZEMUnsupportedCode_* reason);

inline bool AnswerCode(ZEMUnsupportedCode_ reason, ZEMUnsupportedCode_* code) {
  if (code) *code = reason;
  return reason == ZEM_SUPPORTED;
}

inline bool AnswerFound(bool found, ZEMUnsupportedCode_* code) {
  return AnswerCode(found ? ZEM_SUPPORTED : ZEM_UNSUPPORTED_MISSING, code);
}

// The code that decides in place of the hardware, once a core configuration file is loaded.
inline std::optional<ZEMUnsupportedCode_> ConfiguredCode(ZEMRunningMode_ mode) {
  const ZEMCoreConfig& config = GetGlobalInstance()->core_config();
  if (!config.is_config_loaded()) return std::nullopt;
  ZEMUnsupportedCode_ reason = ZEM_UNSUPPORTED_MISSING;
  config.GetRunningModeSupportCode(mode, &reason);
  return reason;
}

inline bool AnswerSupport(ZEMRunningMode_ mode, bool (*probe)(), ZEMUnsupportedCode_* code) {
  const std::optional<ZEMUnsupportedCode_> configured = ConfiguredCode(mode);
  return configured ? AnswerCode(*configured, code) : AnswerFound(probe(), code);
}

}  // namespace zem
