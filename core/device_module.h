#pragma once

#include <json/forwards.h>

#include "platform/device.h"

// What the questions about this machine need of the device, besides d3d/.
namespace zem {

// Whether there are adapters to look at. The software device computes on the processor, so a host
// has to ask for it, with the key "enable_software_device". That is read anew at every call.
bool LoadD3D11Module();
bool TryCreateD3D12Device();

// Processes of the library's own hear of the key with their request.
void SendSoftwareDeviceKey(Json::Value& request);
void ReceiveSoftwareDeviceKey(const Json::Value& request);

bool CreateComputeShader(ID3D11Device* device, const void* bytecode, size_t size,
                         Ref<ID3D11ComputeShader>& shader);

}  // namespace zem
