/*
 * Defines the AVX-512 record of float and int8-weight recurrent cells from the shared templates.
 */
#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/cells.inl"
#include "layers/avx/kernels/vector16.h"

namespace zem {

constinit const CellKernels CellKernels::kAvx512 = kCellKernels<Vector16>;

}  // namespace zem
