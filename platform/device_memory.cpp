/*
 * Allocates the device's blocks and keeps freed ones for reuse. Take looks for an idle block of
 * exactly the wanted size, the newest first, and otherwise makes a new one; GiveBack drops the
 * oldest to stay within both limits. One mutex guards the list and its byte count, which have to
 * change together.
 */
#include "platform/device_memory.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "platform/memory.h"

namespace zem {
namespace {

constexpr size_t kReadableBehind = 128;
// Enough for the transfers of a request. Sizes that don't come again drop out.
constexpr size_t kMostIdleBlocks = 32;
constexpr size_t kMostIdleBytes = size_t{256} << 20;

}  // namespace

DeviceBlock::DeviceBlock(size_t size)
    : memory_(static_cast<uint8_t*>(platform::TakeBlock(size + kReadableBehind, true)), {size}) {
  if (!memory_) throw std::bad_alloc();
}

void DeviceBlock::Free::operator()(uint8_t* memory) const {
  // Has to be the same sum as in the constructor, since size leaves out the bytes behind.
  platform::FreeBlock(memory, size + kReadableBehind);
}

// Reserved in full so that push_back in GiveBack, which is noexcept, needn't allocate.
DeviceMemory::DeviceMemory() { idle_.reserve(kMostIdleBlocks); }

DeviceBlock DeviceMemory::Take(size_t size, bool zeroed) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(idle_.rbegin(), idle_.rend(), size, &DeviceBlock::size);
  if (found == idle_.rend()) return DeviceBlock(size);
  DeviceBlock block = std::move(*found);
  // A reverse iterator's base lies one behind its element, hence the - 1.
  idle_.erase(found.base() - 1);
  idle_bytes_ -= size;
  if (zeroed) std::memset(block.data(), 0, size);
  return block;
}

void DeviceMemory::GiveBack(DeviceBlock block) noexcept {
  if (block.size() == 0 || block.size() > kMostIdleBytes) return;
  const std::lock_guard lock(mutex_);
  // Ends with an empty list at the latest, as a block above the byte limit has been turned away.
  while (idle_.size() == kMostIdleBlocks || idle_bytes_ + block.size() > kMostIdleBytes) {
    idle_bytes_ -= idle_.front().size();
    idle_.erase(idle_.begin());
  }
  idle_bytes_ += block.size();
  idle_.push_back(std::move(block));
}

}  // namespace zem
