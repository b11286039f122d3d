#define ZEM_LOG_FILE "zemfunction_d3d"

#include "core/device_module.h"

#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMFunctionD3d";

}  // namespace

bool LoadD3D11Module() {
  if (platform::LoadDeviceModule()) return true;
  std::string value;
  return GetGlobalInstance()->core_config().GetKVConfig(kSoftwareDeviceKey, &value) == ZEM_OK &&
         value == "1";
}

// The software device stands in for Direct3D 11 alone.
bool TryCreateD3D12Device() {
  ZEM_LOG(kLogInfo, kTag, "Failed to load D3D12.dll");
  return false;
}

bool CreateComputeShader(ID3D11Device* device, const void* bytecode, size_t size,
                         Ref<ID3D11ComputeShader>& shader) {
  const HRESULT result = device ? device->CreateComputeShader(bytecode, size, shader) : E_INVALIDARG;
  if (result != S_OK) ZEM_LOG(kLogError, kTag, "CreateComputeShader.failed.%08X", result);
  return result == S_OK;
}

}  // namespace zem
