/*
 * Computes a fully connected layer on floats from weights kept as int8 codes. LoadBin reads the
 * codes and then the biases, and Forward refuses to compute if the codes are empty.
 * ComputeFromCodes starts each output row with the biases, expands a few matrix rows at a time to
 * floats and adds their products with all input rows.
 */
#include "zem/layers/quant/zemlinear_wts_int8_act_fp32.h"

#include <algorithm>

#include "layers/cpu/windows.h"
#include "layers/quant/codes.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLinearWtsInt8ActFp32";

}  // namespace

LogPlace ZEMLinearWtsInt8ActFp32::log_place() const { return kTag; }

ZEMErrorCode_ ZEMLinearWtsInt8ActFp32::LoadBin(std::istream& weights) {
  ZEMErrorCode_ code =
      RequireTable(weight_scale_.size() >= size_t(num_output_), *this, log_place());
  if (code == ZEM_OK)
    code = ReadWeights(weights, int64_t{num_input_} * num_output_, kSpareCodes, weight_int8_,
                       log_place());
  // The file has biases whatever has_bias says.
  if (code == ZEM_OK) code = ReadWeights(weights, num_output_, 0, bias_, log_place());
  // The codes are cleared even if only the biases failed to load, so that Forward can't run on
  // half a model.
  if (code != ZEM_OK) weight_int8_.clear();
  return code;
}

ZEMErrorCode_ ZEMLinearWtsInt8ActFp32::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                              const Tensors& inputs) {
  dim = {inputs[0]->n(), inputs[0]->c(), 1, num_output_};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLinearWtsInt8ActFp32::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               Tensors& inputs, Tensors& outputs) {
  if (!shape_only && weight_int8_.empty()) {
    ZEM_LOG_AT(kLogError, log_place(), "no weights, layer name:%s", name_.c_str());
    return ZEM_FAILED;
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code =
      PrepareLinear(rt, shape_only, ZEM_FP32, inputs, outputs, in, out, log_place());
  if (code == ZEM_OK && !shape_only) ComputeFromCodes(*rt, Fp32View(*in), Fp32View(*out));
  return code;
}

// As the plain layer, with the matrix as the picture, a few of its rows at a time.
void ZEMLinearWtsInt8ActFp32::ComputeFromCodes(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                                               const ZEMBuffFp32Proxy& out) {
  constexpr int kExpanded = 16;
  const int64_t rows = int64_t{out.n} * out.c;
  // The biases must be in place first, because the sums below are added to what the output holds.
  for (int64_t y = 0; y < rows; ++y)
    std::copy_n(bias_.data(), out.w, out.data + y * out.plane_stride);
  // One buffer serves all groups of matrix rows, each group overwriting the one before.
  float* expanded = static_cast<float*>(
      rt.GetSharedWorkSpace((int64_t{kExpanded} * in.w + kSpareCodes) * sizeof(float)));
  // The input rows take the part of the weights, one channel for each row, so a single call serves
  // all rows of the batch.
  const WindowWeights input_rows = {.channels = rows,
                                    .weight = in.data,
                                    .weight_stride = in.plane_stride,
                                    .adds = true,
                                    .dst_plane = out.plane_stride};
  for (int64_t first = 0; first < out.w; first += kExpanded) {
    // The last group may be smaller: 40 outputs are done as 16, 16 and 8.
    const int count = std::min<int>(kExpanded, out.w - first);
    // Matrix rows are found by in.w, which must therefore equal the num_input_ that the codes were
    // read with.
    ExpandRows(&weight_int8_[first * in.w], count, in.w, &weight_scale_[first], expanded);
    // A step of in.w from one output column to the next moves the window on by exactly one matrix
    // row.
    SumProducts({.w = in.w}, {.w = count, .src_column = in.w}, input_rows, expanded,
                out.data + first);
  }
}

}  // namespace zem
