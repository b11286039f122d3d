#include "layers/avx/kernels/bytes8.h"
#include "zem/layers/quant/rounding.h"

// The kernels of code_steps.h, over a vector type like Bytes8.
namespace zem {
namespace {

// An input of a sum of uint8 codes, in steps of the output.
struct Addend {
  Addend(const ZEMBuffNhwc4UInt8Proxy& in, const ZEMBuffNhwc4UInt8Proxy& out)
      : zero_point(in.zero_point), ratio(in.scale / out.scale) {}

  ZEM_ALWAYS_INLINE float Of(int code) const { return (code - zero_point) * ratio; }
  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats Of(typename I::Ints codes) const {
    return I::ToFloats(codes - zero_point) * ratio;
  }

  int zero_point;
  float ratio;
};

// A row of an int8 input as floats: whole eights by the reciprocal, the rest by division.
struct FloatRow {
  FloatRow(const int8_t* codes, bool repeated, float scale, int64_t width)
      : codes(codes), step(!repeated), eights(width / 8 * 8), scale(scale), reciprocal(1 / scale) {}

  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats VectorAt(int64_t i) const {
    if (!step) return typename I::Floats{} + codes[0] / scale;
    return I::ToFloats(I::Widen(codes + i)) * reciprocal;
  }
  // Where the row may end within the vector.
  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats LastAt(int64_t i) const {
    if (!step) return typename I::Floats{} + codes[0] / scale;
    const typename I::Floats values = I::ToFloats(I::Widen(codes + i));
    const int left = static_cast<int>(eights - i);
    return I::Lanes() < left ? values * reciprocal : values / scale;
  }

  const int8_t* codes;
  int64_t step, eights;
  float scale, reciprocal;
};

template <class I>
struct CodeSteps {
  using Ints = typename I::Ints;
  using Floats = typename I::Floats;
  using Bytes = typename I::Bytes;
  static constexpr int64_t kLanes = I::kLanes;

  static void LookUp(const int8_t* table, const CodeRun& run) {
    const typename I::Table mapped(table);
    for (int64_t y = 0; y < run.rows; ++y) {
      const int8_t* in = run.in + y * run.in_row;
      int8_t* out = run.out + y * run.out_row;
      int64_t i = 0;
      for (; i + 4 * kLanes <= run.count; i += 4 * kLanes)
        I::Store(out + i, mapped(Bytes(I::Load(in + i))));
      if (i < run.count) I::StoreGroup(out + i, mapped(I::LoadGroup(in + i)));
    }
  }

  template <class Formula>
  ZEM_ALWAYS_INLINE static void CombineRow(const FloatRow& a, const FloatRow& b, int8_t* out,
                                           int64_t width, float scale, const Formula& formula) {
    int64_t i = 0;
    const auto store = [&](auto vectors) __attribute__((always_inline)) {
      Ints rounded[4] = {};
#pragma GCC unroll 4
      for (int v = 0; v < 4; ++v) {
        if (v >= vectors) continue;
        const int64_t at = i + kLanes * v;
        const Floats value = formula(a.template VectorAt<I>(at), b.template VectorAt<I>(at));
        rounded[v] = I::RoundToEven(I::AtMost(value * scale, 127));
      }
      const Bytes codes = I::ByVector(I::PackSigned(rounded));
      if constexpr (vectors == 4) {
        I::Store(out + i, codes);
      } else {
        I::template StorePart<vectors>(out + i, codes, 0);
      }
      i += kLanes * vectors;
    };
    while (i + 4 * kLanes <= width) store(std::integral_constant<int, 4>());
    while (i + 16 <= width) store(std::integral_constant<int, 16 / kLanes>());
    // Up to 15 codes, halves of which go away from zero. Rows are padded to 32.
    for (; i < width; i += kLanes) {
      const Floats value = formula(a.template LastAt<I>(i), b.template LastAt<I>(i)) * scale;
      Floats x = value > -128.0f ? value : Floats{} - 128.0f;
      x = x < 127.0f ? x : Floats{} + 127.0f;
      const Floats half = Floats((Ints(x) & INT32_MIN) | Ints(Floats{} + 0.49999997f));
      const Ints rounded[4] = {I::Truncate(x + half)};
      I::template StorePart<1>(out + i, I::ByVector(I::PackSigned(rounded)), 0);
    }
  }

