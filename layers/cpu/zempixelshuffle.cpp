/*
 * Trades channels for resolution: every group_ * group_ input planes are interleaved into one
 * larger plane. Measure refuses a channel count that this block does not divide, so Move can
 * divide without a remainder.
 */
#include "zem/layers/cpu/zempixelshuffle.h"

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPixelShuffle";

}  // namespace

ZEMErrorCode_ ZEMPixelShuffle::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(1, kTag, "the param_tokens.size() is %d").Int("group", group_, 1);
  if (!reader.is_text()) reader.OptionalText("platform", platform_);
  return reader.code();
}

LogPlace ZEMPixelShuffle::log_place() const { return kTag; }

ZEMErrorCode_ ZEMPixelShuffle::Measure(const Extents& in, Extents& out) const {
  const auto [n, c, h, w] = in;
  const int64_t block = int64_t{group_} * group_;
  if (group_ < 1 || c % block != 0) return ZEM_FAILED;
  // With group_ at 2, 12 channels of 3x5 become 3 channels of 6x10.
  out = {n, c / block, h * group_, w * group_};
  return ZEM_OK;
}

// The two loops over r are the row and column inside an output block. With r at 2, row 1 and
// column 0 of a block come from plane 2 of its four.
void ZEMPixelShuffle::Move(const Planes& in, const Planes& out) const {
  const auto [n, c, h, w] = in.extents;
  const int64_t r = group_;
  const int64_t plane = in.strides[kChannel];
  const int64_t out_row = out.strides[kHeight];
  // The planes of all batches follow each other.
  CopyElements({n * c / (r * r), h, r, r, w}, out,
               {out.strides[kChannel], r * out_row, out_row, 1, r}, in,
               {r * r * plane, in.strides[kHeight], r * plane, plane, 1});
}

}  // namespace zem
