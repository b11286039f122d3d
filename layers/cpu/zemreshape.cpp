/*
 * Gives the same elements new extents, in unchanged order. Measure works out the extent left open,
 * and Move copies bytes with one RowWalk per side, because the two sides break their rows at
 * different places.
 */
#include "zem/layers/cpu/zemreshape.h"

#include <algorithm>
#include <cstring>

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMReshape";

// Goes through planes row by row, in bytes.
struct RowWalk {
  char* place;
  int64_t width;
  // The gap from the end of a row to the next: 6 floats with a stride of 8 leave 8 bytes.
  int64_t padding;
  int64_t left;  // of this row

  explicit RowWalk(const Planes& planes)
      : place(planes.data),
        width(planes.extents[kWidth] * planes.element_size),
        padding(planes.strides[kHeight] * planes.element_size - width),
        left(width) {}

  // The caller may pass at most the bytes left in the row, since just one gap is skipped here.
  void Advance(int64_t bytes) {
    place += bytes;
    left -= bytes;
    if (left > 0) return;
    place += padding;
    left = width;
  }
};

}  // namespace

ZEMErrorCode_ ZEMReshape::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(3);
  if (!reader.is_text()) reader.OptionalInt("n", n_, -2);
  return reader.Int("w", w_, -1).Int("h", h_, -1).Int("c", c_, -1).code();
}

LogPlace ZEMReshape::log_place() const { return kTag; }

ZEMErrorCode_ ZEMReshape::Measure(const Extents& in, Extents& out) const {
  // Both 0 and -2 keep the input's batch.
  out = {n_ == 0 || n_ == -2 ? in[kBatch] : n_, c_, h_, w_};
  if (std::count_if(out.begin(), out.end(), [](int64_t size) { return size < 1; }) > 1) {
    ZEM_LOG(kLogError, kTag, "Reshape can not support multiple negative param");
    return ZEM_INVALID_ARGUMENT;
  }
  int64_t left = in[kBatch] * in[kChannel] * in[kHeight] * in[kWidth];
  int64_t* open = nullptr;
  // Known extents are divided out first, and the open one gets what remains: 48 elements with n =
  // 1, h = 3 and w = 4 leave c = 4. With no open extent, exactly 1 must remain.
  for (int64_t& size : out) {
    if (size == -1) {
      open = &size;
    } else if (size < 1 || left % size != 0) {
      return ZEM_FAILED;
    } else {
      left /= size;
    }
  }
  if (open) *open = left;
  return open || left == 1 ? ZEM_OK : ZEM_FAILED;
}

void ZEMReshape::Move(const Planes& in, const Planes& out) const {
  const auto [n, c, h, w] = in.extents;
  RowWalk from(in);
  RowWalk to(out);
  for (int64_t left = n * c * h * from.width; left > 0;) {
    // The shorter rest keeps a copy out of the padding on both sides. From rows of 24 bytes to
    // rows of 32, the first runs are 24, 8 and 16.
    const int64_t run = std::min(from.left, to.left);
    std::memcpy(to.place, from.place, run);
    from.Advance(run);
    to.Advance(run);
    left -= run;
  }
}

}  // namespace zem
