#include "layers/avx/kernels/conv_strips.inl"

// Outputs of less than 8 columns: lanes are output channels, and a few places are computed at a
// time.
namespace zem {
namespace {

template <class I>
void PackNarrow(const float* weights, int outputs, int products, float* packed) {
  for (int o = 0; o < outputs; ++o) {
    float* to = packed + int64_t{o / I::kLanes * I::kLanes} * products + o % I::kLanes;
    for (int i = 0; i < products; ++i) to[i * I::kLanes] = weights[int64_t{o} * products + i];
  }
}

// N vectors of outputs at P places.
template <class I, int N, int P>
[[gnu::noinline]] void Spots(const ConvJob& j, const StripLayout& l, const float* const* from,
                             const float* w, int channel, float* const* to, int outputs) {
  using V = typename I::V;
  V sums[P][N];
  const float* in[P];
#pragma GCC unroll 16
  for (int p = 0; p < P; ++p) {
    in[p] = from[p];
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) sums[p][v] = I::Load(j.bias + channel + v * I::kLanes);
  }
  const int64_t step = int64_t{l.taps} * I::kLanes;
  for (int t = 0; t < l.taps; ++t) {
    V factors[N];
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) {
      const float* at = w + v * step + t * I::kLanes;
      __builtin_prefetch(at + 32 * I::kLanes);  // a layer has read these weights long ago
      factors[v] = I::Load(at);
    }
    const int64_t place = l.places[t];
#pragma GCC unroll 16
    for (int p = 0; p < P; ++p) {
      const V x = I::Set(in[p][place]);
#pragma GCC unroll 16
      for (int v = 0; v < N; ++v) sums[p][v] = I::MulAdd(factors[v], x, sums[p][v]);
    }
  }
  alignas(64) float lanes[N * I::kLanes] = {};
#pragma GCC unroll 16
  for (int v = 0; v < N; ++v) {
    V y[P];
#pragma GCC unroll 16
    for (int p = 0; p < P; ++p) y[p] = sums[p][v];
    ApplyToChannels<I>(j.last, channel + v * I::kLanes, channel + outputs, y, [&](int p) {
      const float* from = Beside(j.last, to[p]);
      const int64_t end = Min((v + 1) * I::kLanes, outputs);
      for (int64_t o = v * I::kLanes; o < end; ++o) lanes[o] = from[o * j.out.plane_stride];
      return I::Load(lanes + v * I::kLanes);
    });
#pragma GCC unroll 16
    for (int p = 0; p < P; ++p) sums[p][v] = y[p];
  }
#pragma GCC unroll 16
  for (int p = 0; p < P; ++p) {
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) I::Store(lanes + v * I::kLanes, sums[p][v]);
    for (int o = 0; o < outputs; ++o) to[p][o * j.out.plane_stride] = lanes[o];
  }
}

// `outputs` channels from `channel` on, at every place of the strip.
template <class I, int N>
void AllSpots(const ConvJob& j, const StripLayout& l, const float* from, const float* w,
              int channel, int outputs) {
  constexpr int kPlaces = I::kLanes == 16 ? 6 : 3;  // as many as there are registers for
  const int places = j.out.h * j.out.w;
  for (int first = 0; first < places; first += kPlaces) {
    const float* in[kPlaces];
    float* to[kPlaces];
    const int count = static_cast<int>(Min(kPlaces, places - first));
    for (int p = 0; p < count; ++p) {
      const int y = (first + p) / j.out.w, x = (first + p) % j.out.w;
      in[p] = from + y * l.pitch + x;
      to[p] = j.out.row(0, channel, y) + x;
    }
    WithConstant<kPlaces>(count,
                          [&](auto p) { Spots<I, N, p>(j, l, in, w, channel, to, outputs); });
  }
}

template <class I>
void Narrow(const ConvJob& j, const StripLayout& l, float* scratch) {
  constexpr int kVectors = 4;
  const int inputs = j.in.c / j.group, outputs = j.out.c / j.group;
  const int vectors = (outputs + I::kLanes - 1) / I::kLanes;
  const int64_t step = int64_t{l.taps} * I::kLanes, end = Min(outputs, j.outputs.end);
  for (int g = j.groups.first; g < Min(j.group, j.groups.end); ++g) {
    const float* from = StripInput<I>(j, l, g * inputs, inputs, scratch);
    for (int o = j.outputs.first; o < end; o += kVectors * I::kLanes) {
      WithConstant<kVectors>((end - o + I::kLanes - 1) / I::kLanes, [&](auto n) {
        AllSpots<I, n>(j, l, from, j.weights + (g * vectors + o / I::kLanes) * step,
                       g * outputs + o, static_cast<int>(Min(n * I::kLanes, end - o)));
      });
    }
  }
}

}  // namespace
}  // namespace zem
