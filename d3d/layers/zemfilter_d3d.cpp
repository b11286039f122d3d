/*
 * Filters an image by a kernel of weights: Filter hands the first channel of each row to
 * FilterRows, and UploadWeights supplies the weights, as halves in FP16.
 */
#include "d3d/layers/zemfilter_d3d.h"

#include <climits>

#include "core/data_converters.h"
#include "d3d/layers/filter_program.h"

namespace zem {
namespace {

void Filter(ProgramPass& pass) {
  const int w = pass.x.size();
  float* spare = pass.Scratch(4 * w);
  FilterRows(pass, [&](int y, float* row) {
    TexelsToRows(pass.bound.t[0].Read(y, 0, 4 * w, spare), w, 1, row, w);
  });
}

}  // namespace

constinit const ShaderTable filter_rgba_shader_info = {{{"forword", kEffect<Filter>}}};

ZEMErrorCode_ DeviceParamFilter::UploadWeights(ZEMRTResourceD3D& rt, const FilterTaps& taps,
                                               ZEMDataType_ type) {
  // Released first, so that a failure leaves no old weights.
  weights.Release();
  if (!taps.weights) return ZEM_FAILED;
  // In 64 bits, as 65536 x 65536 would overflow an int.
  const int64_t count = int64_t{taps.kernel_w} * taps.kernel_h;
  if (count > INT_MAX) return ZEM_FAILED;
  const void* values = taps.weights;
  // Outside the branch because values points into it until Fit.
  std::vector<uint16_t> halves;
  if (type == ZEM_D3D_FP16) {
    halves.resize(count);
    FloatToHalfArray(taps.weights, halves.data(), static_cast<int>(count));
    values = halves.data();
  }
  return weights.Fit(rt.device(), count, type, "ZEM", values) ? ZEM_OK : ZEM_FAILED;
}

}  // namespace zem
