/*
 * Times RealFftForward against a direct sum for each output number. Both read the same signal and
 * write the same spectrum. The plan and the factor tables are made before the race, so neither
 * side pays for its setup in the timings.
 */
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "bench/compare.h"
#include "layers/cpu/real_fft.h"

// The Fourier transform against the sums that define it, whose factors come from a table too.
namespace zem::bench {
namespace {

void RealFft(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  std::vector<float> signal;
  std::vector<float> cosines;
  std::vector<float> sines;
  for (int i = 0; i < n; ++i) {
    signal.push_back(static_cast<float>(i * 7919 % 1000) / 500 - 1);
    cosines.push_back(static_cast<float>(std::cos(2 * std::numbers::pi * i / n)));
    // Negative because the forward transform multiplies by e^(-2πi jk/n).
    sines.push_back(static_cast<float>(-std::sin(2 * std::numbers::pi * i / n)));
  }
  std::vector<float> spectrum(n);
  const std::unique_ptr<RealFftPlan, void (*)(RealFftPlan*)> plan(RealFftPlanCreate(n),
                                                                  RealFftPlanDestroy);
  const auto direct = [&] {
    for (int i = 0; i < n; ++i) {
      // The spectrum is packed as the real part of 0, then real and imaginary parts in turn: i = 1
      // and i = 2 both give k = 1, the first with cosines, the second with sines.
      const int k = (i + 1) / 2;
      const std::vector<float>& factors = i > 0 && i % 2 == 0 ? sines : cosines;
      float sum = 0;
      int turn = 0;
      for (int j = 0; j < n; ++j) {
        sum += signal[j] * factors[turn];
        turn += k;
        // Keeps turn at j * k modulo n. As k is at most n / 2, one subtraction is enough: for n =
        // 400 and k = 3, 402 becomes 2.
        if (turn >= n) turn -= n;
      }
      spectrum[i] = sum;
    }
    benchmark::DoNotOptimize(spectrum.data());
  };
  Compare(
      state,
      [&] {
        RealFftForward(plan.get(), signal.data(), spectrum.data());
        benchmark::DoNotOptimize(spectrum.data());
      },
      direct);
}

// A prime, a product of twos and fives, and a power of two.
BENCHMARK(RealFft)->Arg(257)->Arg(400)->Arg(512)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zem::bench
