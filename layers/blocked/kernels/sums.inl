// The templates behind the rows of rows.h.
namespace zem {
namespace {

// The sums of kBlocks x kPixels outputs, which stay in registers.
template <class I, int kBlocks, int kPixels>
struct SumTile {
  using V = typename I::V;
  static constexpr int L = I::kLanes;
  V sums[kBlocks][kPixels];

  ZEM_ALWAYS_INLINE void Start(const float* bias) {
#pragma GCC unroll 4
    for (int b = 0; b < kBlocks; ++b) {
      const V start = bias ? I::Load(bias + b * L) : V{};
#pragma GCC unroll 16
      for (int p = 0; p < kPixels; ++p) sums[b][p] = start;
    }
  }

  ZEM_ALWAYS_INLINE void Load(const float* out, int64_t out_block) {
    asm("" : "+r"(out));  // or g++ keeps every pixel's place for Store
#pragma GCC unroll 4
    for (int b = 0; b < kBlocks; ++b) {
#pragma GCC unroll 16
      for (int p = 0; p < kPixels; ++p) sums[b][p] = I::Load(out + b * out_block + p * L);
    }
  }

  // One input channel of all pixels, times a vector of weights for every block.
  ZEM_ALWAYS_INLINE void AddChannel(const float* in, int64_t step, const float* weights,
                                    int64_t weight_block) {
    V factors[kBlocks];
#pragma GCC unroll 4
    for (int b = 0; b < kBlocks; ++b) factors[b] = I::Load(weights + b * weight_block);
#pragma GCC unroll 16
    for (int p = 0; p < kPixels; ++p) {
      const V x = I::Set(in[p * step]);
#pragma GCC unroll 4
      for (int b = 0; b < kBlocks; ++b) sums[b][p] = I::MulAdd(x, factors[b], sums[b][p]);
    }
  }

  ZEM_ALWAYS_INLINE void Rectify() {
#pragma GCC unroll 4
    for (int b = 0; b < kBlocks; ++b) {
#pragma GCC unroll 16
      for (int p = 0; p < kPixels; ++p) sums[b][p] = I::Max(sums[b][p], V{});
    }
  }

