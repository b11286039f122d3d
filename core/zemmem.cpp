/*
 * Allocates zeroed host memory in whole multiples of an alignment, and frees it.
 */
#include <cstdlib>

#include "zem/core/zemlog.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMMem";

}  // namespace

void* ZEMMem::Malloc(uint64_t size, uint64_t alignment) {
  // Rounds up: 100 bytes at 32 make 3 + 1 = 4 units, or 128 bytes. Alignment must not be zero.
  const uint64_t units = size / alignment + (size % alignment != 0);
  void* block = std::calloc(units, alignment);
  if (!block) {
    ZEM_LOG(kLogError, kTag, "malloc failed:%lld", static_cast<long long>(units * alignment));
  }
  return block;
}

ZEMErrorCode_ ZEMMem::Free(void* block) {
  // Null is logged, yet still returns ZEM_OK, as std::free ignores it.
  if (!block) ZEM_LOG(kLogError, kTag, "try to free a nullptr");
  std::free(block);
  return ZEM_OK;
}

}  // namespace zem
