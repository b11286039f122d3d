#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/handle.h"

namespace zem::platform {

// A TCP connection to a server, over IPv4. No step waits longer than its time-out, signals or not,
// and a closed connection raises none.
class Socket {
 public:
  using Timeout = std::chrono::milliseconds;

  // Only looking up the name takes as long as the system lets it.
  Socket(const std::string& host, const std::string& port, Timeout timeout);

  bool connected() const { return connected_; }
  // Both answer how many bytes went, or -1. Receive answers 0 when the server has closed.
  int64_t Send(const void* data, size_t size, Timeout timeout);
  int64_t Receive(void* buffer, size_t size, Timeout timeout);

 private:
  bool Wait(short events, Timeout timeout);

  Handle handle_;
  bool connected_ = false;
};

}  // namespace zem::platform
