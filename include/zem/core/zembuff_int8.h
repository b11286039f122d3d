#pragma once

#include "zem/core/zembuff_cpu.h"

namespace zem {

// Buffers of single bytes. They hold quantised values only: scales and zero points are the layers'.

// Planes whose rows are padded to 32 bytes. Exchanges nothing with host memory.
class ZEM_API ZEMBuffInt8 : public ZEMBuffOf<ZEM_INT8> {
 public:
  ZEMBuffInt8();
};

// Pixels with their channels side by side, padded with zeros to a multiple of 4. Takes host pixels
// without padding and gives padded ones.
class ZEM_API ZEMBuffNhwc4UInt8 : public ZEMBuffOf<ZEM_NHWC4_UINT8> {
 public:
  ZEMBuffNhwc4UInt8();
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
};

// Pixels with their channels side by side, no padding.
class ZEM_API ZEMBuffNhwcInt8 : public ZEMBuffOf<ZEM_NHWC_INT8> {
 public:
  ZEMBuffNhwcInt8();
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
};

// n x c x h x w bytes without a layout, always on the heap.
class ZEM_API ZEMBuffUin8Raw : public ZEMBuffCpu {
 public:
  ZEMBuffUin8Raw();
};

}  // namespace zem
