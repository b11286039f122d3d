/*
 * Ties the type strings of layers to the classes that compute them in the AVX running mode. Each
 * row of the table holds the least numbers of inputs and outputs, one or two type strings and a
 * MakeLayer function for the class; RegisterAvxLayers hands over the whole table. Several strings
 * may lead to one class: "Convolution", "ConvolutionDilated" and "ConvolutionIrregularKernel" all
 * make a ZEMConvolutionAVX, which takes two rows. No string stands in the table twice. The strings
 * are spelled unevenly, "ConvTorchBnScaleRelu" beside "ConvolutionReLU", so a class's name is no
 * guide to them.
 */
#include "net/layer_table.h"
#include "zem/layers/avx/zembilinearupsample_avx.h"
#include "zem/layers/avx/zemckalphaadjust_avx.h"
#include "zem/layers/avx/zemckalphamap_avx.h"
#include "zem/layers/avx/zemckcoloradjust_avx.h"
#include "zem/layers/avx/zemcksuvdistance_avx.h"
#include "zem/layers/avx/zemckuvdistance_avx.h"
#include "zem/layers/avx/zemckuvdistancefilter_avx.h"
#include "zem/layers/avx/zemclip_avx.h"
#include "zem/layers/avx/zemcomposites_avx.h"
#include "zem/layers/avx/zemconcat_avx.h"
#include "zem/layers/avx/zemconvolution_avx.h"
#include "zem/layers/avx/zemcplxbn_avx.h"
#include "zem/layers/avx/zemdeconvolution_avx.h"
#include "zem/layers/avx/zemeinsum_avx.h"
#include "zem/layers/avx/zemeltwise_avx.h"
#include "zem/layers/avx/zemelu_avx.h"
#include "zem/layers/avx/zemesf_avx.h"
#include "zem/layers/avx/zemfilter_avx.h"
#include "zem/layers/avx/zemfilternorm_avx.h"
#include "zem/layers/avx/zemfma_avx.h"
#include "zem/layers/avx/zemframesmooth_avx.h"
#include "zem/layers/avx/zemframesmoothfn_avx.h"
#include "zem/layers/avx/zemgridsampler_avx.h"
#include "zem/layers/avx/zemgroupnorm_avx.h"
#include "zem/layers/avx/zemgru_avx.h"
#include "zem/layers/avx/zemhswish_avx.h"
#include "zem/layers/avx/zemimgfusion_avx.h"
#include "zem/layers/avx/zeminstancenorm_avx.h"
#include "zem/layers/avx/zemlayernorm_avx.h"
#include "zem/layers/avx/zemlinear_avx.h"
#include "zem/layers/avx/zemlstm_avx.h"
#include "zem/layers/avx/zemnearestupsample_avx.h"
#include "zem/layers/avx/zempixelshuffle_avx.h"
#include "zem/layers/avx/zempooling_in_rows.h"
#include "zem/layers/avx/zemprelu_avx.h"
#include "zem/layers/avx/zemreducemean_avx.h"
#include "zem/layers/avx/zemrelu_avx.h"
#include "zem/layers/avx/zemscale_avx.h"
#include "zem/layers/avx/zemsigmoid_avx.h"
#include "zem/layers/avx/zemsoftmax_avx.h"
#include "zem/layers/avx/zemspectrogram_avx.h"
#include "zem/layers/avx/zemtanh_avx.h"
#include "zem/layers/avx/zemtorchbn_avx.h"
#include "zem/layers/avx/zemwavernn_avx.h"
#include "zem/layers/avx/zemweightedstat_avx.h"

