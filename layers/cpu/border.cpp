// Makes tensors with a border added or cut off. The Create functions go through Build, which sizes
// and generates the destination, opens both buffers and calls a fill function with views of them.
// Constant, replicated and reflected borders are made row by row through MakeRows, the last two by
// mapping a border place to a source place. Cutting is one box copy. FillFromStream instead takes
// the border from a cache that the caller keeps between calls, so those calls must come in stream
// order.
#define ZEM_LOG_FILE "zempadding"

#include "layers/cpu/border.h"

#include <algorithm>
#include <climits>
#include <type_traits>

#include "core/bands.h"
#include "core/strided_copy.h"
#include "net/open_buffs.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPadding";

using TensorPtr = std::shared_ptr<ZEMTensor>;

struct Border {
  int top;
  int left;
  int bottom;
  int right;
};

// Gives the destination `sign` times the border more than the source has and, unless shape_only,
// calls fill(source view, destination view). A generic one serves both element types.
template <typename Fill>
ZEMErrorCode_ Build(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only, ZEMTensor& source,
                    ZEMTensor& destination, const Border& border, int sign, ZEMDataType_ type,
                    Fill fill) {
  // In 64 bits, so that large borders can't overflow before the test below. A width of 5 with
  // borders 2 and 1 becomes 8, or 2 when they are cut.
  const int64_t w = source.w() + sign * (static_cast<int64_t>(border.left) + border.right);
  const int64_t h = source.h() + sign * (static_cast<int64_t>(border.top) + border.bottom);
  const bool negative = std::min({border.top, border.left, border.bottom, border.right}) < 0;
  const bool nothing_left = sign < 0 && std::min(w, h) < 1;
  // Tested before the destination is touched, so a refusal here leaves it as it was.
  if (negative || nothing_left || std::max(w, h) > INT_MAX) return ZEM_FAILED;
  destination.SetDimension(source.n(), static_cast<int>(w), static_cast<int>(h), source.c());
  ZEMErrorCode_ code = destination.GenerateData(rt, type, false, false);
  // For shapes alone the destination is set up but no buffer is opened and `fill` isn't called.
  if (code != ZEM_OK || shape_only) return code;

  std::shared_ptr<ZEMBuff> from;
  std::shared_ptr<ZEMBuff> to;
  code = OpenBuffs(type, source, destination, from, to, kTag);
  if (code != ZEM_OK) return code;
  // A fill that takes floats only wouldn't compile with int8 views, so this branch drops out for
  // it.
  if constexpr (std::is_invocable_v<Fill, ZEMBuffInt8Proxy, ZEMBuffInt8Proxy>) {
    if (type == ZEM_INT8) {
      ZEMBuffInt8Proxy in;
      ZEMBuffInt8Proxy out;
      FillBuffInt8Proxy(*from, in);
      FillBuffInt8Proxy(*to, out);
      return fill(in, out);
    }
  }
  return fill(Fp32View(*from), Fp32View(*to));
}

// Copies h rows of w elements in every plane.
template <class View>
void CopyBox(const View& from, int from_y, int from_x, const View& to, int to_y, int to_x, int h,
             int w) {
  StridedCopy({from.n, from.c, h, w, 1}, to.data + to_y * to.row_stride + to_x,
              {to.batch_stride, to.plane_stride, to.row_stride, 1, 1},
              from.data + from_y * from.row_stride + from_x,
              {from.batch_stride, from.plane_stride, from.row_stride, 1, 1});
}

