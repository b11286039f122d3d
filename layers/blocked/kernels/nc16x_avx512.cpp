#include <cstring>
#include <utility>

#include "layers/avx/kernels/intrinsics.h"
#include "layers/blocked/kernels/blocked_kernels.h"
#include "layers/blocked/kernels/rows.h"

#pragma GCC target("avx2,fma,avx512f")

#include "layers/avx/kernels/vector16.h"
#include "layers/blocked/kernels/blocked_kernels.inl"

namespace zem {

template <>
const BlockedKernels<16>& BlockedKernels<16>::Get() {
  return kBlockedKernels<Vector16>;
}

// Being constinit, the tables are filled at compile time: no start-up code runs, and other static
// initializers may read them. Each decltype repeats the declared type, so the two can't drift
// apart.
constinit decltype(kNC16xConvKernels) kNC16xConvKernels =
    MakeTable<Vector16, NC16xConvTileKernel<0>, NC16xConvTileKernel<1>, NC16xConvTileKernel<2>>();
constinit decltype(kNC16xPlanesKernels) kNC16xPlanesKernels =
    MakeTable<Vector16, NC16xPlanesKernel<1>, NC16xPlanesKernel<2>>();
constinit decltype(kNC16xConvBorderKernels) kNC16xConvBorderKernels =
    MakeTable<Vector16, NC16xConvBorderKernel>();
constinit decltype(kNC16xPointwiseKernels) kNC16xPointwiseKernels =
    MakeTable<Vector16, NC16xPointwiseKernel>();
constinit decltype(kNC16xDepthwiseKernels) kNC16xDepthwiseKernels =
    MakeTable<Vector16, DepthwiseInteriorNC16xAVX512<0>, DepthwiseInteriorNC16xAVX512<1>,
              DepthwiseInteriorNC16xAVX512<2>>();
constinit decltype(kNC16xDepthwiseBorderKernel) kNC16xDepthwiseBorderKernel =
    MakeTable<Vector16, DepthwiseBorderNC16xAVX512>();

}  // namespace zem
