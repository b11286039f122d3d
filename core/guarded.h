#pragma once

#include <exception>

#include "platform/plain_arithmetic.h"
#include "zem/core/zemlog.h"
#include "zem_core.h"

namespace zem {

// Runs a body whose exceptions must go no further: each becomes a log line and the answer 18.
// Every function of the C interface works inside one.
template <typename Body>
ZEMErrorCode_ Guarded(LogPlace place, Body body) {
  const platform::PlainArithmetic plain;
  try {
    return body();
  } catch (const std::exception& error) {
    ZEM_LOG_AT(kLogError, place, "exception:%s", error.what());
  } catch (...) {
    ZEM_LOG_AT(kLogError, place, "exception:%s", "unknown");
  }
  return ZEM_FAILED;
}

}  // namespace zem
