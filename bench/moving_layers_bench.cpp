/*
 * Times layers that only rearrange elements against plain loops with the same result. Each
 * benchmark hands Run the layer's parameters, an input shape and a function that finds the input
 * element behind an output position. Layer and loops write to the same output buffer.
 */
#include <list>

#include "bench/compare.h"
#include "net/param_reader.h"
#include "tests/resource_support.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/cpu/zemnearestupsample.h"
#include "zem/layers/cpu/zempermute.h"
#include "zem/layers/cpu/zempixelshuffle.h"
#include "zem/layers/cpu/zemshuffle.h"

// Layers that only move elements against the loops that define them, one element after another.
namespace zem::bench {
namespace {

// `source` gives the input element of an output element.
template <typename Layer, typename Source>
void Run(benchmark::State& state, std::list<std::string> params, int c, int h, int w,
         Source source) {
  const test::Resource resource;
  Layer layer;
  layer.LoadParam(params, true);
  ZEMLayer::Tensors inputs = {test::MakeTensor(1, c, h, w)};
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  inputs[0]->GenerateData(resource.rt(), ZEM_FP32, false, false);
  // Runs once ahead of the timing, so that the output has its shape and buffer before the view of
  // it is taken, from which the loops get their bounds.
  layer.Forward(resource.rt(), false, inputs, outputs);
  std::shared_ptr<ZEMBuff> buff;
  inputs[0]->GetDataBuff(ZEM_FP32, buff);
  const ZEMBuffFp32Proxy in = Fp32View(*buff);
  outputs[0]->GetDataBuff(ZEM_FP32, buff);
  const ZEMBuffFp32Proxy out = Fp32View(*buff);
  Compare(
      state, [&] { layer.Forward(resource.rt(), false, inputs, outputs); },
      [&] {
        for (int ch = 0; ch < out.c; ++ch) {
          for (int y = 0; y < out.h; ++y) {
            for (int x = 0; x < out.w; ++x) out.row(0, ch, y)[x] = *source(in, ch, y, x);
          }
        }
      });
}

void PixelShuffle(benchmark::State& state) {
  Run<ZEMPixelShuffle>(state, {"2"}, 12, 360, 640, [](auto& in, int ch, int y, int x) {
    // Output channel 1, row 3, column 5 reads channel 1 * 4 + 2 + 1 = 7, row 1, column 2.
    return in.row(0, ch * 4 + y % 2 * 2 + x % 2, y / 2) + x / 2;
  });
}
BENCHMARK(PixelShuffle);

void Upsample(benchmark::State& state) {
  Run<ZEMNearestUpsample>(state, {"2"}, 3, 360, 640, [](auto& in, int ch, int y, int x) {
    return in.row(0, ch, y / 2) + x / 2;
  });
}
BENCHMARK(Upsample);

void SwapHeightAndWidth(benchmark::State& state) {
  // The 1280 input columns become rows, so x picks the input row and y the column.
  Run<ZEMPermute>(state, {"1", "2", "0"}, 3, 720, 1280,
                  [](auto& in, int ch, int y, int x) { return in.row(0, ch, x) + y; });
}
BENCHMARK(SwapHeightAndWidth);

void ChannelsToWidth(benchmark::State& state) {
  // The 160 input columns become channels, and the 64 channels become columns.
  Run<ZEMPermute>(state, {"0", "1", "2"}, 64, 90, 160,
                  [](auto& in, int ch, int y, int x) { return in.row(0, x, y) + ch; });
}
BENCHMARK(ChannelsToWidth);

void Shuffle(benchmark::State& state) {
  Run<ZEMShuffle>(state, {"2"}, 64, 90, 160, [](auto& in, int ch, int y, int x) {
    // Interleaves both halves of the channels: outputs 0, 1, 2, 3 read 0, 32, 1, 33.
    return in.row(0, ch % 2 * 32 + ch / 2, y) + x;
  });
}
BENCHMARK(Shuffle);

}  // namespace
}  // namespace zem::bench
