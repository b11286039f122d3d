#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "zem_core.h"

namespace zem {

class ZEMBuff;
class ZEMTensor;
struct ZEMBuffFp32Proxy;

enum Axis { kBatch, kChannel, kHeight, kWidth, kAxisCount };

// Extents in the order of the axes.
std::array<int64_t, 4> ExtentsOf(const ZEMBlobDimension_& dim);
// 18 when no tensor can be that large.
ZEMErrorCode_ ToDimension(const std::array<int64_t, 4>& extents, ZEMBlobDimension_& dim);

// Planes of elements of any type, as layers see them that give elements new places and leave them
// as they are: a tensor's, a dense array's, or a part of either.
struct Planes {
  char* data;
  int element_size;  // 1 or 4
  std::array<int64_t, 4> extents;
  std::array<int64_t, 4> strides;  // in elements

  explicit Planes(ZEMBuff& buff);  // a buffer in host memory, whose layout has planes
  Planes(const float* dense, const std::array<int64_t, 4>& extents);  // only to copy from

  // What lies from `start` on along one axis.
  Planes Part(int axis, int64_t start, int64_t count) const;
};

// For kernels. The elements must be floats.
ZEMBuffFp32Proxy Fp32View(const Planes& planes);

// Fills `to`. `from` must have as many elements along every axis.
void CopyPlanes(const Planes& to, const Planes& from);
// Walks both sides with strides of their own, outermost first. A stride of 0 repeats elements.
void CopyElements(const int64_t (&extents)[5], const Planes& to, const int64_t (&to_strides)[5],
                  const Planes& from, const int64_t (&from_strides)[5]);

}  // namespace zem
