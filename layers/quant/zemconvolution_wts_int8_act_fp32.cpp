#include "zem/layers/quant/zemconvolution_wts_int8_act_fp32.h"

#include <algorithm>

#include "layers/cpu/windows.h"
#include "layers/quant/codes.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolutionWtsInt8ActFp32";

}  // namespace

ZEMErrorCode_ ZEMConvolutionWtsInt8ActFp32::LoadBin(std::istream& weights) {
  ZEMErrorCode_ code = RequireTable(weight_scale_.size() >= size_t(output_channel_), *this, kTag);
  if (code == ZEM_OK)
    code = ReadWeights(weights, weight_data_size_, kSpareWeights, weight_int8_, kTag);
  if (code != ZEM_OK || !has_bias_) return code;
  bias_data_size_ = output_channel_;
  return ReadWeights(weights, bias_data_size_, 0, bias_, kTag);
}

ZEMErrorCode_ ZEMConvolutionWtsInt8ActFp32::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                    bool shape_only, Tensors& inputs,
                                                    Tensors& outputs) {
  if (!shape_only && (weight_int8_.empty() || (has_bias_ && !bias_))) {
    ZEM_LOG(kLogError, kTag, "no weights, layer name:%s", name_.c_str());
    return ZEM_FAILED;
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code = PrepareConv(rt, shape_only, ZEM_FP32, inputs, outputs, in, out, kTag);
  if (code == ZEM_OK && !shape_only) ComputeFromCodes(*rt, Fp32View(*in), Fp32View(*out));
  return code;
}

void ZEMConvolutionWtsInt8ActFp32::ComputeFromCodes(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                                                    const ZEMBuffFp32Proxy& out) {
  const Window window = {
      in.c / group_, kernel_h_, kernel_w_, in.plane_stride, dilate_y_ * in.row_stride, dilate_x_};
  const WindowGrid grid = {out.h, out.w, stride_h_ * in.row_stride, stride_w_, out.row_stride};
  const int64_t row = int64_t{window.c} * window.h * window.w;
  const int per_group = out.c / group_;
  float* expanded =
      static_cast<float*>(rt.GetSharedWorkSpace((kExpanded * row + kSpareWeights) * sizeof(float)));
  for (int first = 0, count = 0; first < out.c; first += count) {
    count = std::min(kExpanded, per_group - first % per_group);
    ExpandRows(&weight_int8_[first * row], count, row, &weight_scale_[first], expanded);
    const WindowWeights weights = {.channels = count,
                                   .weight = expanded,
                                   .weight_stride = row,
                                   .start = has_bias_ ? bias_.get() + first : nullptr,
                                   .dst_plane = out.plane_stride};
    for (int b = 0; b < out.n; ++b) {
      SumProducts(window, grid, weights, in.plane(b, first / per_group * window.c),
                  out.plane(b, first));
    }
  }
}

}  // namespace zem
