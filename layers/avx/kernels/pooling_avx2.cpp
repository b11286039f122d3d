/*
 * Pools float planes by maximum or average, and pixels of 8-bit codes by maximum. For float
 * windows, PoolWindows picks a loop for the stride and kernel width; WindowRows then fills scratch
 * rows with Down and combines their columns into output rows. Whole planes and 8-bit pixels need
 * no scratch and have loops of their own, PoolPlanes and PoolCodes. Maxima and Averages offer the
 * same operations, so the float loops are written once for both. A caller sizes the scratch with
 * PoolingScratch, and calls that run at the same time need separate scratch, since each overwrites
 * its own.
 */
#include <cstring>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/avx/kernels/pooling.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/counts.h"
#include "layers/avx/kernels/vector8.h"

// Windows are pooled in two steps: down their rows into a scratch row that also holds the border,
// then across that row. Overlapping windows share the first step, and nothing is copied.
namespace zem {
namespace {

using I = Vector8<false>;
using View = const ZEMBuffFp32Proxy&;

// Scratch rows that are filled before the first is read: a load that straddles two recent stores
// waits until they have reached the cache.
constexpr int kRowsAtOnce = 8;

// Rounds up to whole vectors: 0 stays 0, 1 becomes 8 and 9 becomes 16.
ZEM_ALWAYS_INLINE int64_t Padded(int64_t floats) { return (floats + 7) / 8 * 8; }

struct Maxima {
  static constexpr float kBorder = -FLT_MAX;

  // Add turns away a NaN only in its second argument; one that had become `largest` would stay. So
  // the first vector is compared with the border too.
  ZEM_ALWAYS_INLINE static __m256 Start(__m256 v) { return Add(I::Set(kBorder), v); }
  // In this order NaN never wins.
  ZEM_ALWAYS_INLINE static __m256 Add(__m256 largest, __m256 v) { return I::Max(v, largest); }
  ZEM_ALWAYS_INLINE static __m256 Finish(__m256 largest, float) { return largest; }
};

struct Averages {
  static constexpr float kBorder = 0;

  ZEM_ALWAYS_INLINE static __m256 Start(__m256 v) { return v; }
  ZEM_ALWAYS_INLINE static __m256 Add(__m256 sum, __m256 v) { return sum + v; }
  // `count` is the size of the full window, even where part of it lies in the border: a 2 x 2
  // window with a single 8 inside the input gives 2.
  ZEM_ALWAYS_INLINE static __m256 Finish(__m256 sum, float count) { return sum / count; }
};

// The input's columns begin on a whole vector. Lanes behind the last output read up to 15 floats
// behind the last window.
int64_t ScratchRow(const PoolingKernelParam& param, int left, int in_width, int out_width) {
  // `reach` is where the last window ends, counted from the input's first column. With left 1, 10
  // columns in and out, kernel 3 and stride 1 it is 9 + 3 - 1 = 11, so the row takes 8 + 32 = 40
  // floats.
  const int64_t reach = int64_t{out_width - 1} * param.stride_w + param.kernel_w - left;
  return Padded(left) + Padded(Max(in_width, reach + 16));
}

template <class Kind>
class WindowRows {
 public:
  // The last vector of an input row begins at (w - 1) / 8 * 8 and so holds one to eight real
  // columns, never none: for w = 10 it begins at 8 with two, for w = 16 at 8 with all eight.
  WindowRows(const PoolingKernelParam& param, const PoolingBorders& borders, View in, View out)
      : param_(param),
        borders_(borders),
        in_(in),
        out_(out),
        count_(static_cast<float>(int64_t{param.kernel_w} * param.kernel_h)),
        within_(_mm256_castsi256_ps(I::Within((in.w - 1) / 8 * 8, in.w))) {}

  // across(from, to) makes an output row of a scratch row.
  template <class Across>
  void Pool(Band rows, float* scratch, Across across) const {
    const int64_t stride = ScratchRow(param_, borders_.left, in_.w, out_.w);
    // One fill serves all planes: Down writes only the input's columns, with the border in its
    // spare lanes, so the floats to the left and further right keep this value unless the last
    // column is repeated over them.
    for (int64_t i = 0; i < kRowsAtOnce * stride; i += 8)
      I::Store(scratch + i, I::Set(Kind::kBorder));
    float* const columns = scratch + Padded(borders_.left);
    const int64_t room = stride - Padded(borders_.left);
    for (int64_t plane = 0; plane < int64_t{out_.n} * out_.c; ++plane) {
      const float* from = in_.data + plane * in_.plane_stride;
      float* to = out_.data + plane * out_.plane_stride;
      for (int64_t y = rows.first; y < rows.end; y += kRowsAtOnce) {
        const int64_t count = Min(kRowsAtOnce, rows.end - y);
        for (int i = 0; i < count; ++i) Down(from, y + i, columns + i * stride);
        if (borders_.repeats_column) {
          for (int i = 0; i < count; ++i) RepeatLastColumn(columns + i * stride, room);
        }
        for (int i = 0; i < count; ++i) {
          // Steps back over the left border, so that the first window begins there, while Down's
          // stores still begin on a whole vector.
          across(columns + i * stride - borders_.left, to + (y + i) * out_.row_stride);
        }
      }
    }
  }