// make(plane, y, row) for every row of `to`, on up to `threads` threads. `plane` is the source's.
template <class View, typename Make>
void MakeRows(ZEMRTResource& rt, int threads, const View& from, const View& to, Make make) {
  // Estimates the work as vectors of 8 floats, from which BandsFor decides how many threads are
  // worth using.
  const double vectors = to.n * to.batch_stride / 8.0;
  // A band covers the same rows in all planes, so no two threads write the same row.
  ForRows(rt, BandsFor(vectors, threads, kLeastLightWork), to.h, [&](Band rows, int) {
    for (int b = 0; b < to.n; ++b) {
      for (int ch = 0; ch < to.c; ++ch) {
        const auto* plane = from.data + b * from.batch_stride + ch * from.plane_stride;
        auto* row =
            to.data + b * to.batch_stride + ch * to.plane_stride + rows.first * to.row_stride;
        for (int y = rows.first; y < rows.end; ++y, row += to.row_stride) make(plane, y, row);
      }
    }
  });
}

// `inside(at, first, last)` gives the place of the source whose element any place takes.
template <class View, typename Inside>
void ExtendEdges(ZEMRTResource& rt, int threads, const View& from, const View& to,
                 const Border& border, Inside inside) {
  // Places count in the destination: with left 2 and a source width of 5, the source lies at 2 to
  // 6.
  const int last_x = border.left + from.w - 1;
  const int last_y = border.top + from.h - 1;
  MakeRows(rt, threads, from, to, [&](const auto* plane, int y, auto* row) {
    // For top 2 and y 0, replicating gives place 2, source row 0, and reflecting gives place 4,
    // source row 2. Corners need no code of their own, because the row is already chosen here.
    const int source_y = inside(y, border.top, last_y) - border.top;
    // Has to come before the two loops, which read their elements from this part of the row.
    std::copy_n(plane + source_y * from.row_stride, from.w, row + border.left);
    for (int x = 0; x < border.left; ++x) row[x] = row[inside(x, border.left, last_x)];
    for (int x = last_x + 1; x < to.w; ++x) row[x] = row[inside(x, border.left, last_x)];
  });
}

}  // namespace

// The cache holds the rows, or columns, that come before the first ones of every plane.
void FillFromStream(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, int top, int left,
                    std::vector<float>& cache) {
  ZEMBuffFp32Proxy kept = out;
  // A top border keeps rows of the full output width; otherwise columns of the full output height
  // are kept.
  kept.h = top > 0 ? top : out.h;
  kept.w = top > 0 ? out.w : left;
  kept.row_stride = kept.w;
  kept.plane_stride = kept.h * kept.row_stride;
  kept.batch_stride = kept.c * kept.plane_stride;
  const size_t size = kept.n * kept.batch_stride;
  // The first call, or one whose cache size changes, starts with zeros as its history.
  if (cache.size() != size) cache.assign(size, 0);
  kept.data = cache.data();

  // The output is cleared before the input is read, so the two must not share memory. This also
  // zeroes the padding between rows and planes.
  std::fill_n(out.data, out.n * out.batch_stride, 0.0f);
  CopyBox(kept, 0, 0, out, 0, 0, kept.h, kept.w);
  // The cache is refilled from the output, not the input, so that inputs shorter than the border
  // work. With top 2 and one input row s0, the output holds c0 c1 s0, and c1 s0 are kept.
  CopyBox(in, 0, 0, out, top, left, in.h, in.w);
  // The last ones before the far border.
  CopyBox(out, top > 0 ? in.h : 0, top > 0 ? 0 : in.w, kept, 0, 0, kept.h, kept.w);
}

ZEMErrorCode_ CreateTensorWithConstValueBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               TensorPtr source, TensorPtr destination, int top,
                                               int left, int bottom, int right, float value,
                                               int threads, ZEMDataType_ type) {
  return Build(rt, shape_only, *source, *destination, {top, left, bottom, right}, 1, type,
               [&](const auto& in, const auto& out) {
                 MakeRows(*rt, threads, in, out, [&](const auto* plane, int y, auto* row) {
                   using Element = std::remove_pointer_t<decltype(row)>;
                   const auto fill = static_cast<Element>(value == 0 ? 0 : value);  // never -0
                   // Runs to the stride, not the width, so the padding behind a row gets the value
                   // too.
                   auto* const end = row + out.row_stride;
                   if (y < top || y >= top + in.h) return std::fill(row, end, fill);
                   std::fill_n(row, left, fill);
                   // With left 2, a source width of 5 and a stride of 16, a row is 2 filled, 5
                   // copied and 9 filled elements.
                   std::copy_n(plane + (y - top) * in.row_stride, in.w, row + left);
                   std::fill(row + left + in.w, end, fill);
                 });
                 return ZEM_OK;
               });
}

