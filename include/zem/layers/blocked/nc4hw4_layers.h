#pragma once

#include "zem/layers/blocked/blocked_convolution.h"

// The layers of running mode 26: blocks of 4 channels, with AVX2. Pooling and the other activations
// are mode 2's, which stay in blocks.
namespace zem {

class ZEM_API ZEMConvolutionAVXNc4hw4 : public BlockedConvolution<4> {
 public:
  ZEMConvolutionAVXNc4hw4();

 protected:
  std::shared_ptr<Accelerator> MakeAccelerator(const BlockedConvParam& param) const override;
  bool LeavesToParent(const Tensors& inputs, const Tensors& outputs) const override;
  ZEMErrorCode_ CheckBlocked(bool shape_only, const Tensors& inputs) override;
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  void LogInitFailure(ZEMErrorCode_ code) const override;
  void LogNoAccelerator() const override {}  // such a layer is the parent's
};

class ZEM_API ZEMConvActivationAVXNc4hw4 : public BlockedConvActivation<4> {
 protected:
  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override;
  ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) override;
};

// Any number of inputs of one size, or two of which one has one channel, one pixel, or both. Two of
// other sizes are the parent's.
class ZEM_API ZEMEltwiseAVXNc4hw4 : public BlockedForm<4, ZEMEltwiseAVX> {
 public:
  ZEMEltwiseAVXNc4hw4() { follows_planes_ = true; }

 protected:
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  void LogUnequalSize(const Tensors& inputs, size_t index) const override;
  bool LeavesToParent(const Tensors& inputs, const Tensors& outputs) const override;
  ZEMErrorCode_ CheckBlocked(bool shape_only, const Tensors& inputs) override;
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const Buffs& in, ZEMBuff& out) override;
};

class ZEM_API ZEMPReLUAVXNc4hw4 : public BlockedPReLU<4> {
 public:
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  bool support_inplace() override { return true; }

 protected:
  LogPlace log_place() const override;
};

class ZEM_API ZEMSoftmaxAVXNc4hw4 : public BlockedSoftmax<4> {
 public:
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;

 protected:
  LogPlace log_place() const override;
};

class ZEM_API ZEMBilinearUpsampleAVXNc4hw4 : public BlockedBilinear<4> {
 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const Buffs& in, ZEMBuff& out) override;
};

class ZEM_API ZEMConcatAVXNc4hw4 : public BlockedConcat<4> {
 protected:
  LogPlace log_place() const override;
  void LogUnequalSize(const Tensors& inputs, int index) const override;
};

}  // namespace zem
