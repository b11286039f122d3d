#pragma once

#include <string>
#include <vector>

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
  std::string table = {};
  Kind kind = kPlain;
  ZEMRunningMode_ mode = ZEMRUNNINGMODE_C;
  bool remote = false;
  bool inplace = false;
};

// The same with a net whose second engine gets larger frames: convolutions and an activation, or in
// mode 0 a layer that remembers frames. The first Run keeps the results of new streams, and each
// later one must have the same. No request but an engine's first may take memory worth mentioning.
class GrowingSession {
 public:
  GrowingSession(const std::string& folder, ZEMRunningMode_ mode);

  void Run(int failures_allowed = 0) const;

 private:
  Session session_;
  mutable std::vector<float> results_;
};

}  // namespace zem::test
