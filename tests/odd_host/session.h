#pragma once

#include <string>

#include "zem_core.h"

namespace zem::test {

// From a context's start to its end, with two engines of a small net, of which the second finds the
// first one's in the pool. It allocates nothing itself, and ends the process when the library does
// wrong.
struct Session {
  enum Kind { kPlain, kComplex, kScheduler };

  // Writes the net there. The large layers pass on what they get, and hold 9 MB of weights each.
  explicit Session(const std::string& folder, int large_layers = 0);

  // So many calls may fail. Each is then made again and must work. Releases must never fail.
  void Run(int failures_allowed = 0) const;

  std::string description;
  std::string weights;
  Kind kind = kPlain;
  ZEMRunningMode_ mode = ZEMRUNNINGMODE_C;
  bool remote = false;
};

}  // namespace zem::test
