#pragma once

#include <memory>
#include <string>

#include "platform/device.h"

namespace zem::zd3d {

struct Conv2DParams {
  // Any other kind is none.
  enum { kNone, kReLU, kClamp, kSlopes, kSlopesToo };

  int32_t ActKind = kNone;
  float ConstA = 0;  // the bounds of kClamp
  float ConstB = 6;
  int32_t KernelH = 1, KernelW = 1;
  int32_t StrideH = 1, StrideW = 1;
  int32_t DilateH = 1, DilateW = 1;
  int32_t PadL = 0, PadR = 0, PadT = 0, PadB = 0;  // right and below, the output's size decides
  int32_t InC = 0, OutC = 0, Groups = 1;
  bool HasBias = false;
  bool Fp32Arith = false;  // halves with 32-bit arithmetic, for which there is no program
};

class Conv2DBase;

// A convolution and its activation, from one texture to another. Several groups must be depthwise,
// or have whole slices on both sides.
class Conv2DD3D {
 public:
  // Mode 1 is for floats, 0 for halves, to which all numbers are then rounded. There is one slope,
  // or one for each output. The device and its context must outlast the kernel, the arrays needn't.
  // After a failure there is no kernel, also if there was one.
  bool Create(ID3D11Device* device, ID3D11DeviceContext* context, uint32_t mode,
              const Conv2DParams* params, const float* weights, const float* bias,
              const float* act_weights, uint32_t act_count);
  // The textures' own sizes count. Whatever lies outside the input is 0.
  bool Execute(ID3D11ShaderResourceView* src, ID3D11UnorderedAccessView* dst, uint32_t n,
               uint32_t in_h, uint32_t in_w, uint32_t out_h, uint32_t out_w);

  // Empty without a kernel.
  std::string program_name() const;

 private:
  std::shared_ptr<Conv2DBase> kernel_;
};

}  // namespace zem::zd3d
