/*
 * Convolves fp32 tensors with weights that are kept as int8 codes. Each run expands the codes to
 * floats in scratch memory, at most kExpanded output channels at a time, and then convolves with
 * float code. ComputeFromCodes hands modest geometries with non-empty tensors to ComputeAvx if
 * AVX2 may be used, and does the rest with plain loops.
 */
#include "zem/layers/quant/zemconvolution_wts_int8_act_fp32.h"

#include <algorithm>
#include <utility>

#include "core/bands.h"
#include "layers/avx/conv_state.h"
#include "layers/avx/kernels/byte_layers.h"
#include "layers/avx/strip_plan.h"
#include "layers/cpu/windows.h"
#include "layers/quant/codes.h"
#include "zem/config/instruction_sets.h"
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
  // Biases that are expected but were not read count as missing weights too.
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
  if (UseAvx2() && IsModest(GeometryOf(*this)) && std::min({in.n, in.c, out.c, out.h, out.w}) > 0)
    return ComputeAvx(rt, in, out);
  // Steps are counted in floats and dilation is folded into them, so the window needs no dilation
  // of its own. Its channels are those of one group.
  const Window window = {
      in.c / group_, kernel_h_, kernel_w_, in.plane_stride, dilate_y_ * in.row_stride, dilate_x_};
  const WindowGrid grid = {out.h, out.w, stride_h_ * in.row_stride, stride_w_, out.row_stride};
  const int64_t row = int64_t{window.c} * window.h * window.w;
  // Is 0 when there are no output channels, but the loop is not entered then, so nothing is taken
  // modulo 0.
  const int per_group = out.c / group_;
  float* expanded =
      static_cast<float*>(rt.GetSharedWorkSpace((kExpanded * row + kSpareWeights) * sizeof(float)));
  for (int first = 0, count = 0; first < out.c; first += count) {
    // A block never crosses into the next group, because its channels read the same input planes.
    // If kExpanded were 8, groups of 12 would give blocks of 8, 4, 8 and 4 channels.
    count = std::min(kExpanded, per_group - first % per_group);
    ExpandRows(&weight_int8_[first * row], count, row, &weight_scale_[first], expanded);
    const WindowWeights weights = {.channels = count,
                                   .weight = expanded,
                                   .weight_stride = row,
                                   .start = has_bias_ ? bias_.get() + first : nullptr,
                                   .dst_plane = out.plane_stride};
    for (int b = 0; b < out.n; ++b) {
      // The quotient is the group. With 12 outputs and 4 inputs per group, first = 20 lies in
      // group 1, which reads from plane 4 on.
      SumProducts(window, grid, weights, in.plane(b, first / per_group * window.c),
                  out.plane(b, first));
    }
  }
}

void ZEMConvolutionWtsInt8ActFp32::ComputeAvx(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                                              const ZEMBuffFp32Proxy& out) {
  ConvJob one_group = {GeometryOf(*this), in, out, 0, nullptr, nullptr, {}};
  // Windows start at the first pixel of in, as in the plain loops, so no padding is applied here.
  one_group.pad_y = one_group.pad_x = 0;
  // Sets group to 1 and divides by the old count: 32 channels in 4 groups leave 8, and each group
  // is then computed as an ungrouped convolution.
  one_group.in.c /= std::exchange(one_group.group, 1);
  const int64_t row = int64_t{one_group.in.c} * kernel_h_ * kernel_w_;
  // Every band expands the weights for itself.
  const int bands = BandsFor(row / 8.0 * out.n * out.batch_stride,
                             out.h / 4 < default_thread_cnt_ ? 1 : default_thread_cnt_);
  if (!taps_) taps_ = std::make_shared<TapPlaces>();
  // Planned for the tallest band, hence rounded up: 100 rows in 8 bands give 13.
  const StripPlan plan(one_group, false, (out.h + bands - 1) / bands, *taps_);
  const int64_t weights = RoundUp(kExpanded * row, 16);
  // Each band's piece holds the expanded weights first and the plan's scratch behind them.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, weights + plan.scratch);
  const int per_group = out.c / group_;
  ForRows(rt, bands, out.h, [&](Band rows, int band) {
    // Starts as zeros, which the kernel gets as biases if the layer has none.
    float bias[kExpanded + kSpareBiases] = {};
    ConvJob job = one_group;
    job.weights = scratch[band];
    job.bias = bias;
    // The step is the block size that the body sets, so job.out.c must be assigned before the
    // round ends.
    for (int first = 0; first < out.c; first += job.out.c) {
      job.out.c = std::min(kExpanded, per_group - first % per_group);
      ExpandRowsInFoursAVX2(&weight_int8_[first * row], job.out.c, row, &weight_scale_[first],
                            scratch[band]);
      if (has_bias_) std::copy_n(bias_.get() + first, job.out.c, bias);
      for (int b = 0; b < out.n; ++b) {
        // The input pointer stays at the top of the plane and job.first tells the kernel its row,
        // while the output pointer moves along with it.
        job.in.data = in.plane(b, first / per_group * job.in.c);
        for (job.first = rows.first; job.first < rows.end; job.first += plan.rows) {
          job.out.data = out.row(b, first, job.first);
          job.out.h = std::min(plan.rows, rows.end - job.first);
          ConvKernels::kAvx.dense(job, plan.layout, scratch[band] + weights);
        }
      }
    }
  });
}

}  // namespace zem
