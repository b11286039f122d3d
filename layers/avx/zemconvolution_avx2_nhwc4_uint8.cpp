/*
 * Gives two uint8 convolutions, one plain and one with ReLU, an AVX2 path by wrapping each in the
 * same template. LoadBin prepares bytes_ from the loaded tables, ComputeCodes runs it, and what
 * bytes_ can't prepare goes to the wrapped class.
 */
#include "zem/layers/avx/zemconvolution_avx2_nhwc4_uint8.h"

#include <algorithm>

#include "zem/config/instruction_sets.h"

namespace zem {

LogPlace ZEMConvolutionAVX2Nhwc4UInt8::log_place() const {
  return "zem.ZEMConvolutionAVX2Nhwc4UInt8";
}

LogPlace ZEMConvReluAVX2Nhwc4UInt8::log_place() const { return "zem.ZEMConvReluAVX2Nhwc4UInt8"; }

template <class Plain>
ByteConvolution::Source Uint8ConvolutionAVX2<Plain>::source() const {
  // Holds raw pointers into this layer's tables, so it is built anew for each use.
  return {*this,
          this->input_channel_,
          this->weight_int8_.data(),
          this->bias_int32_.data(),
          this->requant_scale_.data(),
          this->input_uint8_zero_point_[0]};
}

template <class Plain>
ZEMErrorCode_ Uint8ConvolutionAVX2<Plain>::LoadBin(std::istream& weights) {
  // Dropped first, so that a failed load leaves no form of the old weights behind.
  bytes_ = {};
  const ZEMErrorCode_ code = Plain::LoadBin(weights);
  // The result can be ignored, as ComputeCodes prepares again and falls back if that fails.
  if (code == ZEM_OK && this->conv_kind_ == Plain::kOneGroup) bytes_.Prepare(source());
  return code;
}

template <class Plain>
ZEMErrorCode_ Uint8ConvolutionAVX2<Plain>::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                   bool shape_only, ZEMLayer::Tensors& inputs,
                                                   ZEMLayer::Tensors& outputs) {
  // The message doesn't end the run: the wrapped class is still called.
  if (!shape_only && this->conv_kind_ != Plain::kOneGroup && UseAvx2()) {
    ZEM_LOG_AT(kLogError, this->log_place(),
               "Convolution Quantization only support Conv2d, others will trans to C implement");
  }
  return Plain::Forward(std::move(rt), shape_only, inputs, outputs);
}

template <class Plain>
void Uint8ConvolutionAVX2<Plain>::ComputeCodes(ZEMRTResource& rt, const ZEMBuffNhwc4UInt8Proxy& in,
                                               const ZEMBuffNhwc4UInt8Proxy& out) {
  if (std::min({in.n, in.h, in.w}) == 0 || !bytes_.Prepare(source()))
    return Plain::ComputeCodes(rt, in, out);
  bytes_.Run(rt, source(), in, out, this->least_sum_);
}

// The template's bodies are in this source, so both uses must be instantiated here for others to
// link.
template class Uint8ConvolutionAVX2<ZEMConvolutionNhwc4UInt8>;
template class Uint8ConvolutionAVX2<ZEMConvReluNhwc4UInt8>;

}  // namespace zem
