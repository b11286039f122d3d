#pragma once

#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemeltwise.h"
#include "zem/layers/cpu/zemhsigmoid.h"
#include "zem/layers/cpu/zemlinear.h"
#include "zem/layers/cpu/zempermute.h"
#include "zem/layers/cpu/zempooling.h"
#include "zem/layers/cpu/zemrelu.h"

namespace zem {

// Squeeze and excitation: scales every channel by a factor that two fully connected layers derive
// from the pooled channels. The keys of the second one begin with M_. Only JSON descriptions have
// it.
class ZEM_API ZEMSENetBlock : public ZEMCompositeLayer {
 public:
  std::shared_ptr<ZEMPooling> global_pool() const { return global_pool_; }
  std::shared_ptr<ZEMPermute> permute() const { return permute_; }
  std::shared_ptr<ZEMLinear> in_linear() const { return in_linear_; }
  std::shared_ptr<ZEMReLU> relu() const { return relu_; }
  std::shared_ptr<ZEMLinear> out_linear() const { return out_linear_; }
  std::shared_ptr<ZEMHSigmoid> hsigmoid() const { return hsigmoid_; }
  std::shared_ptr<ZEMEltwise> eltwise() const { return eltwise_; }

 protected:
  // Other forms of the layer choose their inner classes here.
  virtual ZEMErrorCode_ CreateHelperPooling(std::shared_ptr<ZEMPooling>& pool) {
    return Make(pool);
  }
  virtual ZEMErrorCode_ CreateHelperPermute(std::shared_ptr<ZEMPermute>& permute) {
    return Make(permute);
  }
  virtual ZEMErrorCode_ CreateHelperLinear(std::shared_ptr<ZEMLinear>& linear) {
    return Make(linear);
  }
  virtual ZEMErrorCode_ CreateHelperReLU(std::shared_ptr<ZEMReLU>& relu) { return Make(relu); }
  virtual ZEMErrorCode_ CreateHelperHSigmoid(std::shared_ptr<ZEMHSigmoid>& hsigmoid) {
    return Make(hsigmoid);
  }
  virtual ZEMErrorCode_ CreateHelperEltwise(std::shared_ptr<ZEMEltwise>& eltwise) {
    return Make(eltwise);
  }

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;

  std::shared_ptr<ZEMPooling> global_pool_;
  std::shared_ptr<ZEMPermute> permute_;  // works twice, there and back
  std::shared_ptr<ZEMLinear> in_linear_;
  std::shared_ptr<ZEMReLU> relu_;
  std::shared_ptr<ZEMLinear> out_linear_;
  std::shared_ptr<ZEMHSigmoid> hsigmoid_;
  std::shared_ptr<ZEMEltwise> eltwise_;
};

}  // namespace zem
