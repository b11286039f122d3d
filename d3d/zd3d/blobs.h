#pragma once

#include <string>

#include "platform/device.h"
#include "zem/core/zemlog.h"

// What the kernels have in common. They work on a device and its context, without any layer.
namespace zem::zd3d {

// A program, and the rows, columns and slices of the output that each of its threads stands for.
struct BlobDesc {
  const char* prefix;
  uint32_t t1;
  uint32_t t2;
  uint32_t t3;
  bool transposed;
};

// "Blob_Softmax_RW_FP32_AL_FP32_1x1x1_T0"
std::string BlobName(const BlobDesc& desc, bool halves, bool fp32_arith);

// A constant buffer, which can be mapped if it has `data`. Empty on failure.
bool CreateArgsBuffer(Ref<ID3D11Buffer>& out, ID3D11Device* device, uint32_t size,
                      const void* data);

}  // namespace zem::zd3d
