#pragma once

#include <memory>

#include "zem/core/zembuff.h"
#include "zem/core/zembuff_proxy.h"

// What core/ knows of buffers on a device; d3d/ fills it in.
namespace zem {

// A host type that only such buffers take.
inline constexpr auto kHostFp16 = static_cast<ZEMDataType_>(3);  // halves, c h w

class DeviceBuff : public ZEMBuff {
 public:
  // From and to planes of the buffer's own dimensions, with nothing in between.
  virtual ZEMErrorCode_ TakePlanes(const ZEMBuffFp32Proxy& planes) = 0;
  virtual ZEMErrorCode_ GivePlanes(const ZEMBuffFp32Proxy& planes) = 0;

 protected:
  using ZEMBuff::ZEMBuff;
};

std::shared_ptr<ZEMBuff> MakeBuffD3dFp32();
std::shared_ptr<ZEMBuff> MakeBuffD3dFp16();
std::shared_ptr<ZEMBuff> MakeBuffD3dU8();

}  // namespace zem
