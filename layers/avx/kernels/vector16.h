#pragma once

// Included as vector8.h is, in a region that allows AVX-512F as well.
namespace zem {
namespace {

// As Vector8<true>. Rows are padded to 8 floats, so a row's last vector may be half a one.
struct Vector16 {
  using V = __m512;
  using Ints = int32_t __attribute__((vector_size(64)));
  static constexpr int kLanes = 16;
  static constexpr int kOutputs = 8, kVectors = 3;  // sums of products: 24 of the 32 registers

  ZEM_ALWAYS_INLINE static V Load(const float* p) { return _mm512_loadu_ps(p); }
  ZEM_ALWAYS_INLINE static V Load(const float* p, int64_t left) {
    return left > 8 ? Load(p) : _mm512_maskz_loadu_ps(0xff, p);
  }
  ZEM_ALWAYS_INLINE static V LoadWithin(const float* row, int x, int width) {
    return _mm512_maskz_loadu_ps(Within(x, width), row + x);
  }
  ZEM_ALWAYS_INLINE static V LoadWithin(const float* row, int x, int width, V outside) {
    return _mm512_mask_loadu_ps(outside, Within(x, width), row + x);
  }
  ZEM_ALWAYS_INLINE static __mmask16 Within(int x, int width) {
    const __m512i at =
        _mm512_add_epi32(_mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15),
                         _mm512_set1_epi32(x));
    return _mm512_cmplt_epu32_mask(at, _mm512_set1_epi32(width));
  }
  ZEM_ALWAYS_INLINE static void Store(float* p, V v) { _mm512_storeu_ps(p, v); }
  ZEM_ALWAYS_INLINE static void Store(float* p, V v, int64_t left) {
    if (left > 8) return Store(p, v);
    _mm256_storeu_ps(p, _mm512_castps512_ps256(v));
  }
  ZEM_ALWAYS_INLINE static void StoreFirst(float* p, V v, int64_t count) {
    if (count > 0) Store(p, v, count);
  }
  ZEM_ALWAYS_INLINE static V Set(float x) { return _mm512_set1_ps(x); }
  ZEM_ALWAYS_INLINE static V Max(V a, V b) { return _mm512_max_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Min(V a, V b) { return _mm512_min_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Sqrt(V v) { return _mm512_sqrt_ps(v); }
  ZEM_ALWAYS_INLINE static Ints RoundToInts(V v) { return Ints(_mm512_cvtps_epi32(v)); }
  ZEM_ALWAYS_INLINE static V Add(V a, V b) { return _mm512_add_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Sub(V a, V b) { return _mm512_sub_ps(a, b); }
  ZEM_ALWAYS_INLINE static V Mul(V a, V b) { return _mm512_mul_ps(a, b); }
  ZEM_ALWAYS_INLINE static V MulAdd(V a, V b, V c) { return _mm512_fmadd_ps(a, b, c); }
  ZEM_ALWAYS_INLINE static V MulSub(V a, V b, V c) { return _mm512_fnmadd_ps(a, b, c); }
  ZEM_ALWAYS_INLINE static V Even(V a, V b) {
    return _mm512_permutex2var_ps(
        a, _mm512_setr_epi32(0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30), b);
  }
  ZEM_ALWAYS_INLINE static V Odd(V a, V b) {
    return _mm512_permutex2var_ps(
        a, _mm512_setr_epi32(1, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 25, 27, 29, 31), b);
  }
  // Undoes the order that Shuffle<0x88> and Shuffle<0xdd> leave columns in.
  ZEM_ALWAYS_INLINE static V InOrder(V v) {
    return _mm512_castpd_ps(
        _mm512_permutexvar_pd(_mm512_setr_epi64(0, 2, 4, 6, 1, 3, 5, 7), _mm512_castps_pd(v)));
  }
  // The last column of one vector before the first 15 of the next, and the other way round.
  ZEM_ALWAYS_INLINE static V OneBack(V before, V here) { return Shifted<15>(before, here); }
  ZEM_ALWAYS_INLINE static V OneOn(V here, V next) { return Shifted<1>(here, next); }
  template <int kBy>
  ZEM_ALWAYS_INLINE static V Shifted(V a, V b) {
    return _mm512_castsi512_ps(
        _mm512_alignr_epi32(_mm512_castps_si512(b), _mm512_castps_si512(a), kBy));
  }
  // Four rows of 12 columns, which begin 16 floats apart, in three vectors; and the other way
  // round, with something behind each row.
  ZEM_ALWAYS_INLINE static void JoinTwelves(const float* p, V (&v)[3]) {
    const V row[] = {Load(p), Load(p + 16), Load(p + 32), Load(p + 48)};
    v[0] = Follow<12>(row[0], row[1]);
    v[1] = Follow<8>(Shifted<4>(row[1], row[1]), row[2]);
    v[2] = Follow<4>(Shifted<8>(row[2], row[2]), row[3]);
  }
  // The first lanes of `a`, then those of `b`.
  template <int kFrom>
  ZEM_ALWAYS_INLINE static V Follow(V a, V b) {
    const __m512i v = _mm512_castps_si512(b);
    return _mm512_castsi512_ps(_mm512_mask_alignr_epi32(
        _mm512_castps_si512(a), 0xffff & 0xffff << kFrom, v, v, 16 - kFrom));
  }
  ZEM_ALWAYS_INLINE static void PartTwelves(const V (&v)[3], V (&rows)[4]) {
    rows[0] = v[0];
    rows[1] = Shifted<12>(v[0], v[1]);
    rows[2] = Shifted<8>(v[1], v[2]);
    rows[3] = Shifted<4>(v[2], v[2]);
  }
  // Two rows of 8 columns. Lanes of row y and the next that lie in a plane of that size.
  using Lanes = __mmask16;
  ZEM_ALWAYS_INLINE static Lanes TwoRows(int y, int width, int height) {
    return Within(8 * y, 8 * height) & (0xff >> (8 - width)) * 0x101;
  }
  ZEM_ALWAYS_INLINE static Lanes OneRow(int y, int width, int height) {
    return y >= 0 && y < height ? Within(0, width) : 0;
  }
  ZEM_ALWAYS_INLINE static V LoadLanes(const float* p, Lanes lanes) {
    return _mm512_maskz_loadu_ps(lanes, p);
  }
  ZEM_ALWAYS_INLINE static void StoreLanes(float* p, Lanes lanes, V v) {
    _mm512_mask_storeu_ps(p, lanes, v);
  }
  // Both rows from so many columns further on; 0 where there are none.
  template <int kBy>
  ZEM_ALWAYS_INLINE static V RowsOn(V rows) {
    constexpr int kRow = kBy < 0 ? 0xff << -kBy & 0xff : 0xff >> kBy;
    const __m512i v = _mm512_castps_si512(rows);
    return _mm512_castsi512_ps(_mm512_maskz_alignr_epi32(kRow * 0x101, v, v, kBy & 15));
  }
  ZEM_ALWAYS_INLINE static V Join(__m256 first, __m256 second) {
    return _mm512_castpd_ps(_mm512_insertf64x4(_mm512_castps_pd(_mm512_castps256_ps512(first)),
                                               _mm256_castps_pd(second), 1));
  }
  ZEM_ALWAYS_INLINE static V Repeat(__m256 eight) {
    return _mm512_castpd_ps(_mm512_broadcast_f64x4(_mm256_castps_pd(eight)));
  }
  ZEM_ALWAYS_INLINE static __m256 Eight(V v, int half) {
    return half ? _mm256_castpd_ps(_mm512_extractf64x4_pd(_mm512_castps_pd(v), 1))
                : _mm512_castps512_ps256(v);
  }
  ZEM_ALWAYS_INLINE static V UnpackLow(V a, V b) { return _mm512_unpacklo_ps(a, b); }
  ZEM_ALWAYS_INLINE static V UnpackHigh(V a, V b) { return _mm512_unpackhi_ps(a, b); }
  template <int kSelect>
  ZEM_ALWAYS_INLINE static V Shuffle(V a, V b) {
    return _mm512_shuffle_ps(a, b, kSelect);
  }
  ZEM_ALWAYS_INLINE static V LowQuarters(V a, V b) {
    return Quarters(a, b, _mm512_setr_epi64(0, 1, 8, 9, 4, 5, 12, 13));
  }
  ZEM_ALWAYS_INLINE static V HighQuarters(V a, V b) {
    return Quarters(a, b, _mm512_setr_epi64(2, 3, 10, 11, 6, 7, 14, 15));
  }
  ZEM_ALWAYS_INLINE static V Quarters(V a, V b, __m512i which) {
    return _mm512_castpd_ps(
        _mm512_permutex2var_pd(_mm512_castps_pd(a), which, _mm512_castps_pd(b)));
  }
};

}  // namespace
}  // namespace zem
