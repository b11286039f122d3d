/*
 * Computes recurrent cells eight floats at a time, and LSTMs whose operands are turned into 8-bit
 * codes. The shared cell templates run the steps; for coded sums they are given CodePanels, which
 * quantizes the operand, splits its codes and multiplies them with the panels in integers. Every
 * such sum overwrites the matrix's scratch, so two of them must not use the same scratch at once.
 */
#include "layers/avx/kernels/byte_layers.h"
#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/quantize.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/bytes8.h"
#include "layers/avx/kernels/cells.inl"
#include "layers/avx/kernels/counts.h"

namespace zem {
namespace {

// A lane is a unit and takes four codes at a time, so no sum goes across lanes.
struct CodePanels : CodeMatrix {
  using Ints = Bytes8::Ints;

  [[gnu::noinline]] void Sum(int first, int count, const float* x, const float* start,
                             float* sums) const {
    float x_scale = scale;
    if (x_scale == 0) StatisticsRangeOfArrayAVX2(x, columns, x_scale);
    const SplitCodes split = {scratch + SplitSize(columns), scratch + 2 * SplitSize(columns)};
    int8_t* const operand = reinterpret_cast<int8_t*>(scratch);
    // Floats that are codes already keep their values at a scale of 1; their sums are still
    // divided by x_scale.
    QuantizeInt8ArrayAVX2(x, operand, given_codes ? 1 : x_scale, columns);
    SplitCodesAVX2(operand, columns, split);
    // An LSTM's panels come in fours.
    for (int unit = 0; unit < count; unit += 8 * kPanel) {
      // Takes eight panels at a time and four at the end: 12 run as 8 + 4. So `count` must be a
      // multiple of four panels.
      WithConstant<2>((count - unit) / (4 * kPanel), [&](auto fours) {
        SumPanels<4 * fours>(first + unit, split, x_scale, start + unit, sums + unit);
      });
    }
  }

  template <int kPanels>
  ZEM_ALWAYS_INLINE void SumPanels(int first, const SplitCodes& split, float x_scale,
                                   const float* start, float* sums) const {
    const int64_t padded = (columns + int64_t{3}) / 4 * 4;
    const int8_t* const panels = codes + first * padded;
    Ints whole[kPanels];
#pragma GCC unroll 8
    // Operand codes are multiplied as unsigned bytes, 128 higher than they are; starting from the
    // compensations takes the surplus off again.
    for (int i = 0; i < kPanels; ++i) whole[i] = Bytes8::Load(compensations + first + i * kPanel);
    // take(panel, sums of pairs) for some columns.
    const auto multiply = [&](const uint8_t* operand, int64_t begin, int64_t end, auto take)
        __attribute__((always_inline)) {
      for (int64_t column = begin; column < end; column += 4) {
        const __m256i four = __m256i(Spread<Bytes8>(operand + column));
#pragma GCC unroll 8
        for (int i = 0; i < kPanels; ++i) {
          take(i, _mm256_maddubs_epi16(
                      four, __m256i(Bytes8::Load(panels + (i * padded + column) * kPanel))));
        }
      }
    };
    const auto add = [&](int i, __m256i pairs, short factor) {
      whole[i] = Bytes8::DotWords(whole[i], Ints(pairs), Ints(_mm256_set1_epi16(factor)));
    };
    // An unsigned code is 2 x half - odd: 201 is 2 x 101 - 1. Halves reach 128 at most, so a
    // pair's sum goes no lower than 2 x 128 x -128 = -32768 and maddubs doesn't saturate, as it
    // could with whole codes up to 255.
    multiply(split.halves, 0, padded, [&](int i, __m256i pairs) { add(i, pairs, 2); });
    // The odd parts are 0 or 1: the sums of so many columns fit 16 bits.
    constexpr int kShort = 512;
    // Without `exact` this is left out, and 201 counts as 202. 512 columns make 128 steps of at
    // most 2 x 128 in size, which just reaches -32768.
    for (int64_t begin = 0; exact && begin < padded; begin += kShort) {
      __v16hi odd[kPanels] = {};
      multiply(split.odds, begin, Min(begin + kShort, padded),
               [&](int i, __m256i pairs) { odd[i] += __v16hi(pairs); });
#pragma GCC unroll 8
      for (int i = 0; i < kPanels; ++i) add(i, __m256i(odd[i]), -1);
    }
#pragma GCC unroll 8
    for (int i = 0; i < kPanels; ++i) {
      const __m256 factor = _mm256_loadu_ps(factors + first + i * kPanel) / x_scale;
      _mm256_storeu_ps(sums + i * kPanel,
                       _mm256_loadu_ps(start + i * kPanel) + Bytes8::ToFloats(whole[i]) * factor);
    }
  }
};

template <class I>
void LstmInt8(const RecurrentCell& cell, const CodeMatrix& input, const CodeMatrix& recurrent,
              const RecurrentSteps& steps, float* state) {
  RunLstm(cell, CodePanels{input}, CodePanels{recurrent}, VectorGates<I>(), steps, state);
}

}  // namespace

constinit const CellKernels CellKernels::kAvx = kCellKernels<Vector8<false>>;
constinit const CellKernels CellKernels::kFma = kCellKernels<Vector8<true>>;

constinit const CodeCellKernels CodeCellKernels::kAvx = {LstmInt8<Vector8<false>>};
constinit const CodeCellKernels CodeCellKernels::kFma = {LstmInt8<Vector8<true>>};

}  // namespace zem
