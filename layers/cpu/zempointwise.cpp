#include "zem/layers/cpu/zempointwise.h"

#include "zem/core/zembuff_proxy.h"

namespace zem {

ZEMErrorCode_ ZEMPointwiseLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code = GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_FP32, inputs,
                                                                outputs, in_buff, out_buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  return Compute(*in_buff, *out_buff);
}

ZEMErrorCode_ ZEMPointwiseLayer::ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                Tensors& tensors) {
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShapeInplaceMode(rt, shape_only, ZEM_FP32, tensors, buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  return Compute(*buff, *buff);
}

ZEMErrorCode_ ZEMPointwiseLayer::Compute(ZEMBuff& in_buff, ZEMBuff& out_buff) const {
  const ZEMErrorCode_ code = CheckInput(in_buff.dim());
  if (code != ZEM_OK) return code;
  ZEMBuffFp32Proxy in;
  ZEMBuffFp32Proxy out;
  FillBuffFp32Proxy(in_buff, in);
  FillBuffFp32Proxy(out_buff, out);
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      for (int y = 0; y < out.h; ++y) Row(in.row(b, ch, y), out.row(b, ch, y), out.w, ch);
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPointwiseLayer::CheckInput(const ZEMBlobDimension_&) const { return ZEM_OK; }

}  // namespace zem
