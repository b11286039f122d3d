/*
 * Ties quantized layers to their running modes: each row of kRows joins a mode and some type
 * strings to a function that makes the class, and RegisterQuantLayers passes all rows on together.
 * Three modes hold the plain classes; three AVX2 modes hold rows only where a separate class
 * exists for them. The rows take effect once RegisterQuantLayers is called, so that has to happen
 * before a net asks for these layers.
 */
#include "net/layer_table.h"
#include "zem/layers/avx/zemconvolution_avx2_nhwc4_uint8.h"
#include "zem/layers/avx/zemeltwise_avx2_nhwc4_uint8.h"
#include "zem/layers/avx/zemlinear_avx2_int8.h"
#include "zem/layers/avx/zemlinear_avx2_wts_int8_act_fp32.h"
#include "zem/layers/avx/zemlstm_avx2_int8.h"
#include "zem/layers/avx/zemlstm_avx2_wts_int8_act_fp32.h"
#include "zem/layers/avx/zempixelshuffle_avx2_nhwc4_uint8.h"
#include "zem/layers/avx/zempooling_avx2_nhwc4_uint8.h"
#include "zem/layers/quant/zembilinearupsample_int8.h"
#include "zem/layers/quant/zemconcat_int8.h"
#include "zem/layers/quant/zemconvolution_int8.h"
#include "zem/layers/quant/zemconvolution_nhwc4_uint8.h"
#include "zem/layers/quant/zemconvolution_wts_int8_act_fp32.h"
#include "zem/layers/quant/zemconvrelu_nhwc4_uint8.h"
#include "zem/layers/quant/zemeltwise_int8.h"
#include "zem/layers/quant/zemeltwise_nhwc4_uint8.h"
#include "zem/layers/quant/zemgru_wts_int8_act_fp32.h"
#include "zem/layers/quant/zemlinear_int8.h"
#include "zem/layers/quant/zemlinear_wts_int8_act_fp32.h"
#include "zem/layers/quant/zemlstm_int8.h"
#include "zem/layers/quant/zemlstm_wts_int8_act_fp32.h"
#include "zem/layers/quant/zempermute_int8.h"
#include "zem/layers/quant/zempixelshuffle_nhwc4_uint8.h"
#include "zem/layers/quant/zempooling_int8.h"
#include "zem/layers/quant/zempooling_nhwc4_uint8.h"
#include "zem/layers/quant/zemprelu_int8.h"
#include "zem/layers/quant/zemrelu_int8.h"
#include "zem/layers/quant/zemreshape_int8.h"
#include "zem/layers/quant/zemscale_int8.h"

