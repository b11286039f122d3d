/*
 * Enters the device's layers in the layer table, for four running modes. Each table is a template
 * over the mode, so one list of rows yields the classes of every mode that it is registered for.
 * One table is shared by all four modes, and two smaller ones hold what only one pair of modes
 * has. A row ties one or more type strings to the function that makes the layer, along with the
 * least numbers of inputs and outputs, as 2 and 1 for Eltwise.
 */
#include "d3d/layers/zembilinearupsample_d3d.h"
#include "d3d/layers/zemckalphaadjust_d3d.h"
#include "d3d/layers/zemckalphamap_d3d.h"
#include "d3d/layers/zemckcoloradjust_d3d.h"
#include "d3d/layers/zemcksuvdistance_d3d.h"
#include "d3d/layers/zemckuvdistance_d3d.h"
#include "d3d/layers/zemckuvdistancefilter_d3d.h"
#include "d3d/layers/zemconcat_d3d.h"
#include "d3d/layers/zemconnectcomponentslabeling_d3d.h"
#include "d3d/layers/zemconvactivation_d3d.h"
#include "d3d/layers/zemconvbnscalerelu_d3d.h"
#include "d3d/layers/zemconvolution_d3d.h"
#include "d3d/layers/zemdeconvolution_d3d.h"
#include "d3d/layers/zemeltwise_d3d.h"
#include "d3d/layers/zemfetch_d3d.h"
#include "d3d/layers/zemfilter_d3d.h"
#include "d3d/layers/zemframesmooth_d3d.h"
#include "d3d/layers/zemgridsampler_d3d.h"
#include "d3d/layers/zemhsigmoid_d3d.h"
#include "d3d/layers/zemhswish_d3d.h"
#include "d3d/layers/zemimgfusion_d3d.h"
#include "d3d/layers/zeminstancenorm_d3d.h"
#include "d3d/layers/zemlinear_d3d.h"
#include "d3d/layers/zemlut_d3d.h"
#include "d3d/layers/zemlutu8_d3d.h"
#include "d3d/layers/zemmbmsblock_d3d.h"
#include "d3d/layers/zempermute_d3d.h"
#include "d3d/layers/zempixelshuffle_d3d.h"
#include "d3d/layers/zempooling_d3d.h"
#include "d3d/layers/zempower_d3d.h"
#include "d3d/layers/zemprelu_d3d.h"
#include "d3d/layers/zemreducemean_d3d.h"
#include "d3d/layers/zemrelu_d3d.h"
#include "d3d/layers/zemreshape_d3d.h"
#include "d3d/layers/zemscale_d3d.h"
#include "d3d/layers/zemshuffle_d3d.h"
#include "d3d/layers/zemsigmoid_d3d.h"
#include "d3d/layers/zemsoftmax_d3d.h"
#include "d3d/layers/zemsplit_d3d.h"
#include "d3d/layers/zemtorchbn_d3d.h"
#include "net/layer_table.h"

