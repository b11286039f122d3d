/*
 * Creates the one ZEMGlobal on first use and at that moment routes the remote calculation's log
 * lines into ZEM_LOG.
 */
#include "zem/core/zemglobal.h"

#include "zem/core/zemlog.h"
#include "zem/core/zemremotecalc.h"

namespace zem {
namespace {

void LogRemoteLine(int level, const char* text) {
  // Levels outside the known range are logged as debug lines rather than dropped.
  const bool known = level >= kLogInfo && level <= kLogError;
  ZEM_LOG(known ? level : kLogDebug, "zemrc", "%s", text);
}

ZEMGlobal* MakeGlobal() {
  auto* global = new ZEMGlobal;
  ZEMRemoteCalcSetLogFunc(LogRemoteLine);
  return global;
}

}  // namespace

ZEMGlobal::~ZEMGlobal() = default;

ZEMGlobal* GetGlobalInstance() {
  // Initialized once even if several threads come first together, and never deleted, so static
  // destructors can still use it.
  static ZEMGlobal* const global = MakeGlobal();
  return global;
}

}  // namespace zem
