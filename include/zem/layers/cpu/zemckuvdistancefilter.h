/*
 * Chains a key-colour distance and a filter as inner layers of a composite, whose base runs them
 * in the order they were added.
 */
#pragma once

#include "zem/layers/cpu/zemckuvdistance.h"
#include "zem/layers/cpu/zemcomposite.h"
#include "zem/layers/cpu/zemfilter.h"

namespace zem {

// The distance from the key colour, filtered.
class ZEM_API ZEMCKUVDistanceFilter : public ZEMCompositeLayer {
 public:
  ZEMErrorCode_ Config(const char* text) override;

  std::shared_ptr<ZEMCKUVDistance> ckuvdistance() const { return ckuvdistance_; }
  std::shared_ptr<ZEMFilter> filter() const { return filter_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  // An override may put a derived class into the pointer; Make creates exactly the declared one.
  virtual ZEMErrorCode_ CreateHelperCKUVDistance(std::shared_ptr<ZEMCKUVDistance>& layer) {
    return Make(layer);
  }
  virtual ZEMErrorCode_ CreateHelperFilter(std::shared_ptr<ZEMFilter>& layer) {
    return Make(layer);
  }

 private:
  // Both are null until they are created.
  std::shared_ptr<ZEMCKUVDistance> ckuvdistance_;
  std::shared_ptr<ZEMFilter> filter_;
};

}  // namespace zem