  // Windows one column wide and one apart are complete after the first step.
  void PoolColumns(Band rows) const {
    for (int64_t plane = 0; plane < int64_t{out_.n} * out_.c; ++plane) {
      for (int64_t y = rows.first; y < rows.end; ++y) {
        // Down writes straight into the output and has to finish the values itself, as no second
        // step follows to divide an average.
        Down<true>(in_.data + plane * in_.plane_stride, y,
                   out_.data + plane * out_.plane_stride + y * out_.row_stride);
      }
    }
  }

  // kStride and kKernel are 0 where the parameters tell.
  template <int kStride, int kKernel>
  void PoolWith(Band rows, float* scratch) const {
    const int kernel = kKernel ? kKernel : param_.kernel_w;
    const int stride = kStride ? kStride : param_.stride_w;
    Pool(rows, scratch, [=, width = out_.w, count = count_](const float* from, float* to) {
      // Writes whole vectors, so an output row needs room up to the next multiple of 8.
      for (int64_t x = 0; x < width; x += 8) {
        const float* first = from + x * stride;
        const auto column = [&](int k) {
          if constexpr (kStride == 1) {
            return I::Load(first + k);
          } else if constexpr (kStride == 2) {  // in order only at the end
            // Column k of eight windows lies in every other float from first + k. For k = 3 the
            // loads begin at first + 2 and the odd lanes are taken. The shuffle works within
            // halves and gives windows 0 1 4 5 2 3 6 7; as every column has that same order, lanes
            // still match while they are combined.
            const float* pair = first + k / 2 * 2;
            return k % 2 ? I::Shuffle<0xdd>(I::Load(pair), I::Load(pair + 8))
                         : I::Shuffle<0x88>(I::Load(pair), I::Load(pair + 8));
          } else {  // spare lanes repeat the last window
            // With a width of 10 and x = 8, lanes 2 to 7 repeat window 9. Without the limit, a
            // large stride would carry them far beyond the 16 floats that ScratchRow adds.
            const auto at = [&](int lane) { return first[Min(lane, width - 1 - x) * stride + k]; };
            return _mm256_setr_ps(at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7));
          }
        };
        // Taken without Start: for maxima, Down has already kept every NaN out of the scratch row.
        __m256 v = column(0);
#pragma GCC unroll 2
        for (int k = 1; k < kernel; ++k) v = Kind::Add(v, column(k));
        I::Store(to + x, Kind::Finish(kStride == 2 ? I::InOrder(v) : v, count));
      }
    });
  }

 private:
  // The rows under output row y, column by column. The border adds nothing, so it is left out.
  template <bool kFinish = false>
  ZEM_ALWAYS_INLINE void Down(const float* plane, int64_t y, float* to) const {
    // For stride 2, border 1 and kernel 3, output row 0 has top = -1 and covers input rows 0 and 1
    // only.
    const int64_t top = y * param_.stride_h - borders_.top;
    const int64_t first = Max(top, 0);
    // A repeated last row is not cut off: with 10 rows, top 9 and kernel 3 the window takes row 9
    // three times, which matters for averages. Otherwise the end is clipped and row 9 counts once.
    const int64_t end =
        borders_.repeats_row ? top + param_.kernel_h : Min(top + param_.kernel_h, in_.h);
    const auto row = [=, last = in_.h - 1, stride = in_.row_stride](int64_t i) {
      return plane + Min(i, last) * stride;
    };
    const auto fill = [&](auto value) {
      const int64_t last = (in_.w - 1) / 8 * 8;
      const float count = count_;
      const auto store = [&](int64_t x, __m256 v) {
        I::Store(to + x, kFinish ? Kind::Finish(v, count) : v);
      };
      for (int64_t x = 0; x < last; x += 8) store(x, value(x));
      // The padding of an input row may hold anything, so its lanes become border before they can
      // enter a window.
      store(last, _mm256_blendv_ps(I::Set(Kind::kBorder), value(last), within_));
    };
    // All three are formed even for shorter windows; the limit in `row` keeps them inside the
    // plane.
    const float *a = row(first), *b = row(first + 1), *c = row(first + 2);
    const auto two = [=](int64_t x) {
      return Kind::Add(Kind::Start(I::Load(a + x)), I::Load(b + x));
    };
    // Windows of two or three rows get loops without an inner one over rows; the rest, including
    // those clipped to one row or none, take the general loop below.
    if (end - first == 2) return fill(two);
    if (end - first == 3) return fill([=](int64_t x) { return Kind::Add(two(x), I::Load(c + x)); });
    fill([=](int64_t x) {
      // A window without any input row leaves this border as its result.
      __m256 v = I::Set(Kind::kBorder);
      for (int64_t i = first; i < end; ++i) v = Kind::Add(v, I::Load(row(i) + x));
      return v;
    });
  }

