#include "zem/layers/quant/zemdequant.h"

#include "layers/quant/producer_scale.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDequant";

}  // namespace

ZEMDequant::ZEMDequant() { is_int8_layer_ = true; }

ZEMErrorCode_ ZEMDequant::ParseLayerScale() { return TakeProducerScale(*this, kTag); }

ZEMErrorCode_ ZEMDequant::Forward(std::shared_ptr<ZEMRTResource>, bool, Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMU8Dequant::Forward(std::shared_ptr<ZEMRTResource>, bool, Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMDequant_NHWC4_U8_To_NCHW_FP32::Forward(std::shared_ptr<ZEMRTResource>, bool,
                                                        Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

}  // namespace zem
