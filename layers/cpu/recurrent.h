#pragma once

#include <cstdint>

#include "zem/core/zembuff_proxy.h"

// What recurrent layers compute, for every number format and instruction set: each brings a matrix
// type, which sums products as FloatPanels does, and its gate functions, which replace a row by
// their values. Files built for one instruction set include this header, so it holds nothing that
// isn't inlined, and no containers.
//
// A row has one float for each unit and is padded to full panels. Padding is computed like the
// rest and never reaches a unit.

namespace zem {

constexpr int kPanel = 8;        // units side by side
constexpr int kStepRows = 4;     // for the sums of a step
constexpr int kStepsAtOnce = 4;  // whose inputs a matrix with SumSteps takes together
constexpr int kWorkRows = kStepsAtOnce * kStepRows;

ZEM_ALWAYS_INLINE constexpr int PaddedUnits(int units) {
  return (units + kPanel - 1) / kPanel * kPanel;
}

// Where a weight of a matrix lies, which has a row for each unit and a column for each of the
// values that the unit sees. The weights of a panel's units for one value are neighbours, so that
// all of them grow their sums at once and each sum still adds its products in order.
ZEM_ALWAYS_INLINE constexpr int64_t PanelIndex(int64_t unit, int64_t column, int64_t columns) {
  return (unit / kPanel * columns + column) * kPanel + unit % kPanel;
}

// Float weights, computed with vectors of kLanes floats: 4 on a plain machine, 8 with AVX.
template <int kLanes>
struct FloatPanels {
  const float* weights;
  int columns;

  // sums[i] = start[i] + the products of unit `first` + i with x, for `count` units. Both are
  // multiples of kPanel; `start` may be `sums`.
  ZEM_ALWAYS_INLINE void Sum(int first, int count, const float* x, const float* start,
                             float* sums) const {
    constexpr int kAtOnce = 8 * kLanes / kPanel;  // 8 additions hide how long one takes
    int unit = 0;
    for (; unit + kAtOnce * kPanel <= count; unit += kAtOnce * kPanel) {
      SumPanels<kAtOnce>(first + unit, x, start + unit, sums + unit);
    }
    for (; unit < count; unit += kPanel) SumPanels<1>(first + unit, x, start + unit, sums + unit);
  }

 private:
  typedef float Lanes [[gnu::vector_size(kLanes * sizeof(float))]];

