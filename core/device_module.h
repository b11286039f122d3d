#pragma once

#include "platform/device.h"

// What the questions about this machine need of the device, besides d3d/.
namespace zem {

// The software device computes on the processor, so a host has to ask for it: value "1".
inline constexpr char kSoftwareDeviceKey[] = "enable_software_device";

// Whether there are adapters to look at. Asked anew at every call.
bool LoadD3D11Module();
bool TryCreateD3D12Device();

bool CreateComputeShader(ID3D11Device* device, const void* bytecode, size_t size,
                         Ref<ID3D11ComputeShader>& shader);

}  // namespace zem