namespace zem {
namespace {

// A short name that keeps each row on one line. Every row starts with it, so the table speaks for
// this mode alone. The least counts behind it must cover what a class reads without asking:
// ZEMCKColorAdjustAVX takes in[1] as well as in[0], so its row says 2 inputs. WeightedStat is the
// only row that asks for 2 outputs.
constexpr ZEMRunningMode_ AVX = ZEMRUNNINGMODE_AVX;

// Running mode, least inputs, least outputs, type strings, class.
const LayerRow kRows[] = {
    {AVX, 1, 1, {"Bilinearupsampling"}, MakeLayer<ZEMBilinearUpsampleAVX>},
    {AVX, 1, 1, {"Bilinearupsampling2Size"}, MakeLayer<ZEMBilinearUpsampleAVX>},
    {AVX, 1, 1, {"CKAlphaAdjust"}, MakeLayer<ZEMCKAlphaAdjustAVX>},
    {AVX, 1, 1, {"CKAlphaMap"}, MakeLayer<ZEMCKAlphaMapAVX>},
    {AVX, 2, 1, {"CKColorAdjust"}, MakeLayer<ZEMCKColorAdjustAVX>},
    {AVX, 1, 1, {"CKSUVDistance"}, MakeLayer<ZEMCKSUVDistanceAVX>},
    {AVX, 1, 1, {"CKUVDistance"}, MakeLayer<ZEMCKUVDistanceAVX>},
    {AVX, 1, 1, {"CKUVDistanceFilter"}, MakeLayer<ZEMCKUVDistanceFilterAVX>},
    {AVX, 1, 1, {"Clip"}, MakeLayer<ZEMClipAVX>},
    {AVX, 1, 1, {"Concat"}, MakeLayer<ZEMConcatAVX>},
    {AVX, 1, 1, {"ConvActivation"}, MakeLayer<ZEMConvActivationAVX>},
    {AVX, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<ZEMConvolutionAVX>},
    {AVX, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolutionAVX>},
    {AVX, 1, 1, {"ConvolutionReLU", "ConvTorchBnScale"}, MakeLayer<ZEMConvBnScaleReLUAVX>},
    {AVX, 1, 1, {"ConvTorchBnScaleRelu"}, MakeLayer<ZEMConvBnScaleReLUAVX>},
    {AVX, 1, 1, {"ConvTorchBnScaleReluX"}, MakeLayer<ZEMConvBnScaleReLUAVX>},
    {AVX, 1, 1, {"CplxBN"}, MakeLayer<ZEMCplxBNAVX>},
    {AVX, 1, 1, {"Deconvolution"}, MakeLayer<ZEMDeconvolutionAVX>},
    {AVX, 2, 1, {"Einsum"}, MakeLayer<ZEMEinsumAVX>},
    {AVX, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwiseAVX>},
    {AVX, 1, 1, {"ELU"}, MakeLayer<ZEMELUAVX>},
    {AVX, 1, 1, {"ESF"}, MakeLayer<ZEMESFAVX>},
    {AVX, 1, 1, {"Filter"}, MakeLayer<ZEMFilterAVX>},
    {AVX, 1, 1, {"FilterNorm"}, MakeLayer<ZEMFilterNormAVX>},
    {AVX, 1, 1, {"Fma"}, MakeLayer<ZEMFmaAVX>},
    {AVX, 2, 1, {"FrameSmooth"}, MakeLayer<ZEMFrameSmoothAVX>},
    {AVX, 2, 1, {"FrameSmoothfn"}, MakeLayer<ZEMFrameSmoothFNAVX>},
    {AVX, 2, 1, {"GridSampler"}, MakeLayer<ZEMGridSamplerAVX>},
    {AVX, 1, 1, {"GroupNorm"}, MakeLayer<ZEMGroupNormAVX>},
    {AVX, 1, 1, {"GRU"}, MakeLayer<ZEMGruAVX>},
    {AVX, 1, 1, {"HSigmoid"}, MakeLayer<ZEMHSigmoidAVX>},
    {AVX, 1, 1, {"HSwish"}, MakeLayer<ZEMHSwishAVX>},
    {AVX, 3, 1, {"ImgFusion"}, MakeLayer<ZEMImgFusionAVX>},
    {AVX, 1, 1, {"MBMSBlock"}, MakeLayer<ZEMMBMSBlockAVX>},
    {AVX, 1, 1, {"Pooling"}, MakeLayer<ZEMPoolingInRows>},
    {AVX, 1, 1, {"InstanceNorm"}, MakeLayer<ZEMInstanceNormAVX>},
    {AVX, 1, 1, {"LayerNorm"}, MakeLayer<ZEMLayerNormAVX>},
    {AVX, 1, 1, {"Linear"}, MakeLayer<ZEMLinearAVX>},
    {AVX, 1, 1, {"LSTM", "TorchLstm"}, MakeLayer<ZEMLstmAVX>},
    {AVX, 1, 1, {"NearestUnsampling"}, MakeLayer<ZEMNearestUpsampleAVX>},
    {AVX, 1, 1, {"PixelShuffle"}, MakeLayer<ZEMPixelShuffleAVX>},
    {AVX, 1, 1, {"PReLU"}, MakeLayer<ZEMPReLUAVX>},
    {AVX, 1, 1, {"ReduceMean"}, MakeLayer<ZEMReduceMeanAVX>},
    {AVX, 1, 1, {"ReLU", "ReLUX"}, MakeLayer<ZEMReLUAVX>},
    {AVX, 1, 1, {"Scale"}, MakeLayer<ZEMScaleAVX>},
    {AVX, 1, 1, {"SeparableConv"}, MakeLayer<ZEMSeparableConvAVX>},
    {AVX, 1, 1, {"Sigmoid"}, MakeLayer<ZEMSigmoidAVX>},
    {AVX, 1, 1, {"Softmax"}, MakeLayer<ZEMSoftmaxAVX>},
    {AVX, 1, 1, {"Spectrogram"}, MakeLayer<ZEMSpectrogramAVX>},
    {AVX, 1, 1, {"Tanh"}, MakeLayer<ZEMTanhAVX>},
    {AVX, 1, 1, {"TorchBn", "TorchBnFixedParam"}, MakeLayer<ZEMTorchBnAVX>},
    {AVX, 2, 1, {"WaveRnn"}, MakeLayer<ZEMWaveRnnAVX>},
    {AVX, 1, 2, {"WeightedStat"}, MakeLayer<ZEMWeightedStatAVX>},
};

}  // namespace

// The table does nothing until this is called. The array is passed whole, without a count, so a
// new layer takes just its header and its row. Take care when a row is given another class:
// TakeIntoLastStep compares exact classes, so a class derived from ZEMReLUAVX, ZEMPReLUAVX,
// ZEMScaleAVX, ZEMTorchBnAVX, ZEMClipAVX or ZEMEltwiseAVX would no longer be merged into the layer
// before it, and would run by itself. "ReLU" and "ReLUX" share a class, but the last step still
// tells them apart by layer_type() and is_bounded().
void RegisterAvxLayers() { RegisterLayerRows(kRows); }

}  // namespace zem
