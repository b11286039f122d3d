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

// A row of an int8 input as floats, those that DequantizeInt8AVX2 makes.
struct FloatRow {
  FloatRow(bool repeated, float scale, int64_t width)
      : repeated(repeated),
        whole(DequantisedInVectors(width) == width),
        turn(static_cast<int>(DequantisedInVectors(width))),
        scale(scale),
        reciprocal(1 / scale) {}

  ZEM_ALWAYS_INLINE FloatRow Of(const int8_t* row) const {
    FloatRow result = *this;
    result.codes = row;
    if (repeated) result.value = *row / scale;
    return result;
  }

  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats VectorAt(int64_t i) const {
    if (repeated) return typename I::Floats{} + value;
    return I::ToFloats(I::Widen(codes + i)) * reciprocal;
  }
  // Where the row may end within the vector.
  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats LastAt(int64_t i) const {
    if (repeated) return typename I::Floats{} + value;
    const typename I::Floats values = I::ToFloats(I::Widen(codes + i));
    const int left = static_cast<int>(turn - i);
    return I::Lanes() < left ? values * reciprocal : values / scale;
  }
  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats Gather(typename I::Ints at) const {
    const typename I::Floats values = I::ToFloats(I::GatherWords(codes, at) << 24 >> 24);
    return at < turn ? values * reciprocal : values / scale;
  }

  const int8_t* codes = nullptr;
  bool repeated, whole;
  int turn;  // from the reciprocal to division
  float scale, reciprocal;
  float value = 0;  // of the first code
};

// A row that is there as floats.
struct ReadyRow {
  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats VectorAt(int64_t i) const {
    return I::LoadFloats(values + i);
  }
  template <class I>
  ZEM_ALWAYS_INLINE typename I::Floats LastAt(int64_t i) const {
    return I::LoadFloats(values + i);
  }

  const float* values;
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

