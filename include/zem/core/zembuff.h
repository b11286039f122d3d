#pragma once

#include <cstdint>
#include <memory>

#include "zem_core.h"

namespace zem {

class ZEMRTResource;
class ZEMTensor;

// Bytes of one element of packed host data: 4, 2 or 1, and 0 for layouts that have no single size.
ZEM_API unsigned int ZEMGetDataTypeSize(ZEMDataType_ type);

// Builds with the address sanitizer watch the spare bytes behind a buffer's last padded row, which
// the sanitizer itself takes for a part of the buffer.
#ifdef __SANITIZE_ADDRESS__
inline constexpr bool kGuardBuffs = true;
#else
inline constexpr bool kGuardBuffs = false;
#endif

// The memory of one tensor in one data type and layout.
//
// A buffer is made by ZEMTensor::GenerateData and initialised once; its dimensions never change.
class ZEM_API ZEMBuff : public std::enable_shared_from_this<ZEMBuff> {
 public:
  // What a buffer will take. The strides are those of planes (or groups of channels) and rows, or
  // of pixels and rows where all channels lie side by side; they count elements.
  struct MemRequirementInfo {
    uint64_t batch_elements = 0;
    uint64_t first_stride = 0;
    uint64_t second_stride = 0;
    uint64_t total_bytes = 0;
  };
  // Each class that is counted in memory requirements has one of its own; this one fills nothing.
  static ZEMErrorCode_ CalcRequirement(int n, int c, int h, int w, MemRequirementInfo& info);

  virtual ~ZEMBuff() = default;
  // `owner` is the tensor whose place in the net's memory plan the buffer may take.
  virtual ZEMErrorCode_ Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h,
                                   int c, std::shared_ptr<ZEMTensor> owner);
  // Exchange with host memory that is packed in the layout of custom_type.
  virtual ZEMErrorCode_ SyncToCustomBuff(ZEMDataType_ custom_type, void* data) = 0;
  virtual ZEMErrorCode_ SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) = 0;
  virtual bool IsSupportCustomType(ZEMDataType_ custom_type) = 0;
  virtual const void* data() const = 0;
  virtual void* data() = 0;
  // The buffer lies in caller memory from now on, which must have its layout and size.
  virtual ZEMErrorCode_ SetCustomBuff(void* data);
  // Every element becomes 0, which codes of uint8 have at their zero point.
  virtual ZEMErrorCode_ FillWithZeros(uint8_t zero_point) = 0;

  ZEMDataType_ data_type() const { return data_type_; }
  int n() const { return n_; }
  int w() const { return w_; }
  int h() const { return h_; }
  int c() const { return c_; }
  ZEMBlobDimension_ dim() const { return {n_, c_, h_, w_}; }
  bool IsSameSize(const ZEMBuff* other) const;
  bool recyclable() const { return recyclable_; }
  void set_forbid_tensor_mem_cache(bool forbid) { forbid_tensor_mem_cache_ = forbid; }
  // Whether the memory goes when the tensor memory cache is replaced.
  bool use_tensor_mem_cache() const { return use_tensor_mem_cache_; }
  // Whether writing one of the two changes the other's elements. Memory on a device never overlaps.
  bool Overlaps(const ZEMBuff& other) const;
  // Fills the spare bytes behind the last element; the next call of the other says whether they are
  // still as it left them.
  void SetGuard();
  bool TakeGuard();

 protected:
  explicit ZEMBuff(ZEMDataType_ type) : data_type_(type) {}

  ZEMDataType_ data_type_;
  int n_ = 0;
  int w_ = 0;
  int h_ = 0;
  int c_ = 0;
  std::weak_ptr<ZEMRTResource> resource_;
  bool recyclable_ = false;
  bool forbid_tensor_mem_cache_ = false;
  bool use_tensor_mem_cache_ = false;
  uint64_t data_bytes_ = 0;   // from data() to the end of the last element, 0 on a device
  uint64_t guard_bytes_ = 0;  // behind them, and nobody else's
  bool guarded_ = false;
};

}  // namespace zem
