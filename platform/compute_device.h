#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Graphics adapters and what can be asked of them.
namespace zem::platform {

struct Adapter {
  uint32_t vendor_id = 0;
  std::string description;      // UTF-8
  uint64_t driver_version = 0;  // four 16-bit parts, highest first
};

// False without a compute runtime. This system has none yet: only tests bring adapters.
bool LoadDeviceModule();
std::vector<Adapter> EnumerateAdapters();
// Whether a device on the adapter takes the library's compute shaders.
bool RunsComputeShaders(const Adapter& adapter);
bool TryCreateD3D12Device();

// A runtime that lists these adapters; empty: the true machine again.
void SetAdaptersForTest(std::optional<std::vector<Adapter>> adapters);

}  // namespace zem::platform
