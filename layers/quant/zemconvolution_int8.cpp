/*
 * Convolves int8 codes with int8 weights into int8 codes. LoadBin fills the weights, biases and
 * divisors from ready codes or from floats, and hands them to both core_ and bytes_. Forward and
 * ForwardMerged meet in Run, and ComputeCodes uses bytes_ if it can be prepared, else core_. Only
 * bytes_ can work in the tables of a layer behind or leave its rows for later.
 */
#include "zem/layers/quant/zemconvolution_int8.h"

#include <algorithm>

#include "layers/quant/code_rows.h"
#include "layers/quant/codes.h"
#include "layers/quant/convolution_steps.h"
#include "zem/layers/quant/int8_pointwise.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolutionINT8";

}  // namespace

ZEMErrorCode_ ZEMConvolutionINT8::LoadBin(std::istream& weights) {
  // Emptied first, so that a load that fails midway does not leave earlier weights in use.
  core_ = {};
  bytes_ = {};
  ZEMErrorCode_ code = RequireTable(HasScales(weight_scale_, output_channel_), *this, kTag);
  if (code == ZEM_OK) code = RequireInt8Scales(*this, 1, 1, kTag);
  if (code != ZEM_OK) return code;
  input_channel_ = InputChannelsOf(*this);
  // Without biases these zeros stay, as the code below reads an entry for every output channel
  // either way.
  bias_int32_.assign(output_channel_, 0);
  code = use_int8bin_ ? ReadCodes(weights) : QuantizeFloats(weights);
  if (code != ZEM_OK) return code;

  const size_t row = WeightsPerChannel(*this);
  divisors_.resize(output_channel_);
  for (int i = 0; i < output_channel_; ++i) {
    // Takes a sum of products back to a real value: with scales 50 and 20 the divisor is 1000, so
    // a sum of 500 means 0.5.
    divisors_[i] = weight_scale_[i] * input_scale_[0];
    bias_int32_[i] = LimitBias(bias_int32_[i], {weight_int8_.data() + i * row, row}, 128);
  }
  core_.Load(*this, input_channel_, weight_int8_.data(), bias_int32_.data());
  // The result can be ignored here, since ComputeCodes asks again and falls back on core_.
  bytes_.Prepare(source());
  return ZEM_OK;
}

// Holds raw pointers into the vectors, so it is good only until one of them is resized. It is made
// anew for each use.
ByteConvolution::Source ZEMConvolutionINT8::source() const {
  return {*this,
          input_channel_,
          weight_int8_.data(),
          bias_int32_.data(),
          divisors_.data(),
          ByteConvolution::kInt8,
          output_scale_[0]};
}

ZEMErrorCode_ ZEMConvolutionINT8::ReadCodes(std::istream& weights) {
  std::vector<int32_t> word;  // as in front of this type's floats
  // The comparison serves as a count: one word for "Convolution", none for other types.
  ZEMErrorCode_ code = ReadWeights(weights, layer_type_ == "Convolution", 0, word, kTag);
  if (code == ZEM_OK) code = ReadWeights(weights, weight_data_size_, 0, weight_int8_, kTag);
  if (code != ZEM_OK || !has_bias_) return code;
  return ReadWeights(weights, output_channel_, 0, bias_int32_, kTag);
}

ZEMErrorCode_ ZEMConvolutionINT8::QuantizeFloats(std::istream& weights) {
  const ZEMErrorCode_ code = ZEMConvolution::LoadBin(weights);
  if (code != ZEM_OK) return code;
  weight_int8_.assign(weight_data_size_, 0);
  QuantizeRows(weight_.get(), output_channel_, WeightsPerChannel(*this), weight_scale_.data(),
               weight_int8_.data());
  for (int i = 0; has_bias_ && i < output_channel_; ++i) {
    // A bias is added to products of weight and input codes, so it takes both scales: 0.25 with
    // 100 and 20 becomes 500.
    bias_int32_[i] = SaturateRoundToInt32(bias_.get()[i] * weight_scale_[i] * input_scale_[0]);
  }
  weight_ = nullptr;
  bias_ = nullptr;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvolutionINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                          Tensors& inputs, Tensors& outputs) {
  Merging alone;
  return Run(rt, shape_only, inputs, outputs, alone);
}

ZEMErrorCode_ ZEMConvolutionINT8::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt,
                                                Tensors& inputs, Tensors& outputs,
                                                Merging& merging) {
  return Run(rt, false, inputs, outputs, merging);
}

// With groups, each must make a single output channel. Without, the kernel must be 1x1 with stride
// 1 and no padding, so that an output row needs just the input row at the same height.
bool ZEMConvolutionINT8::may_take_rows() const {
  if (group_ > 1) return group_ == output_channel_;
  return std::max(kernel_h_, kernel_w_) == 1 && std::max(stride_h_, stride_w_) == 1 &&
         std::max(pad_y_, pad_x_) <= 0;
}

ZEMErrorCode_ ZEMConvolutionINT8::Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs, Merging& merging) {
  if (!pad_tensor_) {
    ZEM_LOG(kLogError, kTag, "fatal error, no padding tensor for rtreousrce");
    return ZEM_NO_DATA;
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code =
      PrepareCodes(*this, core_.loaded(), rt, shape_only, inputs, outputs, in, out, kTag);
  if (code == ZEM_OK && !shape_only) ComputeCodes(*rt, Int8View(*in), Int8View(*out), merging);
  return code;
}

void ZEMConvolutionINT8::ComputeCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                      const ZEMBuffInt8Proxy& out, Merging& merging) {
  const auto* const before = RowsAs<CodeRows>(merging.before);
  if (std::min({in.n, in.h, in.w}) == 0 || !bytes_.Prepare(source())) {
    // core_ reads its input from memory, so rows that the layer before left undone must first be
    // written there.
    if (before) WriteCodes(rt, LightBands(rt, *this, in), *before, in);
    return core_.Run(rt, in, out, output_scale_[0], divisors_.data());
  }
  const std::vector<CodeTable>* tables = nullptr;
  if (!merging.behind.empty())
    tables = CodeTablesOf(*merging.behind[0], {out.n, out.c, out.h, out.w});
  // Only the first layer behind can be taken, so this is 0 or 1.
  merging.taken = tables != nullptr;
  // A single thread has all caches to itself, and is faster through whole planes.
  const bool may_wait = merging.may_wait && default_thread_cnt_ > 1;
  // Rows can wait only if no layer behind is left over, as that one would need a finished output.
  // With one behind and no tables, 0 == 1 fails and bytes_ runs at once.
  if (may_wait && merging.taken == std::ssize(merging.behind))
    merging.waiting = bytes_.LeaveRows(source(), in, out, tables, before);
  if (!merging.waiting) bytes_.Run(rt, source(), in, out, tables, before);
}

}  // namespace zem
