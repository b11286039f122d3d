/*
 * Keeps what buffers of all kinds share: their dimensions, the link to their context, and a guard
 * behind the data that reveals writes past its end. SetGuard fills the spare bytes before some
 * work, and TakeGuard checks them afterwards.
 */
#include "zem/core/zembuff.h"

#include <algorithm>
#include <utility>

#include "core/data_types.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr uint8_t kGuardByte = 0xa5;  // as floats a tiny negative number, which a ReLU changes

}  // namespace

ZEMErrorCode_ ZEMBuff::CalcRequirement(int, int, int, int, MemRequirementInfo&) { return ZEM_OK; }

ZEMErrorCode_ ZEMBuff::Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h, int c,
                                  std::shared_ptr<ZEMTensor>) {
  const std::shared_ptr<ZEMRTResource> rt = resource.lock();
  // Checked before any field changes, so a failed call leaves the buffer as it was.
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
  // Both ranges exclude their end, so buffers that merely touch don't overlap; guard bytes don't
  // count.
  return begin < other_begin + other.data_bytes_ && other_begin < begin + data_bytes_;
}

void ZEMBuff::SetGuard() {
  if (guard_bytes_ == 0) return;
  std::fill_n(static_cast<uint8_t*>(data()) + data_bytes_, guard_bytes_, kGuardByte);
  guarded_ = true;
}

bool ZEMBuff::TakeGuard() {
  // Taking clears the flag: without another SetGuard, the next call returns true unchecked.
  if (!std::exchange(guarded_, false)) return true;
  const uint8_t* guard = static_cast<const uint8_t*>(data()) + data_bytes_;
  return std::all_of(guard, guard + guard_bytes_, [](uint8_t byte) { return byte == kGuardByte; });
}

}  // namespace zem
