#include "zem/layers/avx/zemlstm_avx.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/recurrent.h"

namespace zem {

LogPlace ZEMLstmAVX::log_place() const { return "zem.ZEMLstmAVX"; }

void ZEMLstmAVX::RunStepsAvx(int direction, const RecurrentSteps& steps, float* state) {
  const RecurrentWeights<float>& weights = weights_[direction];
  GetKernels<CellKernels>().lstm(CellOf(weights), weights.input.data(), num_input_,
                                 weights.recurrent.data(), steps, state);
}

}  // namespace zem
