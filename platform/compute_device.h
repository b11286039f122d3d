#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Graphics adapters and what can be asked of them. platform/device.h makes devices on them.
namespace zem::platform {

struct Adapter {
  uint32_t vendor_id = 0;
  std::string description = {};  // UTF-8
  uint64_t driver_version = 0;   // four 16-bit parts, highest first
  uint32_t device_id = 0;
  uint64_t video_memory = 0;        // bytes
  uint64_t luid = 1;                // tells the adapters of one machine apart
  uint32_t feature_level = 0xB000;  // the highest that its devices have; 0: none can be made
  bool compute_shaders = true;
  uint64_t timestamp_frequency = 1'000'000'000;
  bool answers = true;  // false: it takes an index, but is never handed out
};

// Whether the system brings a runtime for graphics cards. This one has none: only tests do.
bool LoadDeviceModule();
// Those of that runtime, or else the one of the software device.
std::vector<Adapter> EnumerateAdapters();

// A runtime that lists these adapters; empty: the true machine again.
void SetAdaptersForTest(std::optional<std::vector<Adapter>> adapters);

}  // namespace zem::platform
