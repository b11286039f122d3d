#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

// What the layers for sound do besides transforms and matrices.
struct AudioKernels {
  // The padded row of levels of a real spectrum of `count` floats.
  void (*levels)(const float* spectrum, int count, float* levels);
  // exp(logit - the largest one), and as its result their sum. Neither array needs padding.
  float (*exponentials)(const float* logits, int count, float* out);

  static const AudioKernels kAvx, kFma;
};

}  // namespace zem