  template <class Row, class Formula>
  ZEM_ALWAYS_INLINE static void CombineRow(const Row& a, const Row& b, int8_t* out, int64_t width,
                                           float scale, const Formula& formula) {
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
    while (i < QuantisedInVectors(width)) store(std::integral_constant<int, 16 / kLanes>());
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

  static void Combine(const CodeFormula& given, const ZEMBuffInt8Proxy& a,
                      const ZEMBuffInt8Proxy& b, const ZEMBuffInt8Proxy& out, Band rows) {
    const CodeFormula formula = given;  // stores of bytes could change it
    const float first = formula.factors[0], second = formula.factors[1];
    const FloatRow from_a(a.w < out.w, formula.scales[0], a.w);
    const FloatRow from_b(b.w < out.w, formula.scales[1], b.w);
    const auto codes = [](const ZEMBuffInt8Proxy& in, int64_t n, int64_t c, int64_t y) {
      return in.data + n * in.batch_stride + (in.c > 1 ? c * in.plane_stride : 0) +
             (in.h > 1 ? y * in.row_stride : 0);
    };
    // Rows that follow each other without an end to round otherwise are one.
    const auto joins = [&](const ZEMBuffInt8Proxy& view) {
      return (view.h == out.h && view.w == out.w && view.row_stride == out.w) ||
             (view.h == 1 && view.w == 1);
    };
    const bool joined = QuantisedInVectors(out.w) == out.w && joins(a) && joins(b) && joins(out);
    const int64_t at_once = joined ? rows.size() : 1, width = at_once * out.w;
    for (int64_t plane = 0; plane < int64_t{out.n} * out.c; ++plane) {
      const int64_t n = plane / out.c, c = plane % out.c;
      for (int64_t y = rows.first; y < rows.end; y += at_once) {
        const FloatRow x = from_a.Of(codes(a, n, c, y)), z = from_b.Of(codes(b, n, c, y));
        int8_t* to = out.data + n * out.batch_stride + c * out.plane_stride + y * out.row_stride;
        if (formula.type == CodeFormula::kProduct) {
          CombineRow(x, z, to, width, formula.out_scale, [=](auto x, auto z) { return x * z; });
        } else if (formula.type == CodeFormula::kSum && first == 1 && second == 1) {
          CombineRow(x, z, to, width, formula.out_scale, [=](auto x, auto z) { return z + x; });
        } else if (formula.type == CodeFormula::kSum) {
          CombineRow(x, z, to, width, formula.out_scale,
                     [=](auto x, auto z) { return second * z + first * x; });
        } else {
          CombineRow(x, z, to, width, formula.out_scale,
                     [=](auto x, auto z) { return x > z ? x : z; });
        }
      }
    }
  }

  // kLanes columns of an enlarged row: where their neighbours lie, and how much these weigh. Places
  // count from that of the first column's, unless they reach too far for a permutation.
  struct Columns {
    Ints first, second;
    Floats part, rest;
  };

  static bool ReachesFar(const EnlargedAxis& columns, int64_t width) {
    for (int64_t x = 0; x < width; x += kLanes) {
      if (columns.first[x + kLanes - 1] + 1 - columns.first[x] >= kLanes) return true;
    }
    return false;
  }

  template <bool kFar>
  static void WidenRow(const FloatRow& codes, const int32_t* starts, const Columns* columns,
                       int64_t count, float* wide) {
    for (int64_t i = 0; i < count; ++i) {
      const Columns& at = columns[i];
      Floats left, right;
      if constexpr (kFar) {
        left = codes.template Gather<I>(at.first);
        right = codes.template Gather<I>(at.second);
      } else {
        const int64_t start = starts[i * kLanes];
        const Floats values = codes.whole || start + kLanes <= codes.turn
                                  ? codes.template VectorAt<I>(start)
                                  : codes.template LastAt<I>(start);
        left = I::Pick(values, at.first);
        right = I::Pick(values, at.second);
      }
      I::Store(wide + i * kLanes, Bytes(at.part * right + at.rest * left));
    }
  }

  static void Enlarge(const CodeEnlargement& given, const ZEMBuffInt8Proxy& in,
                      const ZEMBuffInt8Proxy& out, Band rows) {
    const CodeEnlargement job = given;
    const int64_t count = (out.w + kLanes - 1) / kLanes;
    const int last = in.w - 1;
    const bool far = ReachesFar(job.columns, out.w);
    auto* const columns = reinterpret_cast<Columns*>(job.scratch);
    for (int64_t i = 0; i < count; ++i) {
      const int32_t* const first = job.columns.first + i * kLanes;
      const Ints place = I::Load(first), next = place + 1;
      const int start = far ? 0 : *first;
      const Floats part = I::LoadFloats(job.columns.part + i * kLanes);
      columns[i] = {place - start, (next < last ? next : Ints{} + last) - start, part, 1 - part};
    }
    float* const wide = reinterpret_cast<float*>(columns + count);
    const FloatRow codes(false, job.in_scale, in.w);
    for (int64_t plane = 0; plane < int64_t{out.n} * out.c; ++plane) {
      const int64_t n = plane / out.c, c = plane % out.c;
      const int8_t* from = in.data + n * in.batch_stride + c * in.plane_stride;
      int8_t* to = out.data + n * out.batch_stride + c * out.plane_stride;
      int held[2] = {-1, -1};  // neighbouring input rows never share a slot
      const auto widened = [&](int y) {
        float* const row = wide + (y & 1) * count * kLanes;
        if (held[y & 1] != y) {
          (far ? WidenRow<true> : WidenRow<false>)(codes.Of(from + y * in.row_stride),
                                                   job.columns.first, columns, count, row);
        }
        held[y & 1] = y;
        return ReadyRow{row};
      };
      for (int64_t y = rows.first; y < rows.end; ++y) {
        const int first = job.rows.first[y];
        const ReadyRow upper = widened(first);
        const ReadyRow lower = widened(first + 1 < in.h ? first + 1 : first);
        const float part = job.rows.part[y], rest = 1 - part;
        CombineRow(upper, lower, to + y * out.row_stride, out.w, job.out_scale,
                   [=](auto upper, auto lower) { return part * lower + rest * upper; });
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

  static constexpr CodeStepKernels kKernels = {LookUp, Combine, Enlarge, Add};
};

}  // namespace
}  // namespace zem
