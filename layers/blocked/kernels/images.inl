#include "layers/avx/kernels/vector_math.h"
#include "layers/blocked/kernels/lanes.h"
#include "layers/blocked/kernels/move_channels.h"

// The layers other than convolution.
namespace zem {
namespace {

// `Wide` is I, or holds two of its pixels.
template <class I, class Wide = I>
struct Images {
  using V = typename I::V;
  using Ints = typename I::Ints;
  static constexpr int L = I::kLanes;
  using Image = const BlockedImage<L>&;

  // work(picture, block, its used lanes)
  template <class Work>
  ZEM_ALWAYS_INLINE static void ForBlocks(Image out, Work work) {
    for (int b = 0; b < out.n; ++b) {
      for (int block = 0; block < out.blocks(); ++block) work(b, block, UsedLanes<I>(out.c, block));
    }
  }

  [[gnu::flatten]] static void Activate(Image in, Image out, Band rows,
                                        const Activation& activation) {
    const int64_t count = rows.size() * out.row_stride();
    ForBlocks(out, [&](int b, int block, Ints used) {
      const float* from = in.at(b, block, rows.first);
      float* to = out.at(b, block, rows.first);
      const bool full = (block + 1) * int64_t{L} <= out.c;
      if (activation.type == Activation::kNone && full && from == to) return;
      WithEpilogue<I>(activation, out.c, block, [=](auto formula) {
#pragma GCC unroll 4
        for (int64_t i = 0; i < count; i += L) {
          StoreUsed<I>(to + i, formula(I::Load(from + i)), used);
        }
      });
    });
  }

  // work(read), where read(picture, block, row) gives what loads that row's pixels.
  template <class Work>
  ZEM_ALWAYS_INLINE static void WithReader(Image in, Work work) {
    const int64_t step = in.w == 1 ? 0 : L;
    if (in.c == 1) {
      return work([&](int b, int, int y) {
        return [=, row = in.at(b, 0, in.h == 1 ? 0 : y)](int x) { return I::Set(row[x * step]); };
      });
    }
    work([&](int b, int block, int y) {
      return
          [=, row = in.at(b, block, in.h == 1 ? 0 : y)](int x) { return I::Load(row + x * step); };
    });
  }

  template <class Formula>
  ZEM_ALWAYS_INLINE static void Combine(Image first, Image second, Image out, Band rows,
                                        Formula formula) {
    WithReader(first, [&](auto read_first) {
      WithReader(second, [&](auto read_second) {
        ForBlocks(out, [&](int b, int block, Ints used) {
          for (int y = rows.first; y < rows.end; ++y) {
            const auto p = read_first(b, block, y);
            const auto q = read_second(b, block, y);
            float* to = out.at(b, block, y);
            for (int x = 0, w = out.w; x < w; ++x, to += L) {
              StoreUsed<I>(to, formula(p(x), q(x)), used);
            }
          }
        });
      });
    });
  }

  [[gnu::flatten]] static void Product(Image p, Image q, Image out, Band rows, float, float) {
    Combine(p, q, out, rows, [=](V x, V y) { return x * y; });
  }
  [[gnu::flatten]] static void Sum(Image p, Image q, Image out, Band rows, float a, float b) {
    Combine(p, q, out, rows, [=](V x, V y) { return x * a + y * b; });
  }
  [[gnu::flatten]] static void Maximum(Image p, Image q, Image out, Band rows, float, float) {
    Combine(p, q, out, rows, [=](V x, V y) { return I::Max(x, y); });
  }

