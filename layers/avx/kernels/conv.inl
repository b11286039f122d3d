#include "layers/avx/kernels/conv_columns.inl"
#include "layers/avx/kernels/conv_depthwise.inl"
#include "layers/avx/kernels/conv_narrow.inl"
#include "layers/avx/kernels/conv_points.inl"
#include "layers/avx/kernels/conv_pooling.inl"
#include "layers/avx/kernels/conv_small.inl"
#include "layers/avx/kernels/conv_strips.inl"

namespace zem {
namespace {

template <class I>
constexpr ConvKernels kConvKernels = {
    .lanes = I::kLanes,
    .pack = Pack<I>,
    .dense = Dense<I>,
    .pack_narrow = PackNarrow<I>,
    .narrow = Narrow<I>,
    .points = Points<I>,
    .depthwise = Depthwise<I>,
    .pack_columns = PackColumns<I>,
    .column_scratch = ColumnScratch<I>,
    .columns = Columns<I>,
    .tiles = FindTileKernels<I>,
    .halve = Halve<I>,
};

}  // namespace
}  // namespace zem
