#include <chrono>
#include <functional>
#include <vector>

#include <benchmark/benchmark.h>

#include "platform/processor_set.h"
#include "zem/core/zemmultithreadacc.h"

namespace zem {
namespace {

// A stand-in for a slice of a layer: about `n` nanoseconds of dependent arithmetic.
void Work(int n) {
  float x = 1.0f;
  for (int i = 0; i < n; ++i) benchmark::DoNotOptimize(x = x * 0.999f + 0.001f);
}

// One batch of 4 jobs of the given size on 4 workers; "gain" is how many times faster than on the
// calling thread alone.
void BM_Batch(benchmark::State& state) {
  const int size = static_cast<int>(state.range(0));
  std::vector<std::function<void()>> jobs(4, [size] { Work(size); });
  const auto pool = CreateMultiThreadAcc(4);
  const auto time = [&](int workers) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 100; ++i) pool->RunTasks(jobs, workers);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  double alone = 0;
  double pooled = 0;
  for (auto _ : state) {
    alone += time(1);
    pooled += time(4);
  }
  pool->Stop();
  state.counters["us_per_batch"] = pooled * 1e4 / static_cast<double>(state.iterations());
  state.counters["gain"] = alone / pooled;
}
BENCHMARK(BM_Batch)->Arg(0)->Arg(1000)->Arg(10000)->Arg(100000)->Iterations(50);

// Requests of 20 batches on a pool of the given size that has one processor. The "gain" over the
// calling thread alone can't be more than 1; workers that stay awake there make it far less.
void BM_RequestOnOneProcessor(benchmark::State& state) {
  using platform::ProcessorSet;
  const ProcessorSet allowed = ProcessorSet::OfThisThread();
  ProcessorSet::Only(platform::CurrentProcessor()).ApplyToThisThread();
  const int threads = static_cast<int>(state.range(0));
  std::vector<std::function<void()>> jobs(threads, [] { Work(1000); });
  const auto time = [&](int pool_size) {
    const auto pool = CreateMultiThreadAcc(pool_size);
    const auto start = std::chrono::steady_clock::now();
    for (int request = 0; request < 20; ++request) {
      pool->BeginRequest();
      for (int i = 0; i < 20; ++i) pool->RunTasks(jobs, pool_size);
      pool->EndRequest();
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  double alone = 0;
  double pooled = 0;
  for (auto _ : state) {
    alone += time(1);
    pooled += time(threads);
  }
  allowed.ApplyToThisThread();
  state.counters["gain"] = alone / pooled;
}
BENCHMARK(BM_RequestOnOneProcessor)->Arg(2)->Arg(8)->Iterations(5);

}  // namespace
}  // namespace zem
