#include "layers/avx/kernels/texel_dense.inl"
#include "layers/avx/kernels/texel_depthwise.inl"

namespace zem {
namespace {

template <auto kForFloats, auto kForHalves, class... More>
void ByFormat(const TexelJob& job, More... more) {
  (InHalves(job) ? kForHalves : kForFloats)(job, more...);
}

template <class I>
constexpr TexelConvKernels kTexelConvKernels = {
    .dense = TexelDense<I>,
    .points = TexelPoints<I>,
    .depthwise = ByFormat<TexelDepthwise<I, FloatTexel>, TexelDepthwise<I, HalfTexel>>,
    .depthwise_strips =
        ByFormat<TexelDepthwiseStrips<I, FloatTexel>, TexelDepthwiseStrips<I, HalfTexel>>,
};

}  // namespace
}  // namespace zem
