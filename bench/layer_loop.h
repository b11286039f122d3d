#pragma once

#include <memory>
#include <vector>

#include "bench/compare.h"
#include "tests/resource_support.h"
#include "zem/core/zembuff_fp32.h"
#include "zem/net/zemlayer.h"

// Layers against the loops that define them: one element after another, its value kept in the
// output's memory, every access through the buffer's virtual data().
namespace zem::bench {

inline std::vector<float> Values(size_t count) {
  std::vector<float> values(count);
  for (size_t i = 0; i < count; ++i) values[i] = static_cast<float>(i * 7919 % 1000) / 512 - 1;
  return values;
}

inline std::shared_ptr<ZEMTensor> MakeInput(const test::Resource& resource, int c, int h, int w,
                                            std::vector<float> values) {
  const auto tensor = test::MakeTensor(1, c, h, w);
  tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, values.data());
  return tensor;
}

inline std::shared_ptr<ZEMTensor> MakeInput(const test::Resource& resource, int c, int h, int w) {
  return MakeInput(resource, c, h, w, Values(size_t{1} * c * h * w));
}

inline ZEMBuffFp32& Buff(ZEMTensor& tensor) {
  std::shared_ptr<ZEMBuff> buff;
  tensor.GetDataBuff(ZEM_FP32, buff);
  return static_cast<ZEMBuffFp32&>(*buff);
}

inline float& At(ZEMBuffFp32& buff, int ch, int y, int x) {
  return static_cast<float*>(buff.data())[ch * buff.channel_stride() + y * buff.row_stride() + x];
}

// Runs the layer and the loop side by side: element(out, ch, y, x) computes one element of the
// output. They must agree to the last bit.
template <typename Element>
void CompareWithLoop(benchmark::State& state, const test::Resource& resource, ZEMLayer& layer,
                     ZEMLayer::Tensors inputs, Element element) {
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  layer.SyncParamToDev();
  layer.Forward(resource.rt(), false, inputs, outputs);
  const ZEMBlobDimension_ dim = outputs[0]->dim();
  const auto expected = test::MakeTensor(1, dim.c, dim.h, dim.w);
  expected->GenerateData(resource.rt(), ZEM_FP32, false, false);
  ZEMBuffFp32& out = Buff(*expected);
  const auto for_each = [&](auto work) {
    for (int ch = 0; ch < dim.c; ++ch) {
      for (int y = 0; y < dim.h; ++y) {
        for (int x = 0; x < dim.w; ++x) work(ch, y, x);
      }
    }
  };
  Compare(
      state, [&] { layer.Forward(resource.rt(), false, inputs, outputs); },
      [&] { for_each([&](int ch, int y, int x) { element(out, ch, y, x); }); });
  for_each([&](int ch, int y, int x) {
    if (At(out, ch, y, x) != At(Buff(*outputs[0]), ch, y, x)) state.SkipWithError("not the same");
  });
}

}  // namespace zem::bench
