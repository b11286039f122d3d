/*
 * Lists which class serves each layer type in the three blocked running modes and hands the list
 * to the layer table. A row ties a mode and one or more type strings to a MakeLayer instance,
 * along with the least numbers of inputs and outputs. Several strings may lead to one class, as
 * the plain, dilated and irregular convolutions do, and Eltwise alone asks for two inputs.
 */
#include "net/layer_table.h"
#include "zem/layers/blocked/nc16x_layers.h"
#include "zem/layers/blocked/nc4hw4_layers.h"
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {
namespace {

// This mode has no rows for ConvolutionIrregularActivation, Pad, Pooling or Tanh, which NC8X has.
constexpr ZEMRunningMode_ NC4 = ZEMRUNNINGMODE_AVX_NC4HW4;
// The only one of the three modes with rows for Pad, Pooling and Tanh.
constexpr ZEMRunningMode_ NC8X = ZEMRUNNINGMODE_FMA_NC8HWC8_FP32;
// PReLU has a row in the other two modes but not in this one. ConvActivation and
// ConvolutionIrregularActivation share a row here, where NC8X has one for each; both forms lead to
// a single class.
constexpr ZEMRunningMode_ NC16X = ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32;

// Running mode, least inputs, least outputs, type strings, class.
const LayerRow kRows[] = {
    {NC4, 1, 1, {"Bilinearupsampling"}, MakeLayer<ZEMBilinearUpsampleAVXNc4hw4>},
    {NC4, 1, 1, {"Bilinearupsampling2Size"}, MakeLayer<ZEMBilinearUpsampleAVXNc4hw4>},
    {NC4, 1, 1, {"Concat"}, MakeLayer<ZEMConcatAVXNc4hw4>},
    {NC4, 1, 1, {"ConvActivation"}, MakeLayer<ZEMConvActivationAVXNc4hw4>},
    {NC4, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<ZEMConvolutionAVXNc4hw4>},
    {NC4, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionAVXNc4hw4>},
    {NC4, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwiseAVXNc4hw4>},
    {NC4, 1, 1, {"PReLU"}, MakeLayer<ZEMPReLUAVXNc4hw4>},
    {NC4, 1, 1, {"Softmax"}, MakeLayer<ZEMSoftmaxAVXNc4hw4>},

    {NC8X, 1, 1, {"Bilinearupsampling"}, MakeLayer<zem_bilinearupsample_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"Bilinearupsampling2Size"}, MakeLayer<zem_bilinearupsample_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"Concat"}, MakeLayer<zem_concat_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"ConvActivation"}, MakeLayer<zem_convactivation_nc8x_fma>},
    {NC8X, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<zem_conv2d_nc8x_fma>},
    {NC8X, 1, 1, {"ConvolutionIrregularActivation"}, MakeLayer<zem_convactivation_nc8x_fma>},
    {NC8X, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<zem_conv2d_nc8x_fma>},
    {NC8X, 2, 1, {"Eltwise"}, MakeLayer<zem_eltwise_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"Pad"}, MakeLayer<zem_padlayer_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"Pooling"}, MakeLayer<zem_pooling_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"PReLU"}, MakeLayer<zem_prelu_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"Softmax"}, MakeLayer<zem_softmax_nc8x_fp32_fma>},
    {NC8X, 1, 1, {"Tanh"}, MakeLayer<zem_tanh_nc8x_fp32_fma>},

    {NC16X, 1, 1, {"Bilinearupsampling"}, MakeLayer<zem_bilinearupsample_nc16x_fp32_avx512>},
    {NC16X, 1, 1, {"Bilinearupsampling2Size"}, MakeLayer<zem_bilinearupsample_nc16x_fp32_avx512>},
    {NC16X, 1, 1, {"Concat"}, MakeLayer<zem_concat_nc16x_fp32_avx512>},
    {NC16X,
     1,
     1,
     {"ConvActivation", "ConvolutionIrregularActivation"},
     MakeLayer<zem_convactivation_nc16x_fp32_avx512>},
    {NC16X, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<zem_conv2d_nc16x_fp32_avx512>},
    {NC16X, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<zem_conv2d_nc16x_fp32_avx512>},
    {NC16X, 2, 1, {"Eltwise"}, MakeLayer<zem_eltwise_nc16x_fp32_avx512>},
    {NC16X, 1, 1, {"Softmax"}, MakeLayer<zem_softmax_nc16x_fp32_avx512>},
};

}  // namespace

// The rows take effect through this call, not by static registration, so it has to come before
// layers of these modes are looked up. kRows isn't declared constexpr, so a call from another
// file's static initializer might find it not yet filled.
void RegisterBlockedLayers() { RegisterLayerRows(kRows); }

}  // namespace zem
