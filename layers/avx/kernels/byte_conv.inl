#pragma once

#include "layers/avx/kernels/bytes8.h"
#include "layers/avx/kernels/counts.h"

// The kernels of byte_conv.h, over a vector type like Bytes8. A tile is P pixels x N panels, whose
// sums stay in registers.
namespace zem {
namespace {

// What the tiles of some panels share.
struct Panels {
  int first;  // output channel
  const int8_t* weights;
  const int64_t* offsets;
  int exact;
};

template <class I, bool kInPairs, int P, int N>
ZEM_ALWAYS_INLINE void AddSteps(const ByteBlock& block, const Panels& panels, const uint8_t* window,
                                int begin, int end, typename I::Ints (&sums)[P][N]) {
  constexpr int64_t kUnit = I::kLanes * kByteStep;
  const int64_t column = block.in_column, panel = block.steps * kUnit;
  const int8_t* weights = panels.weights + begin * kUnit;
  for (int step = begin; step < end; ++step, weights += kUnit) {
    const uint8_t* in = window + panels.offsets[step];
    typename I::Ints w[N];
#pragma GCC unroll 4
    for (int n = 0; n < N; ++n) w[n] = I::Load(weights + n * panel);
#pragma GCC unroll 16
    for (int p = 0; p < P; ++p) {
      const typename I::Ints x = Spread<I>(in + p % 3 * column);
      if (p % 3 == 2) in += 3 * column;  // few enough addresses for the registers
#pragma GCC unroll 4
      for (int n = 0; n < N; ++n) {
        if constexpr (kInPairs) {
          sums[p][n] = I::DotInPairs(sums[p][n], x, w[n]);
        } else {
          sums[p][n] = I::Dot(sums[p][n], x, w[n]);
        }
      }
    }
  }
}

template <class I, int P, int N>
ZEM_ALWAYS_INLINE void BeginSums(const int32_t* bias, typename I::Ints (&sums)[P][N]) {
#pragma GCC unroll 32
  for (int i = 0; i < P * N; ++i) sums[i / N][i % N] = I::Load(bias + i % N * I::kLanes);
}

// tile(units as a constant, first unit) over a row, in tiles of about the same width: a narrow one
// has too few sums to hide how long a product takes.
template <int kMost, class Tile>
ZEM_ALWAYS_INLINE void ForEvenTiles(int units, const Tile& tile) {
  const int tiles = (units + kMost - 1) / kMost, least = units / tiles, wider = units % tiles;
  int64_t unit = 0;
  for (int i = 0; i < tiles; ++i) {
    const int count = least + (i < wider);
    WithConstant<kMost>(count, [&](auto constant) { tile(constant, unit); });
    unit += count;
  }
}

// ---- uint8, the channels of a pixel side by side

template <class I, int P, int N>
[[gnu::noinline]] void PixelTile(const ByteBlock& block, const Panels& panels,
                                 const uint8_t* window, uint8_t* out) {
  using Ints = typename I::Ints;
  Ints sums[P][N];
  BeginSums<I>(block.bias + panels.first, sums);
  if constexpr (I::kDot) AddSteps<I, false>(block, panels, window, 0, panels.exact, sums);
  AddSteps<I, true>(block, panels, window, I::kDot ? panels.exact : 0, block.steps, sums);

  constexpr int kAtOnce = 4 / N;  // pixels in a vector of codes
  const int64_t pixel = block.out_column, left = pixel - panels.first;
  const int zero_point = block.zero_point;
  const Ints least = Ints{} + block.least_sum;
  typename I::Floats scales[N];
#pragma GCC unroll 2
  for (int n = 0; n < N; ++n)
    scales[n] = I::LoadFloats(block.scales + panels.first + n * I::kLanes);
#pragma GCC unroll 16
  for (int p = 0; p < P; p += kAtOnce) {
    Ints rounded[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      const Ints sum = sums[p + i / N < P ? p + i / N : P - 1][i % N];
      rounded[i] =
          I::RoundToEven(I::AtMost(I::ToFloats(sum > least ? sum : least) * scales[i % N], 512));
    }
    const auto codes = I::ByVector(I::PackUnsigned(rounded, zero_point));
    if (left >= N * I::kLanes) {
#pragma GCC unroll 4
      for (int i = 0; i < kAtOnce; ++i) {
        if (p + i < P) I::template StorePart<N>(out + (p + i) * pixel, codes, i);
      }
      continue;
    }
    alignas(64) uint8_t bytes[sizeof(codes)];
    I::Store(bytes, codes);
    for (int64_t at = 0; at < left; at += 4) {
#pragma GCC unroll 4
      for (int i = 0; i < kAtOnce; ++i) {
        if (p + i < P)
          __builtin_memcpy(out + (p + i) * pixel + at, bytes + i * N * I::kLanes + at, 4);
      }
    }
  }
}

template <class I>
void Pixels(const ByteBlock& block) {
  for (int first = 0, tile = 0; first < block.channels;
       first += kPanelsInTile * I::kLanes, ++tile) {
    const Panels panels = {first, block.panels + int64_t{first} * block.steps * kByteStep,
                           block.offsets + int64_t{tile} * block.steps, block.exact[tile]};
    WithConstant<kPanelsInTile>((block.channels - first + I::kLanes - 1) / I::kLanes, [&](auto n) {
      for (int64_t y = 0; y < block.rows; ++y) {
        const uint8_t* in = block.in + y * block.in_row;
        uint8_t* out = block.out + y * block.out_row + first;
        // A single panel leaves registers for more pixels.
        constexpr int kMost = n == 1 && I::kPixels < 8 ? 8 : I::kPixels;
        ForEvenTiles<kMost>(block.columns, [&](auto p, int64_t x) {
          PixelTile<I, p, n>(block, panels, in + x * block.in_column, out + x * block.out_column);
        });
      }
    });
  }
}

// ---- int8 sums

// Makes codes of them. A division and halves away from zero take most of the time of a layer with
// few inputs, so a factor takes their place where it gives all sums the same codes.
template <class I>
struct Int8Rounding {
  using Ints = typename I::Ints;
  using Floats = typename I::Floats;

