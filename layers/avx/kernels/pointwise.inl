#include "layers/avx/kernels/map_planes.h"
#include "layers/avx/kernels/vector_math.h"

namespace zem {
namespace {

template <class I>
struct Pointwise {
  using V = typename I::V;
  using View = PointwiseKernels::View;

  // For formulas that take longer than moving their numbers. Of a single column's vectors only one
  // lane in 8 counts, so its values are put side by side first.
  template <class Formula>
  [[gnu::flatten]] static void MapCostly(View in, View out, Band rows, Formula formula) {
    if (out.w != 1) return MapPlanes<I>(in, out, rows, formula);
    // Whole planes follow each other as their rows do.
    const int joined = rows.size() == out.h ? out.c : 1;
    for (int b = 0; b < out.n; ++b) {
      for (int ch = 0; ch < out.c; ch += joined) {
        MapColumn(in.row(b, ch, rows.first), out.row(b, ch, rows.first), out.row_stride,
                  int64_t{joined} * rows.size(), formula);
      }
    }
  }

  template <class Formula>
  static void MapColumn(const float* from, float* to, int64_t step, int64_t count,
                        Formula formula) {
    constexpr int kPiece = 64;
    float values[kPiece] = {};
    for (int64_t first = 0; first < count; first += kPiece) {
      const int size = count - first < kPiece ? count - first : kPiece;
      for (int i = 0; i < size; ++i) values[i] = from[(first + i) * step];
      MapRun<I>(values, values, size, formula);
      for (int i = 0; i < size; ++i) to[(first + i) * step] = values[i];
    }
  }

  // Beyond this angle Sin and Cos lose their digits, and the library's functions take over.
  static constexpr float kFar = 50'000;

  ZEM_ALWAYS_INLINE static bool AnyFar(V x) {
    const V far = V(Abs<I>(x) > kFar);
    return _mm256_movemask_ps(_mm256_or_ps(I::Eight(far, 0), I::Eight(far, 1))) != 0;
  }

  [[gnu::noinline, gnu::cold]] static V MendFar(V x, V y, float (*exact)(float)) {
    for (int i = 0; i < I::kLanes; ++i) {
      if (__builtin_fabsf(x[i]) > kFar) y[i] = exact(x[i]);
    }
    return y;
  }

  static void Elu(View in, View out, Band rows, float alpha) {
    if (alpha == 0) return MapPlanes<I>(in, out, rows, [&](V x) { return I::Max(I::Set(0), x); });
    MapCostly(in, out, rows, [=](V x) { return x >= 0.0f ? x : (Exp<I>(x) - 1.0f) * alpha; });
  }

  static void Relu(View in, View out, Band rows) {
    MapPlanes<I>(in, out, rows, [=](V x) { return I::Max(x, I::Set(0)); });
  }

  static void Clip(View in, View out, Band rows, float min, float max) {
    MapPlanes<I>(in, out, rows, [=](V x) { return I::Min(I::Max(x, I::Set(min)), I::Set(max)); });
  }

  static void Prelu(View in, View out, Band rows, const float* slopes, bool per_channel) {
    MapChannels<I>(in, out, rows, [=](int ch) {
      return [slope = slopes[per_channel ? ch : 0]](V x) { return x >= 0.0f ? x : x * slope; };
    });
  }

  // Not fused: it waits for memory anyway, and so gives the plain layer's bits.
  static void Scale(View in, View out, Band rows, const float* factors, const float* addends) {
    MapChannels<I>(in, out, rows, [=](int ch) {
      return [a = factors[ch], b = addends ? addends[ch] : 0.0f](V x) { return x * a + b; };
    });
  }

  static void Sigmoid(View in, View out, Band rows) {
    MapCostly(in, out, rows, [=](V x) { return 1.0f / (Exp<I>(-x) + 1.0f); });
  }

  // In this order of operands a NaN stays one, and all bits are the plain layer's.
  ZEM_ALWAYS_INLINE static V HardSigmoidOf(V x) {
    return I::Min(I::Set(6), I::Max(I::Set(0), x + 3.0f)) / 6.0f;
  }

  static void HardSigmoid(View in, View out, Band rows) {
    MapPlanes<I>(in, out, rows, [=](V x) { return HardSigmoidOf(x); });
  }

  static void HardSwish(View in, View out, Band rows) {
    MapPlanes<I>(in, out, rows, [=](V x) { return x * HardSigmoidOf(x); });
  }

  static void Tanh(View in, View out, Band rows) {
    MapCostly(in, out, rows, [=](V x) { return 1.0f - 2.0f / (Exp<I>(x + x) + 1.0f); });
  }

  static void Cosine(View in, View out, Band rows) {
    MapCostly(in, out, rows,
              [=](V x) { return AnyFar(x) ? MendFar(x, Cos<I>(x), cosf) : Cos<I>(x); });
  }

  static void Sine(View in, View out, Band rows) {
    MapCostly(in, out, rows,
              [=](V x) { return AnyFar(x) ? MendFar(x, Sin<I>(x), sinf) : Sin<I>(x); });
  }

  static void Arctangent(View in, View out, Band rows) {
    MapCostly(in, out, rows, [=](V x) { return Atan<I>(x); });
  }

  static void Logarithm(View in, View out, Band rows) {
    MapCostly(in, out, rows, [=](V x) { return Log<I>(x); });
  }

  static constexpr PointwiseKernels kKernels = {.elu = Elu,
                                                .relu = Relu,
                                                .clip = Clip,
                                                .prelu = Prelu,
                                                .scale = Scale,
                                                .sigmoid = Sigmoid,
                                                .tanh = Tanh,
                                                .cos = Cosine,
                                                .sin = Sine,
                                                .atan = Arctangent,
                                                .log = Logarithm,
                                                .hard_sigmoid = HardSigmoid,
                                                .hard_swish = HardSwish};
};

}  // namespace
}  // namespace zem