  // Some vectors at a time, so that no step waits for the one before it. One of W may hold two
  // pixels.
  static constexpr int kSoftmaxPiece = 32;
  template <class W>
  ZEM_ALWAYS_INLINE static void SoftmaxPiece(const float* in, float* out, Image shape, int count) {
    using V = typename W::V;
    using Ints = typename W::Ints;
    const V lowest = W::Set(-FLT_MAX);
    const auto for_all = [&](auto work) {
      for (int block = 0; block < shape.blocks(); ++block) {
        const Ints used = (LaneNumbers<W>() & (L - 1)) < shape.c - block * L;
        const float* from = in + block * shape.block_stride();
        float* to = out + block * shape.block_stride();
        for (int i = 0; i < count; ++i) work(i, from + i * W::kLanes, to + i * W::kLanes, used);
      }
    };
    V most[kSoftmaxPiece], sums[kSoftmaxPiece];
    for (int i = 0; i < count; ++i) most[i] = lowest, sums[i] = V{};
    for_all([&](int i, const float* from, float*, Ints used) {
      most[i] = W::Max(used ? W::Load(from) : lowest, most[i]);
    });
    for (int i = 0; i < count; ++i) {
      most[i] = AcrossLanes<W, L / 2>(most[i], [=](V x, V y) { return W::Max(x, y); });
    }
    for_all([&](int i, const float* from, float* to, Ints used) {
      const V power = V(Ints(Exp<W>(V(Ints(W::Load(from) - most[i]) & used))) & used);
      sums[i] += power;
      W::Store(to, power);
    });
    for (int i = 0; i < count; ++i) {
      sums[i] = 1.0f / AcrossLanes<W, L / 2>(sums[i], [=](V x, V y) { return x + y; });
    }
    for_all([&](int i, const float*, float* to, Ints used) {
      StoreUsed<W>(to, W::Load(to) * sums[i], used);
    });
  }

  [[gnu::flatten]] static void Softmax(Image in, Image out, Band rows) {
    constexpr int kWide = Wide::kLanes;
    const int64_t size = rows.size() * out.row_stride();
    for (int b = 0; b < out.n; ++b) {
      const float* from = in.at(b, 0, rows.first);
      float* to = out.at(b, 0, rows.first);
      for (int64_t at = 0; at + kWide <= size; at += kSoftmaxPiece * kWide) {
        const int64_t left = (size - at) / kWide;
        SoftmaxPiece<Wide>(from + at, to + at, out, left < kSoftmaxPiece ? left : kSoftmaxPiece);
      }
      if (kWide > L && size % kWide != 0) SoftmaxPiece<I>(from + size - L, to + size - L, out, 1);
    }
  }

  // The rows or columns of the input that a window covers, and how often the last one is repeated.
  struct Span {
    int64_t first, end, repeats;

    ZEM_ALWAYS_INLINE Span(const PoolAxis& axis, int64_t index, int size) {
      const int64_t start = index * axis.stride - axis.pad, stop = start + axis.kernel;
      first = start < 0 ? 0 : start;
      end = stop < size ? stop : size;
      // Where there is a border, it is the border that is repeated.
      const bool repeated = axis.bordered - axis.pad == size && stop > size && size > 0;
      repeats = repeated ? stop - (start > size ? start : size) : 0;
    }
  };

  // kPixels windows, which lie `step` apart.
  template <bool kAverage, int kPixels>
  ZEM_ALWAYS_INLINE static void PoolWindows(const float* block, Image in, Span down, Span across,
                                            int64_t step, float area, float* to, Ints used) {
    V sums[kPixels];
#pragma GCC unroll 8
    for (int p = 0; p < kPixels; ++p) sums[p] = I::Set(kAverage ? 0 : -FLT_MAX);
    const auto along = [&](Span span, int size, auto work) {
      for (int64_t i = span.first; i < span.end; ++i) work(i);
      if (kPixels == 1) {
        for (int64_t i = 0; i < span.repeats; ++i) work(size - 1);
      }
    };
    along(down, in.h, [&](int64_t y) {
      // Rows are added up on their own: one sum over a large plane would lose its digits.
      V row[kPixels] = {};
      along(across, in.w, [&](int64_t x) {
        const float* from = block + y * in.row_stride() + x * L;
#pragma GCC unroll 8
        for (int p = 0; p < kPixels; ++p) {
          const V value = I::Load(from + p * step);
          kAverage ? row[p] += value : sums[p] = I::Max(value, sums[p]);
        }
      });
      if (!kAverage) return;
#pragma GCC unroll 8
      for (int p = 0; p < kPixels; ++p) sums[p] += row[p];
    });
#pragma GCC unroll 8
    for (int p = 0; p < kPixels; ++p) {
      StoreUsed<I>(to + p * L, kAverage ? sums[p] / area : sums[p], used);
    }
  }

