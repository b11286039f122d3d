#pragma once

#include <cmath>

#include "layers/cpu/activations.h"
#include "layers/cpu/map_row.h"

// The gate functions of recurrent.h for plain layers, whatever their weights are.
namespace zem {

constexpr int kLstmGates = 4;
constexpr int kGruGates = 3;

struct LstmGates {
  void Sigmoid(float* row, int count) const { MapRow(row, row, count, zem::Sigmoid); }
  void Tanh(float* row, int count) const {
    MapRow(row, row, count, [](float x) { return std::tanh(x); });
  }
};

// Not inlined: within a step these loops run out of registers.
struct GruGates {
  [[gnu::noinline]] void Sigmoid(float* row, int count) const {
    MapRow(row, row, count, zem::Sigmoid);
  }
  [[gnu::noinline]] void Tanh(float* row, int count) const {
    MapRow(row, row, count, [](float x) { return 2 * zem::Sigmoid(2 * x) - 1; });
  }
};

}  // namespace zem
