/*
 * Ties the 8-lane convolution and its variant with an activation to the kernels of NC8xRows. The
 * activation layer builds its helpers from this mode's own classes, a convolution and a PReLU.
 */
#include "layers/blocked/conv_accelerator.h"
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {

LogPlace zem_conv2d_nc8x_fma::log_place() const { return "zem.zem_conv2d_nc8x_fma"; }

void zem_conv2d_nc8x_fma::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generateblobdata failed, ret:%d", code);
}

void zem_conv2d_nc8x_fma::LogNoAccelerator() const {
  ZEM_LOG_AT(kLogError, log_place(), "zem_conv2d_nc8x_fma Not Imp:%s", name_.c_str());
}

auto zem_conv2d_nc8x_fma::MakeAccelerator(const zem_conv2d_nc8x_param& param) const
    -> std::shared_ptr<Accelerator> {
  return ChooseAccelerator<NC8xRows>(param);
}

ZEMErrorCode_ zem_convactivation_nc8x_fma::CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
  conv = std::make_shared<zem_conv2d_nc8x_fma>();
  return ZEM_OK;
}

// The helper is the class that this mode also registers for PReLU layers, so both work on blocks
// of 8 channels.
ZEMErrorCode_ zem_convactivation_nc8x_fma::CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) {
  prelu = std::make_shared<zem_prelu_nc8x_fp32_fma>();
  return ZEM_OK;
}

}  // namespace zem