  template <int kPanels>
  ZEM_ALWAYS_INLINE void SumPanels(int first, const float* x, const float* start,
                                   float* sums) const {
    constexpr int kVectors = kPanels * kPanel / kLanes;
    const int64_t panel_size = int64_t{columns} * kPanel;
    const float* panels = weights + first / kPanel * panel_size;
    Lanes sum[kVectors];
    __builtin_memcpy(sum, start, sizeof(sum));
    for (int64_t column = 0; column < columns; ++column) {
#pragma GCC unroll 16
      for (int i = 0; i < kVectors; ++i) {
        const int unit = i * kLanes;
        Lanes weight;
        __builtin_memcpy(&weight,
                         panels + unit / kPanel * panel_size + column * kPanel + unit % kPanel,
                         sizeof(weight));
        sum[i] += weight * x[column];
      }
    }
    __builtin_memcpy(sums, sum, sizeof(sum));
  }
};

// The steps of one sequence in the order of their computation: the reverse direction begins at the
// last one and has negative strides.
struct RecurrentSteps {
  int count;
  const float* in;
  int64_t in_stride;
  float* out;
  int64_t out_stride;
};

// One direction of a layer, without its matrices. They and the biases have rows for one gate after
// another, in the order of the weights file.
struct RecurrentCell {
  int units;
  int row;  // the floats of a row
  const float* input_bias;
  const float* recurrent_bias;
  float* work;  // kWorkRows
};

struct GruForm {
  bool reset_first;        // the reset gate scales the state instead of its products' sum
  bool sigmoid_candidate;  // instead of tanh
};

ZEM_ALWAYS_INLINE void WriteStep(const RecurrentCell& cell, const RecurrentSteps& steps, int step,
                                 const float* state) {
  __builtin_memcpy(steps.out + step * steps.out_stride, state, cell.units * sizeof(float));
}

// The work rows of a step, the first `count` floats of which are its input's sums. Inputs don't
// wait for the state, so a matrix with SumSteps reads each weight once for several steps. Its sums
// must have the bits of Sum's: a stream may be cut anywhere.
template <class Matrix>
ZEM_ALWAYS_INLINE float* SumInput(const RecurrentCell& cell, const Matrix& input, int count,
                                  const RecurrentSteps& steps, int step) {
  const float* x = steps.in + step * steps.in_stride;
  if constexpr (requires { &Matrix::SumSteps; }) {
    const int place = step % kStepsAtOnce;
    const int64_t stride = int64_t{kStepRows} * cell.row;
    if (steps.count - (step - place) >= kStepsAtOnce) {
      if (place == 0) input.SumSteps(count, x, steps.in_stride, cell.input_bias, cell.work, stride);
      return cell.work + place * stride;
    }
  }
  input.Sum(0, count, x, cell.input_bias, cell.work);
  return cell.work;
}

// Gates: reset, update, candidate. The input biases of the first two contain their recurrent ones.
// `state` is the hidden state, a row.
template <class Matrix, class Gates>
ZEM_ALWAYS_INLINE void RunGru(const RecurrentCell& cell, const Matrix& input,
                              const Matrix& recurrent, const Gates& gates, GruForm form,
                              const RecurrentSteps& steps, float* state) {
  const int row = cell.row;
  const float* remembered_bias = cell.recurrent_bias + 2 * row;
  for (int step = 0; step < steps.count; ++step) {
    float* sums = SumInput(cell, input, 3 * row, steps, step);
    float* reset = sums;
    float* update = reset + row;
    float* candidate = update + row;
    float* remembered = candidate + row;
    recurrent.Sum(0, 2 * row, state, sums, sums);
    gates.Sigmoid(sums, 2 * row);
    if (form.reset_first) {
      for (int i = 0; i < row; ++i) reset[i] *= state[i];
      recurrent.Sum(2 * row, row, reset, remembered_bias, remembered);
      for (int i = 0; i < row; ++i) candidate[i] += remembered[i];
    } else {
      recurrent.Sum(2 * row, row, state, remembered_bias, remembered);
      for (int i = 0; i < row; ++i) candidate[i] += reset[i] * remembered[i];
    }
    if (form.sigmoid_candidate) {
      gates.Sigmoid(candidate, row);
    } else {
      gates.Tanh(candidate, row);
    }
    for (int i = 0; i < row; ++i) {
      state[i] = (1 - update[i]) * candidate[i] + update[i] * state[i];
    }
    WriteStep(cell, steps, step, state);
  }
}

// Gates: input, forget, candidate, output. `state` is the hidden state and behind it the cells',
// a row each.
template <class Matrix, class Gates>
ZEM_ALWAYS_INLINE void RunLstm(const RecurrentCell& cell, const Matrix& input,
                               const Matrix& recurrent, const Gates& gates,
                               const RecurrentSteps& steps, float* state) {
  const int row = cell.row;
  float* cells = state + row;
  for (int step = 0; step < steps.count; ++step) {
    float* sums = SumInput(cell, input, 4 * row, steps, step);
    float* add = sums;
    float* keep = add + row;
    float* candidate = keep + row;
    float* show = candidate + row;
    recurrent.Sum(0, 4 * row, state, sums, sums);
    for (int i = 0; i < 4 * row; ++i) sums[i] += cell.recurrent_bias[i];
    gates.Sigmoid(sums, 2 * row);
    gates.Tanh(candidate, row);
    gates.Sigmoid(show, row);
    for (int i = 0; i < row; ++i) {
      cells[i] = add[i] * candidate[i] + keep[i] * cells[i];
      state[i] = cells[i];
    }
    gates.Tanh(state, row);
    for (int i = 0; i < row; ++i) state[i] *= show[i];
    WriteStep(cell, steps, step, state);
  }
}

}  // namespace zem
