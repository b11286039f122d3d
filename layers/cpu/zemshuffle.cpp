/*
 * Interleaves the channels of equal groups without changing the blob's extents. Measure refuses
 * channel counts that don't divide evenly, which ShuffleChannels itself takes for granted.
 */
#include "zem/layers/cpu/zemshuffle.h"

#include "layers/cpu/moves.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMShuffle";

}  // namespace

ZEMErrorCode_ ZEMShuffle::ReadParams(ParamReader& reader) {
  return reader.ExpectTokens(1, kTag, "the param_tokens.size() is %d")
      .Int("group", group_, 1)
      .code();
}

LogPlace ZEMShuffle::log_place() const { return kTag; }

ZEMErrorCode_ ZEMShuffle::Measure(const Extents& in, Extents& out) const {
  // The test for group_ < 1 comes first and keeps the remainder from dividing by 0.
  if (group_ < 1 || in[kChannel] % group_ != 0) return ZEM_FAILED;
  out = in;
  return ZEM_OK;
}

void ZEMShuffle::Move(const Planes& in, const Planes& out) const {
  ShuffleChannels(in, out, group_);
}

void ShuffleChannels(const Planes& in, const Planes& out, int group) {
  const auto [n, c, h, w] = in.extents;
  const int64_t size = c / group;  // of a group
  const auto [out_batch, out_plane, out_row, out_column] = out.strides;
  const auto [batch, plane, row, column] = in.strides;
  // Channel i of group g moves from g * size + i to i * group + g. Six channels in 2 groups come
  // out as 0, 3, 1, 4, 2, 5.
  CopyElements({n, size, group, h, w}, out,
               {out_batch, group * out_plane, out_plane, out_row, out_column}, in,
               {batch, plane, size * plane, row, column});
}

}  // namespace zem
