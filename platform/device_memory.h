#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace zem {

// Bytes that begin on a cache line. 128 more, which begin as 0, may be read behind them.
class DeviceBlock {
 public:
  DeviceBlock() = default;
  explicit DeviceBlock(size_t size);  // all 0; throws std::bad_alloc

  uint8_t* data() const { return memory_.get(); }
  size_t size() const { return memory_ ? memory_.get_deleter().size : 0; }

 private:
  struct Free {
    size_t size;
    void operator()(uint8_t* memory) const;
  };

  std::unique_ptr<uint8_t, Free> memory_;
};

// The memory of one device. Freed blocks serve the next object of their size: every transfer makes
// buffers, and pages that are new to the process cost more than the copy.
class DeviceMemory {
 public:
  DeviceMemory();

  // Unless `zeroed`, it holds anything. Throws std::bad_alloc.
  DeviceBlock Take(size_t size, bool zeroed);
  void GiveBack(DeviceBlock block) noexcept;

 private:
  std::mutex mutex_;               // the last holder of an object may be any thread
  std::vector<DeviceBlock> idle_;  // the oldest first
  size_t idle_bytes_ = 0;
};

}  // namespace zem
