#pragma once

#include "zem/core/zembuff.h"

namespace zem {

// Float buffers whose pixels keep `Derived::kLanes` channels side by side: 1 is plain n c h w,
// whose rows are padded to 8 floats; 4, 8 and 16 are the channel-blocked layouts. Element
// (b, ch, y, x) lies at data + b * batch_stride + ch / lanes * channel_stride + y * row_stride +
// x * lanes + ch % lanes.
template <typename Element, int DataType, int ElementSize, class Derived>
class ZEM_API ZEMBuffCpu : public ZEMBuff {
 public:
  ZEMBuffCpu() : ZEMBuff(static_cast<ZEMDataType_>(DataType)) {}
  ~ZEMBuffCpu() override;

  ZEMErrorCode_ Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                           std::shared_ptr<ZEMTensor> owner) override;
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
  bool IsSupportCustomType(ZEMDataType_ custom_type) override;
  const void* data() const override { return data_; }
  void* data() override { return data_; }
  ZEMErrorCode_ SetCustomBuff(void* data) override;

  // Fills strides and byte size from the dimensions.
  virtual ZEMErrorCode_ InitAddition();

  int64_t batch_stride() const { return batch_stride_; }
  int64_t channel_stride() const { return channel_stride_; }
  int64_t row_stride() const { return row_stride_; }
  uint64_t byte_size() const { return byte_size_; }

  // Lies inside another buffer, which lives as long as this one does; layout and size are this
  // buffer's. When the other lies in the tensor memory cache, so does this one.
  void PlaceInside(std::shared_ptr<ZEMBuff> host, Element* data);

  static ZEMErrorCode_ CalcRequirement(int n, int c, int h, int w, MemRequirementInfo& info);

 protected:
  ZEMErrorCode_ InitializeAligned(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                                  const std::shared_ptr<ZEMTensor>& owner, uintptr_t alignment);
  void ReleaseOwnBlock();

  void* raw_ = nullptr;
  bool custom_ = false;  // raw_ is not this buffer's to free
  int64_t batch_stride_ = 0;
  int64_t channel_stride_ = 0;
  int64_t row_stride_ = 0;
  Element* data_ = nullptr;
  uint64_t byte_size_ = 0;
  std::shared_ptr<ZEMBuff> host_;  // the buffer that this one lies inside
};

class ZEM_API ZEMBuffFp32 : public ZEMBuffCpu<float, ZEM_FP32, 4, ZEMBuffFp32> {
 public:
  static constexpr int kLanes = 1;
};

class ZEM_API ZEMBuffFp32Nc4hw4 : public ZEMBuffCpu<float, ZEM_FP32_NC4HW4, 4, ZEMBuffFp32Nc4hw4> {
 public:
  static constexpr int kLanes = 4;
};

class ZEM_API ZEMBuffFp32NC8x : public ZEMBuffCpu<float, ZEM_FP32_NC8X, 4, ZEMBuffFp32NC8x> {
 public:
  static constexpr int kLanes = 8;
};

class ZEM_API ZEMBuffFp32NC16x : public ZEMBuffCpu<float, ZEM_FP32_NC16X, 4, ZEMBuffFp32NC16x> {
 public:
  static constexpr int kLanes = 16;
};

extern template class ZEMBuffCpu<float, ZEM_FP32, 4, ZEMBuffFp32>;
extern template class ZEMBuffCpu<float, ZEM_FP32_NC4HW4, 4, ZEMBuffFp32Nc4hw4>;
extern template class ZEMBuffCpu<float, ZEM_FP32_NC8X, 4, ZEMBuffFp32NC8x>;
extern template class ZEMBuffCpu<float, ZEM_FP32_NC16X, 4, ZEMBuffFp32NC16x>;

// A ZEMBuffFp32 with its first element on a 64-byte boundary. data_type() stays ZEM_FP32.
class ZEM_API ZEMBuffFp32x16 : public ZEMBuffFp32 {
 public:
  ZEMErrorCode_ Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                           std::shared_ptr<ZEMTensor> owner) override;
  static ZEMErrorCode_ CalcRequirement(int n, int c, int h, int w, MemRequirementInfo& info);
};

// Float pixels with all their channels side by side, no padding.
class ZEM_API ZEMBuffNhwcFp32 : public ZEMBuff {
 public:
  ZEMBuffNhwcFp32() : ZEMBuff(ZEM_FP32_NHWC) {}
  ~ZEMBuffNhwcFp32() override;

  ZEMErrorCode_ Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                           std::shared_ptr<ZEMTensor> owner) override;
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
  bool IsSupportCustomType(ZEMDataType_ custom_type) override;
  const void* data() const override { return data_; }
  void* data() override { return data_; }

  static ZEMErrorCode_ CalcRequirement(int n, int c, int h, int w, MemRequirementInfo& info);

 private:
  void* raw_ = nullptr;
  float* data_ = nullptr;
};

}  // namespace zem
