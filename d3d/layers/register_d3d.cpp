#include "d3d/layers/zembilinearupsample_d3d.h"
#include "d3d/layers/zemhsigmoid_d3d.h"
#include "d3d/layers/zemhswish_d3d.h"
#include "d3d/layers/zempower_d3d.h"
#include "d3d/layers/zemprelu_d3d.h"
#include "d3d/layers/zemrelu_d3d.h"
#include "d3d/layers/zemscale_d3d.h"
#include "d3d/layers/zemsigmoid_d3d.h"
#include "d3d/layers/zemtorchbn_d3d.h"
#include "net/layer_table.h"

namespace zem {
namespace {

// Running mode, least inputs, least outputs, type strings, class.
template <ZEMRunningMode_ N>
const LayerRow kRows[] = {
    {N, 1, 1, {"Bilinearupsampling"}, MakeLayer<ZEMBilinearUnsampleD3D<N>>},
    {N, 1, 1, {"Bilinearupsampling2Size"}, MakeLayer<ZEMBilinearUnsampleD3D<N>>},
    {N, 1, 1, {"HSigmoid"}, MakeLayer<ZEMHSigmoidD3D<N>>},
    {N, 1, 1, {"HSwish"}, MakeLayer<ZEMHSwishD3D<N>>},
    {N, 1, 1, {"Power"}, MakeLayer<ZEMPowerD3D<N>>},
    {N, 1, 1, {"PReLU"}, MakeLayer<ZEMPReLUD3D<N>>},
    {N, 1, 1, {"ReLU", "ReLUX"}, MakeLayer<ZEMReLUD3D<N>>},
    {N, 1, 1, {"Scale"}, MakeLayer<ZEMScaleD3D<N>>},
    {N, 1, 1, {"Sigmoid"}, MakeLayer<ZEMSigmoidD3D<N>>},
};

// Those that only modes 12 and 13 have.
template <ZEMRunningMode_ N>
const LayerRow kRowsOf12And13[] = {
    {N, 1, 1, {"TorchBn"}, MakeLayer<ZEMTorchBnD3D<N>>},
};

}  // namespace

void RegisterD3dLayers() {
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_FP32>);
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_FP16>);
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_TEX3D_FP32>);
  RegisterLayerRows(kRows<ZEMRUNNINGMODE_D3D_TEX3D_FP16>);
  RegisterLayerRows(kRowsOf12And13<ZEMRUNNINGMODE_D3D_FP32>);
  RegisterLayerRows(kRowsOf12And13<ZEMRUNNINGMODE_D3D_FP16>);
}

}  // namespace zem
