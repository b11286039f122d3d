#pragma once

#include <cstdint>

namespace zem {

// What int8 layers make of a sum: the whole number nearest to sum x out_scale / scale, computed as
// floats, halves away from zero. This finds a factor so that sum x factor, not rounded before it
// goes to the nearest whole number, gives the same codes for all sums up to `largest` and their
// negatives. 0 where there is none: some hundredths of the scales, more with very large sums.
float FindCodeFactor(float scale, float out_scale, int64_t largest);

}  // namespace zem
