#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>

#include "layers/cpu/real_fft.h"
#include "tests/net_harness.h"

namespace zem::test {
namespace {

// The sums themselves, in the order of the result.
Blob DirectTransform(const Blob& signal) {
  const int n = signal.w;
  Blob spectrum = {1, 1, 1, n, {}};
  for (int i = 0; i < n; ++i) {
    const int64_t k = (i + 1) / 2;
    const bool imaginary = i > 0 && i % 2 == 0;
    double sum = 0;
    for (int j = 0; j < n; ++j) {
      const double angle = 2 * std::numbers::pi * static_cast<double>(j * k % n) / n;
      sum += signal.values[j] * (imaginary ? -std::sin(angle) : std::cos(angle));
    }
    spectrum.values.push_back(static_cast<float>(sum));
  }
  return spectrum;
}

TEST(RealFft, EqualsTheDirectTransform) {
  std::vector<int> lengths(64);
  std::iota(lengths.begin(), lengths.end(), 1);
  lengths.insert(lengths.end(), {257, 400, 441, 512, 960});
  for (const int n : lengths) {
    SCOPED_TRACE(n);
    const Blob signal = Noise(1, 1, 1, n);
    Blob spectrum = {1, 1, 1, n, std::vector<float>(n)};
    RealFftPlan* plan = RealFftPlanCreate(n);
    ASSERT_TRUE(plan);
    // The second time, the plan's memory is no longer clear.
    for (int i = 0; i < 2; ++i) {
      RealFftForward(plan, signal.values.data(), spectrum.values.data());
      ExpectBlob(DirectTransform(signal), spectrum);
    }
    RealFftPlanDestroy(plan);
  }
  EXPECT_FALSE(RealFftPlanCreate(0));
  EXPECT_FALSE(RealFftPlanCreate(-4));
}

}  // namespace
}  // namespace zem::test
