#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "zem_core.h"

namespace zem {

// Zeros that take no memory until they are touched. A large block lies on large pages.
class ZEM_API ZeroedBlock {
 public:
  ZeroedBlock() = default;
  // Of at least this size; data() is null when it can't be had.
  explicit ZeroedBlock(uint64_t bytes);

  uint8_t* data() const { return memory_ ? memory_.get() + offset_ : nullptr; }
  uint64_t size() const { return memory_ ? size_ : 0; }

 private:
  struct Free {
    void operator()(uint8_t* memory) const { std::free(memory); }
  };

  std::unique_ptr<uint8_t, Free> memory_;
  uint64_t offset_ = 0;
  uint64_t size_ = 0;
};

}  // namespace zem
