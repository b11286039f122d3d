#include "layers/avx/kernels/conv_strips.inl"
#include "layers/avx/kernels/texel_vector.h"

// The dense routines on textures: the packer turns texels into planes, the store turns them back.
namespace zem {
namespace {

ZEM_ALWAYS_INLINE bool InHalves(const TexelJob& j) { return j.source.format->value_size == 2; }

// Those of one slice, or of two.
struct SliceWeights {
  const float* data;
  int64_t apart;

  ZEM_ALWAYS_INLINE void operator+=(int) { data += 4; }
  ZEM_ALWAYS_INLINE float operator[](int o) const { return data[o / 4 * apart + o % 4]; }
};

// Where finished sums go.
struct TexelTarget {
  const TexelJob* job;
  const EightTexels* eights;
  int channel;  // of the first output
  int outputs;  // and no more
};

template <class I, class T, int O, int N>
ZEM_ALWAYS_INLINE void StoreTexels(const typename I::V (&sums)[O][N], const TexelTarget& to) {
  using X = TexelVector<I, T>;
  constexpr int kEights = I::kLanes / 8, kVectors = 8 / X::kLanes;
  const EightTexels* const eights = to.eights;
#pragma GCC unroll 2
  for (int o = 0; o < O; o += 4) {
    T* const slice = reinterpret_cast<T*>(to.job->target.row(0, (to.channel + o) / 4));
#pragma GCC unroll 8
    for (int n = 0; n < N; ++n) {
      typename I::V v[4];
#pragma GCC unroll 4
      for (int k = 0; k < 4; ++k) v[k] = o + k < O ? sums[o + k][n] : I::Set(0);
      ChannelsToTexels<I>(v);
#pragma GCC unroll 2
      for (int e = 0; e < kEights; ++e) {
        const auto [at, count] = eights[n * kEights + e];
        if (count == 8) [[likely]] {
#pragma GCC unroll 4
          for (int k = 0; k < kVectors; ++k)
            X::Store(slice + at + k * X::kLanes, v[e * kVectors + k]);
          continue;
        }
#pragma GCC unroll 4
        for (int k = 0; k < kVectors; ++k)
          X::StoreFirst(slice + at + k * X::kLanes, v[e * kVectors + k], count - k * X::kLanes);
      }
    }
  }
}

template <class I, int O, int N, class Source>
[[gnu::noinline]] void TexelProducts(int products, Source in, const TexelTarget& to) {
  const TexelJob& j = *to.job;
  typename I::V sums[O][N];
#pragma GCC unroll 16
  for (int o = 0; o < O; ++o) {
#pragma GCC unroll 16
    for (int v = 0; v < N; ++v) sums[o][v] = I::Set(j.bias[to.channel + o]);
  }
  const SliceWeights w = {j.weights + int64_t{to.channel} * products, int64_t{4} * products};
  Accumulate<I, O, N>(products, w, in, sums);
  if (to.outputs < O || j.last.scale_count > 0 || j.last.activation != LastStep::kNone) {
#pragma GCC unroll 16
    for (int o = 0; o < O; ++o) {
      ApplyToChannel<I>(j.last, to.channel + o, sums[o]);
      if (o < to.outputs) continue;
        // Weights of 0 aren't enough: an input may be infinite, and a bound above 0.
#pragma GCC unroll 16
      for (int v = 0; v < N; ++v) sums[o][v] = I::Set(0);
    }
  }
  if (InHalves(j))
    StoreTexels<I, HalfTexel>(sums, to);
  else
    StoreTexels<I, FloatTexel>(sums, to);
}

// One block of outputs for as many columns as there are, or as the registers hold.
template <class I, class Source>
ZEM_ALWAYS_INLINE void TexelBlock(int64_t columns, int products, Source in, const TexelTarget& to) {
  WithConstant<I::kVectors>((columns + I::kLanes - 1) / I::kLanes, [&](auto n) {
    if (to.outputs > 4)
      TexelProducts<I, I::kOutputs, n>(products, in, to);
    else
      TexelProducts<I, 4, n>(products, in, to);
  });
}

template <class I>
void TexelRow(const StripLayout& l, const float* from, int64_t columns, TexelTarget to) {
  constexpr int kAlone = 8;  // vectors that keep the registers busy with a single output
  const int step = to.outputs == 1 ? kAlone * I::kLanes : kPanel<I>;
  for (; columns > 0; columns -= step, from += step, to.eights += step / 8) {
    const Taps in = {from, l.places};
    if (to.outputs > 1) {
      TexelBlock<I>(columns, l.taps, in, to);
      continue;
    }
    WithConstant<kAlone>((columns + I::kLanes - 1) / I::kLanes,
                         [&](auto n) { TexelProducts<I, 1, n>(l.taps, in, to); });
  }
}

// Texels to the rows of their first `channels`. Like PackRow it may write a vector past the end.
template <class I, class T>
ZEM_ALWAYS_INLINE void TurnTexels(const T* from, int width, int channels, float* to,
                                  int64_t apart) {
  using X = TexelVector<I, T>;
  const auto turn = [&](int x, const auto& load) __attribute__((always_inline)) {
    typename I::V v[4];
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) v[k] = load(x + k * X::kLanes);
    TexelsToChannels<I>(v);
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) {
      if (k < channels) I::Store(to + k * apart + x, v[k]);
    }
  };
  int x = 0;
  for (; x + I::kLanes <= width; x += I::kLanes)
    turn(x, [=](int at) { return X::Load(from + at); });
  if (x < width) turn(x, [=](int at) { return X::LoadWithin(from, at, width); });
}

