#pragma once

#include <system_error>
#include <thread>
#include <utility>

#include "platform/signal_shield.h"
#include "zem/core/zemlog.h"

namespace zem {

// Whoever catches the exception logs its text only, which doesn't say what failed.
template <typename Body>
std::thread StartThread(Body body) try {
  const platform::SignalShield shield;
  return std::thread(std::move(body));
} catch (const std::system_error& error) {
  ZEM_LOG(kLogError, "zem.Thread", "a thread can't be started: %s", error.what());
  throw;
}

}  // namespace zem
