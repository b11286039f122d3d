#pragma once

#include <vector>

#include "zem/layers/quant/uint8_form.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Of each input, what its codes become on their way through floats; empty where a scale or a zero
// point is missing.
ZEM_API std::vector<CodeTable> MoveTables(const ZEMLayer& layer);

// A plain layer that only moves elements, moving uint8 pixels. No type string leads here: the net's
// reader puts it in the plain layer's place where all its neighbours compute in uint8, and gives it
// the scales and zero points of the conversion nodes that it spares. The codes stay theirs.
template <class Plain>
class ZEM_API Uint8Move : public Uint8Form<Plain> {
 public:
  explicit Uint8Move(const Plain& plain) {
    static_cast<Plain&>(*this) = plain;
    this->is_int8_layer_ = this->is_uint8_layer_ = true;
  }

  ZEMErrorCode_ SyncParamToDev() override {
    tables_ = MoveTables(*this);
    return ZEM_OK;
  }

 protected:
  std::vector<CodeTable> tables_;
};

}  // namespace zem
