#pragma once

#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// The base of layers that say how far each pixel of an RGB picture is from a key colour.
class ZEM_API ZEMCKDistanceLayer : public ZEMEffectLayer {
 public:
  // "r", "g" and "b", without which it does nothing; "luma_weight" and "h_weight", which are 0 when
  // left out. After a refusal all is as it was.
  ZEMErrorCode_ Config(const char* text) override;

  // 2 for values above 255.
  virtual ZEMErrorCode_ set_chroma_color(uint32_t r, uint32_t g, uint32_t b) = 0;
  const ChromaKey& key() const { return key_; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  bool checks_in_shape_pass() const override { return true; }
  // The hue in degrees. Writes nothing when it answers 2.
  ZEMErrorCode_ ConvertColor(uint32_t r, uint32_t g, uint32_t b, float& y, float& u, float& v,
                             float& hue) const;

  ChromaKey key_;

 private:
  ZEMErrorCode_ SetColorFrom(const Json::Value& settings);
};

}  // namespace zem
