#pragma once

#include "core/device_buff.h"
#include "platform/device.h"
#include "zem/core/data_type_set.h"

namespace zem {

// One image of a tensor in an RGBA texture of the resource's device. Lanes behind the last channel
// hold 0, except after the upload of an NV12 frame.
//
// Exchanges with the host answer 3 for a type that the class doesn't handle, 18 without a texture
// or a device, and 21 when the transfer fails.
class ZEMBuffD3d : public DeviceBuff {
 public:
  // 3 on a resource without a device, for several images, and for sides above 2048.
  ZEMErrorCode_ Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                           std::shared_ptr<ZEMTensor> owner) override;
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
  bool IsSupportCustomType(ZEMDataType_ custom_type) override;
  const void* data() const override { return texture_; }
  void* data() override { return texture_; }
  ZEMErrorCode_ FillWithZeros(uint8_t zero_point) override;
  ZEMErrorCode_ TakePlanes(const ZEMBuffFp32Proxy& planes) override;
  ZEMErrorCode_ GivePlanes(const ZEMBuffFp32Proxy& planes) override;

  ID3D11Texture3D* texture() const { return texture_; }
  // Made when first asked for. Null on failure.
  ID3D11ShaderResourceView* GetSRV();
  ID3D11UnorderedAccessView* GetUAV();

 protected:
  ZEMBuffD3d(ZEMDataType_ type, DataTypeSet uploads, DataTypeSet downloads)
      : DeviceBuff(type), uploads_(uploads), downloads_(downloads) {}

 private:
  ZEMErrorCode_ CheckExchange(const DataTypeSet& handled, ZEMDataType_ custom_type) const;
  template <typename Work>
  ZEMErrorCode_ ForBandsOfRows(Work work);

  const DataTypeSet uploads_;
  const DataTypeSet downloads_;
  Ref<ID3D11Texture3D> texture_;
  Ref<ID3D11ShaderResourceView> srv_;
  Ref<ID3D11UnorderedAccessView> uav_;
};

class ZEMBuffD3dFp32 : public ZEMBuffD3d {
 public:
  ZEMBuffD3dFp32()
      : ZEMBuffD3d(ZEM_D3D_FP32, {ZEM_FP32, ZEM_UINT8_IMAGE, ZEM_UINT8_NV12},
                   {ZEM_FP32, ZEM_UINT8_IMAGE, ZEM_UINT8_NV12}) {}
};

// Floats from the host are cut to halves; what programs store is rounded.
class ZEMBuffD3dFp16 : public ZEMBuffD3d {
 public:
  ZEMBuffD3dFp16()
      : ZEMBuffD3d(ZEM_D3D_FP16, {ZEM_FP32, kHostFp16, ZEM_UINT8_IMAGE, ZEM_UINT8_NV12},
                   {ZEM_FP32, kHostFp16, ZEM_UINT8_IMAGE}) {}
};

// Bytes that stand for 0 to 1.
class ZEMBuffD3dU8 : public ZEMBuffD3d {
 public:
  ZEMBuffD3dU8() : ZEMBuffD3d(ZEM_D3D_UINT8, {ZEM_UINT8_NV12}, {ZEM_FP32, ZEM_UINT8_NV12}) {}
};

}  // namespace zem