  // Four vectors, which are packed.
  ZEM_ALWAYS_INLINE typename I::Bytes operator()(const Ints* sums) const {
    Ints rounded[4];
    if (has_factors) {
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) rounded[i] = I::NearestProduct(sums[i], factors);
    } else {
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) rounded[i] = Int8Codes<I>(sums[i], out_scale, scales);
    }
    return I::Within(I::PackSigned(rounded), limits);
  }

  float out_scale;
  CodeLimits limits;
  Floats scales, factors;
  bool has_factors;
};

// ---- int8, in planes

// To `codes`, which hold four columns of every channel of a panel after another; panels lie
// `apart`.
template <class I, int P, int N>
[[gnu::noinline]] void PlaneTile(const ByteBlock& block, const Panels& panels,
                                 const uint8_t* window, uint8_t* codes, int64_t apart) {
  typename I::Ints sums[P][N];
  BeginSums<I>(block.bias + panels.first, sums);
  int step = 0;
  if constexpr (!I::kDot) AddSteps<I, true>(block, panels, window, 0, step = panels.exact, sums);
  AddSteps<I, false>(block, panels, window, step, block.steps, sums);
#pragma GCC unroll 4
  for (int n = 0; n < N; ++n) {
    const int first = panels.first + n * I::kLanes;
    const Int8Rounding<I> round = {block.out_scale, block.limits,
                                   I::LoadFloats(block.scales + first),
                                   I::LoadFloats(block.factors + first), block.factors[first] != 0};
#pragma GCC unroll 4
    for (int p = 0; p < P; p += 4) {
      const typename I::Ints four[] = {sums[p][n], sums[p + 1][n], sums[p + 2][n], sums[p + 3][n]};
      I::Store(codes + n * apart + p * I::kLanes, I::ByLane(round(four)));
    }
  }
}

