#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zem_core.h"

namespace zem {

class ZEMRTResource;

// Smooths an 8-bit plane in place with a recursive filter, run both ways and averaged. Small
// differences between neighbours fade, large ones stay.
class ZEM_API ZEMBlurProcessing {
 public:
  virtual ~ZEMBlurProcessing() = default;
  // Leaves the first and the last row as they are.
  virtual ZEMErrorCode_ VerticalPass(std::shared_ptr<ZEMRTResource> resource, uint8_t* plane);
  virtual ZEMErrorCode_ HorizontalPass(std::shared_ptr<ZEMRTResource> resource, uint8_t* plane);

  ZEMErrorCode_ Init(int width, int height, int strength);  // which is limited to 0..9

 private:
  uint8_t Step(int running, int pixel) const;

  int width_ = 0;
  int height_ = 0;
  int strength_ = 0;
  // The backward results. Each is made by its first pass: most blurs never run one.
  std::vector<uint8_t> column_scratch_;
  std::vector<uint8_t> row_scratch_;
};

// The blur that denoisers make. They run no pass, so it has no code of its own.
class ZEM_API ZEMBlurProcessingVECT : public ZEMBlurProcessing {};

}  // namespace zem
