#include "layers/blocked/kernels/images.inl"
#include "layers/blocked/kernels/sums.inl"
#include "layers/blocked/kernels/tiles.inl"

namespace zem {
namespace {

// kRows x kPixels outputs share their loads.
template <class I, int kRows, int kPixels>
ZEM_ALWAYS_INLINE void DepthwisePatch(const float* in, int64_t in_row, float* out, int64_t out_row,
                                      const typename I::V (&taps)[9], const float* bias) {
  using V = typename I::V;
  V sums[kRows][kPixels];
#pragma GCC unroll 8
  for (int y = 0; y < kRows + 2; ++y) {
#pragma GCC unroll 8
    for (int x = 0; x < kPixels + 2; ++x) {
      V value = I::Load(in + y * in_row + x * I::kLanes);
      asm("" : "+v"(value));  // or g++ loads it anew for every product
#pragma GCC unroll 9
      for (int tap = 0; tap < 9; ++tap) {
        const int row = y - tap / 3, pixel = x - tap % 3;
        if (row < 0 || row >= kRows || pixel < 0 || pixel >= kPixels) continue;
        V& sum = sums[row][pixel];
        sum = I::MulAdd(value, taps[tap], tap == 0 ? I::Load(bias) : sum);
        if (tap == 8) I::Store(out + row * out_row + pixel * I::kLanes, sum);
      }
    }
  }
}

template <class I>
void Depthwise3x3(const float* in, int64_t in_row, float* out, int64_t out_row, int pixels,
                  const float* weights, const float* bias) {
  constexpr int L = I::kLanes, kRows = BlockedKernels<L>::kDepthwiseRows;
  // Three rows of sums are open at a time. Beside the weights, 16 registers have room for 2 pixels.
  constexpr int kPixels = L == 16 ? 4 : 2;
  typename I::V taps[9];
#pragma GCC unroll 9
  for (int tap = 0; tap < 9; ++tap) taps[tap] = I::Load(weights + tap * L);
  for (; pixels >= kPixels; pixels -= kPixels, in += kPixels * L, out += kPixels * L) {
    DepthwisePatch<I, kRows, kPixels>(in, in_row, out, out_row, taps, bias);
  }
  for (; pixels > 0; --pixels, in += L, out += L) {
    DepthwisePatch<I, kRows, 1>(in, in_row, out, out_row, taps, bias);
  }
}

// A window's last column is the next one's first.
template <class I>
void Depthwise3x3Halving(const float* in, int64_t in_row, float* out, int pixels,
                         const float* weights, const float* bias) {
  using V = typename I::V;
  constexpr int L = I::kLanes;
  V taps[9], first[3];
#pragma GCC unroll 9
  for (int tap = 0; tap < 9; ++tap) taps[tap] = I::Load(weights + tap * L);
#pragma GCC unroll 3
  for (int y = 0; y < 3; ++y) first[y] = I::Load(in + y * in_row);
  for (; pixels > 0; --pixels, in += 2 * L, out += L) {
    V sum = I::Load(bias);
#pragma GCC unroll 3
    for (int y = 0; y < 3; ++y) {
      sum = I::MulAdd(first[y], taps[3 * y], sum);
      sum = I::MulAdd(I::Load(in + y * in_row + L), taps[3 * y + 1], sum);
      first[y] = I::Load(in + y * in_row + 2 * L);
      sum = I::MulAdd(first[y], taps[3 * y + 2], sum);
    }
    I::Store(out, sum);
  }
}

template <class I>
constexpr BlockedKernels<I::kLanes> kBlockedKernels = {
    .activate = Images<I>::Activate,
    .eltwise = {Images<I>::Product, Images<I>::Sum, Images<I>::Maximum},
    .softmax = Images<I>::Softmax,
    .pool = {Images<I>::template Pool<false>, Images<I>::template Pool<true>},
    .nearest = Images<I>::Nearest,
    .bilinear = Images<I>::Bilinear,
    .move = Images<I>::Move,
    .depthwise3x3 = Depthwise3x3<I>,
    .depthwise3x3_halving = Depthwise3x3Halving<I>,
    .tiles3x3 = TileFilter<I, 3>::kKernels,
    .tiles5x5 = TileFilter<I, 5>::kKernels};

}  // namespace
}  // namespace zem
