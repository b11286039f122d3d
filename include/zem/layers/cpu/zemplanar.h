#pragma once

#include <vector>

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

// The base of layers that compute one output from all of their inputs, in planar floats and never
// in place: a subclass is a loader, a check and Compute. Its form for AVX2 is an AvxForm.
class ZEM_API ZEMPlanarLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

 protected:
  // Whose name the log lines bear: `return kTag;`.
  virtual LogPlace log_place() const = 0;
  // Whether the tensors fit the parameters and each other, asked before anything is written. It
  // logs what doesn't.
  virtual ZEMErrorCode_ CheckInputs(const Tensors& inputs) const;
  // Whether a pass that only finds the shapes asks CheckInputs too.
  virtual bool checks_in_shape_pass() const { return false; }
  // May put another tensor in an input's place, such as a copy with a border.
  virtual ZEMErrorCode_ PrepareInput(const std::shared_ptr<ZEMRTResource>& rt, size_t index,
                                     std::shared_ptr<ZEMTensor>& input);
  virtual void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) = 0;
  virtual void LogGenerateFailure(ZEMErrorCode_ code) const;

 private:
  std::vector<ZEMBuffFp32Proxy> in_;  // of the running Forward, kept for its memory
};

}  // namespace zem
