#pragma once

#include "layers/avx/conv_state.h"
#include "layers/avx/strip_plan.h"

namespace zem {

// One run of a convolution of any shape, a strip of rows at a time. The output's size decides how
// far the border reaches below and to the right; its memory isn't used.
class ConvStrips {
 public:
  // For strips of at most `most` rows. Packs the weights if nobody has.
  ConvStrips(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const ConvAVXState& state,
             int most);

  int rows() const { return plan_.rows; }  // that a strip may have
  int64_t scratch() const { return plan_.scratch; }
  // Rows [first, first + out.h) of one picture, which lie as far apart as the whole output's, and
  // of them only some groups, and some outputs of each group, from a multiple of 16 on.
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, Band groups, Band outputs,
                float* scratch) const;

 private:
  ZEMBuffFp32Proxy in_;
  ConvAVXState state_;
  bool narrow_;
  StripPlan plan_;
};

}  // namespace zem