  ZEM_ALWAYS_INLINE void Store(float* out, int64_t out_block) const {
#pragma GCC unroll 4
    for (int b = 0; b < kBlocks; ++b) {
#pragma GCC unroll 16
      for (int p = 0; p < kPixels; ++p) I::Store(out + b * out_block + p * L, sums[b][p]);
    }
  }
};

// The kernel's width stays a number of the run: with a constant g++ spills registers, and the
// kernel takes 1.6 times as long.
template <class I, int kBlocks, int kPixels, Sums kSums, int kStep>
[[gnu::flatten]] void SumProducts(const ProductArgs* args) {
  constexpr int L = I::kLanes;
  constexpr bool kOneTap = kSums == Sums::kOneTap;
  const ProductArgs& a = *args;
  const int64_t step = kOneTap ? L : kStep ? kStep : a.pixel_step;
  const int64_t weight_block = a.weight_out_block;
  for (int64_t tile = 0; tile < a.tiles; ++tile) {
    SumTile<I, kBlocks, kPixels> sums;
    if (kOneTap && a.more)
      sums.Load(a.out + tile * kPixels * L, a.out_block);
    else
      sums.Start(a.bias);
    const float* in = a.in + tile * kPixels * step;
    const float* weights = a.weights;
    const auto for_taps = [&](int64_t cell_size, auto work) {
      if constexpr (kOneTap) return work(in, weights);
      const float* const first = weights + a.first_tap * cell_size;
      const float* cell = first;
      for (int64_t r = 0; r < a.rows; ++r) {
        const float* tap = in + r * a.row_step;
        if constexpr (kSums == Sums::kBorderTaps) cell = first + r * a.weight_row * cell_size;
        for (int64_t x = a.kernel_w; x > 0; --x, tap += a.column_step, cell += cell_size) {
          work(tap, cell);
        }
      }
    };
    int64_t left = a.channels;
    for (; left >= L; left -= L, in += a.in_block, weights += kOneTap ? L * L : a.weight_in_block) {
      for_taps(L * L, [&](const float* tap, const float* cell) {
#pragma GCC unroll 8
        for (int i = 0; i < L; ++i) sums.AddChannel(tap + i, step, cell + i * L, weight_block);
      });
    }
    if (left > 0) {
      const int64_t lane_step = kOneTap ? 1 : a.lane_step;
      for_taps(left * L, [&](const float* tap, const float* cell) {
        for (int64_t i = left; i > 0; --i, tap += lane_step, cell += L) {
          sums.AddChannel(tap, step, cell, weight_block);
        }
      });
    }
    if (a.relu) sums.Rectify();
    sums.Store(a.out + tile * kPixels * L, a.out_block);
  }
}

template <class I, int kBlocks, int kPixels, bool kBorder, int kStep>
void SumLanes(const DepthwiseArgs* args) {
  constexpr int L = I::kLanes;
  const DepthwiseArgs& a = *args;
  // The commonest stride that gets here. With a constant the pixels need no registers to be found.
  if constexpr (kStep == 0 && kPixels > 2) {
    if (a.pixel_step == 2 * L) return SumLanes<I, kBlocks, kPixels, kBorder, 2 * L>(args);
  }
  const int64_t columns = kBorder ? a.tap_columns : a.kernel_w;
  const int64_t step = kStep ? kStep : a.pixel_step;
  SumTile<I, kBlocks, kPixels> tile;
  tile.Start(a.bias);
  for (int64_t r = 0; r < a.tap_rows; ++r) {
    const float* in = a.in + r * a.dilate_y * a.in_row;
    const float* weights = a.weights + r * a.weight_row;
    for (int64_t x = 0; x < columns; ++x, in += a.column_step, weights += L) {
#pragma GCC unroll 4
      for (int b = 0; b < kBlocks; ++b) {
        const typename I::V factor = I::Load(weights + b * a.weight_block);
#pragma GCC unroll 16
        for (int p = 0; p < kPixels; ++p) {
          tile.sums[b][p] =
              I::MulAdd(I::Load(in + b * a.in_block + p * step), factor, tile.sums[b][p]);
        }
      }
    }
  }
  if (a.relu) tile.Rectify();
  tile.Store(a.out, a.out_block);
}

template <class I, class Row, int kBlocks, int kPixels>
constexpr void FillSlot(auto& table) {
  constexpr Sums kSums = Row::kSums;
  if constexpr (kPixels > Row::kWidth[kBlocks]) {
    return;
  } else if constexpr (kSums == Sums::kTaps || kSums == Sums::kOneTap ||
                       kSums == Sums::kBorderTaps) {
    Row::At(table, kBlocks, kPixels) = SumProducts<I, kBlocks, kPixels, kSums, Row::kPixelStep>;
  } else {
    Row::At(table, kBlocks, kPixels) =
        SumLanes<I, kBlocks, kPixels, kSums == Sums::kDepthwiseBorder, Row::kPixelStep>;
  }
}

template <class I, class Row, int... kSlot>
constexpr void FillRow(auto& table, std::integer_sequence<int, kSlot...>) {
  (FillSlot<I, Row, kSlot / Row::kMostPixels + 1, kSlot % Row::kMostPixels + 1>(table), ...);
}

// The table that these rows share. Slots without a kernel are null.
template <class I, class First, class... Rows>
consteval auto MakeTable() {
  std::remove_cvref_t<decltype(First::kTable)> table = {};
  FillRow<I, First>(table, std::make_integer_sequence<int, First::kBlocks * First::kMostPixels>());
  (FillRow<I, Rows>(table, std::make_integer_sequence<int, Rows::kBlocks * Rows::kMostPixels>()),
   ...);
  return table;
}

}  // namespace
}  // namespace zem
