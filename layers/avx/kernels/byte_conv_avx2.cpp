#include "layers/avx/kernels/byte_conv.h"
#include "layers/avx/kernels/intrinsics.h"

#pragma GCC target("avx2,fma")

#include "layers/avx/kernels/byte_conv.inl"

namespace zem {

constinit const ByteConvKernels ByteConvKernels::kAvx2 = {Bytes8::kLanes, Pixels<Bytes8>,
                                                          Depthwise<Bytes8>, nullptr, nullptr};

}  // namespace zem
