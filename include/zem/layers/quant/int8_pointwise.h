#pragma once

#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// The int8 form of a point-wise class: its Row is asked once, for all codes, when the net is
// loaded.
template <class Plain>
class ZEM_API Int8Pointwise : public Int8Form<Plain> {
 public:
  using Tensors = ZEMLayer::Tensors;

  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;

  // What Forward would look up for such an input, whose channels share one table or have their own;
  // null if it would refuse.
  const std::vector<CodeTable>* TablesFor(const ZEMBlobDimension_& input) const;

 protected:
  virtual int TableCount() const = 0;  // 1, or one for each channel that there are weights for

 private:
  ZEMErrorCode_ Check(const ZEMTensor& input) const;
  void Map(ZEMRTResource& rt, ZEMBuff& in, ZEMBuff& out) const;

  std::vector<CodeTable> tables_;
};

// Of a layer that does nothing but that; null for others.
const std::vector<CodeTable>* CodeTablesOf(const ZEMLayer& layer, const ZEMBlobDimension_& input);

}  // namespace zem
