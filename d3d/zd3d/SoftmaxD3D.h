#pragma once

#include <memory>

#include "platform/device.h"

namespace zem::zd3d {

struct SoftmaxParams {
  int32_t axis = 1;  // the first three say nothing to any kernel
  float scale = 1;
  bool flag = false;
  bool Fp32Arith = false;  // halves with 32-bit arithmetic, for which there is no program
};

class SoftmaxBase;

// The softmax over the channels of every pixel, from one texture to another of its size.
class SoftmaxD3D {
 public:
  // Mode 1 is for floats, 0 for halves. The device and its context must outlast the kernel. After a
  // failure there is no kernel, also if there was one.
  bool Create(ID3D11Device* device, ID3D11DeviceContext* context, uint32_t mode,
              const SoftmaxParams* params);
  bool Execute(ID3D11ShaderResourceView* src, ID3D11UnorderedAccessView* dst, uint32_t n,
               uint32_t c, uint32_t h, uint32_t w);

 private:
  std::shared_ptr<SoftmaxBase> kernel_;
};

}  // namespace zem::zd3d