template <class I, int N>
void PlaneRows(const ByteBlock& block, const Panels& panels, uint8_t* scratch) {
  static_assert(N * I::kLanes <= 32, "see PlanesScratch");
  const int64_t apart = PlanesScratch(block.columns) / 32 * I::kLanes;
  for (int64_t y = 0; y < block.rows; ++y) {
    const uint8_t* in = block.in + y * block.in_row;
    ForEvenTiles<I::kPlanePixels / 4>((block.columns + 3) / 4, [&](auto fours, int64_t at) {
      PlaneTile<I, 4 * fours, N>(block, panels, in + 4 * at * block.in_column,
                                 scratch + 4 * at * I::kLanes, apart);
    });
    for (int n = 0; n < N; ++n) {
      const int first = panels.first + n * I::kLanes;
      uint8_t* out = block.out + first * block.out_channel + y * block.out_row;
      for (int64_t x = 0; x < block.columns; x += 4 * I::kLanes) {
        I::ToPlanes(scratch + n * apart + x * I::kLanes, out + x, block.out_channel,
                    block.channels - first, block.columns - x);
      }
    }
  }
}

// A few channels, which would leave most lanes of a panel idle: lanes are columns.
template <class I>
void FewPlanes(const ByteBlock& block) {
  using Ints = typename I::Ints;
  constexpr int64_t kUnit = I::kLanes * kByteStep;
  constexpr int kVectors = 32 / I::kLanes;  // rows are padded to as many codes
  for (int64_t channel = 0; channel < block.channels; ++channel) {
    const Ints bias = Ints{} + block.bias[channel];
    const float factor = block.factors[channel];
    const Int8Rounding<I> round = {block.out_scale, block.limits,
                                   typename I::Floats{} + block.scales[channel],
                                   typename I::Floats{} + factor, factor != 0};
    for (int64_t y = 0; y < block.rows; ++y) {
      uint8_t* out = block.out + channel * block.out_channel + y * block.out_row;
      for (int64_t x = 0; x < block.columns; x += 32) {
        const uint8_t* window = block.in + y * block.in_row + x * kByteStep;
        const int8_t* weights = block.panels + channel * kByteStep;
        Ints sums[4] = {bias, bias, bias, bias};
        for (int step = 0; step < block.steps; ++step, weights += kUnit) {
          const Ints w = Spread<I>(weights);
#pragma GCC unroll 4
          for (int v = 0; v < kVectors; ++v)
            sums[v] = I::Dot(sums[v], I::Load(window + block.offsets[step] + v * kUnit), w);
        }
        I::StoreGroup(out + x, I::ByVector(round(sums)));
      }
    }
  }
}

template <class I>
void Planes(const ByteBlock& block, uint8_t* scratch) {
  static_assert(I::kDot || I::kPlanePanels <= kPanelsInTile);
  if (block.channels <= I::kLanes / 4 && block.in_column == kByteStep) return FewPlanes<I>(block);
  for (int first = 0; first < block.channels;) {
    const int tile = I::kDot ? 0 : first / (kPanelsInTile * I::kLanes);
    const Panels panels = {first, block.panels + int64_t{first} * block.steps * kByteStep,
                           block.offsets + int64_t{tile} * block.steps, block.exact[tile]};
    const int left = (block.channels - first + I::kLanes - 1) / I::kLanes;
    // Two and two rather than three and one.
    const int count = left == 4 ? 2 : static_cast<int>(Min(left, I::kPlanePanels));
    WithConstant<I::kPlanePanels>(count, [&](auto n) { PlaneRows<I, n>(block, panels, scratch); });
    first += count * I::kLanes;
  }
}

// ---- int8, plane by plane. Lanes are output columns, and take four columns of the kernel at a
// time; without dot products two, as 16-bit numbers.

template <class I, int K, int S>
struct DepthwisePlane {
  using Ints = typename I::Ints;
  static constexpr int kTaps = I::kDot ? 4 : 2;
  static constexpr int kParts = (K + kTaps - 1) / kTaps;

  ZEM_ALWAYS_INLINE explicit DepthwisePlane(const int8_t* kernel) {
#pragma GCC unroll 16
    for (int i = 0; i < K * kParts; ++i) {
      std::conditional_t<I::kDot, int8_t, int16_t> taps[kTaps] = {};
      const int first = i % kParts * kTaps;
      for (int x = first; x < first + kTaps && x < K; ++x)
        taps[x - first] = kernel[i / kParts * K + x];
      weights[i / kParts][i % kParts] = Spread<I>(taps);
    }
  }

