/*
 * Starts the library: checks the config switch, fills the layer map, then makes and initializes a
 * plain context and hands it out as a ZEMContextInterface* behind a void*.
 */
#include "core/guarded.h"
#include "zem/core/zemglobal.h"
#include "zem/engine/zemcontext.h"
#include "zem/net/zemlayerreg.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.Utils";

}  // namespace

ZEMErrorCode_ CheckStartUp(LogPlace place) {
  std::string enabled = "1";
  GetGlobalInstance()->core_config().GetKVConfig("enable_zem", &enabled);
  // Only the exact text "0" disables; another value, such as "false", goes on.
  if (enabled == "0") {
    ZEM_LOG_AT(kLogInfo, place, "zem is force disabled by config file");
    return ZEM_DISABLED;
  }
  InitLayerMap();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMInitializeImpl(ZEMInitParam_* param, void** ctx) {
  if (!ctx) return ZEM_INVALID_ARGUMENT;
  ZEMErrorCode_ code = CheckStartUp(kTag);
  if (code != ZEM_OK) return code;
  *ctx = nullptr;
  // Until the release below, a failure or an exception deletes the context and leaves *ctx null.
  auto context = std::make_unique<ZEMContext>();
  code = context->Initialize(param);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "initialize zem failed, ret code:%d", code);
    return code;
  }
  *ctx = static_cast<ZEMContextInterface*>(context.release());
  return ZEM_OK;
}

}  // namespace zem
