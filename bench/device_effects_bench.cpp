/*
 * Races two colour-table layers and the video denoiser, all in the fp32 device mode, against
 * scalar formulas from the tests. The input is one generated NV12 frame that comes out the same on
 * each call. The layers receive it once and are then run repeatedly, while the denoiser works in
 * place and needs a fresh copy for each run. Rows are registered with fixed iteration counts,
 * since Race repeats the work by itself, and the "asked" counter puts a target beside the measured
 * ratio.
 */
#include "bench/layer_race.h"
#include "d3d/zembuff_d3d.h"
#include "report/zreport.h"
#include "tests/lut_formulas.h"
#include "tests/video_formulas.h"

// The device's colour tables and its denoiser at 1920x1080, against their formulas written pixel by
// pixel.
namespace zem::bench {
namespace {

using test::Frame;
using Formulas = test::LutFormulas<float>;

constexpr ZEMRunningMode_ kMode = ZEMRUNNINGMODE_D3D_FP32;
constexpr int kWidth = 1920, kHeight = 1080, kBeauty = 50, kWhitening = 70;

// A frame has 1080 rows of luma and 540 rows of interleaved chroma, 1620 in all. The generator is
// default-seeded, so the noise repeats too.
Frame Nv12() {
  std::mt19937 random;
  return test::NoisyFrame(kWidth, kHeight * 3 / 2, 3, random, [](int x, int y) {
    // Before noise, luma runs from 20 to 219. Chroma runs from 90 to 157 at odd x and from 91 to
    // 170 at even x, so the pattern stays well inside a byte.
    if (y < kHeight) return 20 + (x + y) / 4 % 200;
    return x % 2 ? 90 + (y - kHeight) / 8 : 170 - x / 24;
  });
}

Layer::Setup SetupOf(const std::string& type, ZEMBlobDimension_ dim) {
  const std::string levels = std::to_string(kBeauty) + " " + std::to_string(kWhitening);
  // The 512 * 512 weights are floats of four bytes, which makes 1,048,576 bytes of table, as many
  // as MakeFormulas has elements.
  return {type, levels + " 512", {dim}, 512 * 512};
}

// What a table holds makes no difference to the time.
Formulas MakeFormulas() { return {Frame(4 * 512 * 512, 99), 512, kBeauty, kWhitening}; }

// The whole layer against the whole formulas, and against their colour steps alone.
void Lut(benchmark::State& state) {
  Layer layer(kMode, SetupOf("Lut", {1, 3, kHeight, kWidth}));
  Frame frame = Nv12();
  ZEMTensor& input = *layer.inputs()[0];
  // Replaces the input that Layer's constructor made. The formulas then read the converted picture
  // from the device's texture, so both sides start after the conversion from NV12.
  input.SyncFromCustomBuff(layer.rt(), ZEM_D3D_UINT8, ZEM_UINT8_NV12, frame.data());
  std::shared_ptr<ZEMBuff> buff;
  input.GetDataBuff(ZEM_D3D_UINT8, buff);
  const Formulas::Texture picture(static_cast<ZEMBuffD3d&>(*buff).texture()->view().data, kWidth,
                                  kHeight, 4);
  const Formulas formulas = MakeFormulas();
  const auto whole = [&] { benchmark::DoNotOptimize(formulas.OnPicture(picture)); };
  const auto colour_steps = [&] {
    for (const Formulas::Colour& pixel : picture.texels) {
      benchmark::DoNotOptimize(formulas.Whitened(formulas.Smoothed(pixel, pixel[1])));
    }
  };
  Race(state, [&] { layer.Run(); }, {{"faster", whole}, {"colour_steps", colour_steps}});
  state.counters["asked"] = 7;
}

void Lutu8(benchmark::State& state) {
  // Six channels of 540x960 are 3,110,400 bytes, exactly one NV12 frame of 1920x1080.
  Layer layer(kMode, SetupOf("Lutu8", {1, 6, kHeight / 2, kWidth / 2}));
  Frame frame = Nv12();
  layer.inputs()[0]->SyncFromCustomBuff(layer.rt(), ZEM_UINT8_RAW, ZEM_UINT8_RAW, frame.data());
  const Formulas formulas = MakeFormulas();
  const auto whole = [&] { benchmark::DoNotOptimize(formulas.OnFrame(frame, kWidth, kHeight)); };
  Race(state, [&] { layer.Run(); }, {{"faster", whole}});
}

class Denoiser {
 public:
  explicit Denoiser(int threads) {
    ZReportSetLogCallback([](int, const char*) {});
    // A local object, so the setting spans the creation of both the context and the engine and
    // ends with the constructor.
    const test::KVConfig key("enable_software_device", "1");
    ZEMInitParam_* param = nullptr;
    ZEMGetInitParam4D3D(threads, -1, &param);
    ZEMInitialize(param, &ctx_);
    ZEMVideoDenoiseEngineCreate(ctx_, kWidth, kHeight, 1, kMode, false, &engine_);
  }
  ~Denoiser() {
    // The engine was created in the context and has to go first.
    ZEMVideoDenoiseEngineDestroy(engine_);
    ZEMUninitialize(ctx_);
  }

  void Run() {
    // Processing overwrites its frame, so each run starts from a copy and frame_ stays the same.
    // The literal rival copies a frame as well, which keeps the two times comparable.
    Frame frame = frame_;
    void* frames[] = {frame.data()};
    if (ZEMVideoDenoiseDoProcessInplace(engine_, frames) != ZEM_OK) {
      throw std::runtime_error("the denoiser failed");
    }
  }

 private:
  const Frame frame_ = Nv12();
  void* ctx_ = nullptr;
  void* engine_ = nullptr;
};

void Denoise(benchmark::State& state) {
  Denoiser denoiser(1);
  test::BilateralDenoiseFormulas<float> formulas(kWidth, kHeight);
  const auto literal = [&, first = Nv12()] {
    Frame frame = first;
    formulas.Process(frame);
  };
  Race(state, [&] { denoiser.Run(); }, {{"faster", literal}});
  state.counters["asked"] = 20;
}

void DenoiseOnEightThreads(benchmark::State& state) {
  Denoiser eight(8), one(1);
  Race(
      state, [&] { eight.Run(); }, {{"one_thread", [&] { one.Run(); }}}, Clock::kWall);
  state.counters["asked"] = 3;
}

BENCHMARK(Lut)->Name("Effects/Lut/device")->Iterations(1);
BENCHMARK(Lutu8)->Name("Effects/Lutu8/device")->Iterations(1);
BENCHMARK(Denoise)->Name("VideoDenoise/Device")->Iterations(1);
BENCHMARK(DenoiseOnEightThreads)->Name("VideoDenoise/DeviceThreads")->Iterations(3);

}  // namespace
}  // namespace zem::bench
