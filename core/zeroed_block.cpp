#include "zem/core/zeroed_block.h"

#include <algorithm>

#include "platform/large_pages.h"
#include "zem/core/zembuff.h"

namespace zem {
namespace {

using platform::kLargePage;

uint64_t ToLargePages(uint64_t bytes) { return (bytes + kLargePage - 1) / kLargePage * kLargePage; }

}  // namespace

ZeroedBlock::ZeroedBlock(uint64_t bytes) {
  // A small block isn't worth a whole page, an absurd one must not wrap round, and the address
  // sanitizer should see where a block ends.
  const bool large = bytes >= kLargePage / 4 && bytes <= INT64_MAX && !kGuardBuffs;
  size_ = large ? ToLargePages(bytes) : std::max<uint64_t>(bytes, 1);
  memory_.reset(static_cast<uint8_t*>(std::calloc(large ? size_ + kLargePage : size_, 1)));
  if (!memory_ || !large) return;
  const auto address = reinterpret_cast<uintptr_t>(memory_.get());
  offset_ = ToLargePages(address) - address;
  platform::PreferLargePages(data(), size_);
}

}  // namespace zem
