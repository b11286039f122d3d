#pragma once

#include "zem/layers/cpu/zemckdistance.h"

namespace zem {

// The distance from the key colour in luma, chroma and hue.
class ZEM_API ZEMCKUVDistance : public ZEMCKDistanceLayer {
 public:
  virtual ZEMErrorCode_ get_uv_from_rgb(uint32_t r, uint32_t g, uint32_t b, float& y, float& u,
                                        float& v, float& h) const;
  ZEMErrorCode_ set_chroma_color(uint32_t r, uint32_t g, uint32_t b) override;
  virtual float get_luma_weight() const { return key_.luma_weight; }
  virtual float get_neg_luma_weight() const { return key_.neg_luma_weight; }
  virtual float get_h_weight() const { return key_.h_weight; }
  virtual float get_y_value() const { return key_.y_value; }
  virtual float get_u_value() const { return key_.u_value; }
  virtual float get_v_value() const { return key_.v_value; }
  virtual float get_h_value() const { return key_.h_value; }
  // Null unless the form looks its cosines up.
  virtual const float* get_cos_table() const { return nullptr; }

 protected:
  LogPlace log_place() const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
