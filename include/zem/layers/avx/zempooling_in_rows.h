#pragma once

#include "zem/layers/avx/zempooling_avx.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {

// Pooling between convolutions: maxima of 2x2 windows at stride 2 take the rows of the layer in
// front and hand theirs on. All else is left to the base.
class ZEM_API ZEMPoolingInRows : public ZEMPoolingAVX, public MergeableLayer {
 public:
  ZEMPoolingInRows();
  ~ZEMPoolingInRows() override;

  bool may_make_rows() const override { return Halves(); }
  bool may_take_rows() const override { return Halves(); }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;

 private:
  class Halving;

  bool Halves() const;
  // Not where a last window has nothing but border.
  bool HalvesFrame(const Tensors& inputs);

  std::unique_ptr<Halving> rows_;
};

}  // namespace zem
