/*
 * Runs layers that compute on float planes. Forward checks the inputs, generates the blobs,
 * collects a view of each input in in_ and passes them to the derived layer's Compute with the
 * first output. CheckInputs and PrepareInput accept everything unless overridden.
 */
#include "zem/layers/cpu/zemplanar.h"

#include "net/open_buffs.h"

namespace zem {

ZEMErrorCode_ ZEMPlanarLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  // A shape pass skips the check unless the layer asks for it.
  ZEMErrorCode_ code = shape_only && !checks_in_shape_pass() ? ZEM_OK : CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  code = GenerateBlobData(ZEM_FP32, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    LogGenerateFailure(code);
    return code;
  }
  if (shape_only) return ZEM_OK;

  // The tensors keep the buffers.
  std::shared_ptr<ZEMBuff> buff;
  in_.clear();
  for (size_t i = 0; i < inputs.size(); ++i) {
    // A copy of the pointer, so PrepareInput can substitute another tensor without changing the
    // caller's list.
    std::shared_ptr<ZEMTensor> input = inputs[i];
    code = PrepareInput(rt, i, input);
    if (code == ZEM_OK) code = OpenToRead(ZEM_FP32, *input, buff, log_place());
    if (code != ZEM_OK) return code;
    in_.push_back(Fp32View(*buff));
  }
  code = OpenToWrite(ZEM_FP32, *outputs[0], buff, log_place());
  if (code != ZEM_OK) return code;
  Compute(in_, Fp32View(*buff));
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPlanarLayer::CheckInputs(const Tensors&) const { return ZEM_OK; }

ZEMErrorCode_ ZEMPlanarLayer::PrepareInput(const std::shared_ptr<ZEMRTResource>&, size_t,
                                           std::shared_ptr<ZEMTensor>&) {
  return ZEM_OK;
}

void ZEMPlanarLayer::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "gen data failed, ret:%d", code);
}

}  // namespace zem
