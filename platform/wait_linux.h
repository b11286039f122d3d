#pragma once

#include <poll.h>

#include <span>

#include "platform/deadline.h"

namespace zem::platform {

// Until one of the entries is ready, signals or not. False when the time is over.
bool WaitForAny(std::span<pollfd> entries, Deadline deadline);

}  // namespace zem::platform
