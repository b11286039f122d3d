#include "layers/blocked/kernels/packed_products.inl"

// The other slots of NC4HW4KernelTable, and its states.
namespace zem {
namespace {

template <class I>
struct C4Kernels {
  using V = typename I::V;
  static constexpr int L = I::kLanes;

  template <bool kFromZero, bool kUpToSix>
  [[gnu::flatten]] static void AddBias(float* dst, const float* bias, size_t plane, size_t blocks) {
    for (; blocks > 0; --blocks, dst += 4 * plane, bias += 4) {
      const float own[4] = {bias[0], bias[1], bias[2], bias[3]};  // which no store can change
      ForPixels<I>(plane, [&]<class J>(J, size_t at) {
        typename J::V x = J::Load(dst + at) + RepeatPixel<J>(own);
        if (kFromZero) x = J::Max(x, J::Set(0));
        if (kUpToSix) x = J::Min(x, J::Set(6));
        J::Store(dst + at, x);
      });
    }
  }

  template <bool kSubtract>
  [[gnu::flatten]] static void AddRows(float* c, const float* a, const float* b, size_t vectors,
                                       size_t c_stride, size_t a_stride, size_t b_stride,
                                       size_t height) {
    for (size_t y = 0; y < height; ++y) {
      ForPixels<I>(vectors, [=]<class J>(J, size_t at) {
        const auto p = J::Load(a + y * a_stride + at), q = J::Load(b + y * b_stride + at);
        J::Store(c + y * c_stride + at, kSubtract ? p - q : p + q);
      });
    }
  }

  [[gnu::flatten]] static void Gemm(float* dst, const float* src, const float* weight,
                                    size_t in_blocks, size_t out_stride, size_t out_blocks,
                                    size_t width, size_t gap) {
    for (size_t d = 0; d < out_blocks; ++d) {
      const float* cells = weight + d * (16 * in_blocks + gap);
      ForPixels<I>(width, [=]<class J>(J, size_t at) {
        typename J::V sums[4] = {};
        for (size_t s = 0; s < in_blocks; ++s) {
          const auto x = J::Load(src + 4 * width * s + at);
#pragma GCC unroll 4
          for (int j = 0; j < 4; ++j) {
            sums[j] = J::MulAdd(x, RepeatPixel<J>(cells + 16 * s + 4 * j), sums[j]);
          }
        }
        Transpose4<J>(sums);
        J::Store(dst + d * out_stride + at, (sums[0] + sums[1]) + (sums[2] + sums[3]));
      });
    }
  }

  static void GemmWidth8(float* dst, const float* src, const float* weight, size_t in_blocks,
                         size_t out_stride, size_t out_blocks, size_t gap) {
    Gemm(dst, src, weight, in_blocks, out_stride, out_blocks, 8, gap);
  }

  // kStep: between the pixels of `src`, which then need no registers to be found; 0: any.
  template <int kStep>
  [[gnu::flatten]] static void DepthwiseRow(float* dst, const float* src, const float* weight,
                                            size_t width, size_t any_step, size_t fw, size_t fh,
                                            size_t x_step, size_t y_step) {
    const size_t step = kStep ? kStep : any_step;
    const auto run = [&]<class J, int kVectors>() {
      constexpr size_t kPixels = J::kLanes / 4, kRun = kPixels * kVectors;
      for (; width >= kRun; width -= kRun, src += kRun * step, dst += 4 * kRun) {
        typename J::V sums[kVectors] = {};
        const float* tap = weight;
        for (size_t fy = 0; fy < fh; ++fy) {
          for (size_t fx = 0; fx < fw; ++fx, tap += 4) {
            const auto factor = RepeatPixel<J>(tap);
#pragma GCC unroll 8
            for (int v = 0; v < kVectors; ++v) {
              const float* from = src + fy * y_step + fx * x_step + v * kPixels * step;
              const auto x =
                  kStep == 4 ? J::Load(from) : LoadPixels<J>(from, from + (kPixels - 1) * step);
              sums[v] = J::MulAdd(x, factor, sums[v]);
            }
          }
        }
#pragma GCC unroll 8
        for (int v = 0; v < kVectors; ++v) J::Store(dst + v * J::kLanes, sums[v]);
      }
    };
    run.template operator()<I, 8>();
    run.template operator()<I, 4>();
    run.template operator()<I, 1>();
    if constexpr (L > 4) run.template operator()<OnePixel<I>, 1>();
  }

  static void DepthwiseLine(float* dst, const float* src, const float* weight, size_t width,
                            size_t step, size_t fw, size_t fh, size_t x_step, size_t y_step,
                            size_t height, size_t src_row, size_t dst_row) {
    const auto row = step == 4 ? DepthwiseRow<4> : step == 8 ? DepthwiseRow<8> : DepthwiseRow<0>;
    for (size_t y = 0; y < height; ++y) {
      row(dst + y * dst_row, src + y * src_row, weight, width, step, fw, fh, x_step, y_step);
    }
  }

