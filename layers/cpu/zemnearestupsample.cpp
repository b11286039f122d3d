/*
 * Enlarges each plane by whole factors, repeating every element stride_w_ times across and
 * stride_h_ times down. Measure multiplies height and width by the factors, and Move fills the
 * planes that result.
 */
#include "zem/layers/cpu/zemnearestupsample.h"

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMNearestUpsample";

}  // namespace

ZEMErrorCode_ ZEMNearestUpsample::ReadParams(ParamReader& reader) {
  return reader.ExpectTokens(1, kTag)
      .IntPair("stride", "stride_h", stride_h_, "stride_w", stride_w_, 1)
      .code();
}

LogPlace ZEMNearestUpsample::log_place() const { return kTag; }

ZEMErrorCode_ ZEMNearestUpsample::Measure(const Extents& in, Extents& out) const {
  const auto [n, c, h, w] = in;
  out = {n, c, h * stride_h_, w * stride_w_};
  return ZEM_OK;
}

void ZEMNearestUpsample::Move(const Planes& in, const Planes& out) const {
  const auto [n, c, h, w] = in.extents;
  const int64_t plane = out.strides[kChannel];
  const int64_t row = out.strides[kHeight];
  // A row is widened once and then copied. The planes of all batches follow each other.
  CopyElements({1, n * c, h, stride_w_, w}, out, {0, plane, stride_h_ * row, 1, stride_w_}, in,
               {0, in.strides[kChannel], in.strides[kHeight], 0, 1});
  // Copies the first row of each group to the others. With stride_h_ at 3, row 0 supplies rows 1
  // and 2, and row 3 supplies rows 4 and 5. With 1 the count is 0 and nothing is copied.
  CopyElements({1, n * c, h, stride_h_ - 1, w * stride_w_},
               out.Part(kHeight, 1, out.extents[kHeight] - 1), {0, plane, stride_h_ * row, row, 1},
               out, {0, plane, stride_h_ * row, 0, 1});
}

}  // namespace zem
