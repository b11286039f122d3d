#include <ctime>
#include <functional>

#include <benchmark/benchmark.h>

#include "report/zreport.h"
#include "tests/video_formulas.h"
#include "zem_core.h"

// The video engines at 1920x1080 against their formulas written pixel by pixel. The argument is the
// running mode. Mode 2 should be 3.5 times as fast in denoising, and twice in low light.
namespace zem::bench {
namespace {

using test::Frame;

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;

void* NewContext() {
  ZEMSetLogFuncSimple([](int, const char*) {});
  ZReportSetLogCallback([](int, const char*) {});
  ZEMInitParam_* param = nullptr;
  void* ctx = nullptr;
  ZEMGetInitParam4CPU(1, &param);
  ZEMInitialize(param, &ctx);
  return ctx;
}

// Both work in place, so each gets a new frame, outside its time. They take turns of a few frames:
// the first one of a turn finds the other's planes in the cache.
void Race(benchmark::State& state, std::function<ZEMErrorCode_(Frame&)> engine,
          std::function<void(Frame&)> formulas) {
  std::mt19937 random;
  std::vector<Frame> video;
  for (int i = 0; i < 4; ++i) {
    video.push_back(test::NoisyFrame(kWidth, kHeight, 3, random,
                                     [i](int x, int y) { return 20 + (x + y + 4 * i) / 4 % 160; }));
  }
  Frame frame;
  const auto turn = [&](auto& work, double& best) {
    for (const Frame& next : video) {
      frame = next;
      const std::clock_t start = std::clock();
      work(frame);
      best = std::min(best, 1e3 * (std::clock() - start) / CLOCKS_PER_SEC);
    }
  };
  if (frame = video[0]; engine(frame) != ZEM_OK) return state.SkipWithError("the engine failed");
  double engine_ms = 1e9, formulas_ms = 1e9;
  for (auto _ : state) {
    turn(engine, engine_ms);
    turn(formulas, formulas_ms);
  }
  state.counters["ms"] = engine_ms;
  state.counters["plain_ms"] = formulas_ms;
  state.counters["times_faster"] = formulas_ms / engine_ms;
}

void VideoDenoise(benchmark::State& state, bool v2) {
  void* const ctx = NewContext();
  void* engine = nullptr;
  ZEMVideoDenoiseEngineCreate(ctx, kWidth, kHeight, 1, static_cast<ZEMRunningMode_>(state.range(0)),
                              v2, &engine);
  test::DenoiseFormulas formulas(kWidth, kHeight, v2);
  Race(
      state,
      [&](Frame& frame) {
        void* frames[] = {frame.data()};
        return ZEMVideoDenoiseDoProcessInplace(engine, frames);
      },
      [&](Frame& frame) { formulas.Process(frame); });
  ZEMVideoDenoiseEngineDestroy(engine);
  ZEMUninitialize(ctx);
}

// `fade` is added to the strength before every frame.
void LowLight(benchmark::State& state, float fade) {
  void* const ctx = NewContext();
  void* engine = nullptr;
  ZEMLowlightEngineCreate(ctx, kWidth, kHeight, 0, 0, static_cast<ZEMRunningMode_>(state.range(0)),
                          &engine);
  test::LowLightFormulas formulas;
  float strength = 1;
  Race(
      state,
      [&](Frame& frame) {
        strength += fade;
        uint8_t enhanced = 0;
        void* inputs[] = {frame.data(), &strength};
        void* outputs[] = {nullptr, &enhanced};
        return ZEMLowlightEngineDoProcess(engine, inputs, outputs);
      },
      [&](Frame& frame) { formulas.Process(frame, kWidth, kHeight, 1); });
  ZEMLowlightEngineDestroy(engine);
  ZEMUninitialize(ctx);
}

BENCHMARK_CAPTURE(VideoDenoise, V1, false)->Arg(0)->Arg(2)->Iterations(10);
BENCHMARK_CAPTURE(VideoDenoise, V2, true)->Arg(0)->Arg(2)->Iterations(10);
BENCHMARK_CAPTURE(LowLight, Steady, 0)->Arg(0)->Arg(2)->Iterations(10);
BENCHMARK_CAPTURE(LowLight, Fading, -0.01f)->Arg(2)->Iterations(10);

}  // namespace
}  // namespace zem::bench
