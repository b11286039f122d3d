#pragma once

#include "core/bands.h"
#include "layers/cpu/recurrent.h"

namespace zem {

// run(cell, steps) for a whole sequence at once; or, in each of its rounds, for bands of units on
// the context's threads, whose own caches then hold their share of the matrices.
template <class Run>
void RunInBands(ZEMRTResource& rt, int threads, const RecurrentCell& cell,
                const RecurrentSteps& steps, int gates, int rounds, const Run& run) {
  // Weights that are read for a single product take three times as long as those of convolutions.
  // But sound mostly comes after a pause, when waking the threads takes longer than a small layer.
  constexpr double kLeastRound = kLeastWork * 2 / 3;
  const int bands = BandsFor(gates / 8.0 * cell.units * cell.row, threads, kLeastRound);
  if (bands == 1) return run(cell, steps);
  for (int round = 0; round < rounds; ++round) {
    ForRows(rt, bands, cell.row / kPanel, [&](Band panels, int) {
      RecurrentCell own = cell;
      own.band = {panels.first * kPanel, panels.end * kPanel};
      RecurrentSteps now = steps;
      now.rounds = {round, round + 1};
      run(own, now);
    });
  }
}

}  // namespace zem
