#pragma once

#include "zem/core/zembuff_cpu.h"

namespace zem {

// Float planes whose rows are padded to 8 floats.
class ZEM_API ZEMBuffFp32 : public ZEMBuffOf<ZEM_FP32> {
 public:
  ZEMBuffFp32();
};

// Float pixels that keep 4, 8 or 16 channels side by side. Spare lanes of the last group are 0.
class ZEM_API ZEMBuffFp32Nc4hw4 : public ZEMBuffOf<ZEM_FP32_NC4HW4> {
 public:
  ZEMBuffFp32Nc4hw4();
};

class ZEM_API ZEMBuffFp32NC8x : public ZEMBuffOf<ZEM_FP32_NC8X> {
 public:
  ZEMBuffFp32NC8x();
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
};

class ZEM_API ZEMBuffFp32NC16x : public ZEMBuffOf<ZEM_FP32_NC16X> {
 public:
  ZEMBuffFp32NC16x();
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
};

// The buffer that tensors keep under ZEM_FP32_X16, for kernels that load 16 floats at a time. Every
// float buffer begins on a 64-byte boundary, so it differs in nothing but the memory that it is
// counted with, and data_type() says ZEM_FP32.
class ZEM_API ZEMBuffFp32x16 : public ZEMBuffFp32 {
 public:
  static ZEMErrorCode_ CalcRequirement(int n, int c, int h, int w, MemRequirementInfo& info) {
    return RequirementOf(ZEM_FP32_X16, {n, c, h, w}, info);
  }
};

// Float pixels with all their channels side by side, no padding.
class ZEM_API ZEMBuffNhwcFp32 : public ZEMBuffOf<ZEM_FP32_NHWC> {
 public:
  ZEMBuffNhwcFp32();
};

}  // namespace zem
