#include "zem/layers/cpu/zemsameshape.h"

namespace zem {

ZEMErrorCode_ ZEMSameShapeLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) {
  if (!shape_only) {
    const ZEMErrorCode_ code = CheckAndLog(*inputs[0]);
    if (code != ZEM_OK) return code;
  }
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code = GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_FP32, inputs,
                                                                outputs, in_buff, out_buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  Compute(Fp32View(*in_buff), Fp32View(*out_buff));
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSameShapeLayer::ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                Tensors& tensors) {
  if (!shape_only) {
    const ZEMErrorCode_ code = CheckAndLog(*tensors[0]);
    if (code != ZEM_OK) return code;
  }
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShapeInplaceMode(rt, shape_only, ZEM_FP32, tensors, buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  const ZEMBuffFp32Proxy view = Fp32View(*buff);
  Compute(view, view);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSameShapeLayer::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors&,
                                                 Tensors& outputs, LayerStats& stats) {
  const ZEMTensor& output = *outputs[0];
  const uint64_t elements = uint64_t(output.n()) * output.c() * output.h() * output.w();
  stats = WorkPerElement();
  for (uint64_t* count : {&stats.mac_cnt, &stats.cmp_cnt, &stats.add_cnt, &stats.aux_cnt,
                          &stats.mul_cnt, &stats.func_cnt}) {
    *count *= elements;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSameShapeLayer::CheckAndLog(const ZEMTensor& input) const {
  const ZEMErrorCode_ code = CheckInput(input.dim());
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(),
               "the input does not fit the parameters, layer_name:%s, input:[%d,%d,%d,%d]",
               name_.c_str(), input.n(), input.c(), input.h(), input.w());
  }
  return code;
}

ZEMErrorCode_ ZEMSameShapeLayer::CheckInput(const ZEMBlobDimension_&) const { return ZEM_OK; }

LayerStats ZEMSameShapeLayer::WorkPerElement() const { return {}; }

}  // namespace zem
