#pragma once

#include <cstdint>
#include <memory>

#include "platform/handle.h"

namespace zem::platform {

// Zero-filled memory that two processes see at once, sent from one to the other over their
// MessageChannel. It has no name, so nothing is left of it when both have let go, however they
// ended. Its size is final: neither can take it away under the other.
class SharedMemory {
 public:
  SharedMemory() = default;
  // Without data when the system has no room for it.
  explicit SharedMemory(uint64_t size);

  uint8_t* data() const { return data_.get(); }
  uint64_t size() const { return data_.get_deleter().size; }

 private:
  friend class MessageChannel;
  struct Unmap {
    uint64_t size;
    void operator()(uint8_t* data) const;
  };

  explicit SharedMemory(Handle handle);  // what the other process has made
  void Map(uint64_t size);

  Handle handle_;
  std::unique_ptr<uint8_t, Unmap> data_;
};

}  // namespace zem::platform
