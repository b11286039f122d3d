#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "zem/core/band.h"
#include "zem/core/zemrtresource.h"

// How layers share their work: worker i computes the i-th band of the output, the same rows in
// every layer, so that most of what it reads lies in its own cache. Another core's is slower, many
// times so where processors are made of several dies.
//
// Work is counted in vectors of 8 that go through an instruction. Only the thread that runs the
// request deals bands, never a band's work.
namespace zem {

inline constexpr int kMostBands = 64;
// What is worth sharing, of layers that sum products: some 6 microseconds of one thread, which is
// what waking and waiting cost. Left on one thread between layers in bands, such a layer would make
// that one fetch what the others hold, and the others fetch it back.
inline constexpr double kLeastWork = 60'000;
// For layers that do little with each element, which count it once. It is about as long, so that
// they share together with the layers between them.
inline constexpr double kLeastLightWork = 2500;
// For fewer rows than threads, which mostly wait for each other's cache lines.
inline constexpr double kLeastWorkInFewRows = 300'000;

// The index-th of `parts` parts of a band, which begin at multiples of `step` from its start.
inline Band PartOf(const Band& band, int step, int index, int parts) {
  const int64_t steps = (int64_t{band.size()} + step - 1) / step;
  const auto at = [&](int64_t i) {
    return static_cast<int>(std::min<int64_t>(band.end, band.first + steps * i / parts * step));
  };
  return {at(index), at(index + 1)};
}

// All threads or one: with fewer, the bands would lie elsewhere.
inline int BandsFor(double work, int threads, double least = kLeastWork) {
  return work < least ? 1 : std::clamp(threads, 1, kMostBands);
}

// work(band) for every band, each on a thread of its own.
template <typename Work>
void ForBands(ZEMRTResource& rt, int bands, const Work& work) {
  if (bands == 1) return work(0);
  rt.RunBands(bands, &work,
              [](const void* work, int band) { (*static_cast<const Work*>(work))(band); });
}

// work(rows, band) for every band of `height` rows that has any.
template <typename Work>
void ForRows(ZEMRTResource& rt, int bands, int height, const Work& work) {
  ForBands(rt, bands, [&](int band) {
    const Band rows = PartOf({0, height}, 1, band, bands);
    if (rows.size() > 0) work(rows, band);
  });
}

// work(band, piece, worker) for every piece of every band. Workers begin with their own band. Who
// is done early takes pieces that others haven't begun, as when another process has got their core.
template <typename Work>
void ForPieces(ZEMRTResource& rt, int bands, int pieces, const Work& work) {
  if (bands == 1 || pieces == 1) {
    return ForBands(rt, bands, [&](int band) {
      for (int piece = 0; piece < pieces; ++piece) work(band, piece, band);
    });
  }
  struct alignas(64) Counter {
    std::atomic<int> next{0};
  };
  Counter counters[kMostBands];
  ForBands(rt, bands, [&](int worker) {
    for (int i = 0; i < bands; ++i) {
      const int band = (worker + i) % bands;
      std::atomic<int>& next = counters[band].next;
      while (next < pieces) {
        const int piece = next++;
        if (piece < pieces) work(band, piece, worker);
      }
    }
  });
}

}  // namespace zem
