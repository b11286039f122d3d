#pragma once

#include <algorithm>
#include <cmath>

namespace zem {

// Functions that several plain layers are made of.

inline float Sigmoid(float x) { return 1 / (1 + std::exp(-x)); }

inline float HardSigmoid(float x) { return std::min(std::max(x + 3, 0.0f), 6.0f) / 6; }

}  // namespace zem