namespace zem {
namespace {

// The mode with the widest choice of types here, and the only one with rows for Concat, Permute,
// Reshape, Scale and the activations ReLU and PReLU on their own.
constexpr ZEMRunningMode_ kInt8 = ZEMRUNNINGMODE_C_INT8;
// Has rows for convolutions, Linear and the recurrent layers alone; GRU appears under no other
// mode of this table.
constexpr ZEMRunningMode_ kWeights = ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32;
// Only this mode and kAvxUint8 have rows for ConvolutionReLU and PixelShuffle. They have none for
// Linear or LSTM.
constexpr ZEMRunningMode_ kUint8 = ZEMRUNNINGMODE_QAT_C_UINT8;
// These take what they lack from the three above.
constexpr ZEMRunningMode_ kAvxInt8 = ZEMRUNNINGMODE_AVX2_INT8;
// Has rows for Linear and the LSTM types, so convolutions and GRU are among what it has to take
// from elsewhere.
constexpr ZEMRunningMode_ kAvxWeights = ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32;
// Each type string that kUint8 has in this table has a row here too, so a type added to kUint8
// alone would be the first that this mode lacks.
constexpr ZEMRunningMode_ kAvxUint8 = ZEMRUNNINGMODE_QAT_AVX2_UINT8;

// Running mode, least inputs, least outputs, type strings, class.
const LayerRow kRows[] = {
    {kInt8,
     1,
     1,
     {"Bilinearupsampling", "Bilinearupsampling2Size"},
     MakeLayer<ZEMBilinearUpsampleINT8>},
    {kInt8, 1, 1, {"Concat"}, MakeLayer<ZEMConcatINT8>},
    {kInt8, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<ZEMConvolutionINT8>},
    {kInt8, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionINT8>},
    {kInt8, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwiseINT8>},
    {kInt8, 1, 1, {"Linear"}, MakeLayer<ZEMLinearINT8>},
    {kInt8, 1, 1, {"LSTM", "TorchLstm"}, MakeLayer<ZEMLstmINT8>},
    {kInt8, 1, 1, {"Permute"}, MakeLayer<ZEMPermuteINT8>},
    {kInt8, 1, 1, {"Pooling"}, MakeLayer<ZEMPoolingINT8>},
    {kInt8, 1, 1, {"PReLU"}, MakeLayer<ZEMPReLUINT8>},
    {kInt8, 1, 1, {"ReLU", "ReLUX"}, MakeLayer<ZEMReLUINT8>},
    {kInt8, 1, 1, {"Reshape"}, MakeLayer<ZEMReshapeINT8>},
    {kInt8, 1, 1, {"Scale"}, MakeLayer<ZEMScaleINT8>},
    {kWeights,
     1,
     1,
     {"Convolution", "ConvolutionDilated"},
     MakeLayer<ZEMConvolutionWtsInt8ActFp32>},
    {kWeights, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionWtsInt8ActFp32>},
    {kWeights, 1, 1, {"GRU"}, MakeLayer<ZEMGruWtsInt8ActFp32>},
    {kWeights, 1, 1, {"Linear"}, MakeLayer<ZEMLinearWtsInt8ActFp32>},
    {kWeights, 1, 1, {"LSTM", "TorchLstm"}, MakeLayer<ZEMLstmWtsInt8ActFp32>},
    {kUint8, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<ZEMConvolutionNhwc4UInt8>},
    {kUint8, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionNhwc4UInt8>},
    {kUint8, 1, 1, {"ConvolutionReLU"}, MakeLayer<ZEMConvReluNhwc4UInt8>},
    {kUint8, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwiseNhwc4UInt8>},
    {kUint8, 1, 1, {"PixelShuffle"}, MakeLayer<ZEMPixelShuffleNhwc4UInt8>},
    {kUint8, 1, 1, {"Pooling"}, MakeLayer<ZEMPoolingNhwc4UInt8>},
    {kAvxInt8, 1, 1, {"Linear"}, MakeLayer<ZEMLinearAVX2INT8>},
    {kAvxInt8, 1, 1, {"LSTM", "TorchLstm"}, MakeLayer<ZEMLstmAVX2INT8>},
    {kAvxWeights, 1, 1, {"Linear"}, MakeLayer<ZEMLinearAVX2WtsInt8ActFp32>},
    {kAvxWeights, 1, 1, {"LSTM", "TorchLstm"}, MakeLayer<ZEMLstmAVX2WtsInt8ActFp32>},
    {kAvxUint8, 1, 1, {"Convolution"}, MakeLayer<ZEMConvolutionAVX2Nhwc4UInt8>},
    {kAvxUint8, 1, 1, {"ConvolutionDilated"}, MakeLayer<ZEMConvolutionAVX2Nhwc4UInt8>},
    {kAvxUint8, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionAVX2Nhwc4UInt8>},
    {kAvxUint8, 1, 1, {"ConvolutionReLU"}, MakeLayer<ZEMConvReluAVX2Nhwc4UInt8>},
    {kAvxUint8, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwiseAVX2Nhwc4UInt8>},
    {kAvxUint8, 1, 1, {"PixelShuffle"}, MakeLayer<ZEMPixelShuffleAVX2Nhwc4UInt8>},
    {kAvxUint8, 1, 1, {"Pooling"}, MakeLayer<ZEMPoolingAVX2Nhwc4UInt8>},
};

}  // namespace

// A new quantized layer needs its header and a row above, and this call then picks it up without a
// change. The row's first number has to match what the layer reads: Eltwise asks for two inputs,
// every other row for one. Type strings that share a class can share a row, as LSTM and TorchLstm
// do.
void RegisterQuantLayers() { RegisterLayerRows(kRows); }

}  // namespace zem
