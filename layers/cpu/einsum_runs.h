#pragma once

#include <utility>

#include "zem/layers/cpu/zemeinsum.h"

namespace zem {

// Calls work(a, b, out) where each run along the innermost axis begins.
template <typename Work>
void ForEachRun(const float* a, const float* b, const ZEMEinsum::Walk& walk, float* out,
                Work work) {
  for (int64_t i = 0; i < walk.sizes[0]; ++i) {
    for (int64_t j = 0; j < walk.sizes[1]; ++j) {
      for (int64_t k = 0; k < walk.sizes[2]; ++k) {
        const auto at = [=](const ZEMEinsum::Axes& steps) {
          return i * steps[0] + j * steps[1] + k * steps[2];
        };
        work(a + at(walk.a_steps), b + at(walk.b_steps), out + at(walk.out_steps));
      }
    }
  }
}

// Where `b` stays the same along the next axis, it is a matrix and `a` holds the rows: calls
// work(a, b, out, rows) for all those runs at once, otherwise for each.
template <typename Work>
void ForEachMatrix(const float* a, const float* b, ZEMEinsum::Walk walk, float* out, Work work) {
  const int64_t rows = walk.b_steps[2] == 0 ? std::exchange(walk.sizes[2], 1) : 1;
  ForEachRun(a, b, walk, out,
             [&](const float* a, const float* b, float* out) { work(a, b, out, rows); });
}

}  // namespace zem
