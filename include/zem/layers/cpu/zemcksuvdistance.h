#pragma once

#include "zem/layers/cpu/zemckdistance.h"

namespace zem {

// The distance from the key colour in luma and chroma, plus a constant for the key's own hue.
class ZEM_API ZEMCKSUVDistance : public ZEMCKDistanceLayer {
 public:
  virtual ZEMErrorCode_ get_uv_from_rgb(uint32_t r, uint32_t g, uint32_t b, float& y, float& u,
                                        float& v) const;
  virtual ZEMErrorCode_ get_uvh_from_rgb(uint32_t r, uint32_t g, uint32_t b, float& y, float& u,
                                         float& v, float& h) const;
  ZEMErrorCode_ set_chroma_color(uint32_t r, uint32_t g, uint32_t b) override;

 protected:
  LogPlace log_place() const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
};

}  // namespace zem
