/*
 * Lets kernels count in texels of four channels over an 8- or 16-lane float vector, whether memory
 * holds floats or halves. Loads widen halves and stores round them back, so the arithmetic between
 * sees floats alone. Positions, widths and counts are in texels and are scaled to lanes or words
 * inside. Two free functions regroup four registers into one per channel and back, each undoing
 * the other.
 */
#pragma once

#include "layers/avx/kernels/transpose4.h"
#include "layers/avx/kernels/vector8.h"

// Vectors of texels. Included as vector8.h is, in a region that allows F16C as well.
namespace zem {
namespace {

struct FloatTexel {
  float lanes[4];
};
struct HalfTexel {
  uint16_t lanes[4];
};

// The vector type I over rows of T: a column is a texel, and its lanes are floats in registers.
template <class I, class T>
struct TexelVector : I {
  using V = typename I::V;
  static constexpr int kLanes = I::kLanes / 4;
  static constexpr bool kWide = I::kLanes == 16, kHalves = std::is_same_v<T, HalfTexel>;

  using I::Set;
  // Repeats one texel in every column; the using line above keeps I's Set for a single float
  // visible.
  ZEM_ALWAYS_INLINE static V Set(const FloatTexel& texel) {
    if constexpr (kWide)
      return _mm512_broadcast_f32x4(_mm_loadu_ps(texel.lanes));
    else
      return _mm256_broadcast_ps(reinterpret_cast<const __m128*>(texel.lanes));
  }

  ZEM_ALWAYS_INLINE static V Load(const T* p) {
    if constexpr (!kHalves)
      return I::Load(reinterpret_cast<const float*>(p));
    else if constexpr (kWide)
      return _mm512_cvtph_ps(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)));
    else
      return _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p)));
  }
  ZEM_ALWAYS_INLINE static V LoadWithin(const T* row, int x, int width) {
    const auto* words = reinterpret_cast<const float*>(row);
    if constexpr (!kHalves) {
      return I::LoadWithin(words, 4 * x, 4 * width);
    } else {
      // A texel of halves is 8 bytes, so it is masked as two float words: x = -1 and width = 5
      // become -2 and 10. The eight words cover four texels, of which 8 lanes keep the lower two.
      // Masked words are zero bits, which convert to 0.0.
      const __m256i halves =
          _mm256_castps_si256(Vector8<false>::LoadWithin(words, 2 * x, 2 * width));
      if constexpr (kWide)
        return _mm512_cvtph_ps(halves);
      else
        return _mm256_cvtph_ps(_mm256_castsi256_si128(halves));
    }
  }
  // The same for loops that are mostly inside.
  ZEM_ALWAYS_INLINE static V LoadAt(const T* row, int x, int width) {
    return x >= 0 && x + kLanes <= width ? Load(row + x) : LoadWithin(row, x, width);
  }

  ZEM_ALWAYS_INLINE static void Store(T* p, V v) {
    if constexpr (!kHalves)
      I::Store(reinterpret_cast<float*>(p), v);
    else if constexpr (kWide)
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), _mm512_cvtps_ph(v, kNearest));
    else
      _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm256_cvtps_ph(v, kNearest));
  }
  // No more than `count` texels: the next row follows at once, and may be another thread's.
  ZEM_ALWAYS_INLINE static void StoreFirst(T* p, V v, int64_t count) {
    if (count >= kLanes) return Store(p, v);
    if (count <= 0) return;
    // A texel of halves is one 64-bit word and one mask bit, a texel of floats four bits: a count
    // of 3 gives 0x7 or 0xfff. With 8 lanes only a count of 1 gets here, so the lower texel is
    // stored without a mask.
    if constexpr (kWide && kHalves)
      _mm512_mask_storeu_epi64(p, (1 << count) - 1,
                               _mm512_castsi256_si512(_mm512_cvtps_ph(v, kNearest)));
    else if constexpr (kWide)
      _mm512_mask_storeu_ps(p, (1 << 4 * count) - 1, v);
    else if constexpr (kHalves)
      _mm_storeu_si64(p, _mm256_cvtps_ph(v, kNearest));
    else
      _mm_storeu_ps(p->lanes, _mm256_castps256_ps128(v));
  }

  // Even and Odd part whole texels, not lanes: 16 lanes give a0 a2 b0 b2 and a1 a3 b1 b3, 8 lanes
  // a0 b0 and a1 b1.
  ZEM_ALWAYS_INLINE static V Even(V a, V b) {
    if constexpr (kWide)
      return _mm512_shuffle_f32x4(a, b, 0x88);
    else
      return I::LowQuarters(a, b);
  }
  ZEM_ALWAYS_INLINE static V Odd(V a, V b) {
    if constexpr (kWide)
      return _mm512_shuffle_f32x4(a, b, 0xdd);
    else
      return I::HighQuarters(a, b);
  }
  ZEM_ALWAYS_INLINE static V OneBack(V before, V here) { return From<kLanes - 1>(before, here); }
  ZEM_ALWAYS_INLINE static V TwoBack(V before, V here) { return From<kLanes - 2>(before, here); }
  ZEM_ALWAYS_INLINE static V OneOn(V here, V next) { return From<1>(here, next); }
  ZEM_ALWAYS_INLINE static V TwoOn(V here, V next) { return From<2>(here, next); }

 private:
  static constexpr int kNearest = _MM_FROUND_TO_NEAREST_INT;

  // Of two vectors side by side.
  template <int kFirst>
  ZEM_ALWAYS_INLINE static V From(V a, V b) {
    // With 2 columns TwoBack becomes From<0>, which is all of `a`, and TwoOn becomes From<2>, all
    // of `b`.
    if constexpr (kWide)
      return I::template Shifted<4 * kFirst>(a, b);
    else
      return kFirst == 0 ? a : kFirst == 1 ? I::HighLow(a, b) : b;
  }
};

