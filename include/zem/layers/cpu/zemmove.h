#pragma once

#include <array>

#include "zem/net/zemlayer.h"

namespace zem {

struct Planes;

// The base of layers that give their input's elements new places and leave them as they are: a
// subclass is a loader, a measure and the strides of Move, which hold for elements of any type.
class ZEM_API ZEMMoveLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  using Extents = std::array<int64_t, 4>;  // batch, channels, height, width

  // Whose name the log lines bear: `return kTag;`.
  virtual LogPlace log_place() const = 0;
  // The output's extents, or 18 when the input doesn't fit the parameters.
  virtual ZEMErrorCode_ Measure(const Extents& in, Extents& out) const = 0;
  virtual void Move(const Planes& in, const Planes& out) const = 0;
  // Outputs behind the first get its size and zeros; else they answer 18.
  virtual bool takes_further_outputs() const { return true; }

  // Forward with another type of planes.
  ZEMErrorCode_ ForwardAs(ZEMDataType_ type, std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                          Tensors& inputs, Tensors& outputs);
};

}  // namespace zem