// StripInput for textures.
template <class I, class T>
void TurnStrip(const TexelJob& j, const StripLayout& l, int first, int count, float* scratch,
               float* turned) {
  const int64_t rows = (j.out.h - 1) * j.stride_h + (j.kernel_h - 1) * j.dilate_y + 1;
  const int64_t columns = j.out.w + (j.kernel_w - 1) * j.dilate_x / j.stride_w;
  const int64_t apart = (j.in.w + 15) / 16 * 16;
  for (int c = 0; c < count; c += 4) {
    const int channels = static_cast<int>(Min(count - c, 4));
    for (int64_t r = 0; r < rows; ++r) {
      if (r % j.stride_h >= RowsRead(j)) continue;
      const int64_t y = int64_t{j.first} * j.stride_h + r - j.pad_y;
      float* to =
          scratch + c * l.plane + r % j.stride_h * j.stride_w * l.run + r / j.stride_h * l.pitch;
      if (y < 0 || y >= j.in.h) {
        for (int k = 0; k < channels; ++k) PackZeros<I>(j, l, columns, to + k * l.plane);
        continue;
      }
      const auto* from = reinterpret_cast<const T*>(j.source.row(y, (first + c) / 4));
      if (j.stride_w > 1) {
        TurnTexels<I>(from, j.in.w, 4, turned, apart);
        for (int k = 0; k < channels; ++k)
          PackRow<I>(j, l, turned + k * apart, columns, to + k * l.plane);
        continue;
      }
      for (int k = 0; k < channels; ++k) PackZeros<I>(j, l, j.pad_x, to + k * l.plane);
      TurnTexels<I>(from, j.in.w, channels, to + j.pad_x, l.plane);
      for (int k = 0; k < channels; ++k)
        PackZeros<I>(j, l, columns - j.pad_x - j.in.w, to + k * l.plane + j.pad_x + j.in.w);
    }
  }
}

template <class I>
void TexelDense(const TexelJob& j, const StripLayout& l, float* scratch, EightTexels* eights,
                float* turned) {
  EightTexels* eight = eights;
  for (int y = 0; y < j.out.h; ++y) {
    for (int x = 0; x < l.pitch; x += 8)
      *eight++ = {y * j.out.w + x, static_cast<int>(Min(j.out.w - x, 8))};
  }
  for (int i = 0; i < kSpareEights; ++i) *eight++ = {};

  const int inputs = j.in.c / j.group, outputs = j.out.c / j.group;
  const int rows = l.flat ? 1 : j.out.h;
  const int64_t length = j.out.h / rows * j.out.row_stride;
  for (int g = 0; g < j.group; ++g) {
    (InHalves(j) ? TurnStrip<I, HalfTexel> : TurnStrip<I, FloatTexel>)(j, l, g * inputs, inputs,
                                                                       scratch, turned);
    for (int o = 0; o < outputs; o += I::kOutputs) {
      for (int y = 0; y < rows; ++y) {
        TexelRow<I>(l, scratch + y * l.pitch, length,
                    {&j, eights + y * l.pitch / 8, g * outputs + o, outputs - o});
      }
    }
  }
}

template <class I, class T>
void TurnPanel(const TexelJob& j, int first, int columns, float* panel) {
  for (int c = 0; c < j.in.c; c += 4) {
    TurnTexels<I>(reinterpret_cast<const T*>(j.source.row(j.first, c / 4)) + first, columns, 4,
                  panel + c * kPanel<I>, kPanel<I>);
  }
}

// Rows follow each other, so they are one long row.
template <class I>
void TexelPoints(const TexelJob& j, float* scratch) {
  const int all = j.out.h * j.out.w;
  for (int t = 0; t < all; t += kPanel<I>) {
    const int columns = static_cast<int>(Min(all - t, kPanel<I>));
    (InHalves(j) ? TurnPanel<I, HalfTexel> : TurnPanel<I, FloatTexel>)(j, t, columns, scratch);
    EightTexels eights[kPanel<I> / 8];
    for (int x = 0; x < kPanel<I>; x += 8)
      eights[x / 8] = {t + x, static_cast<int>(Min(columns - x, 8))};
    for (int o = 0; o < j.out.c; o += I::kOutputs)
      TexelBlock<I>(columns, j.in.c, Panel{scratch, kPanel<I>}, {&j, eights, o, j.out.c - o});
  }
}

}  // namespace
}  // namespace zem