// Four vectors of neighbouring texels become one for each of their channels, and back.
template <class I>
ZEM_ALWAYS_INLINE void TexelsToChannels(typename I::V (&v)[4]) {
  const typename I::V a = v[0], b = v[1], c = v[2], d = v[3];
  if constexpr (I::kLanes == 16) {
    const typename I::V even[] = {I::Even(a, b), I::Even(c, d)},
                        odd[] = {I::Odd(a, b), I::Odd(c, d)};
    v[0] = I::Even(even[0], even[1]);
    v[1] = I::Even(odd[0], odd[1]);
    v[2] = I::Odd(even[0], even[1]);
    v[3] = I::Odd(odd[0], odd[1]);
  } else {
    // Transpose4 works within four lanes, so texels 0 and 4, 1 and 5 and so on must share a
    // register for columns to end in order.
    v[0] = I::LowQuarters(a, c);
    v[1] = I::HighQuarters(a, c);
    v[2] = I::LowQuarters(b, d);
    v[3] = I::HighQuarters(b, d);
    Transpose4<I>(v);
  }
}

template <class I>
ZEM_ALWAYS_INLINE void ChannelsToTexels(typename I::V (&v)[4]) {
  using V = typename I::V;
  if constexpr (I::kLanes == 16) {
    constexpr typename I::Ints kLow = {0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23};
    // Channels 0 and 2 are interleaved first, and 1 and 3, so that the second round yields 0, 1,
    // 2, 3 for each texel.
    const V even[] = {__builtin_shuffle(v[0], v[2], kLow), __builtin_shuffle(v[0], v[2], kLow + 8)};
    const V odd[] = {__builtin_shuffle(v[1], v[3], kLow), __builtin_shuffle(v[1], v[3], kLow + 8)};
    v[0] = __builtin_shuffle(even[0], odd[0], kLow);
    v[1] = __builtin_shuffle(even[0], odd[0], kLow + 8);
    v[2] = __builtin_shuffle(even[1], odd[1], kLow);
    v[3] = __builtin_shuffle(even[1], odd[1], kLow + 8);
  } else {
    Transpose4<I>(v);
    const V a = v[0], b = v[1], c = v[2], d = v[3];
    v[0] = I::LowQuarters(a, b);
    v[1] = I::LowQuarters(c, d);
    v[2] = I::HighQuarters(a, b);
    v[3] = I::HighQuarters(c, d);
  }
}

}  // namespace
}  // namespace zem
