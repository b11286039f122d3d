/*
 * Holds vectorised packing and resampling code against reference results. The packing kernels are
 * compared with a layout built element by element, while the sampling layers run from one
 * LayerCase in the plain C mode and again in the AVX mode, so that a difference can only come from
 * the mode or the thread count. The last test feeds inputs that have to be refused and reads the
 * captured log.
 */
#include <gtest/gtest.h>

#include "core/packing_kernels.h"
#include "tests/avx_support.h"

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
      // Pixels start at 7 but the expectation at 0, so lanes beyond the channels must be written
      // as zeros. The one extra float has to keep its 7, and for count 0 it is all there is.
      std::vector<float> pixels(count * c.lanes + 1, 7), expected(count * c.lanes, 0);
      for (int i = 0; i < count * c.channels; ++i) {
        // Planes hold one channel after another: with count 3 and 16 lanes, i = 4 is pixel 1 of
        // channel 1 and lands at 1 * 16 + 1 = 17.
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

using AvxSampling = AvxTest;

TEST_F(AvxSampling, BilinearGivesThePlainResultForLongRowsAndInBands) {
  for (const Blob& image : {Noise(1, 1, 1, 70000), Noise(2, 8, 45, 63)}) {
    const LayerCase row = {"Bilinearupsampling", "2 0", {image}, {}};
    ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_C), OutputOf(row, ZEMRUNNINGMODE_AVX, 3));
  }
}

TEST_F(AvxSampling, GridSamplerGivesThePlainBitsAlsoInBands) {
  const struct {
    Blob image, grid;
  } cases[] = {
      {Noise(2, 3, 4, 1), Noise(2, 2, 4, 1, 2)},
      {Noise(2, 3, 4, 8), Noise(2, 2, 4, 8, 2)},
      {Noise(2, 5, 97, 61), Noise(2, 2, 97, 61, 2)},
      {Noise(2, 5, 97, 61), Noise(2, 2, 41, 17, 2)},  // it ends in the second band
  };
  for (auto [image, grid] : cases) {
    for (float& place : grid.values) place *= 1.3f;  // some lie outside
    const LayerCase row = {"GridSampler", "", {image, grid}, {}};
    const Blob plain = OutputOf(row, ZEMRUNNINGMODE_C);
    WithEachVectorType([&](const char* name) {
      SCOPED_TRACE(std::string(name) + ", grid width " + std::to_string(row.inputs[1].w));
      for (const int threads : {1, 3})
        ExpectBlob(plain, OutputOf(row, ZEMRUNNINGMODE_AVX, threads), 0);
    });
  }
}

TEST_F(AvxSampling, RefuseUnderTheirOwnNames) {
  const LayerCase rows[] = {{"GridSampler", "", {Noise(1, 1, 2, 2), Noise(1, 1, 2, 2)}, {}},
                            {"Bilinearupsampling", "0.5 0", {Noise(1, 1, 1, 1)}, {}}};
  for (const LayerCase& row : rows) {
    const LogLines log;
    EXPECT_NE(ZEM_OK, TryLayer(row, ZEMRUNNINGMODE_AVX));
    const std::string tag =
        row.type == "GridSampler" ? "zem.ZEMGridSampler" : "zem.ZEMBilinearUpsample";
    EXPECT_TRUE(log.Has(tag));
    // A hit for the longer tag is also a hit for the shorter one, so equal counts mean the plain
    // name was not logged by itself. The check above rules out 0 == 0.
    EXPECT_EQ(log.Count(tag), log.Count(tag + "AVX"));
  }
}

}  // namespace
}  // namespace zem::test
