/*
 * Runs plain convolutions on the device, through a compute program with uploaded numbers or
 * through a Conv2D object. ConvolutionTex3D creates that object when parameters are synced and
 * uses it in Forward, with the processor as fallback.
 */
#include "d3d/layers/zemconvolution_d3d.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolutionD3D";
constexpr char kTex3DTag[] = "zem.ZEMConvolutionD3DTex3D";

}  // namespace

constinit const ShaderTable convolution_shader_map_rgba = {
    {{"group1", kConvProgram}, {"groupn", kConvProgram}}};

ZEMErrorCode_ DeviceParamConvolution::UploadNumbers(ZEMRTResourceD3D& rt,
                                                    const ConvNumbers& numbers, ZEMDataType_ type) {
  if (!UploadMatrix(rt, numbers)) {
    ZEM_LOG(kLogError, kTag, "CreateConstantBuffer.fail");
    return ZEM_FAILED;
  }
  // The biases are uploaded only after the weights have succeeded, and each failure is logged
  // under its own suffix.
  const bool done = LogConvUpload(UploadWeights(rt, numbers, type), "", kTag) &&
                    LogConvUpload(UploadChannels(rt, numbers, type), ".bias", kTag);
  return done ? ZEM_OK : ZEM_FAILED;
}

ConvolutionTex3D::ConvolutionTex3D(ZEMDataType_ type) : type_(type), conv2ds_(type, kTex3DTag) {}

ZEMErrorCode_ ConvolutionTex3D::SyncParamToDev() {
  ZEMConvolution::SyncParamToDev();
  if (!net()) return ZEM_FAILED;
  const std::shared_ptr<ZEMRTResourceD3D> rt = DeviceOf(*this);
  // With no device the sync succeeds without creating anything.
  const ZEMErrorCode_ code = rt ? CreateConv2D(*rt) : ZEM_OK;
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTex3DTag, "sync param to dev failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ConvolutionTex3D::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                        Tensors& inputs, Tensors& outputs) {
  if (CheckConv(*this, shape_only, *inputs[0], kTex3DTag) != ZEM_OK) return ZEM_FAILED;
  // An unsuitable layout, or an input whose channels differ from the matrix's, is computed by the
  // twin instead.
  if (!IsConvLayoutSupported() || MatrixOf(*this).inputs != inputs[0]->c())
    return ZEMConvolution::Forward(rt, shape_only, inputs, outputs);
  if (GenerateBlobData(type_, rt, shape_only, inputs, outputs) != ZEM_OK) return ZEM_FAILED;
  return shape_only ? ZEM_OK : conv2ds_.Execute(rt, *inputs[0], *outputs[0]);
}

}  // namespace zem
