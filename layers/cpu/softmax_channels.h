#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

// The softmax over the channels of every position. `in` and `out` may be the same, and their rows
// need no padding. `row` is scratch memory for out.w floats.
void SoftmaxChannels(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, float* row);

// A packed array, whose planes are one row each.
inline ZEMBuffFp32Proxy PackedPlanes(float* data, int32_t n, int32_t c, int32_t plane) {
  return {{n, c, 1, plane}, 1, int64_t{c} * plane, plane, plane, data};
}

}  // namespace zem
