#pragma once

#include <cstdint>
#include <memory>

#include "zem/core/zembuff.h"
#include "zem/core/zemlog.h"

namespace zem {

// Where the elements of a buffer or a host array lie. Channels come in groups of `lanes` that lie
// side by side: 1 for planes, 4, 8 or 16 for the channel-blocked layouts, all of a pixel's channels
// for interleaved ones.
struct ZEMBuffLayout {
  int64_t batch = 0;  // strides, in elements
  int64_t group = 0;
  int64_t row = 0;
  int64_t pixel = 0;
  int64_t lanes = 1;

  int64_t Offset(int64_t b, int64_t ch, int64_t y, int64_t x) const {
    return b * batch + ch / lanes * group + y * row + x * pixel + ch % lanes;
  }
};

// Every buffer in host memory. The classes below it are data types: what tells them apart stands in
// the table of data types.
//
// The memory is a planned place or a piece of the tensor memory cache, a heap block of the buffer's
// own, a part of another buffer, or a caller's. A copy shares it.
class ZEM_API ZEMBuffCpu : public ZEMBuff {
 public:
  ZEMErrorCode_ Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                           std::shared_ptr<ZEMTensor> owner) override;
  ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) override;
  ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) override;
  bool IsSupportCustomType(ZEMDataType_ custom_type) override;
  const void* data() const override { return data_; }
  void* data() override { return data_; }
  // For planes and groups of floats only.
  ZEMErrorCode_ SetCustomBuff(void* data) override;
  ZEMErrorCode_ FillWithZeros(uint8_t zero_point) override;

  // Lies inside another buffer's memory, which lasts as long as this one does, wherever the other
  // is placed later; layout and size stay this buffer's. When the memory is the tensor memory
  // cache's, the tensor must be registered there.
  void PlaceInside(std::shared_ptr<ZEMBuffCpu> host, void* data);

  // The same floats in this buffer's layout.
  void CopyFrom(const ZEMBuffCpu& source);

  const ZEMBuffLayout& layout() const { return layout_; }
  int64_t batch_stride() const { return layout_.batch; }
  int64_t channel_stride() const { return layout_.group; }
  int64_t row_stride() const { return layout_.row; }
  uint64_t byte_size() const { return byte_size_; }

 protected:
  // Log lines bear `name` and the place of the class that calls this.
  ZEMBuffCpu(ZEMDataType_ type, const char* name, LogPlace place);

  static ZEMErrorCode_ RequirementOf(ZEMDataType_ type, const ZEMBlobDimension_& dim,
                                     MemRequirementInfo& info);

 private:
  // The only place where tensors get memory: the net's memory plan, else the tensor memory cache,
  // else the heap. Planned places are handed out as they are, other memory is zero-filled.
  void* TakeBlock(const std::shared_ptr<ZEMTensor>& owner);

  const char* name_;
  LogPlace place_;
  ZEMBuffLayout layout_;
  uint64_t byte_size_ = 0;  // with the spare bytes that alignment and vector reads need
  void* data_ = nullptr;
  std::shared_ptr<void> memory_;  // the heap block, which buffers may share
};

// A buffer whose size is known before there is one.
template <ZEMDataType_ kType>
class ZEM_API ZEMBuffOf : public ZEMBuffCpu {
 public:
  static ZEMErrorCode_ CalcRequirement(int n, int c, int h, int w, MemRequirementInfo& info) {
    return RequirementOf(kType, {n, c, h, w}, info);
  }

 protected:
  ZEMBuffOf(const char* name, LogPlace place) : ZEMBuffCpu(kType, name, place) {}
};

}  // namespace zem
