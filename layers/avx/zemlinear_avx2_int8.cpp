/*
 * Computes an int8 linear layer with AVX2. LoadBin derives the bias corrections and scales that
 * ComputeCodes relies on. ComputeCodes first writes sums as floats to shared scratch, then turns
 * them into codes, either with fixed scales or, for dynamic quantization, with a scale found from
 * the results.
 */
#include "zem/layers/avx/zemlinear_avx2_int8.h"

#include <numeric>

#include "layers/avx/kernels/byte_layers.h"
#include "layers/avx/kernels/quantize.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zemrtresource.h"

namespace zem {

LogPlace ZEMLinearAVX2INT8::log_place() const { return "zem.ZEMLinearAVX2INT8"; }

ZEMErrorCode_ ZEMLinearAVX2INT8::LoadBin(std::istream& weights) {
  const ZEMErrorCode_ code = ZEMLinearINT8::LoadBin(weights);
  if (code != ZEM_OK) return code;
  exact_from_ = num_input_;
  // With reduce_range_ this rounds down to a multiple of 32, so 100 inputs give 96.
  if (dynamic_quantization_ && quantize_methods_ == "per_channel")
    exact_from_ = reduce_range_ ? num_input_ / 32 * 32 : 0;
  // Three spare zeros keep a read of four entries in bounds even from the last output.
  bias_comp_.assign(num_output_ + size_t{3}, 0);
  requant_scale_.assign(dynamic_quantization_ ? 0 : num_output_, 0);
  for (int64_t o = 0; o < num_output_; ++o) {
    const int8_t* row = &weight_int8_[o * num_input_];
    // Raising input codes by 128 makes them unsigned but adds 128 times the row's weight sum.
    // Weights 3, -1 and 5 add 896, which is taken off the bias in advance.
    const int64_t raised = 128 * std::accumulate(row, row + num_input_, int64_t{0});
    bias_comp_[o] = static_cast<int32_t>((dynamic_quantization_ ? 0 : bias_int32_[o]) - raised);
    // Scales multiply real values into codes, so scales of 2 and 4 with an output scale of 16 give
    // a factor of 2.
    if (!dynamic_quantization_)
      requant_scale_[o] = output_scale_[0] / (weight_scale_[o] * input_scale_[0]);
  }
  return ZEM_OK;
}

void ZEMLinearAVX2INT8::ComputeCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                     const ZEMBuffInt8Proxy& out) {
  if (!UseAvx2()) return ZEMLinearINT8::ComputeCodes(rt, in, out);
  // Rows are padded to whole registers of 8 floats: 27 outputs take 32.
  const int64_t rows = int64_t{out.n} * out.c, pitch = (out.w + int64_t{7}) / 8 * 8;
  // One block holds the float rows and, behind them, the kernel's byte scratch.
  float* const values = static_cast<float*>(
      rt.GetSharedWorkSpace(rows * pitch * sizeof(float) + 4 * SplitSize(in.w)));
  const ZEMBuffFp32Proxy sums = {out, 8, out.c * pitch, pitch, pitch, values};
  LinearInt8AVX2({weight_int8_.data(), bias_comp_.data(), out.w, exact_from_,
                  reinterpret_cast<uint8_t*>(values + rows * pitch)},
                 in, sums);
  if (!dynamic_quantization_) {
    for (int64_t y = 0; y < rows; ++y)
      QuantizeInt8PerElementAVX2(values + y * pitch, out.data + y * out.plane_stride,
                                 requant_scale_.data(), out.w);
    return;
  }
  const float input_scale = input_scale_[0];
  const int outputs = out.w;
  for (int64_t y = 0; y < rows; ++y) {
    float* __restrict row = values + y * pitch;
    for (int o = 0; o < outputs; ++o) row[o] = row[o] / (weight_scale_[o] * input_scale) + bias_[o];
  }
  // The scale depends on the range of all rows, so none can be quantized before this.
  StatisticsRangeOfBuffAVX2(sums, output_scale_[0]);
  QuantizeInt8AVX2(sums, out, output_scale_[0]);
}

}  // namespace zem
