#pragma once

#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemscale.h"

namespace zem {

// Batch normalisation with the statistics of the training, without an affine part. They are folded
// into a factor and an addend for each channel, which an inner scale layer applies.
class ZEM_API ZEMTorchBn : public ZEMCompositeLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ SyncParamToDev() override;

  // Makes the inner scale when there is none; other forms of the layer choose its class here.
  virtual ZEMErrorCode_ CreateInnerScale();
  // Gives the inner scale its name and its numbers.
  virtual ZEMErrorCode_ InitInnerScale();

  std::shared_ptr<ZEMScale> scale() const { return scale_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMScale> scale_;
  std::shared_ptr<float> mean_;
  std::shared_ptr<float> variance_;
  int input_channel_ = 0;  // the length of both arrays
  float eps_ = 1e-5f;

 private:
  void AddInnerScale();
};

}  // namespace zem
