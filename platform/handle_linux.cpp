#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "platform/handle.h"
#include "platform/wait_linux.h"

namespace zem::platform {

// 0 to 2 are the standard streams, also where the host has closed them. What it prints then would
// arrive in whatever has their numbers.
Handle::Handle(int value) : value_(value) {
  if (value < 0 || value > STDERR_FILENO) return;
  value_ = fcntl(value, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  close(value);
}

Handle::~Handle() {
  if (value_ >= 0) close(value_);
}

bool WaitForAny(std::span<pollfd> entries, Deadline deadline) {
  using std::chrono::milliseconds;
  constexpr int64_t kLongest = std::numeric_limits<int>::max();
  while (true) {
    int64_t left = -1;
    if (deadline != kNever) {
      left = std::chrono::ceil<milliseconds>(deadline - Deadline::clock::now()).count();
      left = std::clamp<int64_t>(left, 0, kLongest);
    }
    const int ready = poll(entries.data(), entries.size(), static_cast<int>(left));
    if (ready >= 0 || errno != EINTR) return ready > 0;
  }
}

}  // namespace zem::platform
