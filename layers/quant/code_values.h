#pragma once

#include <memory>
#include <span>
#include <vector>

#include "zem/core/zemtensor.h"
#include "zem/layers/quant/zemlayer_int8.h"
#include "zem/net/zemlayer.h"

namespace zem {

// The floats that all 256 codes stand for, and what layers behind a dequantisation make of them.
class CodeValues {
 public:
  static constexpr int kCodes = 256;

  // Rows of kCodes floats for the caller to fill, by the codes' bytes. Null without memory.
  float* Open(const std::shared_ptr<ZEMRTResource>& rt, int rows);
  // Has the layers work on them in place. False when one needs more than an element's own value, or
  // fails. They are asked on every run, so that it doesn't matter when a host changes a parameter,
  // or a configuration the instructions that may be used: it takes them as long as so many pixels.
  bool Finish(const std::shared_ptr<ZEMRTResource>& rt, std::span<ZEMLayer* const> layers);

  const float* row(int row) const { return values_.data() + row * kCodes; }
  // Another number whenever a value has changed.
  int version() const { return version_; }

 private:
  ZEMLayer::Tensors tensors_;  // the one that the layers work on
  std::vector<float> values_;
  int version_ = 0;
};

// All uint8 codes on their way through floats, as the conversion nodes of uint8 nets take them.
void DequantizeAllUint8(float step, uint8_t zero_point, float* values);
CodeTable QuantizeAllUint8(const float* values, float step, uint8_t zero_point);

}  // namespace zem
