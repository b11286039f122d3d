/*
 * Decides which instruction sets may be used: the processor must have them and the core
 * configuration must not rule out their running mode. The answers build on each other, so ruling
 * out ZEMRUNNINGMODE_AVX also turns off AVX-512, both VNNI checks and UseBlocks for every type.
 */
#include "zem/config/instruction_sets.h"

#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"

namespace zem {
namespace {

bool IsAllowed(ZEMRunningMode_ mode) {
  return !GetGlobalInstance()->core_config().IsRuledOut(mode);
}

}  // namespace

bool UseAvx2() { return ZEMDevInfo::IsSupportAVX2Inner() && IsAllowed(ZEMRUNNINGMODE_AVX); }

bool UseAvx512() {
  return ZEMDevInfo::IsSupportAVX512FInner() && ZEMDevInfo::IsSupportFMAInner() && UseAvx2() &&
         IsAllowed(ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32);
}

bool UseAvxVnni() { return ZEMDevInfo::IsSupportAVXVNNIInner() && UseAvx2(); }

bool UseAvx512Vnni() { return ZEMDevInfo::IsSupportAVX512VNNIInner() && UseAvx512(); }

bool UseBlocks(ZEMDataType_ type) {
  if (type == ZEM_FP32_NC16X) return UseAvx512();
  if (type == ZEM_FP32_NC4HW4) return UseAvx2();
  // Every type not named above ends up here.
  return ZEMDevInfo::IsSupportFMAInner() && UseAvx2() && IsAllowed(ZEMRUNNINGMODE_FMA_NC8HWC8_FP32);
}

}  // namespace zem