namespace zem {
namespace {

// Running mode, least inputs, least outputs, type strings, class.
template <ZEMRunningMode_ N>
const LayerRow kRows[] = {
    {N, 1, 1, {"Bilinearupsampling"}, MakeLayer<ZEMBilinearUnsampleD3D<N>>},
    {N, 1, 1, {"Bilinearupsampling2Size"}, MakeLayer<ZEMBilinearUnsampleD3D<N>>},
    {N, 1, 1, {"CKAlphaAdjust"}, MakeLayer<ZEMCKAlphaAdjustD3D<N>>},
    {N, 1, 1, {"CKAlphaMap"}, MakeLayer<ZEMCKAlphaMapD3D<N>>},
    {N, 2, 1, {"CKColorAdjust"}, MakeLayer<ZEMCKColorAdjustD3D<N>>},
    {N, 1, 1, {"CKSUVDistance"}, MakeLayer<ZEMCKSUVDistanceD3D<N>>},
    {N, 1, 1, {"CKUVDistance"}, MakeLayer<ZEMCKUVDistanceD3D<N>>},
    {N, 1, 1, {"CKUVDistanceFilter"}, MakeLayer<ZEMCKUVDistanceFilterD3D<N>>},
    {N, 1, 1, {"Concat"}, MakeLayer<ZEMConcatD3D<N>>},
    {N, 1, 1, {"ConnectComponentsLabeling"}, MakeLayer<ZEMConnectComponentsLabelingD3D<N>>},
    {N,
     1,
     1,
     {"ConvTorchBnScaleRelu", "ConvTorchBnScaleReluX", "ConvTorchBnScale", "ConvolutionReLU"},
     MakeLayer<ZEMConvBnScaleReLUD3D<N>>},
    {N, 1, 1, {"Deconvolution"}, MakeLayer<ZEMDeconvolutionD3D<N>>},
    {N, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwiseD3D<N>>},
    {N, 1, 1, {"Fetch"}, MakeLayer<ZEMFetchD3D<N>>},
    {N, 1, 1, {"Filter"}, MakeLayer<ZEMFilterD3D<N>>},
    {N, 2, 1, {"FrameSmooth"}, MakeLayer<ZEMFrameSmoothD3D<N>>},
    {N, 2, 1, {"GridSampler"}, MakeLayer<ZEMGridSamplerD3D<N>>},
    {N, 1, 1, {"HSigmoid"}, MakeLayer<ZEMHSigmoidD3D<N>>},
    {N, 1, 1, {"HSwish"}, MakeLayer<ZEMHSwishD3D<N>>},
    {N, 3, 1, {"ImgFusion"}, MakeLayer<ZEMImgFusionD3D<N>>},
    {N, 1, 1, {"InstanceNorm"}, MakeLayer<ZEMInstanceNormD3D<N>>},
    {N, 1, 1, {"Linear"}, MakeLayer<ZEMLinearD3D<N>>},
    {N, 1, 1, {"MBMSBlock"}, MakeLayer<ZEMMBMSBlockD3D<N>>},
    {N, 1, 1, {"Permute"}, MakeLayer<ZEMPermuteD3D<N>>},
    {N, 1, 1, {"PixelShuffle"}, MakeLayer<ZEMPixelShuffleD3D<N>>},
    {N, 1, 1, {"Pooling"}, MakeLayer<ZEMPoolingD3D<N>>},
    {N, 1, 1, {"Power"}, MakeLayer<ZEMPowerD3D<N>>},
    {N, 1, 1, {"PReLU"}, MakeLayer<ZEMPReLUD3D<N>>},
    {N, 1, 1, {"ReduceMean"}, MakeLayer<ZEMReduceMeanD3D<N>>},
    {N, 1, 1, {"ReLU", "ReLUX"}, MakeLayer<ZEMReLUD3D<N>>},
    {N, 1, 1, {"Reshape"}, MakeLayer<ZEMReshapeD3D<N>>},
    {N, 1, 1, {"Scale"}, MakeLayer<ZEMScaleD3D<N>>},
    {N, 1, 1, {"Shuffle"}, MakeLayer<ZEMShuffleD3D<N>>},
    {N, 1, 1, {"Sigmoid"}, MakeLayer<ZEMSigmoidD3D<N>>},
};

// Those that only modes 12 and 13 have.
template <ZEMRunningMode_ N>
const LayerRow kRowsOf12And13[] = {
    {N, 1, 1, {"ConvActivation"}, MakeLayer<ZEMConvActivationD3D<N>>},
    {N,
     1,
     1,
     {"Convolution", "ConvolutionDilated", "ConvolutionIrregularKernel"},
     MakeLayer<ZEMConvolutionD3D<N>>},
    {N, 1, 1, {"Lut"}, MakeLayer<ZEMLutD3D<N>>},
    {N, 1, 1, {"Lutu8"}, MakeLayer<ZEMLutU8D3D<N>>},
    {N, 1, 1, {"Split"}, MakeLayer<ZEMSplitD3D<DeviceDataType(N)>>},
    {N, 1, 1, {"TorchBn"}, MakeLayer<ZEMTorchBnD3D<N>>},
};

// Those that only modes 39 and 40 have.
template <ZEMRunningMode_ N>
const LayerRow kRowsOf39And40[] = {
    {N, 1, 1, {"ConvActivation"}, MakeLayer<ZEMConvActivationD3DTex3D<N>>},
    {N,
     1,
     1,
     {"Convolution", "ConvolutionDilated", "ConvolutionIrregularKernel"},
     MakeLayer<ZEMConvolutionD3DTex3D<N>>},
    {N, 1, 1, {"Softmax"}, MakeLayer<ZEMSoftmaxD3DTex3D<N>>},
};

}  // namespace

// The tables are hidden in the unnamed namespace, so this call is the way by which their rows get
// out. Each mode is named twice, once for the shared table and once for that of its pair:
// ZEMRUNNINGMODE_D3D_FP32 gets 34 + 6 = 40 rows, ZEMRUNNINGMODE_D3D_TEX3D_FP32 gets 34 + 3 = 37. A
// row added to kRows has to compile for all four modes, because each of them instantiates its
// class.
void RegisterD3dLayers() {
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_FP32>);
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_FP16>);
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_TEX3D_FP32>);
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_TEX3D_FP16>);
  // No type string of this table is in kRows too, so a mode gets one row for each type. Keep it so
  // when a layer moves: one that becomes common to all modes has to leave the smaller tables.
  RegisterLayerRows(kRowsOf12And13<ZEMRUNNINGMODE_D3D_FP32>);
  RegisterLayerRows(kRowsOf12And13<ZEMRUNNINGMODE_D3D_FP16>);
  // ConvActivation and the three Convolution types are in both smaller tables, but with other
  // classes, which is why they can't be in kRows. Here they are the Tex3D ones. Softmax is
  // registered for these two modes alone, while Lut, Lutu8, Split and TorchBn have no row here.
  RegisterLayerRows(kRowsOf39And40<ZEMRUNNINGMODE_D3D_TEX3D_FP32>);
  RegisterLayerRows(kRowsOf39And40<ZEMRUNNINGMODE_D3D_TEX3D_FP16>);
}

}  // namespace zem
