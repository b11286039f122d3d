#include "d3d/layers/slice_mean.h"

#include "d3d/pieces.h"

namespace zem {
namespace {

constexpr int kRuns = 32;     // that a slice is cut into; their sums are added in pairs
constexpr int kTogether = 8;  // as many sums hide how long an addition takes
constexpr int kPiece = 256;   // texels of one sum: a longer one would lose its digits

void Means(ProgramPass& pass) {
  const DeviceView in = AsOneRow(pass.bound.t[0], {0, pass.bound.t[0].height});
  const int run = (in.width + kRuns - 1) / kRuns;
  const int most = std::min(run, kPiece);
  float* spare = pass.Scratch(4 * kTogether * most);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    // Behind the slice lies 0.
    const auto read = [&](int first, int count, float* spare) {
      return reinterpret_cast<const Texel*>(in.Read(0, z, 4 * count, spare, 4 * first));
    };
    Texel sums[kRuns] = {};
    for (int t = 0; t < kRuns && t * run < in.width; t += kTogether) {
      for (int done = 0; done < run; done += kPiece) {
        const int count = std::min(kPiece, run - done);
        const Texel* all = run == most ? read(t * run, kTogether * run, spare) : nullptr;
        const Texel* from[kTogether];
        for (int k = 0; k < kTogether; ++k) {
          from[k] = all ? all + k * run : read((t + k) * run + done, count, spare + 4 * k * most);
        }
        Texel piece[kTogether] = {};
        for (int i = 0; i < count; ++i) {
#pragma GCC unroll 8
          for (int k = 0; k < kTogether; ++k) piece[k] += from[k][i];
        }
#pragma GCC unroll 8
        for (int k = 0; k < kTogether; ++k) sums[t + k] += piece[k];
      }
    }
    for (int apart = kRuns / 2; apart > 0; apart /= 2) {
      for (int t = 0; t < apart; ++t) sums[t] += sums[t + apart];
    }
    const Texel mean = sums[0] / static_cast<float>(in.width);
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
