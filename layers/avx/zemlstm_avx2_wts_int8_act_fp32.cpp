#include "zem/layers/avx/zemlstm_avx2_wts_int8_act_fp32.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/recurrent.h"

namespace zem {

LogPlace ZEMLstmAVX2WtsInt8ActFp32::log_place() const { return "zem.ZEMLstmAVX2WtsInt8ActFp32"; }

void ZEMLstmAVX2WtsInt8ActFp32::RunStepsAvx(int direction, const RecurrentSteps& steps,
                                            float* state) {
  const RecurrentWeights<int8_t>& codes = codes_[direction];
  GetKernels<CellKernels>().lstm_int8_weights(
      CellOf(codes), {codes.input.data(), factors_.input.data(), num_input_},
      {codes.recurrent.data(), factors_.recurrent.data(), num_output_}, steps, state);
}

}  // namespace zem