ZEMErrorCode_ CreateTensorWithReplicateBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                              TensorPtr source, TensorPtr destination, int top,
                                              int left, int bottom, int right, ZEMDataType_ type) {
  const Border border{top, left, bottom, right};
  return Build(
      rt, shape_only, *source, *destination, border, 1, type, [&](const auto& in, const auto& out) {
        // An empty plane has no edge to repeat, and clamp needs first <= last.
        if (std::min(in.w, in.h) < 1) return ZEM_FAILED;
        ExtendEdges(*rt, 1, in, out, border,
                    [](int at, int first, int last) { return std::clamp(at, first, last); });
        return ZEM_OK;
      });
}

ZEMErrorCode_ CreateTensorWithReflectBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                            TensorPtr source, TensorPtr destination, int top,
                                            int left, int bottom, int right, int threads,
                                            ZEMDataType_ type) {
  const Border border{top, left, bottom, right};
  return Build(rt, shape_only, *source, *destination, border, 1, type,
               [&](const auto& in, const auto& out) {
                 // The edge element isn't repeated, so a plane of width 5 can supply at most 4
                 // reflected columns.
                 if (std::max(left, right) >= in.w || std::max(top, bottom) >= in.h) {
                   ZEM_LOG(kLogError, kTag,
                           "a reflected border must be smaller than the plane, "
                           "top:%d, left:%d, bottom:%d, right:%d, h:%d, w:%d",
                           top, left, bottom, right, in.h, in.w);
                   return ZEM_FAILED;
                 }
                 ExtendEdges(*rt, threads, in, out, border, [](int at, int first, int last) {
                   // Mirrors about the nearest edge: for a source at places 2 to 6, place 0 takes
                   // 4 and place 8 takes 4 as well. Places inside map to themselves.
                   return 2 * std::clamp(at, first, last) - at;
                 });
                 return ZEM_OK;
               });
}

ZEMErrorCode_ CreateTensorWithCacheValueBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               TensorPtr source, TensorPtr destination, int top,
                                               int left, int bottom, int right,
                                               std::vector<float>& cache, int, ZEMDataType_ type) {
  // The cache holds floats, so other types are refused before the destination is changed.
  if (type != ZEM_FP32) return ZEM_NOT_SUPPORTED;
  return Build(rt, shape_only, *source, *destination, {top, left, bottom, right}, 1, type,
               [&](const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
                 // Exactly one of top and left must be positive, as the cache holds either rows or
                 // columns.
                 if ((top > 0) == (left > 0)) return ZEM_PARAM_FAILED;
                 FillFromStream(in, out, top, left, cache);
                 return ZEM_OK;
               });
}

ZEMErrorCode_ CreateTensorByCuttingBorder(std::shared_ptr<ZEMRTResource> rt, TensorPtr source,
                                          TensorPtr destination, int top, int left, int bottom,
                                          int right, ZEMDataType_ type) {
  // The sign -1 makes the destination smaller by the borders, and Build fails if less than one row
  // or column would remain.
  return Build(rt, false, *source, *destination, {top, left, bottom, right}, -1, type,
               [&](const auto& in, const auto& out) {
                 // Bottom and right matter for the size only: of 10 rows, top 2 and bottom 1 leave
                 // the 7 from row 2 on.
                 CopyBox(in, top, left, out, 0, 0, out.h, out.w);
                 return ZEM_OK;
               });
}

}  // namespace zem
