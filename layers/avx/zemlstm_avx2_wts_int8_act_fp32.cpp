/*
 * Runs an LSTM on float values with int8 weights, in bands that RunInBands deals out to threads.
 * The weights stay codes up to the kernel, which gets their scale factors alongside.
 */
#include "zem/layers/avx/zemlstm_avx2_wts_int8_act_fp32.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/recurrent_bands.h"
#include "layers/cpu/plain_gates.h"

namespace zem {

LogPlace ZEMLstmAVX2WtsInt8ActFp32::log_place() const { return "zem.ZEMLstmAVX2WtsInt8ActFp32"; }

void ZEMLstmAVX2WtsInt8ActFp32::RunStepsAvx(int direction, const RecurrentSteps& steps,
                                            float* state) {
  const RecurrentWeights<int8_t>& codes = codes_[direction];
  RunInBands(rt(), default_thread_cnt_, CellOf(codes), steps, kLstmGates, steps.count,
             [&, kernels = GetKernels<CellKernels>()](const auto& cell, const auto& steps) {
               // Each matrix goes in as codes, factors and column count: num_input_ for the input,
               // num_output_ for the state fed back.
               kernels.lstm_int8_weights(
                   cell, {codes.input.data(), factors_.input.data(), num_input_},
                   {codes.recurrent.data(), factors_.recurrent.data(), num_output_}, steps, state);
             });
}

}  // namespace zem
