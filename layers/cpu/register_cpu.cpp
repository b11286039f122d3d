/*
 * Ties the type strings of layers to the classes that compute them on the CPU. Each row of one
 * constant table joins a running mode, the least numbers of inputs and outputs, one or two type
 * strings and the MakeLayer instance of a class. RegisterCpuLayers hands the whole table to
 * RegisterLayerRows, and nothing here takes effect before that call. MakeLayer is instantiated for
 * every class named in the table, which is why the header of each is included: a new layer needs
 * both its header and its row.
 */
#include "net/layer_table.h"
#include "zem/layers/cpu/zembilateralfilter.h"
#include "zem/layers/cpu/zembilinearupsample.h"
#include "zem/layers/cpu/zembnscaleprelu.h"
#include "zem/layers/cpu/zemckalphaadjust.h"
#include "zem/layers/cpu/zemckalphamap.h"
#include "zem/layers/cpu/zemckcoloradjust.h"
#include "zem/layers/cpu/zemcksuvdistance.h"
#include "zem/layers/cpu/zemckuvdistance.h"
#include "zem/layers/cpu/zemckuvdistancefilter.h"
#include "zem/layers/cpu/zemclip.h"
#include "zem/layers/cpu/zemconcat.h"
#include "zem/layers/cpu/zemconnectcomponentslabeling.h"
#include "zem/layers/cpu/zemconstantops.h"
#include "zem/layers/cpu/zemconvactivation.h"
#include "zem/layers/cpu/zemconvbnscalerelu.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemcorrelation.h"
#include "zem/layers/cpu/zemcplxbn.h"
#include "zem/layers/cpu/zemcumln.h"
#include "zem/layers/cpu/zemdeconvolution.h"
#include "zem/layers/cpu/zemeinsum.h"
#include "zem/layers/cpu/zemeltwise.h"
#include "zem/layers/cpu/zemelu.h"
#include "zem/layers/cpu/zemesf.h"
#include "zem/layers/cpu/zemfetch.h"
#include "zem/layers/cpu/zemfilter.h"
#include "zem/layers/cpu/zemfilternorm.h"
#include "zem/layers/cpu/zemfma.h"
#include "zem/layers/cpu/zemframesmooth.h"
#include "zem/layers/cpu/zemframesmoothfn.h"
#include "zem/layers/cpu/zemgather.h"
#include "zem/layers/cpu/zemgelu.h"
#include "zem/layers/cpu/zemgridsampler.h"
#include "zem/layers/cpu/zemgroupnorm.h"
#include "zem/layers/cpu/zemgru.h"
#include "zem/layers/cpu/zemhsigmoid.h"
#include "zem/layers/cpu/zemhswish.h"
#include "zem/layers/cpu/zemimgfusion.h"
#include "zem/layers/cpu/zeminput.h"
#include "zem/layers/cpu/zeminstancenorm.h"
#include "zem/layers/cpu/zemlayernorm.h"
#include "zem/layers/cpu/zemlinear.h"
#include "zem/layers/cpu/zemlogsoftmax.h"
#include "zem/layers/cpu/zemlstm.h"
#include "zem/layers/cpu/zemlut.h"
#include "zem/layers/cpu/zemmatmul.h"
#include "zem/layers/cpu/zemmbmsblock.h"
#include "zem/layers/cpu/zemnearestupsample.h"
#include "zem/layers/cpu/zempadlayer.h"
#include "zem/layers/cpu/zempermute.h"
#include "zem/layers/cpu/zempixelshuffle.h"
#include "zem/layers/cpu/zempooling.h"
#include "zem/layers/cpu/zempower.h"
#include "zem/layers/cpu/zemprelu.h"
#include "zem/layers/cpu/zemreducemean.h"
#include "zem/layers/cpu/zemrelu.h"
#include "zem/layers/cpu/zemrepeat.h"
#include "zem/layers/cpu/zemreshape.h"
#include "zem/layers/cpu/zemscale.h"
#include "zem/layers/cpu/zemsenetblock.h"
#include "zem/layers/cpu/zemseparableconv.h"
#include "zem/layers/cpu/zemshuffle.h"
#include "zem/layers/cpu/zemsigmoid.h"
#include "zem/layers/cpu/zemslice.h"
#include "zem/layers/cpu/zemsmoothweight.h"
#include "zem/layers/cpu/zemsoftmax.h"
#include "zem/layers/cpu/zemspectrogram.h"
#include "zem/layers/cpu/zemsplit.h"
#include "zem/layers/cpu/zemstretch2d.h"
#include "zem/layers/cpu/zemtanh.h"
#include "zem/layers/cpu/zemtorchbn.h"
#include "zem/layers/cpu/zemwarp.h"
#include "zem/layers/cpu/zemwavernn.h"
#include "zem/layers/cpu/zemweightedstat.h"

