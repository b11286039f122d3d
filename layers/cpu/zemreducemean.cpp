/*
 * Averages a blob over its channels, height, width, or height and width together. ReadParams turns
 * the axes into three flags, from which GetOutputblobDimension sets the averaged extents to 1 and
 * Compute builds the windows.
 */
#include "zem/layers/cpu/zemreducemean.h"

#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLayer";

}  // namespace

ZEMErrorCode_ ZEMReduceMean::ReadParams(ParamReader& reader) {
  // Text parameters are accepted without a look at the axes, so the flags keep the values they
  // had.
  if (reader.is_text()) return ZEM_OK;
  constexpr char kAxes[] = "axes";
  if (!reader.Has(kAxes)) return ZEM_PARAM_FAILED;
  // These four lists are the ones looked for. If none is found, all flags are false and the layer
  // is refused.
  const bool over_planes = reader.HasList(kAxes, {2, 3});
  over_channels_ = reader.HasList(kAxes, {1});
  over_height_ = over_planes || reader.HasList(kAxes, {2});
  over_width_ = over_planes || reader.HasList(kAxes, {3});
  return over_channels_ || over_height_ || over_width_ ? ZEM_OK : ZEM_NOT_SUPPORTED;
}

LogPlace ZEMReduceMean::log_place() const { return kTag; }

ZEMErrorCode_ ZEMReduceMean::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                    const Tensors& inputs) {
  const ZEMBlobDimension_ input = inputs[0]->dim();
  dim = {input.n, over_channels_ ? 1 : input.c, over_height_ ? 1 : input.h,
         over_width_ ? 1 : input.w};
  return ZEM_OK;
}

void ZEMReduceMean::Compute(const std::vector<ZEMBuffFp32Proxy>& inputs,
                            const ZEMBuffFp32Proxy& out) {
  const ZEMBuffFp32Proxy& in = inputs[0];
  // A window spans the input along averaged axes and 1 along the others. For {1, 3, 4, 5} averaged
  // over height, it is 4 rows high and the grid has 3 rows of 5; each grid row starts a whole
  // plane further, as a channel yields one row. Where height stays, the step is one row.
  const Window window = {.c = over_channels_ ? in.c : 1,
                         .h = over_height_ ? in.h : 1,
                         .w = over_width_ ? in.w : 1,
                         .plane = in.plane_stride,
                         .row = in.row_stride};
  // The rows of all channels follow each other.
  const WindowGrid grid = {.h = static_cast<int>(int64_t{out.c} * out.h),
                           .w = out.w,
                           .src_row = over_height_ ? in.plane_stride : in.row_stride,
                           .dst_row = out.row_stride};
  for (int b = 0; b < out.n; ++b) {
    AverageWindows(window, grid, in.plane(b, 0), out.plane(b, 0));
  }
}

}  // namespace zem
