#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/vector_cells.h"

namespace zem {
namespace {

template <class I>
using Panels = VectorPanels<I, FloatPanelWeights>;

template <class I>
void Gru(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
         const GruForm& form, const RecurrentSteps& steps, float* state) {
  RunGru(cell, Panels<I>{{input}, inputs}, Panels<I>{{recurrent}, cell.units}, VectorGates<I>(),
         form, steps, state);
}

template <class I>
void Lstm(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
          const RecurrentSteps& steps, float* state) {
  RunLstm(cell, Panels<I>{{input}, inputs}, Panels<I>{{recurrent}, cell.units}, VectorGates<I>(),
          steps, state);
}

}  // namespace

constinit const CellKernels CellKernels::kAvx = {Gru<Vector8<false>>, Lstm<Vector8<false>>};
constinit const CellKernels CellKernels::kFma = {Gru<Vector8<true>>, Lstm<Vector8<true>>};

}  // namespace zem
