#pragma once

#include <optional>
#include <span>
#include <vector>

#include "d3d/conv_program.h"
#include "d3d/uploads.h"
#include "d3d/zd3d/Conv2DD3D.h"
#include "d3d/zemlayer_d3d.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/cpu/zemprelu.h"

// What the layers that hold a convolution have in common.
namespace zem {

// Weights are packed before any input is seen, so its channels are those that the weights are for:
// 0 where the parameters allow none. An input with fewer is left to the twin.
MatrixBuffer MatrixOf(const ZEMConvolution& conv);
// Whether that is the case in a layer of one group.
bool HasSpareWeights(const ZEMConvolution& conv, const ZEMTensor& input);
inline bool IsDenseOrDepthwise(const MatrixBuffer& conv) {
  return conv.group == 1 || conv.depthwise();
}
bool HasWeights(const ZEMConvolution& conv);
// The twin's checks. Without output channels even a pass for the sizes answers 18.
ZEMErrorCode_ CheckConv(const ZEMConvolution& conv, bool shape_only, const ZEMTensor& input,
                        const LogPlace& place);
// 18 and a log line unless the layer's numbers are there, for so many channels.
ZEMErrorCode_ CheckLastStep(const ZEMLayer* layer, int channels, const LogPlace& place);

// A convolution's numbers on their way to the device.
struct ConvNumbers {
  // Without weights the arrays stay empty, which no upload takes.
  explicit ConvNumbers(const ZEMConvolution& conv);

  void SetBounds(const LastStep& clip, ZEMDataType_ type);
  void SetSlopes(const ZEMPReLU& prelu);

  MatrixBuffer matrix;
  std::span<const float> weights;
  std::vector<float> biases;
  std::vector<float> factors;
};

// Those numbers on one device. For ZEM_D3D_FP16 they are cut to halves.
struct ConvViews {
  Upload UploadWeights(ZEMRTResourceD3D& rt, const ConvNumbers& numbers, ZEMDataType_ type);
  Upload UploadChannels(ZEMRTResourceD3D& rt, const ConvNumbers& numbers, ZEMDataType_ type);
  bool UploadMatrix(ZEMRTResourceD3D& rt, const ConvNumbers& numbers);

  Ref<ID3D11Buffer> matrix_buffer;
  Ref<ID3D11ShaderResourceView> weight_srv;
  Ref<ID3D11ShaderResourceView> bias_srv;
  Ref<ID3D11ShaderResourceView> factor_srv;  // the biases again where there are none
};

// Whether it went well; if not, the step is logged with `what` behind it.
bool LogConvUpload(Upload upload, const char* what, const LogPlace& place);

struct DeviceParamConv : DeviceParam, ConvViews {
  // For the fused layers, which refuse other groups than one and depthwise ones.
  ZEMErrorCode_ UploadFused(ZEMRTResourceD3D& rt, const ConvNumbers& numbers, ZEMDataType_ type,
                            const LogPlace& place, const LogPlace& texture_place);
  ZEMErrorCode_ Run(const LayerPass& pass) const;
};
// False and a log line for such groups.
bool CheckFusedGroups(const MatrixBuffer& conv, const LogPlace& place);

// ---- modes 39 and 40

inline bool FitsConv2D(const MatrixBuffer& conv) {
  return IsDenseOrDepthwise(conv) || conv.in_whole_slices();
}

// A layer's kernel on each device.
class Conv2DOnDevices {
 public:
  Conv2DOnDevices(ZEMDataType_ type, const LogPlace& place) : type_(type), place_(place) {}

  // `params` has the activation and gets the rest. A device keeps its first kernel. None is made
  // without weights, so that such a net can still be asked for its sizes.
  ZEMErrorCode_ Create(ZEMRTResourceD3D& rt, const ZEMConvolution& conv, zd3d::Conv2DParams params,
                       std::span<const float> slopes = {});
  // On prepared tensors.
  ZEMErrorCode_ Execute(const std::shared_ptr<ZEMRTResource>& rt, ZEMTensor& input,
                        ZEMTensor& output);

 private:
  ZEMDataType_ type_;
  LogPlace place_;
  PerDevice<std::shared_ptr<zd3d::Conv2DD3D>> kernels_;
};

}  // namespace zem
