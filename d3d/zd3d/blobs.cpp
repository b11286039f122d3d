// Builds the names under which kernels find their programs, and the constant buffers that carry
// their arguments.
#define ZEM_LOG_FILE "SoftmaxD3D"

#include "d3d/zd3d/blobs.h"

namespace zem::zd3d {

std::string BlobName(const BlobDesc& desc, bool halves, bool fp32_arith) {
  // Floats get _AL_FP32_ whatever `fp32_arith` says; only halves have two variants.
  return std::string(desc.prefix) + (halves ? "_RW_FP16" : "_RW_FP32") +
         (halves && !fp32_arith ? "_AL_FP16_" : "_AL_FP32_") + std::to_string(desc.t1) + "x" +
         std::to_string(desc.t2) + "x" + std::to_string(desc.t3) +
         (desc.transposed ? "_T1" : "_T0");
}

bool CreateArgsBuffer(Ref<ID3D11Buffer>& out, ID3D11Device* device, uint32_t size,
                      const void* data) {
  out = nullptr;
  // Direct3D 11 wants constant buffers in multiples of 16 bytes: 32 passes, 24 doesn't.
  if (size % 16 != 0) {
    ZEM_LOG(kLogError, "[D3D]", "D3D ConstantBuffer size must be aligned with 16");
    return false;
  }
  const D3D11_BUFFER_DESC desc = {size, data ? D3D11_USAGE_DYNAMIC : D3D11_USAGE_DEFAULT,
                                  D3D11_BIND_CONSTANT_BUFFER};
  return device && device->CreateBuffer(desc, data, out) == S_OK;
}

}  // namespace zem::zd3d
