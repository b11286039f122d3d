/*
 * Compares Softmax and LogSoftmax with sums worked out in double precision over the channels of
 * each pixel, and checks the number of parameters they accept.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/net_harness.h"

namespace zem::test {
namespace {

TEST(Softmax, NormalisesTheChannelsOfEveryPosition) {
  const Blob large = {1, 2, 1, 1, {1000, 1001}};
  const Blob noise = Noise(2, 5, 3, 9);
  Blob expected = noise;
  Blob logarithms = noise;
  const int plane = noise.h * noise.w;
  for (int i = 0; i < noise.n * plane; ++i) {
    // Finds channel 0 of position i: with planes of 27 and 5 channels, i = 30 is offset 3 in image
    // 1, so 135 + 3 = 138.
    const int first = i / plane * noise.c * plane + i % plane;
    double sum = 0;
    for (int ch = 0; ch < noise.c; ++ch) sum += std::exp(double(noise.values[first + ch * plane]));
    for (int ch = 0; ch < noise.c; ++ch) {
      const double value = noise.values[first + ch * plane];
      expected.values[first + ch * plane] = std::exp(value) / sum;
      logarithms.values[first + ch * plane] = value - std::log(sum);
    }
  }
  // e^1000 overflows, so 1000 and 1001 demand a shift before the exponential. For {0, 200} the
  // smaller share is too small for a float, and its logarithm is -INFINITY, not -200.
  CheckLayers({
      {"Softmax", "0 0 0", {large}, {{1, 2, 1, 1, {0.26894142, 0.73105858}}}, "", "{}"},
      {"Softmax", "0 0 0", {noise}, {expected}},
      {"LogSoftmax", "0 0 0", {noise}, {logarithms}, "", "{}"},
      {"LogSoftmax", "0 0 0", {{1, 2, 1, 1, {0, 200}}}, {{1, 2, 1, 1, {-INFINITY, 0}}}},
      {"Softmax", "0 0 0", {Noise(1, 1, 1, 3)}, {{1, 1, 1, 3, {1, 1, 1}}}},
  });
}

TEST(Softmax, TakesThreeNumbers) {
  for (const char* type : {"Softmax", "LogSoftmax"}) {
    for (const char* params : {"0 0", "0 0 0 0"}) {
      EXPECT_EQ(ZEM_PARAM_FAILED, TryLayer({type, params, {Noise(1, 2, 1, 1)}, {}}));
    }
  }
}

}  // namespace
}  // namespace zem::test
