#pragma once

#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemconcat.h"
#include "zem/layers/cpu/zemeltwise.h"
#include "zem/layers/cpu/zemgru.h"
#include "zem/layers/cpu/zemlinear.h"
#include "zem/layers/cpu/zemrelu.h"

namespace zem {

// Draws audio, one sample for each time step. A step sees the sample before it, a row of features
// and a row of conditions, each quarter of which joins in at another place. Only JSON descriptions
// have it.
class ZEM_API ZEMWaveRnn : public ZEMCompositeLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  std::shared_ptr<ZEMEltwise> eltwise() const { return eltwise_; }
  std::shared_ptr<ZEMReLU> relu() const { return relu_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperLinear(std::shared_ptr<ZEMLinear>& layer) {
    return Make(layer);
  }
  virtual ZEMErrorCode_ CreateHelperGRU(std::shared_ptr<ZEMGRU>& layer) { return Make(layer); }
  virtual ZEMErrorCode_ CreateHelperConcat(std::shared_ptr<ZEMConcat>& layer) {
    return Make(layer);
  }
  virtual ZEMErrorCode_ CreateHelperEltwise(std::shared_ptr<ZEMEltwise>& layer) {
    return Make(layer);
  }
  virtual ZEMErrorCode_ CreateHelperRelu(std::shared_ptr<ZEMReLU>& layer) { return Make(layer); }
  // Draws one of `count` classes and gives its place between -1 and 1. `probabilities` is room for
  // as many floats.
  virtual float Categorical_Sample(const float* logits, float* probabilities, int count);
  // The draw itself, among classes whose probabilities are still to be divided by their sum.
  static float Draw(const float* probabilities, float sum, int count);

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

 private:
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const;
  // Gives the tensors that a step begins with the sizes for these inputs.
  void PrepareStep(const Tensors& inputs);

  std::shared_ptr<ZEMEltwise> eltwise_;
  std::shared_ptr<ZEMReLU> relu_;
  Tensors given_;  // what a step begins with
  Tensors logits_;
  std::vector<float> probabilities_;
};

}  // namespace zem
