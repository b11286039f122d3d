/*
 * Samples the first input at places that the second one shifts. CheckInputs asks for a flow with
 * two channels that covers the image, and Compute turns flow values into positions.
 */
#include "zem/layers/cpu/zemwarp.h"

#include "layers/cpu/sample_image.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMWarp";
constexpr double kWhole = 0.9999;  // of a pixel, as far as rounding allows

}  // namespace

LogPlace ZEMWarp::log_place() const { return kTag; }

ZEMErrorCode_ ZEMWarp::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ image = inputs[0]->dim();
  const ZEMBlobDimension_ flow = inputs[1]->dim();
  if (flow.c >= 2 && flow.n >= image.n && flow.h >= image.h && flow.w >= image.w) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "the flow [%d,%d,%d,%d] does not fit the image [%d,%d,%d,%d]", flow.n,
          flow.c, flow.h, flow.w, image.n, image.c, image.h, image.w);
  return ZEM_FAILED;
}

void ZEMWarp::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  // A flow value is an offset in pixels from the output's own index: 1.5 at index 10 samples
  // position 11.5.
  SampleImage(in[0], in[1], out, kWhole, [](float value, int index, int) { return index + value; });
}

}  // namespace zem
