/*
 * Works out expected softmax values straight from the formula, for blobs stored plane by plane.
 */
#pragma once

#include <algorithm>
#include <cmath>

#include "tests/net_harness.h"

namespace zem::test {

// The softmax over the channels, in double precision.
inline Blob SoftmaxOf(const Blob& x) {
  Blob y = x;
  const int plane = x.h * x.w;
  for (int i = 0; i < x.n * plane; ++i) {
    // The channels of one position lie a plane apart: with c 3 and plane 4, i 5 gives 13, 17 and
    // 21.
    const int first = i / plane * x.c * plane + i % plane, end = first + x.c * plane;
    double largest = -INFINITY, sum = 0;
    for (int at = first; at < end; at += plane) largest = std::max<double>(largest, x.values[at]);
    // Taking off the largest value keeps exp from overflowing.
    for (int at = first; at < end; at += plane) sum += std::exp(x.values[at] - largest);
    for (int at = first; at < end; at += plane)
      y.values[at] = std::exp(x.values[at] - largest) / sum;
  }
  return y;
}

}  // namespace zem::test