namespace zem {
namespace {

// Short enough to keep each row on one line; every row of the table uses it. The rows are sorted
// by their first type string, regardless of case. The strings are independent of the class names:
// "Pad" makes a ZEMPadLayer and "NearestUnsampling" a ZEMNearestUpsample, so renaming a class must
// leave its string alone. A class may have several rows, as ZEMConvolution has for its three
// strings. The two numbers are minimums: "Input" gets by with 0 inputs, "ImgFusion" needs 3, and
// "WeightedStat" is the only one that needs 2 outputs.
constexpr ZEMRunningMode_ C = ZEMRUNNINGMODE_C;

// Running mode, least inputs, least outputs, type strings, class.
const LayerRow kRows[] = {
    {C, 1, 1, {"BilateralFilter"}, MakeLayer<ZEMBilateralFilter>},
    {C, 1, 1, {"Bilinearupsampling", "Bilinearupsampling2Size"}, MakeLayer<ZEMBilinearUpsample>},
    {C, 1, 1, {"CKAlphaAdjust"}, MakeLayer<ZEMCKAlphaAdjust>},
    {C, 1, 1, {"CKAlphaMap"}, MakeLayer<ZEMCKAlphaMap>},
    {C, 2, 1, {"CKColorAdjust"}, MakeLayer<ZEMCKColorAdjust>},
    {C, 1, 1, {"CKSUVDistance"}, MakeLayer<ZEMCKSUVDistance>},
    {C, 1, 1, {"CKUVDistance"}, MakeLayer<ZEMCKUVDistance>},
    {C, 1, 1, {"CKUVDistanceFilter"}, MakeLayer<ZEMCKUVDistanceFilter>},
    {C, 1, 1, {"Clip"}, MakeLayer<ZEMClip>},
    {C, 1, 1, {"Concat"}, MakeLayer<ZEMConcat>},
    {C, 1, 1, {"ConnectComponentsLabeling"}, MakeLayer<ZEMConnectComponentsLabeling>},
    {C, 1, 1, {"ConstantOps"}, MakeLayer<ZEMConstantOps>},
    {C, 1, 1, {"ConvActivation"}, MakeLayer<ZEMConvActivation>},
    {C, 1, 1, {"Convolution", "ConvolutionDilated"}, MakeLayer<ZEMConvolution>},
    {C, 1, 1, {"ConvolutionIrregularKernel"}, MakeLayer<ZEMConvolution>},
    {C, 1, 1, {"ConvolutionReLU", "ConvTorchBnScale"}, MakeLayer<ZEMConvBnScaleReLU>},
    {C, 1, 1, {"ConvTorchBnScaleRelu", "ConvTorchBnScaleReluX"}, MakeLayer<ZEMConvBnScaleReLU>},
    {C, 2, 1, {"Correlation"}, MakeLayer<ZEMCorrelation>},
    {C, 1, 1, {"CplxBN"}, MakeLayer<ZEMCplxBN>},
    {C, 1, 1, {"CumLN"}, MakeLayer<ZEMCumLN>},
    {C, 1, 1, {"Deconvolution"}, MakeLayer<ZEMDeconvolution>},
    {C, 2, 1, {"Einsum"}, MakeLayer<ZEMEinsum>},
    {C, 2, 1, {"Eltwise"}, MakeLayer<ZEMEltwise>},
    {C, 1, 1, {"ELU"}, MakeLayer<ZEMELU>},
    {C, 1, 1, {"ESF"}, MakeLayer<ZEMESF>},
    {C, 1, 1, {"Fetch"}, MakeLayer<ZEMFetch>},
    {C, 1, 1, {"Filter"}, MakeLayer<ZEMFilter>},
    {C, 1, 1, {"FilterNorm"}, MakeLayer<ZEMFilterNorm>},
    {C, 1, 1, {"Fma"}, MakeLayer<ZEMFma>},
    {C, 2, 1, {"FrameSmooth"}, MakeLayer<ZEMFrameSmooth>},
    {C, 2, 1, {"FrameSmoothfn"}, MakeLayer<ZEMFrameSmoothFN>},
    {C, 1, 1, {"Gather"}, MakeLayer<ZEMGather>},
    {C, 1, 1, {"GeLU"}, MakeLayer<ZEMGeLU>},
    {C, 2, 1, {"GridSampler"}, MakeLayer<ZEMGridSampler>},
    {C, 1, 1, {"GroupNorm"}, MakeLayer<ZEMGroupNorm>},
    {C, 1, 1, {"GRU"}, MakeLayer<ZEMGRU>},
    {C, 1, 1, {"HSigmoid"}, MakeLayer<ZEMHSigmoid>},
    {C, 1, 1, {"HSwish"}, MakeLayer<ZEMHSwish>},
    {C, 3, 1, {"ImgFusion"}, MakeLayer<ZEMImgFusion>},
    {C, 0, 1, {"Input"}, MakeLayer<ZEMInput>},
    {C, 1, 1, {"InstanceNorm"}, MakeLayer<ZEMInstanceNorm>},
    {C, 1, 1, {"LayerNorm"}, MakeLayer<ZEMLayerNorm>},
    {C, 1, 1, {"Linear"}, MakeLayer<ZEMLinear>},
    {C, 1, 1, {"LogSoftmax"}, MakeLayer<ZEMLogSoftmax>},
    {C, 1, 1, {"LSTM", "TorchLstm"}, MakeLayer<ZEMLstm>},
    {C, 1, 1, {"Lut"}, MakeLayer<ZEMLut>},
    {C, 2, 1, {"MatMul"}, MakeLayer<ZEMMatmul>},
    {C, 1, 1, {"MBMSBlock"}, MakeLayer<ZEMMBMSBlock>},
    {C, 1, 1, {"NearestUnsampling"}, MakeLayer<ZEMNearestUpsample>},
    {C, 1, 1, {"Pad"}, MakeLayer<ZEMPadLayer>},
    {C, 1, 1, {"Permute"}, MakeLayer<ZEMPermute>},
    {C, 1, 1, {"PixelShuffle"}, MakeLayer<ZEMPixelShuffle>},
    {C, 1, 1, {"Pooling"}, MakeLayer<ZEMPooling>},
    {C, 1, 1, {"Power"}, MakeLayer<ZEMPower>},
    {C, 1, 1, {"PReLU"}, MakeLayer<ZEMPReLU>},
    {C, 1, 1, {"ReduceMean"}, MakeLayer<ZEMReduceMean>},
    {C, 1, 1, {"ReLU", "ReLUX"}, MakeLayer<ZEMReLU>},
    {C, 1, 1, {"Repeat"}, MakeLayer<ZEMRepeat>},
    {C, 1, 1, {"Reshape"}, MakeLayer<ZEMReshape>},
    {C, 1, 1, {"Scale"}, MakeLayer<ZEMScale>},
    {C, 1, 1, {"SENetBlock"}, MakeLayer<ZEMSENetBlock>},
    {C, 1, 1, {"SeparableConv"}, MakeLayer<ZEMSeparableConv>},
    {C, 1, 1, {"Shuffle"}, MakeLayer<ZEMShuffle>},
    {C, 1, 1, {"Sigmoid"}, MakeLayer<ZEMSigmoid>},
    {C, 1, 1, {"Slice"}, MakeLayer<ZEMSlice>},
    {C, 1, 1, {"SmoothWeight"}, MakeLayer<ZEMSmoothWeight>},
    {C, 1, 1, {"Softmax"}, MakeLayer<ZEMSoftmax>},
    {C, 1, 1, {"Spectrogram"}, MakeLayer<ZEMSpectrogram>},
    {C, 1, 1, {"Split"}, MakeLayer<ZEMSplit>},
    {C, 1, 1, {"Stretch2d"}, MakeLayer<ZEMStretch2d>},
    {C, 1, 1, {"Tanh"}, MakeLayer<ZEMTanh>},
    {C, 1, 1, {"TorchBn", "TorchBnFixedParam"}, MakeLayer<ZEMTorchBn>},
    {C, 1, 1, {"TorchBnScalePRelu"}, MakeLayer<ZEMBnScalePReLU>},
    {C, 2, 1, {"Warp"}, MakeLayer<ZEMWarp>},
    {C, 2, 1, {"WaveRnn"}, MakeLayer<ZEMWaveRnn>},
    {C, 1, 2, {"WeightedStat"}, MakeLayer<ZEMWeightedStat>},
};

}  // namespace

// The table has internal linkage, so this function is the only way to it from other files. It must
// have run before a layer is looked up by one of these strings. The table lives as long as the
// program, so pointers to its rows stay valid after the call. Call it once main has begun rather
// than from a static initializer of another file: the language doesn't order dynamic
// initialization across files, and the rows might not be built by then unless they are
// constant-initialized.
void RegisterCpuLayers() { RegisterLayerRows(kRows); }

}  // namespace zem