  ZEM_ALWAYS_INLINE void Add(const uint8_t* in, int64_t pitch,
                             Ints (&sums)[kDepthwiseAtOnce]) const {
    const __m128i bytes = I::kDot ? _mm_setr_epi8(0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3)
                                  : _mm_set1_epi32(static_cast<int>(0x80018000));
    const __m128i four =
        _mm_add_epi8(bytes, _mm_setr_epi32(0, 0x01010101 * S, 0x02020202 * S, 0x03030303 * S));
#pragma GCC unroll 64
    for (int i = 0; i < ((kDepthwiseAtOnce - 1) * S + K) * kParts; ++i) {
      const int row = i / kParts, part = i % kParts;
      const Ints x = I::template Windows<S>(in + row * pitch + part * kTaps, four);
#pragma GCC unroll 4
      for (int r = 0; r < kDepthwiseAtOnce; ++r) {
        const int k = row - r * S;
        if (k < 0 || k >= K) continue;
        if constexpr (I::kDot) {
          sums[r] = I::Dot(sums[r], x, weights[k][part]);
        } else {
          sums[r] = I::DotWords(sums[r], x, weights[k][part]);
        }
      }
    }
  }

  Ints weights[K][kParts];
};

template <class I, int K, int S>
void DepthwiseOf(const DepthwiseRows job, uint8_t* scratch) {
  using Ints = typename I::Ints;
  constexpr int64_t kAtOnce = sizeof(Ints);
  const int64_t pitch = DepthwisePitch(job), top = int64_t{job.first} * S - job.pad_y;
  uint8_t* const inside = scratch + DepthwiseBorder(job);
  const int64_t end = Min(top + int64_t{job.out.h - 1} * S + K, job.in.h);
  __builtin_memset(scratch, 0x80, DepthwiseScratch(job));
  for (int64_t c = 0; c < job.out.c; ++c) {
    for (int64_t y = Max(top, 0); y < end; ++y) {
      const int8_t* from = job.in.data + c * job.in.plane_stride + y * job.in.row_stride;
      uint8_t* row = inside + (y - top) * pitch;
      int64_t x = 0;  // rows are padded to 32
      for (; x + kAtOnce - 32 < job.in.w; x += kAtOnce) I::Store(row + x, I::LoadRaised(from + x));
      if (x < job.in.w) Bytes8::Store(row + x, Bytes8::LoadRaised(from + x));
      Bytes8::Store(row + job.in.w, _mm256_set1_epi8(-128));  // over the row's padding
    }
    const DepthwisePlane<I, K, S> plane(job.weights + c * K * K);
    const Ints bias = Ints{} + job.bias[c];
    const Int8Rounding<I> round = {job.out_scale, job.limits, typename I::Floats{} + job.scales[c],
                                   typename I::Floats{} + job.factors[c], job.factors[c] != 0};
    for (int64_t y = 0; y < job.out.h; y += kDepthwiseAtOnce) {
      int8_t* out = job.out.data + c * job.out.plane_stride + y * job.out.row_stride;
      for (int64_t x = 0; x < job.out.w; x += I::kLanes) {
        Ints sums[kDepthwiseAtOnce] = {bias, bias, bias, bias};
        plane.Add(inside - job.pad_x + y * S * pitch + x * S, pitch, sums);
        const auto codes = I::ByVector(round(sums));
#pragma GCC unroll 4
        for (int r = 0; r < kDepthwiseAtOnce; ++r) {
          if (y + r < job.out.h)
            I::template StorePart<1>(out + r * job.out.row_stride + x, codes, r);
        }
      }
    }
  }
}

template <class I>
void Depthwise(const DepthwiseRows& job, uint8_t* scratch) {
  WithConstant<2>(job.stride, [&](auto stride) {
    (job.kernel == 3 ? DepthwiseOf<I, 3, stride> : DepthwiseOf<I, 5, stride>)(job, scratch);
  });
}

template <class I>
constexpr ByteConvKernels kWithDots = {I::kLanes,    false,   Pixels<I>,
                                       Depthwise<I>, I::Join, Planes<I>};

}  // namespace
}  // namespace zem
