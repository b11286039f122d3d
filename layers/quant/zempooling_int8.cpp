#include "zem/layers/quant/zempooling_int8.h"

#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPoolingINT8";

// The net's memory requirement counts none of this layer's floats.
class WithoutMemoryReuse {
 public:
  explicit WithoutMemoryReuse(ZEMRTResource& rt) : rt_(rt), before_(rt.use_tensor_mem_cache()) {
    rt.set_use_tensor_mem_cache(false);
  }
  ~WithoutMemoryReuse() { rt_.set_use_tensor_mem_cache(before_); }

 private:
  ZEMRTResource& rt_;
  bool before_;
};

ZEMErrorCode_ LayOver(const std::shared_ptr<ZEMRTResource>& rt, const ZEMBuffFp32Proxy& view,
                      ZEMTensor& tensor) {
  std::shared_ptr<ZEMBuff> buff;
  ZEMErrorCode_ code = tensor.SetDimension(view.n, view.w, view.h, view.c);
  if (code == ZEM_OK) code = tensor.GenerateData(rt, ZEM_FP32, false, true);
  if (code == ZEM_OK) code = tensor.GetDataBuff(ZEM_FP32, buff);
  if (code == ZEM_OK) code = buff->SetCustomBuff(view.data);
  return code == ZEM_OK ? tensor.MarkValid(ZEM_FP32) : code;
}

}  // namespace

ZEMErrorCode_ ZEMPoolingINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(inputs[0]->dim());
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "Forward ret:%d, input:%dx%d, kernel:%dx%d", code, inputs[0]->h(),
            inputs[0]->w(), kernel_h_, kernel_w_);
    return code;
  }
  return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [&] {
    const WithoutMemoryReuse without(*rt);
    ZEMErrorCode_ code = LayOver(rt, fp32_inputs_[0], *shadow_inputs_[0]);
    if (code == ZEM_OK) code = LayOver(rt, fp32_output_, *shadow_outputs_[0]);
    if (code == ZEM_OK) code = ZEMPooling::Forward(rt, false, shadow_inputs_, shadow_outputs_);
    if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "Forward ret:%d", code);
    return code;
  });
}

}  // namespace zem
