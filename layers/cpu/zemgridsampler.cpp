/*
 * Samples the first input at the positions given by the second. The grid may be smaller than the
 * output, which is then zeroed beforehand so that the part without positions holds 0.
 */
#include "zem/layers/cpu/zemgridsampler.h"

#include <algorithm>

#include "layers/cpu/sample_image.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMGridSampler";

}  // namespace

LogPlace ZEMGridSampler::log_place() const { return kTag; }

ZEMErrorCode_ ZEMGridSampler::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ image = inputs[0]->dim();
  const ZEMBlobDimension_ grid = inputs[1]->dim();
  if (grid.c >= 2 && grid.n >= image.n && grid.h <= image.h && grid.w <= image.w) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "the grid [%d,%d,%d,%d] does not fit the image [%d,%d,%d,%d]",
             grid.n, grid.c, grid.h, grid.w, image.n, image.c, image.h, image.w);
  return ZEM_FAILED;
}

void ZEMGridSampler::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  const ZEMBuffFp32Proxy& grid = in[1];
  if (grid.h < out.h || grid.w < out.w) std::fill_n(out.data, out.n * out.batch_stride, 0.0f);
  // Grid values from -1 to 1 span the picture from edge to edge: for size 4, -1 gives -0.5, 0
  // gives 1.5 and 1 gives 3.5.
  SampleImage(in[0], grid, out, 0,
              [](float value, int, int size) { return ((value + 1) * size - 1) * 0.5f; });
}

}  // namespace zem