  template <bool kAverage>
  [[gnu::flatten]] static void Pool(Image input, Image output, Band rows, const PoolAxis& down_axis,
                                    const PoolAxis& across_axis) {
    constexpr int kPixels = 6;
    // Copies: a store of floats might change whatever is reached through a reference.
    const BlockedImage<L> in = input, out = output;
    const PoolAxis axis = across_axis;
    const float area = float(down_axis.kernel) * axis.kernel;
    const int64_t step = int64_t{axis.stride} * L;
    const Band inside = WindowsInside(out.w, in.w, axis.kernel, axis.stride, axis.pad);
    ForBlocks(out, [&](int b, int block, Ints used) {
      const float* from = in.at(b, block);
      for (int y = rows.first; y < rows.end; ++y) {
        const Span down(down_axis, y, in.h);
        const bool in_runs = down.repeats == 0 && inside.size() >= kPixels;
        float* to = out.at(b, block, y);
        for (int64_t x = 0; x < out.w;) {
          if (in_runs && x >= inside.first && x < inside.end) {
            if (x + kPixels > inside.end) x = inside.end - kPixels;
            PoolWindows<kAverage, kPixels>(from, in, down, Span(axis, x, in.w), step, area,
                                           to + x * L, used);
            x += kPixels;
          } else {
            PoolWindows<kAverage, 1>(from, in, down, Span(axis, x, in.w), step, area, to + x * L,
                                     used);
            ++x;
          }
        }
      }
    });
  }

  [[gnu::flatten]] static void Nearest(Image in, Image out, Band rows, int stride_h, int stride_w) {
    ForBlocks(out, [&](int b, int block, Ints used) {
      for (int y = rows.first; y < rows.end; ++y) {
        const float* from = in.at(b, block, y / stride_h);
        float* to = out.at(b, block, y);
        const auto widen = [&](int times) {
          for (int x = 0, w = in.w; x < w; ++x, from += L) {
            const V pixel = I::Load(from);
            for (int i = 0; i < times; ++i, to += L) StoreUsed<I>(to, pixel, used);
          }
        };
        stride_w == 2 ? widen(2) : widen(stride_w);
      }
    });
  }

  [[gnu::flatten]] static void Bilinear(Image in, Image out, Band rows, const Between* down,
                                        const Between* across, float* scratch) {
    const int width = out.w;
    const int64_t size = out.row_stride(), whole = size / Wide::kLanes * Wide::kLanes;
    ForBlocks(out, [&](int b, int block, Ints used) {
      // Output rows that follow each other mostly lie between the same two input rows.
      int held[2] = {-1, -1};
      const auto widened = [&](int y) {
        float* row = scratch + y % 2 * size;
        if (held[y % 2] == y) return row;
        held[y % 2] = y;
        const float* from = in.at(b, block, y);
        for (int64_t x = 0; x < width; ++x) {
          const V part = I::Set(across[x].part);
          StoreUsed<I>(row + x * L,
                       part * I::Load(from + int64_t{across[x].second} * L) +
                           (1.0f - part) * I::Load(from + int64_t{across[x].first} * L),
                       used);
        }
        return row;
      };
      for (int y = rows.first; y < rows.end; ++y) {
        const float* upper = widened(down[y].first);
        const float* lower = widened(down[y].second);
        const float part = down[y].part;
        float* to = out.at(b, block, y);
        const auto mix = [&]<class W>(W, int64_t i) {
          W::Store(to + i, W::Load(lower + i) * part + W::Load(upper + i) * (1 - part));
        };
#pragma GCC unroll 2
        for (int64_t i = 0; i < whole; i += Wide::kLanes) mix(Wide(), i);
        if (Wide::kLanes > L && whole < size) mix(I(), whole);
      }
    });
  }

  static void Move(const float* from, int64_t from_stride, int from_first, float* to,
                   int64_t to_stride, int to_first, int channels, int64_t pixels) {
    MoveChannels<L, float>({from, from_stride, from_first}, {to, to_stride, to_first}, channels,
                           pixels);
  }
};

}  // namespace
}  // namespace zem
