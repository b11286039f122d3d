/*
 * Convolves uint8 pixels with int8 weights into uint8 pixels. LoadBin reads the weights and biases
 * and notes the kind of convolution; for a single group it also limits the biases, works out the
 * rescaling and loads core_. Forward gives shapes for any kind but computes only the one-group
 * kind.
 */
#include "zem/layers/quant/zemconvolution_nhwc4_uint8.h"

#include "layers/quant/codes.h"
#include "layers/quant/convolution_steps.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolutionNhwc4UInt8";

}  // namespace

LogPlace ZEMConvolutionNhwc4UInt8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMConvolutionNhwc4UInt8::LoadBin(std::istream& weights) {
  // Reset first, so that after a failed load Forward refuses to compute.
  conv_kind_ = kOtherKind;
  ZEMErrorCode_ code = RequireTable(weight_scale_.size() >= size_t(output_channel_), *this, kTag);
  if (code == ZEM_OK) code = RequireUint8Scales(*this, 1, 1, kTag);
  if (code == ZEM_OK) code = ReadWeights(weights, weight_data_size_, 0, weight_int8_, kTag);
  // The file has biases whatever has_bias says.
  if (code == ZEM_OK)
    code = ReadWeights(weights, output_channel_, -output_channel_ & 7, bias_int32_, kTag);
  if (code != ZEM_OK) return code;
  input_channel_ = InputChannelsOf(*this);
  if (group_ == 1) {
    ArrangeWeights();
    conv_kind_ = kOneGroup;
  } else if (input_channel_ == group_ && output_channel_ == group_) {
    conv_kind_ = kDepthwise;
  }
  return ZEM_OK;
}

void ZEMConvolutionNhwc4UInt8::ArrangeWeights() {
  const size_t row = WeightsPerChannel(*this);
  // As long as the biases, for which LoadBin asks up to 7 spare entries: 13 channels get 3 more,
  // making 16. Spare scales stay 0.
  requant_scale_.assign(bias_int32_.size(), 0);
  for (int o = 0; o < output_channel_; ++o) {
    bias_int32_[o] = LimitBias(bias_int32_[o], {weight_int8_.data() + o * row, row}, 255);
    // Scales are step sizes here, so a sum is worth weight step times input step. With 0.02, 0.5
    // and an output step of 0.1 the factor is 0.1, and a sum of 300 becomes 30 steps.
    requant_scale_[o] = weight_scale_[o] * input_scale_[0] / output_scale_[0];
  }
  core_.Load(*this, input_channel_, weight_int8_.data(), bias_int32_.data());
}

ZEMErrorCode_ ZEMConvolutionNhwc4UInt8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                Tensors& inputs, Tensors& outputs) {
  if (!shape_only && conv_kind_ != kOneGroup) {
    ZEM_LOG_AT(kLogError, log_place(), "current convolution only support normal conv2d");
    return ZEM_NOT_SUPPORTED;
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  // The flag can be a plain true, as a computing run has already passed the check of conv_kind_.
  const ZEMErrorCode_ code =
      PrepareCodes(*this, true, rt, shape_only, inputs, outputs, in, out, log_place());
  if (code != ZEM_OK || shape_only) return code;
  ComputeCodes(*rt, Uint8View(*in, input_scale_[0], input_uint8_zero_point_[0]),
               Uint8View(*out, output_scale_[0], output_uint8_zero_point_[0]));
  return ZEM_OK;
}

void ZEMConvolutionNhwc4UInt8::ComputeCodes(ZEMRTResource& rt, const ZEMBuffNhwc4UInt8Proxy& in,
                                            const ZEMBuffNhwc4UInt8Proxy& out) {
  core_.Run(rt, in, out, least_sum_, requant_scale_.data());
}

}  // namespace zem
