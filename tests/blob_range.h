#pragma once

#include <algorithm>
#include <cmath>

namespace zem::test {

// Of a blob's values, with 0 inside, and the codes that hold them.
struct Range {
  float min = 0;
  float max = 0;

  float multiplier() const { return 127 / std::max(-min, max); }
  float step() const { return (max - min) / 255; }
  int zero() const { return std::lround(-min / step()); }
};

}  // namespace zem::test
