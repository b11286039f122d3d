#include "zem/layers/avx/zemgru_avx.h"

#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/recurrent.h"

namespace zem {

LogPlace ZEMGruAVX::log_place() const { return "zem.ZEMGruAVX"; }

void ZEMGruAVX::RunStepsAvx(const RecurrentSteps& steps, float* state) {
  GetKernels<CellKernels>().gru(CellOf(weights_), weights_.input.data(), num_input_,
                                weights_.recurrent.data(), {reset_first_, sigmoid_candidate_},
                                steps, state);
}

}  // namespace zem
