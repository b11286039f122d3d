#pragma once

#include <memory>
#include <vector>

#include "zem/net/zemmergeablelayer.h"

namespace zem {

// Adds a border to every plane: of one value, mirrored, or, for streams that come in pieces, the
// end of the piece before. Only JSON descriptions hold its parameters. A border of zeros is left to
// a convolution of mode 2 that follows and, in front of int8 layers, made of codes.
class ZEM_API ZEMPadLayer : public ZEMLayer, public MergeableLayer {
 public:
  ZEMPadLayer();
  ~ZEMPadLayer() override;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  // Whether a layer is one that does no more than add zeros.
  static bool AddsZeros(const ZEMLayer& layer) {
    const auto* const pad = dynamic_cast<const ZEMPadLayer*>(&layer);
    return pad && pad->may_make_rows();
  }

  bool may_make_rows() const override;
  bool may_take_rows() const override;
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;

 protected:
  enum PadMode { kConstant = 0, kReflect = 1 };

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  bool continues_stream() const { return cache_mode_ == 1 && (top_ > 0 || left_ > 0); }

  int top_ = 0;
  int left_ = 0;
  int bottom_ = 0;
  int right_ = 0;
  int cache_mode_ = 0;
  int pad_mode_ = kConstant;
  float constant_ = 0;
  std::vector<float> cache_;  // what the next piece of the stream begins with

 private:
  class WrittenRows;

  std::unique_ptr<WrittenRows> rows_;
};

}  // namespace zem
