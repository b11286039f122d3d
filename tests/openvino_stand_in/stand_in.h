#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

namespace zem::test {

// What the stand-in for the OpenVINO run-time has seen. It exports one, named "stand_in_record".
struct StandInRecord {
  std::atomic<int> live{0};        // handles, shapes and device lists that nobody has released
  std::atomic<int> unsigned8{17};  // the element type of bytes in this release
  std::mutex mutex;
  std::vector<std::string> events;  // properties, and the releases of what an engine keeps
};

}  // namespace zem::test
