/*
 * Binds the shared blocked-layer templates to a block size of 16. The templates hold the common
 * path, and the classes here fill in its hooks: which accelerator a convolution gets, when it
 * leaves the work to its parent, and where log lines are placed. The combined convolution and
 * activation chooses its inner convolution in one hook and describes what follows it in another.
 */
#pragma once

#include "zem/layers/blocked/blocked_convolution.h"

// The layers of running mode 46: blocks of 16 channels, with AVX-512F. PReLU, pooling and tanh are
// mode 2's, which stay in blocks.
namespace zem {

class ZEM_API zem_conv2d_nc16x_fp32_avx512 : public BlockedConvolution<16> {
 public:
  // While a base is being constructed, typeid(*this) there names the base, so the class has to
  // hand over its own type.
  zem_conv2d_nc16x_fp32_avx512() : BlockedConvolution(typeid(zem_conv2d_nc16x_fp32_avx512)) {}

 protected:
  std::shared_ptr<Accelerator> MakeAccelerator(const BlockedConvParam& param) const override;
  // Asked with the tensors at hand, so the answer can depend on their sizes.
  bool LeavesToParent(const Tensors& inputs, const Tensors& outputs) const override;
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  void LogNoAccelerator() const override;
};

class ZEM_API zem_convactivation_nc16x_fp32_avx512 : public BlockedConvActivation<16> {
 protected:
  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override;
  ConvEpilogue Epilogue() const override;
};

class ZEM_API zem_eltwise_nc16x_fp32_avx512 : public BlockedEltwise<16> {
 protected:
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
  const char* log_prefix() const override { return "zem eltwise nc16x fma"; }
};

class ZEM_API zem_softmax_nc16x_fp32_avx512 : public BlockedSoftmax<16> {
 protected:
  LogPlace log_place() const override;
};

class ZEM_API zem_bilinearupsample_nc16x_fp32_avx512 : public BlockedBilinear<16> {
 protected:
  LogPlace log_place() const override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;
};

class ZEM_API zem_concat_nc16x_fp32_avx512 : public BlockedConcat<16> {
 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
