#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "zem/core/data_type_set.h"
#include "zem/core/zembuff.h"
#include "zem_core.h"

namespace zem {

class ZEMRTResource;

// How much memory a tensor, a layer, a net or an engine needs, in bytes.
struct ZEMCalcResourceRequirement {
  alignas(8) bool calculated = false;
  uint64_t cpu_mem_size = 0;
  uint64_t gpu_mem_size = 0;
  uint64_t net_tensor_cpu_mem_size = 0;  // of it, the net's planned blocks
  uint64_t net_tensor_gpu_mem_size = 0;
};

// A 4-D blob that can hold its data in several layouts and number formats at once.
//
// It knows in which of its buffers the current data lives: writing one makes its type the only
// valid one, asking for another converts, and a new shape drops every buffer. A copy shares the
// very same buffers.
class ZEM_API ZEMTensor : public std::enable_shared_from_this<ZEMTensor> {
 public:
  static constexpr int kDataTypeCount = DataTypeSet::kCount;

  int n() const { return n_; }
  int w() const { return w_; }
  int h() const { return h_; }
  int c() const { return c_; }
  ZEMBlobDimension_ dim() const { return {n_, c_, h_, w_}; }
  bool valid() const { return !valid_types_.empty(); }
  bool valid_dim() const { return n_ >= 0 && w_ >= 0 && h_ >= 0 && c_ >= 0; }

  ZEMErrorCode_ SetDimension(int n, int w, int h, int c);
  // Makes sure that there is a buffer of this type; with `convert` also that it holds the data.
  // On a tensor without valid data the buffer counts as holding it.
  ZEMErrorCode_ GenerateData(std::shared_ptr<ZEMRTResource> resource, ZEMDataType_ type,
                             bool convert, bool forbid_cache);
  ZEMErrorCode_ GetDataBuff(ZEMDataType_ type, std::shared_ptr<ZEMBuff>& buffer);
  ZEMErrorCode_ GetDataBuff2Read(ZEMDataType_ type, std::shared_ptr<ZEMBuff>& buffer);
  ZEMErrorCode_ GetDataBuff2Write(ZEMDataType_ type, std::shared_ptr<ZEMBuff>& buffer);
  ZEMErrorCode_ MarkValid(ZEMDataType_ type);
  ZEMErrorCode_ Invalide();
  // With kGuardBuffs: false when whoever last wrote the tensor went past its end.
  bool TakeGuards();
  bool IsDataTypeValid(ZEMDataType_ type) const;
  ZEMErrorCode_ CalcRequirement(ZEMDataType_ type, ZEMCalcResourceRequirement& requirement);
  // Exchange with host memory packed in the layout of custom_type.
  ZEMErrorCode_ SyncFromCustomBuff(std::shared_ptr<ZEMRTResource> resource, ZEMDataType_ type,
                                   ZEMDataType_ custom_type, void* data);
  ZEMErrorCode_ SyncToCustomBuff(std::shared_ptr<ZEMRTResource> resource, ZEMDataType_ custom_type,
                                 void* data);
  // Whether anybody has opened the tensor for writing since the last AwaitWriter.
  void AwaitWriter() { written_ = false; }
  bool written() const { return written_; }
  // In the data type that `written` holds, and in which this tensor has a buffer too.
  ZEMErrorCode_ FillWithZeros(const ZEMTensor& written, uint8_t zero_point);
  ZEMErrorCode_ RecycleBuff();
  // Drops the buffers that lie in the tensor memory cache.
  ZEMErrorCode_ ClearReuseMemory();

 private:
  ZEMBuff* Find(ZEMDataType_ type) const;
  ZEMErrorCode_ MakeBuff(const std::shared_ptr<ZEMRTResource>& resource, ZEMDataType_ type,
                         bool forbid_cache);
  ZEMErrorCode_ ConvertTo(ZEMDataType_ type);
  void DropBuffs(bool (ZEMBuff::*wanted)() const);

  DataTypeSet valid_types_;
  std::array<std::shared_ptr<ZEMBuff>, kDataTypeCount> buffs_;
  int n_ = -1;
  int w_ = -1;
  int h_ = -1;
  int c_ = -1;
  bool written_ = false;
};

}  // namespace zem
