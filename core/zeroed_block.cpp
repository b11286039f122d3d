#include "zem/core/zeroed_block.h"

#include <algorithm>

#include "platform/memory.h"
#include "zem/core/zembuff.h"

namespace zem {
namespace {

using platform::kLargePage;

// A small block isn't worth a whole page, an absurd one must not wrap round, and the address
// sanitizer should see where a block ends.
uint64_t SizeOfBlock(uint64_t bytes) {
  if (bytes < kLargePage / 4 || bytes > INT64_MAX || kGuardBuffs)
    return std::max<uint64_t>(bytes, 1);
  return (bytes + kLargePage - 1) / kLargePage * kLargePage;
}

}  // namespace

ZeroedBlock::ZeroedBlock(uint64_t bytes) {
  const uint64_t size = SizeOfBlock(bytes);
  memory_ = {static_cast<uint8_t*>(platform::TakeBlock(size, true)), {size}};
}

void ZeroedBlock::Free::operator()(uint8_t* memory) const { platform::FreeBlock(memory, size); }

}  // namespace zem
