#pragma once

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

// The base of layers whose output has their input's shape, and that work in place as well: a
// subclass is a loader, a check and Compute. Its form for AVX2 is an AvxForm.
class ZEM_API ZEMSameShapeLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  bool support_inplace() override { return true; }

 protected:
  // Whose name the log lines bear: `return kTag;`.
  virtual LogPlace log_place() const = 0;
  // Whether a tensor fits the parameters, asked before anything is written.
  virtual ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const;
  // In place, both views show the same memory.
  virtual void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) = 0;
  // For layers that follow blocks: the same on buffers of a channel-blocked type, whose spare lanes
  // may be left with anything. This one serves formulas without values for each channel, and shows
  // Compute every row of a block as a row of floats.
  virtual void ComputeInBlocks(ZEMBuff& in, ZEMBuff& out);
  virtual LayerStats WorkPerElement() const;
  ZEMErrorCode_ CheckAndLog(const ZEMTensor& input) const;

 private:
  ZEMDataType_ TypeFor(const ZEMTensor& input) const;
  void ComputeAs(ZEMDataType_ type, ZEMBuff& in, ZEMBuff& out);
};

}  // namespace zem
