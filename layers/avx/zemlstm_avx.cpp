/*
 * Runs the LSTM steps of one direction with the AVX cell kernel, in bands that RunInBands deals
 * out to threads.
 */
#include "zem/layers/avx/zemlstm_avx.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/recurrent_bands.h"
#include "layers/cpu/plain_gates.h"

namespace zem {

LogPlace ZEMLstmAVX::log_place() const { return "zem.ZEMLstmAVX"; }

void ZEMLstmAVX::RunStepsAvx(int direction, const RecurrentSteps& steps, float* state) {
  const RecurrentWeights<float>& weights = weights_[direction];
  RunInBands(rt(), default_thread_cnt_, CellOf(weights), steps, kLstmGates, steps.count,
             [&, kernels = GetKernels<CellKernels>()](const auto& cell, const auto& steps) {
               kernels.lstm(cell, weights.input.data(), num_input_, weights.recurrent.data(), steps,
                            state);
             });
}

}  // namespace zem
