#include "net/layer_table.h"
#include "zem/layers/avx/zemconvolution_avx.h"
#include "zem/layers/avx/zemelu_avx.h"

namespace zem {
namespace {

constexpr ZEMRunningMode_ AVX = ZEMRUNNINGMODE_AVX;

// Running mode, least inputs, least outputs, type strings, class.
const LayerRow kRows[] = {
    {AVX, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<ZEMConvolutionAVX>},
    {AVX, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionAVX>},
    {AVX, 1, 1, {"ELU"}, MakeLayer<ZEMELUAVX>},
};

}  // namespace

void RegisterAvxLayers() { RegisterLayerRows(kRows); }

}  // namespace zem
