#include "d3d/layers/slice_mean.h"

#include "d3d/pieces.h"

namespace zem {
namespace {

constexpr int kRuns = 32;     // that a slice is cut into; their sums are added in pairs
constexpr int kTogether = 8;  // as many sums hide how long an addition takes
constexpr int kPiece = 256;   // texels of one sum: a longer one would lose its digits

// The sums of the runs of a slice that is a single piece.
void SumShortRuns(const Texel* from, int count, int run, Texel* sums) {
  for (int t = 0, i = 0; t < kRuns; ++t) {
    Texel sum = {};
    for (const int end = std::min(i + run, count); i < end; ++i) sum += from[i];
    sums[t] = sum;
  }
}

// `spare` holds kTogether pieces. Behind the slice lies 0.
void SumLongRuns(const DeviceView& in, int z, int run, float* spare, Texel* sums) {
  const auto read = [&](int first, int count, int piece) {
    return reinterpret_cast<const Texel*>(
        in.Read(0, z, 4 * count, spare + 4 * piece * kPiece, 4 * first));
  };
  for (int t = 0; t < kRuns; t += kTogether) {
    for (int done = 0; done < run; done += kPiece) {
      const int count = std::min(kPiece, run - done);
      const Texel* all = run <= kPiece ? read(t * run, kTogether * run, 0) : nullptr;
      const Texel* from[kTogether];
      for (int k = 0; k < kTogether; ++k) {
        from[k] = all ? all + k * run : read((t + k) * run + done, count, k);
      }
      Texel piece[kTogether] = {};
      for (int i = 0; i < count; ++i) {
#pragma GCC unroll 8
        for (int k = 0; k < kTogether; ++k) piece[k] += from[k][i];
      }
#pragma GCC unroll 8
      for (int k = 0; k < kTogether; ++k)
        sums[t + k] = done > 0 ? sums[t + k] + piece[k] : piece[k];
    }
  }
}

template <int kApart>
Texel SumInPairs(const Texel* sums) {
  if constexpr (kApart == kRuns) {
    return *sums;
  } else {
    return SumInPairs<2 * kApart>(sums) + SumInPairs<2 * kApart>(sums + kApart);
  }
}

void Means(ProgramPass& pass) {
  const DeviceView in = AsOneRow(pass.bound.t[0], {0, pass.bound.t[0].height});
  const int run = (in.width + kRuns - 1) / kRuns;
  float* spare = pass.Scratch(4 * kTogether * kPiece);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    Texel sums[kRuns];
    if (in.width <= kPiece) {
      SumShortRuns(reinterpret_cast<const Texel*>(in.Read(0, z, 4 * in.width, spare)), in.width,
                   run, sums);
    } else {
      SumLongRuns(in, z, run, spare, sums);
    }
    const Texel mean = SumInPairs<1>(sums) / static_cast<float>(in.width);
    pass.bound.u[1].Store(0, z, 4, reinterpret_cast<const float*>(&mean));
  }
}

}  // namespace

void MeanOfSlices(ProgramPass& pass) { Twice<Means>(pass); }

double WorkOfInput(const Bindings& bound) {
  const DeviceView& in = bound.t[0];
  return 0.5 * in.width * in.height * in.depth;
}

}  // namespace zem
