#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Graphics adapters and what can be asked of them.
namespace zem::platform {

struct Adapter {
  uint32_t vendor_id = 0;
  std::string description;      // UTF-8
  uint64_t driver_version = 0;  // four 16-bit parts, highest first
};

enum class DeviceModule {
  kMissing,     // there is no compute runtime
  kNoAdapters,  // there is one, but it lists no adapters
  kReady,
};

// This system has no compute runtime yet.
DeviceModule LoadDeviceModule();
std::vector<Adapter> EnumerateAdapters();

// Tests bring their own machine; SetAdaptersForTest makes the module ready.
void SetAdaptersForTest(const std::vector<Adapter>& adapters);
void SetDeviceModuleForTest(DeviceModule module);
void ClearDeviceModuleForTest();

}  // namespace zem::platform
