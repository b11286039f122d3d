#pragma once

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

// Places whose sums fit the registers beside N vectors of weights.
template <class I, int N>
constexpr int kSpots = I::kLanes == 8 ? 3
                       : N > 2        ? 6
                                      : 13;

// Adds products to N vectors of outputs at P places. The i-th weights of a vector lie at
// weights_at(i, v), the i-th input of a place is input_at(i, p).
template <class I, int N, int P, class WeightsAt, class InputAt>
ZEM_ALWAYS_INLINE void AddAtPlaces(int products, const WeightsAt& weights_at,
                                   const InputAt& input_at, typename I::V (&sums)[P][N]) {
  using V = typename I::V;
  for (int i = 0; i < products; ++i) {
    V factors[N];
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) {
      const float* const at = weights_at(i, v);
      __builtin_prefetch(at + 64 * I::kLanes);  // a layer has read these weights long ago
      factors[v] = I::Load(at);
    }
#pragma GCC unroll 16
    for (int p = 0; p < P; ++p) {
      const V x = I::Set(input_at(i, p));
#pragma GCC unroll 16
      for (int v = 0; v < N; ++v) sums[p][v] = I::MulAdd(factors[v], x, sums[p][v]);
    }
  }
}

// N vectors of outputs at P places.
template <class I, int N, int P>
[[gnu::noinline]] void Spots(const float* bias, const StripLayout& l, const float* const* from,
                             const float* w, float* to) {
  using V = typename I::V;
  V sums[P][N];
  // Too many pointers for the general registers are read from memory: g++ would keep them in vector
  // registers, and the way back takes the multipliers' time.
  std::conditional_t<(P > 8), const float* volatile, const float*> in[P];
#pragma GCC unroll 16
  for (int p = 0; p < P; ++p) {
    in[p] = from[p];
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) sums[p][v] = I::Load(bias + v * I::kLanes);
  }
  const int64_t step = int64_t{l.taps} * I::kLanes;
  const int64_t* const places = l.places;
  AddAtPlaces<I>(
      l.taps, [=](int t, int v) { return w + v * step + t * I::kLanes; },
      [&](int t, int p) { return in[p][places[t]]; }, sums);
#pragma GCC unroll 16
  for (int p = 0; p < P; ++p) {
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) I::Store(to + (p * N + v) * I::kLanes, sums[p][v]);
  }
}

// The last step and the store of eight columns of `outputs` channels, no more than a vector has.
template <class I>
ZEM_ALWAYS_INLINE void FinishColumns(const ConvJob& j, int channel, int outputs,
                                     typename I::V (&columns)[8], float* out) {
  const int64_t plane = j.out.plane_stride;
  typename I::V summands[8];
  if (j.last.summands) {
    const float* const from = Beside(j.last, out);
    const auto row = [=](int64_t o) { return _mm256_loadu_ps(from + Min(o, outputs - 1) * plane); };
#pragma GCC unroll 8
    for (int o = 0; o < 8; ++o) summands[o] = I::Join(row(o), row(o + 8));
    Transpose<I>(summands);
  }
  ApplyToChannels<I>(j.last, channel, channel + outputs, columns,
                     [&](int x) { return summands[x]; });
  Transpose<I>(columns);
#pragma GCC unroll 16
  for (int o = 0; o < I::kLanes; ++o) {
    if (o < outputs) _mm256_storeu_ps(out + o * plane, I::Eight(columns[o % 8], o / 8));
  }
}

// Row y of these channels. Their sums lie `apart` from column to column; the row's padding gets the
// last one's.
template <class I>
void FinishRow(const ConvJob& j, const float* sums, int64_t apart, int channel, int outputs,
               int y) {
  const int64_t last = j.out.w - 1;
  typename I::V columns[8];
#pragma GCC unroll 8
  for (int x = 0; x < 8; ++x) columns[x] = I::Load(sums + Min(x, last) * apart);
  FinishColumns<I>(j, channel, outputs, columns, j.out.row(0, channel, y));
}

// `outputs` channels from `channel` on, at every place of the strip.
template <class I, int N>
void AllSpots(const ConvJob& j, const StripLayout& l, const float* from, const float* w,
              int channel, int outputs) {
  constexpr int kPlaces = kSpots<I, N>, kApart = N * I::kLanes;
  constexpr int kMost = 52;  // sums that wait until their rows are whole
  alignas(64) float sums[kMost * kApart];
  const int width = j.out.w, rows = kMost / width;
  for (int first = 0; first < j.out.h; first += rows) {
    const int end = Min(first + rows, j.out.h), places = (end - first) * width;
    // Dealt evenly: a few that are left over would wait for their own additions.
    const int groups = (places + kPlaces - 1) / kPlaces;
    const int most = I::kLanes == 8 ? kPlaces : (places + groups - 1) / groups;
    const float* row = from + first * l.pitch;
    int x = 0;
    for (int done = 0; done < places; done += most) {
      const float* in[kPlaces];
      const int count = Min(most, places - done);
      for (int p = 0; p < count; ++p) {
        in[p] = row + x;
        if (++x < width) continue;
        x = 0;
        row += l.pitch;
      }
      WithConstant<kPlaces>(
          count, [&](auto p) { Spots<I, N, p>(j.bias + channel, l, in, w, sums + done * kApart); });
    }
    for (int o = 0; o < outputs; o += I::kLanes) {
      for (int y = first; y < end; ++y) {
        FinishRow<I>(j, sums + (y - first) * width * kApart + o, kApart, channel + o,
                     Min(I::kLanes, outputs - o), y);
      }
    }
  }
}

// So many vectors of outputs at a time.
template <class I, int kVectors>
void NarrowIn(const ConvJob& j, const StripLayout& l, float* scratch) {
  const int inputs = j.in.c / j.group, outputs = j.out.c / j.group;
  const int vectors = (outputs + I::kLanes - 1) / I::kLanes;
  const int64_t step = int64_t{l.taps} * I::kLanes, end = Min(outputs, j.outputs.end);
  for (int g = j.groups.first; g < Min(j.group, j.groups.end); ++g) {
    const float* from = StripInput<I>(j, l, g * inputs, inputs, scratch, inputs);
    for (int o = j.outputs.first; o < end; o += kVectors * I::kLanes) {
      WithConstant<kVectors>((end - o + I::kLanes - 1) / I::kLanes, [&](auto n) {
        AllSpots<I, n>(j, l, from, j.weights + (g * vectors + o / I::kLanes) * step,
                       g * outputs + o, static_cast<int>(Min(n * I::kLanes, end - o)));
      });
    }
  }
}

// Where few places are wanted, more outputs keep the registers busy.
template <class I>
void Narrow(const ConvJob& j, const StripLayout& l, float* scratch) {
  if (j.out.h * j.out.w <= kSpots<I, 4>)
    NarrowIn<I, 4>(j, l, scratch);
  else
    NarrowIn<I, I::kLanes == 8 ? 4 : 2>(j, l, scratch);
}

}  // namespace
}  // namespace zem