  // Has to follow Down, which leaves the border behind the last column. For 10 columns the blend
  // replaces 10 to 15, and the loop fills the rest of the scratch row from 16 on.
  ZEM_ALWAYS_INLINE void RepeatLastColumn(float* row, int64_t room) const {
    const __m256 edge = I::Set(row[in_.w - 1]);
    const int64_t last = (in_.w - 1) / 8 * 8;
    I::Store(row + last, _mm256_blendv_ps(edge, I::Load(row + last), within_));
    for (int64_t x = last + 8; x < room; x += 8) I::Store(row + x, edge);
  }

  const PoolingKernelParam param_;
  const PoolingBorders borders_;
  const ZEMBuffFp32Proxy in_, out_;
  const float count_;    // of a window's elements
  const __m256 within_;  // the lanes of an input row's last vector that are no padding
};

template <class Kind>
void PoolWindows(const PoolingKernelParam& param, const PoolingBorders& borders, View in, View out,
                 Band rows, float* scratch) {
  const WindowRows<Kind> windows(param, borders, in, out);
  const int kernel = param.kernel_w;
  if (param.stride_w == 1) {
    // With equal widths, windows of one column at stride 1 map each column to itself, so the
    // scratch rows can be skipped.
    if (kernel == 1 && in.w == out.w) return windows.PoolColumns(rows);
    if (kernel == 3) return windows.template PoolWith<1, 3>(rows, scratch);
    return windows.template PoolWith<1, 0>(rows, scratch);
  }
  // From stride 3 on, the lanes are gathered one by one; strides 1 and 2 can use whole loads.
  if (param.stride_w > 2) return windows.template PoolWith<0, 0>(rows, scratch);
  if (kernel == 2) return windows.template PoolWith<2, 2>(rows, scratch);
  if (kernel == 3) return windows.template PoolWith<2, 3>(rows, scratch);
  windows.template PoolWith<2, 0>(rows, scratch);
}

template <class Kind>
void PoolPlanes(View in, View out) {
  // Planes without padding are read as one long row, which leaves at most one tail in a plane.
  const bool dense = in.w == in.row_stride;
  const int height = dense ? 1 : in.h;
  const int64_t width = dense ? int64_t{in.h} * in.w : in.w;
  const __m256 border = I::Set(Kind::kBorder);
  const __m256 within = _mm256_castsi256_ps(I::Within(0, width % 8));
  for (int64_t plane = 0; plane < int64_t{in.n} * in.c; ++plane) {
    const float* row = in.data + plane * in.plane_stride;
    // `a` and `b` take whole vectors in turn, so that they do not wait for each other; `c` takes
    // the tails.
    __m256 a = border, b = border, c = border;
    for (int y = 0; y < height; ++y, row += in.row_stride) {
      int64_t x = 0;
      for (; x + 16 <= width; x += 16) {
        a = Kind::Add(a, I::Load(row + x));
        b = Kind::Add(b, I::Load(row + x + 8));
      }
      if (x + 8 <= width) a = Kind::Add(a, I::Load(row + x)), x += 8;
      // The spare lanes get the border, which changes neither a sum nor a maximum.
      if (x < width) c = Kind::Add(c, _mm256_blendv_ps(border, I::Load(row + x), within));
    }
    a = Kind::Add(Kind::Add(a, b), c);
    // Three folds combine the halves, then the pairs, then the neighbours, after which lane 0
    // covers all eight.
    a = Kind::Add(a, I::HighLow(a, a));
    a = Kind::Add(a, I::Shuffle<0x4e>(a, a));
    a = Kind::Add(a, I::Shuffle<0xb1>(a, a));
    out.data[plane * out.plane_stride] = Kind::Finish(a, static_cast<float>(height * width))[0];
  }
}

// So many codes of a pixel in one register.
template <int kBytes>
ZEM_ALWAYS_INLINE auto LoadCodes(const uint8_t* from) {
  using Codes16 = uint8_t __attribute__((vector_size(16)));
  using Codes32 = uint8_t __attribute__((vector_size(32)));
  // Pieces of 8 and 4 bytes also sit in a 16-byte register, with zeros above them.
  if constexpr (kBytes == 32)
    return Codes32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)));
  else if constexpr (kBytes == 16)
    return Codes16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
  else if constexpr (kBytes == 8)
    return Codes16(_mm_loadu_si64(from));
  else
    return Codes16(_mm_loadu_si32(from));
}

