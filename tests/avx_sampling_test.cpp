#include <algorithm>

#include <gtest/gtest.h>

#include "core/packing_kernels.h"
#include "tests/net_harness.h"

namespace zem::test {
namespace {

TEST(PackingKernels, WriteWholeBlocksAndNothingBehind) {
  using Kernel = void (*)(const float*, float*, int64_t);
  const struct {
    Kernel pack, unpack;
    int channels, lanes;
  } cases[] = {{PackNCHWC2ToNC16x, UnpackNC16xToNCHWC2, 2, 16},
               {PackNCHWC3ToNC16x, UnpackNC16xToNCHWC3, 3, 16},
               {PackNCHWC3ToNC8x, nullptr, 3, 8}};
  for (const auto& c : cases) {
    for (int count : {0, 3, 8, 13}) {
      const std::vector<float> planes = Noise(1, c.channels, 1, count).values;
      std::vector<float> pixels(count * c.lanes + 1, 7), expected(count * c.lanes, 0);
      for (int i = 0; i < count * c.channels; ++i) {
        expected[i % count * c.lanes + i / count] = planes[i];
      }
      expected.push_back(7);
      c.pack(planes.data(), pixels.data(), count);
      EXPECT_EQ(expected, pixels);
      if (!c.unpack) continue;
      std::vector<float> back(planes.size());
      c.unpack(pixels.data(), back.data(), count);
      EXPECT_EQ(planes, back);
    }
  }
}

TEST(AvxBilinear, GivesThePlainResultForLongRowsAndInBands) {
  if (!std::ranges::any_of(TestedModes(), [](const TestedMode& tested) {
        return tested.mode == ZEMRUNNINGMODE_AVX && tested.IsSupported();
      })) {
    GTEST_SKIP();
  }
  for (const Blob& image : {Noise(1, 1, 1, 70000), Noise(2, 8, 45, 63)}) {
    const LayerCase row = {"Bilinearupsampling", "2 0", {image}, {image}};
    std::vector<Blob> plain, vector;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), row.inputs, plain));
    const Context ctx(3);
    Engine engine(ctx, NetOf(row, ZEMRUNNINGMODE_AVX), row.inputs);
    ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, vector));
    ExpectBlob(plain[0], vector[0]);
  }
}

}  // namespace
}  // namespace zem::test
