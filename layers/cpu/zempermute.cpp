#include "zem/layers/cpu/zempermute.h"

#include <algorithm>

#include "layers/cpu/moves.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPermute";
constexpr int kRow = 2;  // the number of the axis whose elements lie side by side

}  // namespace

ZEMErrorCode_ ZEMPermute::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(3).Int("w_dim", w_dim_).Int("h_dim", h_dim_).Int("c_dim", c_dim_);
  if (!NamesAxes()) reader.Refuse("w_dim, h_dim or c_dim");
  return reader.code();
}

LogPlace ZEMPermute::log_place() const { return kTag; }

int ZEMPermute::GetDimSize(int axis, std::shared_ptr<ZEMTensor> tensor) const {
  const int sizes[] = {tensor->c(), tensor->h(), tensor->w()};
  return axis < 0 || axis > 2 ? -1 : sizes[axis];
}

bool ZEMPermute::NamesAxes() const {
  const auto [least, most] = std::minmax({c_dim_, h_dim_, w_dim_});
  return least >= 0 && most <= kRow;
}

ZEMErrorCode_ ZEMPermute::Measure(const Extents& in, Extents& out) const {
  if (!NamesAxes()) return ZEM_FAILED;
  const auto size = [&](int axis) { return in[kChannel + axis]; };
  out = {in[kBatch], size(c_dim_), size(h_dim_), size(w_dim_)};
  // An axis that nobody takes stays at 0: there must be such a place.
  const bool has_source = std::ranges::count(in, 0) == 0 || std::ranges::count(out, 0) > 0;
  return has_source ? ZEM_OK : ZEM_FAILED;
}

void ZEMPermute::Move(const Planes& in, const Planes& out) const {
  PermuteAxes(in, out, c_dim_, h_dim_, w_dim_);
}

void PermuteAxes(const Planes& in, const Planes& out, int c_dim, int h_dim, int w_dim) {
  // When two name the same axis, channels win over height, and height over width.
  const auto stride = [&](int axis) { return in.strides[kChannel + axis]; };
  Planes from = in;
  from.extents = out.extents;
  from.strides = {in.strides[kBatch], stride(c_dim), h_dim == c_dim ? 0 : stride(h_dim),
                  w_dim == c_dim || w_dim == h_dim ? 0 : stride(w_dim)};
  if (w_dim == kRow) return CopyPlanes(out, from);

  // Output rows run across the input's rows. They are written in short pieces, each followed by
  // the one that reads the next column, while the cache still holds the lines that it needs.
  Planes to = out;
  if (c_dim == kRow) {
    for (Planes* side : {&to, &from}) {
      std::swap(side->extents[kChannel], side->extents[kHeight]);
      std::swap(side->strides[kChannel], side->strides[kHeight]);
    }
  }
  constexpr int64_t kPiece = 32;  // of 16 to 128 the fastest
  for (int64_t x = 0; x < to.extents[kWidth]; x += kPiece) {
    const int64_t count = std::min(kPiece, to.extents[kWidth] - x);
    CopyPlanes(to.Part(kWidth, x, count), from.Part(kWidth, x, count));
  }
}

}  // namespace zem
