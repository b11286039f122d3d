#pragma once

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/quant/byte_convolution.h"
#include "zem/layers/quant/pair_convolution.h"
#include "zem/layers/quant/zemlayer_int8.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {

// Sums products of codes in int32. The weights have a scale for each output channel. It takes
// the fastest instructions that may be used; all give the same codes. What maps codes behind it is
// done along with it.
class ZEM_API ZEMConvolutionINT8 : public Int8Form<ZEMConvolution>, public MergeableLayer {
 public:
  ZEMConvolutionINT8() : MergeableLayer(typeid(ZEMConvolutionINT8)) {}

  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;

  // Planes that are convolved one by one leave their rows to a 1x1 layer.
  bool may_make_rows() const override { return group_ > 1; }
  bool may_take_rows() const override;
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;

 private:
  ZEMErrorCode_ ReadCodes(std::istream& weights);
  ZEMErrorCode_ QuantizeFloats(std::istream& weights);
  ByteConvolution::Source source() const;
  ZEMErrorCode_ Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only, Tensors& inputs,
                    Tensors& outputs, Merging& merging);
  // All is checked and prepared; `in` has no border.
  void ComputeCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in, const ZEMBuffInt8Proxy& out,
                    Merging& merging);

  int input_channel_ = 0;            // of all groups
  LargeVector<int8_t> weight_int8_;  // in the order of the file
  std::vector<int32_t> bias_int32_;  // zeros for a layer without biases
  std::vector<float> divisors_;      // of each output channel: its weights' scale times the input's
  PairConvolution core_;
  ByteConvolution bytes_;
};

}  // namespace zem