  static void Combine(const CodeFormula& formula, const ZEMBuffInt8Proxy& a,
                      const ZEMBuffInt8Proxy& b, const ZEMBuffInt8Proxy& out, Band rows) {
    const float first = formula.factors[0], second = formula.factors[1];
    const auto row = [&](const ZEMBuffInt8Proxy& in, int which, int64_t n, int64_t c, int64_t y) {
      const int8_t* codes = in.data + n * in.batch_stride + (in.c > 1 ? c * in.plane_stride : 0) +
                            (in.h > 1 ? y * in.row_stride : 0);
      return FloatRow(codes, in.w < out.w, formula.scales[which], in.w);
    };
    for (int64_t plane = 0; plane < int64_t{out.n} * out.c; ++plane) {
      const int64_t n = plane / out.c, c = plane % out.c;
      for (int64_t y = rows.first; y < rows.end; ++y) {
        const FloatRow x = row(a, 0, n, c, y), z = row(b, 1, n, c, y);
        int8_t* to = out.data + n * out.batch_stride + c * out.plane_stride + y * out.row_stride;
        if (formula.type == CodeFormula::kProduct) {
          CombineRow(x, z, to, out.w, formula.out_scale, [=](auto x, auto z) { return x * z; });
        } else if (formula.type == CodeFormula::kSum) {
          CombineRow(x, z, to, out.w, formula.out_scale,
                     [=](auto x, auto z) { return second * z + first * x; });
        } else {
          CombineRow(x, z, to, out.w, formula.out_scale,
                     [=](auto x, auto z) { return x > z ? x : z; });
        }
      }
    }
  }

  // kVectors x kLanes codes, of value(first).
  template <int kVectors, class Value>
  ZEM_ALWAYS_INLINE static Bytes Uint8Codes(int64_t first, int zero_point, const Value& value) {
    Ints rounded[4] = {};
#pragma GCC unroll 4
    for (int i = 0; i < kVectors; ++i)
      rounded[i] = I::RoundToEven(I::AtMost(value(I(), first + kLanes * i), 512));
    return I::ByVector(I::PackUnsigned(rounded, zero_point));
  }

  // As many whole eights as there are in `count`, from `i` on; answers where they end.
  template <class Value>
  ZEM_ALWAYS_INLINE static int64_t StoreEights(int64_t i, int64_t count, int zero_point,
                                               uint8_t* to, const Value& value) {
    for (; i + 4 * kLanes <= count; i += 4 * kLanes)
      I::Store(to + i, Uint8Codes<4>(i, zero_point, value));
    for (; i + kLanes <= count; i += kLanes)
      I::template StorePart<1>(to + i, Uint8Codes<1>(i, zero_point, value), 0);
    if constexpr (kLanes == 8) return i;
    return CodeSteps<Bytes8>::StoreEights(i, count, zero_point, to, value);
  }

  static void Add(const ZEMBuffNhwc4UInt8Proxy& a, const ZEMBuffNhwc4UInt8Proxy& b,
                  const ZEMBuffNhwc4UInt8Proxy& out, bool broadcast) {
    const Addend first(a, out), second(b, out);
    const int zero_point = out.zero_point;
    const int64_t size = int64_t{out.n} * out.h * out.row_stride, pixel = out.pixel_stride;
    const uint8_t *from_a = a.data, *from_b = b.data;
    uint8_t* to = out.data;
    if (!broadcast) {
      int64_t i = StoreEights(0, size, zero_point, to, [=]<class V>(V, int64_t at) {
        return second.Of<V>(V::Widen(from_b + at)) + first.Of<V>(V::Widen(from_a + at));
      });
      for (; i < size; ++i)
        to[i] = SaturateRoundToUInt8(zero_point + (second.Of(from_b[i]) + first.Of(from_a[i])));
      return;
    }
    for (const uint8_t* end = to + size; to < end; from_a += 4, from_b += pixel, to += pixel) {
      const float repeated = first.Of(*from_a);
      const int64_t done = StoreEights(0, pixel, zero_point, to, [=]<class V>(V, int64_t at) {
        return second.Of<V>(V::Widen(from_b + at)) + repeated;
      });
      if (done == pixel) continue;
      const auto four = [=](Bytes8, int64_t at) {
        const __m128i codes = _mm_loadu_si32(from_b + at);
        return second.Of<Bytes8>(Bytes8::Ints(_mm256_cvtepu8_epi32(codes))) + repeated;
      };
      const __m256i last = CodeSteps<Bytes8>::Uint8Codes<1>(done, zero_point, four);
      _mm_storeu_si32(to + done, _mm256_castsi256_si128(last));
    }
  }

  static constexpr CodeStepKernels kKernels = {LookUp, Combine, Add};
};

}  // namespace
}  // namespace zem
