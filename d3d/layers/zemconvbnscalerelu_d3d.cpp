/*
 * Fuses a convolution with the normalisation, scale and ReLU behind it into one device program.
 * UploadNumbers gathers the inner layers into a single last step, folds the two scales into the
 * convolution's factors and biases, and uploads the result. ProgramNameOf then picks the entry
 * that matches the layer type and its groups.
 */
#include "d3d/layers/zemconvbnscalerelu_d3d.h"

#include "layers/avx/last_step.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvBnScaleReLUD3D";

// The order is that of the calculation, and Fold relies on it: the normalisation is scales[0] and
// the scale scales[1]. Absent layers are null.
std::array<const ZEMLayer*, 3> LayersBehindConv(const ZEMConvBnScaleReLU& layer) {
  return {layer.torchbn().get(), layer.scale().get(), layer.relu().get()};
}

// scale x (norm x (sum + bias) + norm's addend) + scale's addend
void Fold(const LastStep::Scale& norm, const LastStep::Scale& scale, ConvNumbers& numbers) {
  const auto addend = [](const LastStep::Scale& of, size_t o) {
    return of.addends ? of.addends[o] : 0;
  };
  for (size_t o = 0; o < numbers.biases.size(); ++o) {
    const float factor = numbers.factors.emplace_back(scale.factors[o] * norm.factors[o]);
    // With bias 5, norm 2x + 1 and scale 3x + 4, the factor is 6 and the new bias 6 * 5 + 3 * 1 +
    // 4 = 37. A sum of 10 gives 97 either way.
    numbers.biases[o] =
        (factor * numbers.biases[o] + scale.factors[o] * addend(norm, o)) + addend(scale, o);
  }
}

}  // namespace

constinit const ShaderTable kConvBnScaleReluShaderMapRgba = {
    {{"ConvTorchBnScale", kConvProgram},
     {"ConvTorchBnScaleRelu", kConvProgram},
     {"ConvolutionReLU", kConvProgram},
     {"ConvTorchBnScaleReluX", kConvProgram},
     {"ConvTorchBnScaleGpN", kConvProgram},
     {"ConvTorchBnScaleReluGpN", kConvProgram},
     {"ConvTorchBnScaleReluXGpN", kConvProgram}}};

ZEMErrorCode_ DeviceParamConvBnScaleReLU::UploadNumbers(ZEMRTResourceD3D& rt,
                                                        const ZEMConvBnScaleReLU& layer,
                                                        ZEMDataType_ type) {
  if (!layer.conv()) return ZEM_FAILED;
  ConvNumbers numbers(*layer.conv());
  MatrixBuffer& conv = numbers.matrix;
  LastStep step;
  for (const ZEMLayer* behind : LayersBehindConv(layer)) {
    if (behind && !AddToLastStep(*behind, conv.outputs, step)) numbers.weights = {};
  }
  // Folding reads two scales, so it is done only if both were gathered.
  conv.affine = step.scale_count == 2;
  if (conv.affine) Fold(step.scales[0], step.scales[1], numbers);
  conv.activation = step.activation;
  conv.slope = step.slope;
  conv.low = step.low;
  conv.high = step.high;
  return UploadFused(rt, numbers, type, kTag, kTag);
}

ZEMErrorCode_ CheckConvBnScaleReLU(const ZEMConvBnScaleReLU& layer, bool shape_only,
                                   const ZEMTensor& input) {
  const std::shared_ptr<ZEMConvolution> conv = layer.conv();
  ZEMErrorCode_ code = CheckConv(*conv, shape_only, input, kTag);
  for (const ZEMLayer* behind : LayersBehindConv(layer)) {
    // The first failure is kept and returned; later layers are then not checked.
    if (code == ZEM_OK && !shape_only) code = CheckLastStep(behind, conv->output_channel(), kTag);
  }
  return code;
}

std::optional<std::string> ProgramNameOf(const ZEMConvBnScaleReLU& layer) {
  const MatrixBuffer conv = MatrixOf(*layer.conv());
  if (!CheckFusedGroups(conv, kTag)) return {};
  if (conv.group == 1) return layer.layer_type();
  // Without a normalisation the type's own name has no "GpN" entry, so the grouped ReLU program
  // stands in for it.
  return layer.torchbn() ? layer.layer_type() + "GpN" : "ConvTorchBnScaleReluGpN";
}

}  // namespace zem
