#pragma once

#include <cstdint>

#include "zem/core/band.h"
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
constexpr int kHiddenRows = 2;  // of a state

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
  // Those that are computed. A round needs what the one before it has computed for all units: a
  // step is one, or two where the reset gate comes first.
  Band rounds = {0, INT32_MAX};
};

// One direction of a layer, without its matrices. They and the biases have rows for one gate after
// another, in the order of the weights file.
struct RecurrentCell {
  int units;
  int row;  // the floats of a row
  const float* input_bias;
  const float* recurrent_bias;
  float* work;  // kWorkRows
  // The units that are computed, in whole panels. What bands write in a round, no other one reads.
  Band band;

  ZEM_ALWAYS_INLINE float* sums(int step) const {
    return work + int64_t{step % kStepsAtOnce * kStepRows} * row;
  }
};

struct GruForm {
  bool reset_first;        // the reset gate scales the state instead of its products' sum
  bool sigmoid_candidate;  // instead of tanh
};

// The hidden state that a step leaves. Two rows take turns, since other bands may still read the
// last one. The first step finds its own in the second row.
ZEM_ALWAYS_INLINE float* HiddenAfter(int step, int row, float* state) {
  return state + (step & 1) * row;
}

// sum(first, count) for the band's rows in the first `gates` gates. Whole gates go in one run,
// which fills more registers.
template <class Sum>
ZEM_ALWAYS_INLINE void ForGates(const RecurrentCell& cell, int gates, Sum sum) {
  const int together = cell.band.size() == cell.row ? gates : 1;
  for (int gate = 0; gate < gates; gate += together) {
    sum(gate * cell.row + cell.band.first, together * cell.band.size());
  }
}

// The sums for `gates` gates from `gate` on, with which `start` and `sums` begin.
template <class Matrix>
ZEM_ALWAYS_INLINE void SumGates(const RecurrentCell& cell, const Matrix& matrix, int gate,
                                int gates, const float* x, const float* start, float* sums) {
  const auto sum = [&](int i, int count) __attribute__((always_inline)) {
    matrix.Sum(gate * cell.row + i, count, x, start + i, sums + i);
  };
  ForGates(cell, gates, sum);
}

// Begins a step's sums with those of its input. Inputs don't wait for the state, so a matrix with
// SumSteps reads each weight once for several steps. Its sums must have the bits of Sum's: a stream
// may be cut anywhere.
template <class Matrix>
ZEM_ALWAYS_INLINE void SumInput(const RecurrentCell& cell, const Matrix& input, int gates,
                                const RecurrentSteps& steps, int step) {
  const float* x = steps.in + step * steps.in_stride;
  float* sums = cell.sums(step);
  if constexpr (requires { &Matrix::SumSteps; }) {
    const int place = step % kStepsAtOnce;
    if (steps.count - (step - place) >= kStepsAtOnce) {
      const auto sum = [&](int i, int count) __attribute__((always_inline)) {
        input.SumSteps(i, count, x, steps.in_stride, cell.input_bias + i, sums + i,
                       int64_t{kStepRows} * cell.row);
      };
      if (place == 0) ForGates(cell, gates, sum);
      return;
    }
  }
  SumGates(cell, input, 0, gates, x, cell.input_bias, sums);
}

ZEM_ALWAYS_INLINE void WriteStep(const RecurrentCell& cell, const RecurrentSteps& steps, int step,
                                 const float* hidden) {
  const int first = cell.band.first;
  const int end = cell.band.end < cell.units ? cell.band.end : cell.units;
  __builtin_memcpy(steps.out + step * steps.out_stride + first, hidden + first,
                   (end - first) * sizeof(float));
}

// Gates: reset, update, candidate. The input biases of the first two contain their recurrent ones.
// `state` is the hidden state, see HiddenAfter.
template <class Matrix, class Gates>
ZEM_ALWAYS_INLINE void RunGru(const RecurrentCell& cell, const Matrix& input,
                              const Matrix& recurrent, const Gates& gates, GruForm form,
                              const RecurrentSteps& steps, float* state) {
  const int row = cell.row;
  const Band units = cell.band;
  const int second = form.reset_first;  // 1: a step has two rounds
  const int rounds = steps.count << second;
  const int end = steps.rounds.end < rounds ? steps.rounds.end : rounds;
  const float* remembered_bias = cell.recurrent_bias + 2 * row;
  for (int round = steps.rounds.first; round < end; ++round) {
    const int step = round >> second;
    const float* before = HiddenAfter(step - 1, row, state);
    float* after = HiddenAfter(step, row, state);
    float* reset = cell.sums(step);
    float* update = reset + row;
    float* candidate = update + row;
    float* remembered = candidate + row;
    if ((round & second) == 0) {
      SumInput(cell, input, 3, steps, step);
      SumGates(cell, recurrent, 0, 2, before, reset, reset);
      const auto open = [&](int i, int count) __attribute__((always_inline)) {
        gates.Sigmoid(reset + i, count);
      };
      ForGates(cell, 2, open);
      if (form.reset_first) {
        for (int i = units.first; i < units.end; ++i) reset[i] *= before[i];
        continue;
      }
    }
    SumGates(cell, recurrent, 2, 1, form.reset_first ? reset : before, remembered_bias, remembered);
    if (form.reset_first) {
      for (int i = units.first; i < units.end; ++i) candidate[i] += remembered[i];
    } else {
      for (int i = units.first; i < units.end; ++i) candidate[i] += reset[i] * remembered[i];
    }
    if (form.sigmoid_candidate) {
      gates.Sigmoid(candidate + units.first, units.size());
    } else {
      gates.Tanh(candidate + units.first, units.size());
    }
    for (int i = units.first; i < units.end; ++i) {
      after[i] = (1 - update[i]) * candidate[i] + update[i] * before[i];
    }
    WriteStep(cell, steps, step, after);
  }
}

// Gates: input, forget, candidate, output. `state` is the hidden state and behind it the cells', a
// row.
template <class Matrix, class Gates>
ZEM_ALWAYS_INLINE void RunLstm(const RecurrentCell& cell, const Matrix& input,
                               const Matrix& recurrent, const Gates& gates,
                               const RecurrentSteps& steps, float* state) {
  const int row = cell.row;
  const Band units = cell.band;
  const int end = steps.rounds.end < steps.count ? steps.rounds.end : steps.count;
  float* cells = state + kHiddenRows * row;
  for (int step = steps.rounds.first; step < end; ++step) {
    float* after = HiddenAfter(step, row, state);
    float* add = cell.sums(step);
    float* keep = add + row;
    float* candidate = keep + row;
    float* show = candidate + row;
    SumInput(cell, input, 4, steps, step);
    SumGates(cell, recurrent, 0, 4, HiddenAfter(step - 1, row, state), add, add);
    const auto add_bias = [&](int first, int count) __attribute__((always_inline)) {
      for (int i = first; i < first + count; ++i) add[i] += cell.recurrent_bias[i];
    };
    ForGates(cell, 4, add_bias);
    const auto open = [&](int i, int count) __attribute__((always_inline)) {
      gates.Sigmoid(add + i, count);
    };
    ForGates(cell, 2, open);
    gates.Tanh(candidate + units.first, units.size());
    gates.Sigmoid(show + units.first, units.size());
    for (int i = units.first; i < units.end; ++i) {
      cells[i] = add[i] * candidate[i] + keep[i] * cells[i];
      after[i] = cells[i];
    }
    gates.Tanh(after + units.first, units.size());
    for (int i = units.first; i < units.end; ++i) after[i] *= show[i];
    WriteStep(cell, steps, step, after);
  }
}

}  // namespace zem
