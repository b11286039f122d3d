/*
 * Turns a ShaderInfo into a compute shader for a device. Only built-in programs are loaded; any
 * other kind ends like a failed creation, with a log line and a null result.
 */
#include "d3d/shader_table.h"

#include "core/device_module.h"
#include "d3d/zemrtresource_d3d.h"
#include "zem/core/zemlog.h"

namespace zem {

std::string GetD3DKernelDir() { return "test/resource/kernel/d3d"; }

Ref<ID3D11ComputeShader> ShaderLoader::LoadShaderFromInfo(const ZEMRTResourceD3D& rt,
                                                          const ShaderInfo& info) const {
  Ref<ID3D11ComputeShader> shader;
  if (info.kind == ShaderInfo::kBuiltIn) {
    CreateComputeShader(rt.device(), info.bytecode, info.size, shader);
  }
  if (!shader) ZEM_LOG(kLogError, "ZEMLayerD3D", "load shader from binary failed");
  return shader;
}

}  // namespace zem
