#include "layers/avx/kernels/vector_cells.h"

namespace zem {
namespace {

template <class I>
using Panels = VectorPanels<I, FloatPanelWeights>;

template <class I>
void Gru(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
         const GruForm& form, const RecurrentSteps& steps, float* state) {
  RunGru(cell, Panels<I>{{input}, inputs}, Panels<I>{{recurrent}, cell.units},
         VectorGates<EightLanes<I>>(), form, steps, state);
}

template <class I>
void Lstm(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
          const RecurrentSteps& steps, float* state) {
  RunLstm(cell, Panels<I>{{input}, inputs}, Panels<I>{{recurrent}, cell.units},
          VectorGates<EightLanes<I>>(), steps, state);
}

struct Int8PanelWeights {
  const int8_t* codes;
  const float* factors;

  ZEM_ALWAYS_INLINE __m256 Load(int64_t index) const {
    return Vector8<false>::LoadCodes(codes + index);
  }
  ZEM_ALWAYS_INLINE __m256 Begin(const float*) const { return __m256{}; }
  ZEM_ALWAYS_INLINE __m256 Finish(__m256 sums, int unit, const float* start) const {
    return _mm256_loadu_ps(start) + sums * _mm256_loadu_ps(factors + unit);
  }
};

template <class I>
VectorPanels<I, Int8PanelWeights> PanelsOf(const Int8Matrix& matrix) {
  return {{matrix.codes, matrix.factors}, matrix.columns};
}

template <class I>
void GruInt8Weights(const RecurrentCell& cell, const Int8Matrix& input, const Int8Matrix& recurrent,
                    const RecurrentSteps& steps, float* state) {
  RunGru(cell, PanelsOf<I>(input), PanelsOf<I>(recurrent), VectorGates<EightLanes<I>>(), {}, steps,
         state);
}

template <class I>
void LstmInt8Weights(const RecurrentCell& cell, const Int8Matrix& input,
                     const Int8Matrix& recurrent, const RecurrentSteps& steps, float* state) {
  RunLstm(cell, PanelsOf<I>(input), PanelsOf<I>(recurrent), VectorGates<EightLanes<I>>(), steps,
          state);
}

template <class I>
constexpr CellKernels kCellKernels = {Gru<I>, Lstm<I>, GruInt8Weights<I>, LstmInt8Weights<I>};

}  // namespace
}  // namespace zem
