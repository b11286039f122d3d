#pragma once

#include <cstdint>
#include <memory>

#include "zem_core.h"

namespace zem {

// Zeros that begin on a cache line. A large block takes no memory until it is touched.
class ZEM_API ZeroedBlock {
 public:
  ZeroedBlock() = default;
  // Of at least this size; data() is null when it can't be had.
  explicit ZeroedBlock(uint64_t bytes);

  uint8_t* data() const { return memory_.get(); }
  uint64_t size() const { return memory_ ? memory_.get_deleter().size : 0; }

 private:
  struct Free {
    uint64_t size;
    void operator()(uint8_t* memory) const;
  };

  std::unique_ptr<uint8_t, Free> memory_;
};

}  // namespace zem
