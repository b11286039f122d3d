#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "zem_core.h"

namespace zem {

struct LowLightState;

// Brightens a luma plane in place. A pixel depends on its value, the mean around it and the
// strength, so a table holds every result for one strength.
class ZEM_API ZEMLowLight {
 public:
  virtual ~ZEMLowLight() = default;
  virtual int Apply(uint8_t* luma, int width, int height);  // at strength 1; answers 0

  void Init(int width = 0);  // with a width, frames up to it allocate nothing
  // What a kernel needs for one frame.
  LowLightState Prepare(int width, int height, float strength);

 private:
  using Table = std::array<uint8_t, 256 * 256>;  // [value][local mean]

  void Blend(float strength);
  void ReserveRows(int width);

  Table tones_{};
  Table finished_{};
  float strength_ = 1;  // of finished_
  std::vector<uint8_t> rows_;
  std::vector<uint16_t> places_;
};

}  // namespace zem