// A pixel has at least kBytes; its last piece overlaps the one before.
template <int kBytes>
void PoolCodes(const PoolingKernelParam param, const ZEMBuffNhwc4UInt8Proxy in,
               const ZEMBuffNhwc4UInt8Proxy out, int64_t left, int64_t top, Band rows) {
  // The output's pixel stride also steps through the input, so both need the same one.
  const int64_t pixel = out.pixel_stride;
  for (int b = 0; b < out.n; ++b) {
    for (int64_t y = rows.first; y < rows.end; ++y) {
      const int64_t y0 = y * param.stride_h - top;
      // Clips the window to the input: y0 = -1 with kernel 3 leaves rows 0 and 1. Once y0 reaches
      // in.h the height is 0 or less, the loops read nothing, and the maximum stays 0.
      const int64_t height = Min(y0 + param.kernel_h, in.h) - Max(y0, 0);
      uint8_t* to = out.data + b * out.batch_stride + y * out.row_stride;
      for (int64_t x = 0; x < out.w; ++x, to += pixel) {
        const int64_t x0 = x * param.stride_w - left;
        const int64_t width = Min(x0 + param.kernel_w, in.w) - Max(x0, 0);
        const int64_t window =
            b * in.batch_stride + Max(y0, 0) * in.row_stride + Max(x0, 0) * pixel;
        for (int64_t piece = 0; piece < pixel; piece += kBytes) {
          // A pixel of 12 bytes in pieces of 8 is read at 0 and then at 4, not at 8, which would
          // run into the next pixel. Bytes 4 to 7 are computed twice with the same result.
          const int64_t at = Min(piece, pixel - kBytes);
          decltype(LoadCodes<kBytes>(to)) largest = {};
          for (int64_t i = 0; i < height; ++i) {
            for (int64_t k = 0; k < width; ++k) {
              const auto codes =
                  LoadCodes<kBytes>(in.data + window + i * in.row_stride + k * pixel + at);
              // The comparison and the choice work on each unsigned byte separately.
              largest = largest > codes ? largest : codes;
            }
          }
          // Copies only the piece, since the register can be wider than kBytes.
          std::memcpy(to + at, &largest, kBytes);
        }
      }
    }
  }
}

}  // namespace

int64_t PoolingScratch(const PoolingKernelParam& param, const PoolingBorders& borders,
                       const ZEMBuffProxy& in, const ZEMBuffProxy& out) {
  // Pool spaces its rows by the same ScratchRow, so the size and the layout have to change
  // together.
  return kRowsAtOnce * ScratchRow(param, borders.left, in.w, out.w);
}

void PoolingCommonKernelAVX(const PoolingKernelParam& param, const PoolingBorders& borders, View in,
                            View out, Band rows, float* scratch) {
  (param.average ? PoolWindows<Averages> : PoolWindows<Maxima>)(param, borders, in, out, rows,
                                                                scratch);
}

void PoolingGlobalKernelAVX(bool average, View in, View out) {
  (average ? PoolPlanes<Averages> : PoolPlanes<Maxima>)(in, out);
}

void MaxPoolNhwc4UInt8AVX2(const PoolingKernelParam& param, const ZEMBuffNhwc4UInt8Proxy& in,
                           const ZEMBuffNhwc4UInt8Proxy& out, int64_t left, int64_t top,
                           Band rows) {
  // Takes the widest piece that fits into a pixel: 20 bytes go as two pieces of 16, at 0 and 4. A
  // pixel needs at least 4 bytes, or the last piece would begin before it.
  if (out.pixel_stride >= 32) return PoolCodes<32>(param, in, out, left, top, rows);
  if (out.pixel_stride >= 16) return PoolCodes<16>(param, in, out, left, top, rows);
  if (out.pixel_stride >= 8) return PoolCodes<8>(param, in, out, left, top, rows);
  PoolCodes<4>(param, in, out, left, top, rows);
}

}  // namespace zem
