#pragma once

#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// The base of layers that make a matte of distances from the key colour.
class ZEM_API ZEMCKRampLayer : public ZEMEffectLayer {
 public:
  // Any of "similarity", "smoothness" and "spill", in this order, up to the first that is refused.
  ZEMErrorCode_ Config(const char* text) override;

  // 2 for values outside (0, 1].
  virtual ZEMErrorCode_ set_similarity(float value);
  virtual ZEMErrorCode_ set_smoothness(float value);
  virtual ZEMErrorCode_ set_spill(float value);
  virtual float get_similarity() const { return ramps_.similarity; }
  virtual float get_smoothness() const { return ramps_.smoothness; }
  virtual float get_spill() const { return ramps_.spill; }
  const KeyRamps& ramps() const { return ramps_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  bool checks_in_shape_pass() const override { return true; }

 private:
  ZEMErrorCode_ Set(const char* name, float value, float& field) const;

  KeyRamps ramps_;
};

}  // namespace zem
