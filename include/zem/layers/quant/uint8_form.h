#pragma once

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

// The uint8 form of a plain class: pixels of codes, with channels padded to a multiple of 4. The
// spare channels may hold anything.
template <class Plain>
class ZEM_API Uint8Form : public Plain {
 public:
  Uint8Form() { this->is_int8_layer_ = this->is_uint8_layer_ = true; }
  ZEMDataType_ perfer_input_data_type() override { return ZEM_NHWC4_UINT8; }
  bool is_support_u8_static_quantize() override { return true; }
};

}  // namespace zem
