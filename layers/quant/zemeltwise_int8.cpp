#include "zem/layers/quant/zemeltwise_int8.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEltwiseINT8";

}  // namespace

ZEMErrorCode_ ZEMEltwiseINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = shape_only ? CheckSizes(inputs) : CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [this] {
    Compute(fp32_inputs_, fp32_output_);
    return ZEM_OK;
  });
}

}  // namespace zem
