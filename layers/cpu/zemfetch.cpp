/*
 * Copies a run of consecutive channels, beginning at a given one, and leaves the other extents as
 * they are.
 */
#include "zem/layers/cpu/zemfetch.h"

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMFetch";

}  // namespace

ZEMErrorCode_ ZEMFetch::ReadParams(ParamReader& reader) {
  return reader.ExpectTokens(2, kTag)
      .Int("start", start_, 0)
      .Int("fetch_cnt", fetch_cnt_, -1)
      .code();
}

LogPlace ZEMFetch::log_place() const { return kTag; }

ZEMErrorCode_ ZEMFetch::Measure(const Extents& in, Extents& out) const {
  const int64_t left = in[kChannel] - start_;
  // -1 takes what is left from start_ on: with 10 channels and start 4 that is 6. An explicit 7
  // would be refused, as would a start past the end.
  const int64_t count = fetch_cnt_ == -1 ? left : fetch_cnt_;
  if (start_ < 0 || count < 0 || count > left) return ZEM_FAILED;
  out = in;
  out[kChannel] = count;
  return ZEM_OK;
}

void ZEMFetch::Move(const Planes& in, const Planes& out) const {
  CopyPlanes(out, in.Part(kChannel, start_, out.extents[kChannel]));
}

}  // namespace zem
