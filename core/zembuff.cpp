#include "zem/core/zembuff.h"

#include "core/data_types.h"
#include "zem/core/zemrtresource.h"

namespace zem {

ZEMErrorCode_ ZEMBuff::CalcRequirement(int, int, int, int, MemRequirementInfo&) { return ZEM_OK; }

ZEMErrorCode_ ZEMBuff::Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                                  std::shared_ptr<ZEMTensor>) {
  const std::shared_ptr<ZEMRTResource> rt = resource.lock();
  if (!rt || !IsUsable({n, c, h, w})) return ZEM_FAILED;
  n_ = n;
  w_ = w;
  h_ = h;
  c_ = c;
  resource_ = resource;
  use_tensor_mem_cache_ = rt->use_tensor_mem_cache() && !forbid_tensor_mem_cache_;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBuff::SetCustomBuff(void*) { return ZEM_NOT_SUPPORTED; }

bool ZEMBuff::IsSameSize(const ZEMBuff* other) const {
  return n_ == other->n_ && w_ == other->w_ && h_ == other->h_ && c_ == other->c_;
}

bool ZEMBuff::Overlaps(const ZEMBuff& other) const {
  const uintptr_t begin = reinterpret_cast<uintptr_t>(data());
  const uintptr_t other_begin = reinterpret_cast<uintptr_t>(other.data());
  return begin < other_begin + other.data_bytes_ && other_begin < begin + data_bytes_;
}

}  // namespace zem
