#pragma once

#include <cstdint>
#include <string>

#include "platform/deadline.h"
#include "platform/handle.h"

namespace zem::platform {

class MessageChannel;

// Another process. It stays the same one even when the system gives its number away again.
class Process {
 public:
  Process() = default;  // none: has ended
  // Whoever started it.
  explicit Process(int64_t id);
  // Starts a program with one argument, this process's output, environment and folder, and no open
  // file but the channel, its MessageChannel::kInherited. None when that fails; errno says why.
  Process(const std::string& program, const std::string& argument, const MessageChannel& channel);

  explicit operator bool() const { return static_cast<bool>(handle_); }
  const Handle& handle() const { return handle_; }
  void Kill() const;
  // False when it still runs at the deadline. A child leaves nothing behind in the system's table;
  // `code` receives what it ended with, 128 and more for signals, and 0 for somebody else's.
  bool WaitForEnd(Deadline deadline, int* code = nullptr) const;

 private:
  Handle handle_;
};

// For programs that Process starts, which end with their host. Ctrl-C, a closed terminal and a
// service manager's request to stop reach the host's children too, and the host may survive them.
void IgnoreRequestsToEnd();

}  // namespace zem::platform
