#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

// A fully connected layer: `weights` has out.w rows of in.w values. `bias` may be null.
void MultiplyRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const float* weights,
                  const float* bias);

}  // namespace zem
