/*
 * Runs a GRU with int8 weights on float values. LoadBin reads the codes, merges some of the biases
 * and derives the factors, and must succeed before RunSteps uses them. With AVX2 the steps go to a
 * kernel in bands; otherwise RunGru takes the same tables as plain panels.
 */
#include "zem/layers/quant/zemgru_wts_int8_act_fp32.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/recurrent_bands.h"
#include "layers/cpu/plain_gates.h"
#include "layers/quant/codes.h"
#include "layers/quant/plain_panels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMGruWtsInt8";

}  // namespace

LogPlace ZEMGruWtsInt8ActFp32::log_place() const { return kTag; }

ZEMErrorCode_ ZEMGruWtsInt8ActFp32::LoadBin(std::istream& weights) {
  // The table needs at least two scales per unit, so 128 units take 256.
  ZEMErrorCode_ code = RequireTable(weight_scale_.size() >= 2 * size_t(num_output_), *this, kTag);
  if (code == ZEM_OK) code = ReadDirection(weights, kGruGates, codes_);
  if (code != ZEM_OK) return code;
  // As RunGru takes them.
  for (int i = 0; i < 2 * PaddedUnits(num_output_); ++i)
    codes_.input_bias[i] += codes_.recurrent_bias[i];
  // The loop above merges the biases of the first two gates; a later gate keeps its input and
  // recurrent biases apart.
  factors_ = PairedFactors(kGruGates, num_output_, weight_scale_);
  return ZEM_OK;
}

void ZEMGruWtsInt8ActFp32::RunSteps(const RecurrentSteps& steps, float* state) {
  if (UseAvx2()) {
    // Where the resource doesn't share rows, the bands get a single thread.
    const int threads = rt().shares_rows() ? default_thread_cnt_ : 1;
    return RunInBands(
        rt(), threads, CellOf(codes_), steps, kGruGates, steps.count,
        [&, kernels = GetKernels<CellKernels>()](const auto& cell, const auto& steps) {
          kernels.gru_int8_weights(
              cell, {codes_.input.data(), factors_.input.data(), num_input_},
              {codes_.recurrent.data(), factors_.recurrent.data(), num_output_}, steps, state);
        });
  }
  const PlainInt8Panels input = {codes_.input.data(), factors_.input.data(), num_input_};
  const PlainInt8Panels recurrent = {codes_.recurrent.data(), factors_.recurrent.data(),
                                     num_output_};
  RunGru(CellOf(codes_), input, recurrent, GruGates(), {}, steps, state);
}

}  // namespace zem
