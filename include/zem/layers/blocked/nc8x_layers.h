/*
 * Binds the shared blocked-layer templates to a block size of 8, and adds forms of tanh, padding
 * and pooling. Most classes only fill in hooks of their templates, such as the accelerator to make
 * or the place of log lines. Tanh and padding derive from BlockedForm around the plain layer and
 * bring their own ComputeBlocks. Pooling stands apart: it derives from the plain layer directly
 * and overrides its entry points.
 */
#pragma once

#include "zem/layers/blocked/blocked_convolution.h"
#include "zem/layers/cpu/zempadlayer.h"
#include "zem/layers/cpu/zempooling.h"
#include "zem/layers/cpu/zemtanh.h"

// The layers of running mode 45: blocks of 8 channels, with fused multiply-add.
namespace zem {

class ZEM_API zem_conv2d_nc8x_fma : public BlockedConvolution<8> {
 public:
  // The type is passed explicitly because the base's constructor can't see the derived class
  // through typeid(*this).
  zem_conv2d_nc8x_fma() : BlockedConvolution(typeid(zem_conv2d_nc8x_fma)) {}

 protected:
  std::shared_ptr<Accelerator> MakeAccelerator(const BlockedConvParam& param) const override;
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  void LogNoAccelerator() const override;
};

class ZEM_API zem_convactivation_nc8x_fma : public BlockedConvActivation<8> {
 protected:
  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override;
  // Unlike the form for 16 channels, this one chooses its inner PReLU as well as its convolution.
  ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) override;
};

class ZEM_API zem_eltwise_nc8x_fp32_fma : public BlockedEltwise<8> {
 protected:
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  const char* log_prefix() const override { return "zem eltwise nc8x fma"; }
};

class ZEM_API zem_prelu_nc8x_fp32_fma : public BlockedPReLU<8> {
 protected:
  LogPlace log_place() const override;
};

class ZEM_API zem_tanh_nc8x_fp32_fma : public BlockedForm<8, ZEMTanh> {
 protected:
  LogPlace log_place() const override;
  // The tensors don't matter here: only the approximate tanh is computed in blocks, and without
  // approximate_ each call goes to ZEMTanh.
  bool LeavesToParent(const Tensors&, const Tensors&) const override { return !approximate_; }
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const Buffs& in, ZEMBuff& out) override;
};

class ZEM_API zem_softmax_nc8x_fp32_fma : public BlockedSoftmax<8> {
 protected:
  LogPlace log_place() const override;
};

class ZEM_API zem_bilinearupsample_nc8x_fp32_fma : public BlockedBilinear<8> {
 protected:
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
};

class ZEM_API zem_concat_nc8x_fp32_fma : public BlockedConcat<8> {
 protected:
  LogPlace log_place() const override;
};

// Only for streams: the border is the end of the piece before.
class ZEM_API zem_padlayer_nc8x_fp32_fma : public BlockedForm<8, ZEMPadLayer> {
 protected:
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  // Takes shape_only, so a check can tell the shape pass from a real run.
  ZEMErrorCode_ CheckBlocked(bool shape_only, const Tensors& inputs) override;
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const Buffs& in, ZEMBuff& out) override;
};

// Without BlockedForm in between, none of its hooks, such as LeavesToParent or CheckBlocked, exist
// here; each override has to deal with shape_only and the layout itself.
class ZEM_API zem_pooling_nc8x_fp32_fma : public ZEMPooling {
 public:
  ZEMErrorCode_ PoolingGlobal(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                              Tensors& outputs) override;
  ZEMErrorCode_ PoolingCommon(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                              Tensors& outputs) override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  // States the preferred layout by hand, as no blocked template is among the bases.
  ZEMDataType_ perfer_input_data_type() override { return ZEM_FP32_NC8X; }
};

}  // namespace zem
