#pragma once

#include <csignal>

namespace zem::platform {

// Threads that are started while it lives leave requests to end, alarms and news of children to the
// host, which may wait for them on a thread of its own. When such a thread writes to a closed pipe,
// that fails and doesn't end the host.
class SignalShield {
 public:
  SignalShield();
  ~SignalShield();
  SignalShield(const SignalShield&) = delete;
  SignalShield& operator=(const SignalShield&) = delete;

 private:
  sigset_t host_;
};

}  // namespace zem::platform
