/*
 * Runs GRU steps with the AVX cell kernel, in bands that RunInBands deals out to threads.
 */
#include "zem/layers/avx/zemgru_avx.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/recurrent_bands.h"
#include "layers/cpu/plain_gates.h"

namespace zem {

LogPlace ZEMGruAVX::log_place() const { return "zem.ZEMGruAVX"; }

void ZEMGruAVX::RunStepsAvx(const RecurrentSteps& steps, float* state) {
  // Resetting first needs two rounds a step, as the candidate waits for the reset state: 10 steps
  // make 20 rounds.
  const int rounds = steps.count * (reset_first_ ? 2 : 1);
  RunInBands(rt(), default_thread_cnt_, CellOf(weights_), steps, kGruGates, rounds,
             [&, kernels = GetKernels<CellKernels>()](const auto& cell, const auto& steps) {
               kernels.gru(cell, weights_.input.data(), num_input_, weights_.recurrent.data(),
                           {reset_first_, sigmoid_candidate_}, steps, state);
             });
}

}  // namespace zem