  static void ExpNeg(float* dst, const float* src, const float* params, size_t count8) {
    for (size_t at = 0; at < 8 * count8; at += L) {
      const V x = I::Min(I::Max(-I::Load(src + at), I::Set(-87)), I::Set(87));
      const typename I::Ints n = I::RoundToInts(x * params[1]);
      const V rest = x - __builtin_convertvector(n, V) * params[0];
      V sum = I::Set(params[7]);
      for (int i = 6; i >= 2; --i) sum = sum * rest + params[i];
      I::Store(dst + at, sum * V((n + 127) << 23));
    }
  }

  [[gnu::flatten]] static void ToInt8(const float* src, int8_t* dst, size_t quads,
                                      const float* scale, int64_t min, int64_t max) {
    ForPixels<I>(quads, [=]<class J>(J, size_t at) {
      auto x = J::Max(J::Min(J::Load(src + at) * RepeatPixel<J>(scale), J::Set(max)), J::Set(min));
      x += x < 0.0f ? J::Set(-0.5f) : J::Set(0.5f);
      const auto whole = __builtin_convertvector(x, typename J::Ints);
      for (int i = 0; i < J::kLanes; ++i) dst[at + i] = static_cast<int8_t>(whole[i]);
    });
  }

  [[gnu::flatten]] static void FromInt8(float* dst, const int8_t* src, const float* scale,
                                        size_t quads) {
    ForPixels<I>(quads, [=]<class J>(J, size_t at) {
      typename J::Ints whole = {};
#pragma GCC unroll 8
      for (int i = 0; i < J::kLanes; ++i) whole[i] = src[at + i];
      J::Store(dst + at, __builtin_convertvector(whole, typename J::V) * RepeatPixel<J>(scale));
    });
  }

  static float Dot(const float* a, const float* b, int64_t l, const float* bias) {
    V parts = {};
    int64_t k = 0;
    for (; k + L <= l; k += L) parts = I::MulAdd(I::Load(a + k), I::Load(b + k), parts);
    for (int i = 4; i < L; ++i) parts[i - 4] += parts[i];
    float rest = 0;
    for (; k < l; ++k) rest += a[k] * b[k];
    if (bias) rest += *bias;
    return ((parts[0] + parts[1]) + (parts[2] + parts[3])) + rest;
  }

  static void MatVec(const float* a, const float* b, float* c, const float* bias,
                     const MatVecMulParam* param, size_t thread) {
    const int64_t l = param->l, h = param->h, threads = param->thread_count;
    if (param->b_transposed) {
      for (int64_t n = thread; n < h; n += threads) {
        c[n] = Dot(a, b + n * l, l, bias ? bias + n : nullptr);
      }
      return;
    }
    for (int64_t n = thread * L; n + L <= h; n += threads * L) {
      V sum = bias ? I::Load(bias + n) : V{};
      for (int64_t k = 0; k < l; ++k) sum = I::MulAdd(I::Set(a[k]), I::Load(b + k * h + n), sum);
      I::Store(c + n, sum);
    }
    for (int64_t n = h / L * L + thread; n < h; n += threads) {
      float sum = bias ? bias[n] : 0;
      for (int64_t k = 0; k < l; ++k) sum += a[k] * b[k * h + n];
      c[n] = sum;
    }
  }
};

// `Products` is I, or I with fused multiply-add.
template <class I, class Products = I>
constexpr NC4HW4KernelTable kC4Table = {
    .gemm_width = 8,
    .tile_pixels = PackedProducts<I>::kTile,
    .depth_step = 1,
    .channel_block = 4,
    .AddBiasC4 = C4Kernels<I>::template AddBias<false, false>,
    .AddBiasReluC4 = C4Kernels<I>::template AddBias<true, false>,
    .AddBiasRelu6C4 = C4Kernels<I>::template AddBias<true, true>,
    .MatrixAddC4 = C4Kernels<I>::template AddRows<false>,
    .MatrixSubC4 = C4Kernels<I>::template AddRows<true>,
    .GemmC4Width8 = C4Kernels<Products>::GemmWidth8,
    .GemmC4 = C4Kernels<Products>::Gemm,
    .PackTileA = PackedProducts<I>::PackA,
    .PackMatrixB = PackMatrixBC4,
    .PackedMatMul = PackedProducts<Products>::Whole,
    .PackedMatMulTail = PackedProducts<Products>::Tail,
    .DepthwiseLineC4 = C4Kernels<I>::DepthwiseLine,
    .ExpNegC8 = C4Kernels<I>::ExpNeg,
    .FloatToInt8C4 = C4Kernels<I>::ToInt8,
    .Int8ToFloatC4 = C4Kernels<I>::FromInt8,
    .MatVecMul = C4Kernels<Products>::MatVec};

}  // namespace
}  // namespace zem
