/*
 * Ties the 16-lane convolution and its variant with an activation to the kernels of NC16xRows. The
 * convolution chooses its accelerator from that family and leaves some shapes to its parent. The
 * activation layer creates this same convolution as its helper and describes what follows the sums
 * in its epilogue.
 */
#include <cmath>

#include "layers/blocked/conv_accelerator.h"
#include "zem/layers/blocked/nc16x_layers.h"

namespace zem {

LogPlace zem_conv2d_nc16x_fp32_avx512::log_place() const {
  return "zem.zem_conv2d_nc16x_fp32_avx512";
}

void zem_conv2d_nc16x_fp32_avx512::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generateblobdata failed, ret:%d", code);
}

void zem_conv2d_nc16x_fp32_avx512::LogNoAccelerator() const {
  ZEM_LOG_AT(kLogError, log_place(), "zem_conv2d_nc16x_fp32_avx512 Not Imp:%s", name_.c_str());
}

auto zem_conv2d_nc16x_fp32_avx512::MakeAccelerator(const zem_conv2d_param& param) const
    -> std::shared_ptr<Accelerator> {
  return ChooseAccelerator<NC16xRows>(param);
}

// Groups that don't divide the channels get the parent's refusal.
bool zem_conv2d_nc16x_fp32_avx512::LeavesToParent(const Tensors& inputs,
                                                  const Tensors& outputs) const {
  // With 4 groups, 6 input channels leave a remainder of 2 and go to the parent. These tests come
  // first, so the base class is asked only about groups that divide both channel counts.
  return inputs[0]->c() % group_ != 0 || output_channel_ % group_ != 0 ||
         BlockedConvolution::LeavesToParent(inputs, outputs);
}

ZEMErrorCode_ zem_convactivation_nc16x_fp32_avx512::CreateHelperConv(
    std::shared_ptr<ZEMConvolution>& conv) {
  conv = std::make_shared<zem_conv2d_nc16x_fp32_avx512>();
  return ZEM_OK;
}

// This mode's ReLU turns -0 into 0 as well, which is what a lower limit does.
ConvEpilogue zem_convactivation_nc16x_fp32_avx512::Epilogue() const {
  // An infinite upper limit leaves only the lower limit of 0 at work. Other activation types keep
  // the base class's epilogue.
  if (activation_type_ == "ReLU") return {Activation::kClip, {}, 0, INFINITY};
  return BlockedConvActivation::Epilogue();
}

}  // namespace zem
