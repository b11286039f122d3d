/*
 * Chooses, for global and for common pooling, between the path of ZEMPooling and pooling in blocks
 * of 8 lanes. Both methods ask UseBlocks first and pass their arguments on unchanged. The pooling
 * itself happens in PoolInBlocks or in the parent, and kTag names this layer in the first case.
 */
#include "zem/layers/blocked/nc8x_layers.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.zem_pooling_nc8x_fp32_fma";

}  // namespace

ZEMErrorCode_ zem_pooling_nc8x_fp32_fma::PoolingGlobal(std::shared_ptr<ZEMRTResource> rt,
                                                       bool shape_only, Tensors& inputs,
                                                       Tensors& outputs) {
  if (!UseBlocks(ZEM_FP32_NC8X)) return ZEMPooling::PoolingGlobal(rt, shape_only, inputs, outputs);
  return PoolInBlocks(ZEM_FP32_NC8X, rt, shape_only, inputs, outputs, kTag);
}

ZEMErrorCode_ zem_pooling_nc8x_fp32_fma::PoolingCommon(std::shared_ptr<ZEMRTResource> rt,
                                                       bool shape_only, Tensors& inputs,
                                                       Tensors& outputs) {
  if (!UseBlocks(ZEM_FP32_NC8X)) return ZEMPooling::PoolingCommon(rt, shape_only, inputs, outputs);
  return PoolInBlocks(ZEM_FP32_NC8X, rt, shape_only, inputs, outputs, kTag);
}

// No tensors with borders are made.
ZEMErrorCode_ zem_pooling_nc8x_fp32_fma::GetCalcResourceRequirement(
    std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs, Tensors& outputs, bool inplace,
    ZEMCalcResourceRequirement& requirement) {
  // The qualified call goes straight to the base layer, so nothing that ZEMPooling might ask for
  // itself is counted.
  return ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
}

}  // namespace zem
