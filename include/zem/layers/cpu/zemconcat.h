#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

struct Planes;

// Its inputs one after the other along one axis, and behind them a constant block if there is one.
//
// From a net's second request on, the inputs of a channel concatenation lie inside its output, so
// that their producers write where their data belongs and nothing is left to copy.
class ZEM_API ZEMConcat : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ AdjustTensorMemory(std::shared_ptr<ZEMRTResource> rt, Tensors& tensors) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;
  bool forbid_being_inplaced() override { return true; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  // Whether the inputs fit each other and the parameters.
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const;
  // Input `index` has another size than the first, off the axis.
  virtual void LogUnequalSize(const Tensors& inputs, int index) const;
  virtual void Copy(ZEMRTResource& rt, const Planes& to, const Planes& from) const;

  int axis_ = 1;  // 0 batch, 1 channel, 2 height, 3 width
  int concat_mode_ = 0;
  int constant_size_ = 0;  // the length of `constant_`
  std::shared_ptr<float> constant_;

 private:
  bool has_constant() const { return concat_mode_ == 1; }
  bool FillOutput(const Tensors& tensors, const ZEMBlobDimension_& output) const;
};

}  // namespace zem
