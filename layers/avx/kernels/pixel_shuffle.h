#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

// Blocks of 2 x 2 from four channels each. `rows` are the input's.
void PixelShuffle2AVX(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows);

}  // namespace zem
