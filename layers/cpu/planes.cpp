/*
 * Describes tensors and dense float arrays alike as a byte pointer with extents and strides, so
 * that one copy routine serves both. A constructor fills in the strides, Part narrows the result,
 * and CopyPlanes or CopyElements walks it. No Planes owns its memory, so the buffer behind it must
 * outlive it.
 */
#include "layers/cpu/planes.h"

#include <algorithm>
#include <climits>

#include "core/data_types.h"
#include "core/strided_copy.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/core/zemtensor.h"

namespace zem {

std::array<int64_t, 4> ExtentsOf(const ZEMBlobDimension_& dim) {
  return {dim.n, dim.c, dim.h, dim.w};
}

ZEMErrorCode_ ToDimension(const std::array<int64_t, 4>& extents, ZEMBlobDimension_& dim) {
  const auto [n, c, h, w] = extents;
  // Checked before the casts, which would cut off larger values. `dim` is still untouched if this
  // fails, but already overwritten if IsUsable refuses.
  if (std::max({n, c, h, w}) > INT_MAX || std::min({n, c, h, w}) < 0) return ZEM_FAILED;
  dim = {static_cast<int>(n), static_cast<int>(c), static_cast<int>(h), static_cast<int>(w)};
  return IsUsable(dim) ? ZEM_OK : ZEM_FAILED;
}

Planes::Planes(ZEMBuff& buff)
    : data(static_cast<char*>(buff.data())),
      element_size(GetDataTypeInfo(buff.data_type()).element_size),
      extents(ExtentsOf(buff.dim())) {
  const ZEMBuffLayout& layout = static_cast<ZEMBuffCpu&>(buff).layout();
  strides = {layout.batch, layout.group, layout.row, 1};
}

Planes::Planes(const float* dense, const std::array<int64_t, 4>& extents)
    : data(reinterpret_cast<char*>(const_cast<float*>(dense))),
      element_size(sizeof(float)),
      extents(extents) {
  const auto [n, c, h, w] = extents;
  // Extents of 2, 3, 4, 5 give strides of 60, 20, 5, 1.
  strides = {c * h * w, h * w, w, 1};
}

Planes Planes::Part(int axis, int64_t start, int64_t count) const {
  Planes part = *this;
  // Strides count elements but `data` points to bytes: from channel 2 on, with a channel stride of
  // 20 floats, it moves 2 * 20 * 4 = 160 bytes. The strides stay those of the whole.
  part.data += start * strides[axis] * element_size;
  part.extents[axis] = count;
  return part;
}

ZEMBuffFp32Proxy Fp32View(const Planes& planes) {
  const auto size = [&](Axis axis) { return static_cast<int32_t>(planes.extents[axis]); };
  ZEMBuffFp32Proxy view{{size(kBatch), size(kChannel), size(kHeight), size(kWidth)}};
  view.batch_stride = planes.strides[kBatch];
  view.plane_stride = planes.strides[kChannel];
  view.row_stride = planes.strides[kHeight];
  view.data = reinterpret_cast<float*>(planes.data);
  return view;
}

void CopyPlanes(const Planes& to, const Planes& from) {
  const auto [n, c, h, w] = to.extents;
  const std::array<int64_t, 4>& out = to.strides;
  const std::array<int64_t, 4>& in = from.strides;
  // The leading axis of extent 1 only fills up the five that CopyElements takes.
  CopyElements({1, n, c, h, w}, to, {0, out[0], out[1], out[2], out[3]}, from,
               {0, in[0], in[1], in[2], in[3]});
}

void CopyElements(const int64_t (&extents)[5], const Planes& to, const int64_t (&to_strides)[5],
                  const Planes& from, const int64_t (&from_strides)[5]) {
  // The size is read from `to` alone, so `from` must have the same.
  if (to.element_size == 1) {
    StridedCopy(extents, to.data, to_strides, from.data, from_strides);
  } else {
    StridedCopy(extents, reinterpret_cast<float*>(to.data), to_strides,
                reinterpret_cast<const float*>(from.data), from_strides);
  }
}

}  // namespace zem
