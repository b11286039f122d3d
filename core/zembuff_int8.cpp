/*
 * Guards the copies between 8-bit NHWC buffers and a caller's memory by data type. A type that the
 * direction doesn't take is logged and refused with ZEM_NOT_SUPPORTED, and an accepted one goes on
 * to ZEMBuffCpu. One case bypasses that general copy: single-channel uint8 input, which a kernel
 * packs into the four-channel layout.
 */
#include "zem/core/zembuff_int8.h"

#include "core/packing_kernels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBuffInt8";

}  // namespace

ZEMBuffInt8::ZEMBuffInt8() : ZEMBuffOf("ZEMBuffInt8", kTag) {}
ZEMBuffNhwc4UInt8::ZEMBuffNhwc4UInt8() : ZEMBuffOf("ZEMBuffNhwc4UInt8", kTag) {}
ZEMBuffNhwcInt8::ZEMBuffNhwcInt8() : ZEMBuffOf("ZEMBuffNhwcInt8", kTag) {}

ZEMErrorCode_ ZEMBuffNhwc4UInt8::SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) {
  // The type is checked before the pointers, so a wrong type yields ZEM_NOT_SUPPORTED even when
  // data is null.
  if (custom_type != ZEM_NHWC_UINT8) {
    ZEM_LOG(kLogError, kTag,
            "Quantization Only support sync from buffer with ZEM_NHWC_UINT8 current");
    return ZEM_NOT_SUPPORTED;
  }
  // The kernel handles one channel and needs both pointers. Other channel counts and null pointers
  // are left to the base class.
  if (c_ != 1 || !this->data() || !data) return ZEMBuffCpu::SyncFromCustomBuff(custom_type, data);
  PackNHWCUInt8C1ToNHWC4(static_cast<const uint8_t*>(data), static_cast<uint32_t*>(this->data()),
                         n_, h_, w_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBuffNhwc4UInt8::SyncToCustomBuff(ZEMDataType_ custom_type, void* data) {
  // The accepted type differs from that of SyncFromCustomBuff: input comes as ZEM_NHWC_UINT8, but
  // output is given as ZEM_NHWC4_UINT8, so a caller can't use one type for both directions.
  if (custom_type != ZEM_NHWC4_UINT8) {
    ZEM_LOG(kLogError, kTag,
            "Quantization Only support sync to buffer with ZEM_NHWC4_UINT8 current");
    return ZEM_NOT_SUPPORTED;
  }
  return ZEMBuffCpu::SyncToCustomBuff(custom_type, data);
}

ZEMErrorCode_ ZEMBuffNhwcInt8::SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) {
  if (custom_type != ZEM_NHWC_INT8) {
    ZEM_LOG(kLogError, kTag,
            "Quantization Only support sync from buffer with ZEM_NHWC_INT8 current");
    return ZEM_NOT_SUPPORTED;
  }
  return ZEMBuffCpu::SyncFromCustomBuff(custom_type, data);
}

ZEMErrorCode_ ZEMBuffNhwcInt8::SyncToCustomBuff(ZEMDataType_ custom_type, void* data) {
  if (custom_type != ZEM_NHWC_INT8) {
    ZEM_LOG(kLogError, kTag, "Quantization Only support sync to buffer with ZEM_NHWC_INT8 current");
    return ZEM_NOT_SUPPORTED;
  }
  return ZEMBuffCpu::SyncToCustomBuff(custom_type, data);
}

}  // namespace zem
