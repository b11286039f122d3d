#include "layers/avx/kernels/map_planes.h"
#include "layers/avx/kernels/vector8.h"

namespace zem {
namespace {

template <class I>
struct Arithmetic {
  using V = typename I::V;
  using View = ArithmeticKernels::View;

  // step(i, left) for the vectors of a run. For all but the last, `left` is a constant.
  template <class Step>
  [[gnu::flatten]] ZEM_ALWAYS_INLINE static void ForVectors(int64_t count, Step step) {
    int64_t i = 0;
    for (; i + I::kLanes <= count; i += I::kLanes) step(i, I::kLanes);
    if (i < count) step(i, count - i);
  }

  // A run of padded rows, or one value that stands for all of it.
  struct Operand {
    const float* data;
    bool repeated;
  };

  template <class Formula>
  ZEM_ALWAYS_INLINE static void CombineRuns(Operand a, Operand b, float* to, int64_t count,
                                            Formula formula) {
    if (a.repeated) {
      MapRun<I>(b.data, to, count, [=, value = I::Set(*a.data)](V x) { return formula(value, x); });
    } else if (b.repeated) {
      MapRun<I>(a.data, to, count, [=, value = I::Set(*b.data)](V x) { return formula(x, value); });
    } else {
      ForVectors(count, [=](int64_t i, int64_t left) {
        I::Store(to + i, formula(I::Load(a.data + i, left), I::Load(b.data + i, left)), left);
      });
    }
  }

  // formula_of(k) joins input k to what came before it. A plane stays in the cache for all inputs.
  template <class FormulaOf>
  static void Combine(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows,
                      FormulaOf formula_of) {
    const auto is_one_run = [&](View view) {
      return (view.h == out.h && view.w == out.w) || (view.h == 1 && view.w == 1);
    };
    const int run_rows = is_one_run(in[0]) && is_one_run(in[1]) ? rows.size() : 1;
    const int64_t length = run_rows * out.row_stride;
    for (int b = 0; b < out.n; ++b) {
      for (int ch = 0; ch < out.c; ++ch) {
        for (int y = rows.first; y < rows.end; y += run_rows) {
          const auto operand = [&](View view) {
            return Operand{view.row(b, view.c == 1 ? 0 : ch, view.h == 1 ? 0 : y),
                           view.w < out.w || view.h < run_rows};
          };
          float* to = out.row(b, ch, y);
          for (size_t k = 1; k < count; ++k) {
            CombineRuns(operand(k == 1 ? in[0] : out), operand(in[k]), to, length, formula_of(k));
          }
        }
      }
    }
  }

  static void Sum(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows,
                  const float* factors) {
    if (!factors) {
      return Combine(in, count, out, rows, [](size_t) { return [=](V a, V b) { return a + b; }; });
    }
    Combine(in, count, out, rows, [=](size_t k) {
      return [of_a = k == 1 ? factors[0] : 1.0f, of_b = factors[k]](V a, V b) {
        return a * of_a + b * of_b;
      };
    });
  }

  static void Product(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows) {
    Combine(in, count, out, rows, [](size_t) { return [=](V a, V b) { return a * b; }; });
  }

  static void Max(const ZEMBuffFp32Proxy* in, size_t count, View out, Band rows) {
    Combine(in, count, out, rows, [](size_t) { return [=](V a, V b) { return I::Max(a, b); }; });
  }

  static void Fma(View in, View out, Band rows, const float* factors, const float* addends) {
    const int width = out.w;
    for (int b = 0; b < out.n; ++b) {
      for (int ch = 0; ch < out.c; ++ch) {
        for (int y = rows.first; y < rows.end; ++y) {
          const int64_t first = ((int64_t{b} * out.c + ch) * out.h + y) * width;
          const float* from = in.row(b, ch, y);
          float* to = out.row(b, ch, y);
          ForVectors(width, [=](int64_t x, int64_t left) {
            const auto weights = [=](const float* all) {
              return left == I::kLanes ? I::Load(all + first + x)
                                       : I::LoadWithin(all + first, x, width);
            };
            I::Store(to + x, weights(factors) * I::Load(from + x, left) + weights(addends), left);
          });
        }
      }
    }
  }

  static void ComplexMap(View in, View out, Band rows, ComplexPart real, ComplexPart imag) {
    const int half = out.c / 2;
    for (int b = 0; b < out.n; ++b) {
      for (int ch = 0; ch < half; ++ch) {
        const auto writer = [&](const ComplexPart& part, int channel) {
          return [to = out.row(b, channel, rows.first), of_re = part.from_real[ch],
                  of_im = part.from_imag[ch],
                  addend = part.addend[ch]](int64_t i, int64_t left, V re, V im) {
            I::Store(to + i, re * of_re + im * of_im + addend, left);
          };
        };
        const auto write_real = writer(real, ch);
        const auto write_imag = writer(imag, half + ch);
        const float* reals = in.row(b, ch, rows.first);
        const float* imags = in.row(b, half + ch, rows.first);
        ForVectors(rows.size() * out.row_stride, [=](int64_t i, int64_t left) {
          const V re = I::Load(reals + i, left), im = I::Load(imags + i, left);
          write_real(i, left, re, im);
          write_imag(i, left, re, im);
        });
      }
    }
  }

  static void Blend(View front, View back, View alpha, View out, Band rows) {
    constexpr float kStep = 1.0f / 255;  // 255 of them round to exactly 1
    for (int y = rows.first; y < rows.end; ++y) {
      for (int ch = 0; ch < out.c; ++ch) {
        const float* over = front.row(0, ch, y);
        const float* under = back.row(0, ch, y);
        const float* mask = alpha.row(0, 0, y);
        float* to = out.row(0, ch, y);
        ForVectors(out.w, [=](int64_t x, int64_t left) {
          const V a = I::Load(mask + x, left);
          const V behind = (255.0f - a) * kStep * I::Load(under + x, left);
          I::Store(to + x, behind + a * kStep * I::Load(over + x, left), left);
        });
      }
    }
  }

  static void DoubleWidth(View in, View out, int repeats) {
    typename I::Ints twice = {};
    for (int i = 0; i < I::kLanes; ++i) twice[i] = i / 2;
    const int width = out.w;
    for (int b = 0; b < in.n; ++b) {
      for (int ch = 0; ch < in.c; ++ch) {
        for (int y = 0; y < in.h; ++y) {
          const float* from = in.row(b, ch, y);
          for (int copy = 0; copy < repeats; ++copy) {
            float* to = out.row(b, ch, y * repeats + copy);
            ForVectors(width, [=](int64_t x, int64_t left) {
              I::Store(to + x, __builtin_shuffle(LoadHalf(from + x / 2), twice), left);
            });
          }
        }
      }
    }
  }

  // Into the lower lanes. A whole vector could end behind the row.
  ZEM_ALWAYS_INLINE static V LoadHalf(const float* p) {
    if constexpr (I::kLanes == 8)
      return _mm256_zextps128_ps256(_mm_loadu_ps(p));
    else
      return I::Load(p, 8);
  }

  static constexpr ArithmeticKernels kKernels = {.sum = Sum,
                                                 .product = Product,
                                                 .max = Max,
                                                 .fma = Fma,
                                                 .complex_map = ComplexMap,
                                                 .blend = Blend,
                                                 .double_width = DoubleWidth};
};

}  // namespace
}  // namespace zem
