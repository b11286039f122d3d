#pragma once

#include <csignal>

namespace zem::platform {

// Threads that are started while it lives take no signals that were sent to the whole process: the
// host may count on threads of its own for them. Crashes and profilers' clocks still arrive.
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
