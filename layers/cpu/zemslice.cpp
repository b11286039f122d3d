/*
 * Cuts a range out of one axis. Measure checks the range and sets the output's extent, which Move
 * then uses as the length to copy.
 */
#include "zem/layers/cpu/zemslice.h"

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSlice";

}  // namespace

ZEMErrorCode_ ZEMSlice::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(2, kTag).Int("start", start_).Int("end", end_);
  if (!reader.is_text()) reader.OptionalInt("axis", axis_);
  return reader.code();
}

LogPlace ZEMSlice::log_place() const { return kTag; }

int64_t ZEMSlice::Start(const Extents& in) const {
  return start_ < 0 ? start_ + in[axis_] : start_;
}

ZEMErrorCode_ ZEMSlice::Measure(const Extents& in, Extents& out) const {
  // This has to come before Start, which uses axis_ as an index.
  if (axis_ < 0 || axis_ >= kAxisCount) {
    ZEM_LOG(kLogError, kTag, "the _axis[%d], is out of range", axis_);
    return ZEM_INVALID_ARGUMENT;
  }
  const int64_t start = Start(in);
  // Unlike for the start, 0 counts from the end too: for an extent of 10, start -3 and end 0
  // select 7 up to 10, three elements.
  const int64_t end = end_ <= 0 ? end_ + in[axis_] : end_;
  if (start < 0 || start >= end || end > in[axis_]) return ZEM_FAILED;
  out = in;
  out[axis_] = end - start;
  return ZEM_OK;
}

void ZEMSlice::Move(const Planes& in, const Planes& out) const {
  CopyPlanes(out, in.Part(axis_, Start(in.extents), out.extents[axis_]));
}

}  // namespace zem
