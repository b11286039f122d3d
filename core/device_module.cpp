#define ZEM_LOG_FILE "zemfunction_d3d"

#include "core/device_module.h"

#include <json/value.h>

#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMFunctionD3d";
constexpr char kSoftwareDeviceKey[] = "enable_software_device";

}  // namespace

bool LoadD3D11Module() {
  if (platform::LoadDeviceModule()) return true;
  std::string value;
  return GetGlobalInstance()->core_config().GetKVConfig(kSoftwareDeviceKey, &value) == ZEM_OK &&
         value == "1";
}

void SendSoftwareDeviceKey(Json::Value& request) {
  if (!platform::LoadDeviceModule() && LoadD3D11Module()) request[kSoftwareDeviceKey] = "1";
}

void ReceiveSoftwareDeviceKey(const Json::Value& request) {
  if (request[kSoftwareDeviceKey] != "1") return;
  GetGlobalInstance()->core_config().SetKVConfig(kSoftwareDeviceKey, "1");
}

// The software device stands in for Direct3D 11 alone.
bool TryCreateD3D12Device() {
  ZEM_LOG(kLogInfo, kTag, "Failed to load D3D12.dll");
  return false;
}

bool CreateComputeShader(ID3D11Device* device, const void* bytecode, size_t size,
                         Ref<ID3D11ComputeShader>& shader) {
  const HRESULT result =
      device ? device->CreateComputeShader(bytecode, size, shader) : E_INVALIDARG;
  if (result != S_OK) ZEM_LOG(kLogError, kTag, "CreateComputeShader.failed.%08X", result);
  return result == S_OK;
}

}  // namespace zem
