#include "zem/layers/quant/zemquant.h"

#include "layers/quant/producer_scale.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMQuant";

}  // namespace

ZEMQuant::ZEMQuant() { is_int8_layer_ = true; }

ZEMErrorCode_ ZEMQuant::ParseLayerScale() { return TakeProducerScale(*this, kTag); }

ZEMErrorCode_ ZEMQuant::Forward(std::shared_ptr<ZEMRTResource>, bool, Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMU8Quant::Forward(std::shared_ptr<ZEMRTResource>, bool, Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMQuant_NCHW_FP32_To_NHWC4_U8::Forward(std::shared_ptr<ZEMRTResource>, bool,
                                                      Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

}  // namespace zem
