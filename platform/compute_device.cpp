#include "platform/compute_device.h"

#include <utility>

namespace zem::platform {
namespace {

std::optional<std::vector<Adapter>>& TestAdapters() {
  static auto& adapters = *new std::optional<std::vector<Adapter>>;
  return adapters;
}

}  // namespace

bool LoadDeviceModule() { return TestAdapters().has_value(); }

std::vector<Adapter> EnumerateAdapters() {
  return TestAdapters().value_or(std::vector<Adapter>{{.description = "ZEM software device"}});
}

void SetAdaptersForTest(std::optional<std::vector<Adapter>> adapters) {
  TestAdapters() = std::move(adapters);
}

}  // namespace zem::platform
