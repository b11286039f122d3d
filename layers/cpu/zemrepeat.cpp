/*
 * Tiles a blob along channels, height and width. Measure multiplies the extents by the counts, and
 * Move then fills the output one channel and height tile at a time, with all width repeats in a
 * single copy.
 */
#include "zem/layers/cpu/zemrepeat.h"

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRepeat";

}  // namespace

ZEMErrorCode_ ZEMRepeat::ReadParams(ParamReader& reader) {
  if (reader.is_text()) {
    ZEM_LOG(kLogError, kTag, "This Layer can only read from json");
    return ZEM_PARAM_FAILED;
  }
  reader.Ints("repeat_param", counts_, 1).OptionalFlag("split_repeat", split_repeat_);
  // Move has no loop over batch repeats, so a count other than 1 would leave part of the output
  // unwritten.
  if (counts_[kBatch] != 1) {
    ZEM_LOG(kLogError, kTag, "This Layer do not support n axis repeat for now!");
    reader.Fail();
  }
  return reader.code();
}

LogPlace ZEMRepeat::log_place() const { return kTag; }

ZEMErrorCode_ ZEMRepeat::Measure(const Extents& in, Extents& out) const {
  for (int axis = 0; axis < kAxisCount; ++axis) out[axis] = in[axis] * counts_[axis];
  return ZEM_OK;
}

void ZEMRepeat::Move(const Planes& in, const Planes& out) const {
  const auto [n, c, h, w] = in.extents;
  const int64_t times = counts_[kWidth];
  for (int i = 0; i < counts_[kChannel]; ++i) {
    for (int j = 0; j < counts_[kHeight]; ++j) {
      const Planes tile = out.Part(kChannel, i * c, c).Part(kHeight, j * h, h);
      // The source stride of 0 reads the same element for each repeat. For a row "a b" and times =
      // 3, split_repeat_ gives "a a a b b b" with strides 3 and 1; otherwise the result is "a b a
      // b a b".
      CopyElements({n, c, h, times, w}, tile,
                   {out.strides[kBatch], out.strides[kChannel], out.strides[kHeight],
                    split_repeat_ ? 1 : w, split_repeat_ ? times : 1},
                   in, {in.strides[kBatch], in.strides[kChannel], in.strides[kHeight], 0, 1});
    }
  }
}

}  // namespace zem
