#pragma once

#include <algorithm>
#include <chrono>

#include <benchmark/benchmark.h>

namespace zem::bench {

template <typename Work>
double Seconds(Work work) {
  const auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

// Times `work` and reports how many times faster it is than `plain`, both at their best, in the
// same run: a ratio says the same on every machine, a time doesn't.
template <typename Work, typename Plain>
void Compare(benchmark::State& state, Work work, Plain plain) {
  const double plain_time = std::min(Seconds(plain), Seconds(plain));
  double time = 1e9;
  for (auto _ : state) time = std::min(time, Seconds(work));
  state.counters["times_faster"] = plain_time / time;
}

}  // namespace zem::bench
