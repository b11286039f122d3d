/*
 * Adds rows for resampling layers and for the kernels that convert between separate planes and
 * interleaved pixels. The layers go through the shared AVX race, while a packing kernel is raced
 * with a scalar template of the same signature. Both packing sides read and write the same two
 * buffers.
 */
#include "bench/layer_race.h"
#include "core/packing_kernels.h"

namespace zem::bench {
namespace {

void AddRows(const ZEMBlobDimension_& dim) {
  AddRow("Avx/BilinearTwice/" + std::to_string(dim.c) + "x" + std::to_string(dim.h),
         [=](benchmark::State& state) {
           RaceAvxLayer(state, {"Bilinearupsampling", "2 0", {dim}});
         });
  for (int channels : {3, 64}) {
    // The grid has two channels and the picture's height and width, so the output is as large as
    // the input.
    const Layer::Setup setup = {
        "GridSampler", "", {{1, channels, dim.h, dim.w}, {1, 2, dim.h, dim.w}}};
    AddRow("Avx/GridSampler/" + std::to_string(channels) + "x" + std::to_string(dim.h),
           [=](benchmark::State& state) { RaceAvxLayer(state, setup); });
  }
}

using Packing = void (*)(const float* from, float* to, int64_t pixel_count);

// Planes lie `count` floats apart, and lanes beyond the channels are zeroed. With 3 channels, 8
// lanes and 3600 pixels, channel 2 of pixel 5 moves from planes[7205] to pixels[42], and 43 to 47
// become 0.
template <int kChannels, int kLanes>
void PlainPack(const float* planes, float* pixels, int64_t count) {
  for (int64_t i = 0; i < count; ++i) {
    for (int lane = 0; lane < kChannels; ++lane)
      pixels[i * kLanes + lane] = planes[lane * count + i];
    for (int lane = kChannels; lane < kLanes; ++lane) pixels[i * kLanes + lane] = 0;
  }
}

// The reverse of PlainPack; lanes beyond kChannels are skipped.
template <int kChannels, int kLanes>
void PlainUnpack(const float* pixels, float* planes, int64_t count) {
  for (int64_t i = 0; i < count; ++i) {
    for (int lane = 0; lane < kChannels; ++lane)
      planes[lane * count + i] = pixels[i * kLanes + lane];
  }
}

void AddPacking(const std::string& name, Packing kernel, Packing plain) {
  AddRow("Packing/" + name, [=](benchmark::State& state) {
    constexpr int kPixels = 60 * 60;
    struct alignas(64) Memory {
      // Sized for 16 lanes, the widest layout used, so narrower kernels touch only part of it.
      float from[16 * kPixels], to[16 * kPixels];
    };
    const auto memory = std::make_unique<Memory>();
    const auto run = [&](Packing work) {
      // `work` is copied because it is a parameter of the outer lambda; `memory` can stay a
      // reference, as it outlives the race.
      return [&, work] { work(memory->from, memory->to, kPixels); };
    };
    Race(state, run(kernel), {{"plain", run(plain)}});
  });
}

bool AddAllRows() {
  AddRows({1, 32, 64, 64});
  AddRows({1, 64, 112, 112});
  AddPacking("2To16", PackNCHWC2ToNC16x, PlainPack<2, 16>);
  AddPacking("3To8", PackNCHWC3ToNC8x, PlainPack<3, 8>);
  AddPacking("3To16", PackNCHWC3ToNC16x, PlainPack<3, 16>);
  AddPacking("16To2", UnpackNC16xToNCHWC2, PlainUnpack<2, 16>);
  AddPacking("16To3", UnpackNC16xToNCHWC3, PlainUnpack<3, 16>);
  return true;
}

const bool g_registered = AddAllRows();

}  // namespace
}  // namespace zem::bench
