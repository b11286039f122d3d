#include "platform/device_memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace zem {
namespace {

constexpr size_t kLine = 64;
constexpr size_t kReadableBehind = 128;
// Enough for the transfers of a request. Sizes that don't come again drop out.
constexpr size_t kMostIdleBlocks = 32;
constexpr size_t kMostIdleBytes = size_t{256} << 20;

}  // namespace

DeviceBlock::DeviceBlock(size_t size)
    : memory_(std::calloc(size + kLine + kReadableBehind, 1)), size_(size) {
  if (!memory_) throw std::bad_alloc();
}

uint8_t* DeviceBlock::data() const {
  const auto start = reinterpret_cast<uintptr_t>(memory_.get());
  return reinterpret_cast<uint8_t*>((start + kLine - 1) / kLine * kLine);
}

void DeviceBlock::Free::operator()(void* memory) const { std::free(memory); }

DeviceMemory::DeviceMemory() { idle_.reserve(kMostIdleBlocks); }

DeviceBlock DeviceMemory::Take(size_t size, bool zeroed) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(idle_.rbegin(), idle_.rend(), size, &DeviceBlock::size);
  if (found == idle_.rend()) return DeviceBlock(size);
  DeviceBlock block = std::move(*found);
  idle_.erase(found.base() - 1);
  idle_bytes_ -= size;
  if (zeroed) std::memset(block.data(), 0, size);
  return block;
}

void DeviceMemory::GiveBack(DeviceBlock block) noexcept {
  if (block.size() == 0 || block.size() > kMostIdleBytes) return;
  const std::lock_guard lock(mutex_);
  while (idle_.size() == kMostIdleBlocks || idle_bytes_ + block.size() > kMostIdleBytes) {
    idle_bytes_ -= idle_.front().size();
    idle_.erase(idle_.begin());
  }
  idle_bytes_ += block.size();
  idle_.push_back(std::move(block));
}

}  // namespace zem
