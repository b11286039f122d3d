/*
 * Runs the Softmax layer and its kernels on small blobs and holds the results against SoftmaxOf,
 * against std::exp or against a second run on the same input. Some tests go through a net in
 * ZEMRUNNINGMODE_AVX, by way of OutputOf. Others call the kernels directly, on buffers that they
 * lay out themselves to see what happens beside the values. The fixture skips its tests where the
 * processor lacks AVX2 or FMA.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/softmax.h"
#include "layers/cpu/softmax_channels.h"
#include "tests/net_harness.h"
#include "tests/softmax_formula.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

class AvxSoftmax : public testing::Test {
  void SetUp() override {
    if (!ZEMDevInfo::IsSupportFMAInner()) GTEST_SKIP() << "the processor lacks AVX2 or FMA";
  }
};

constexpr const char* kExact = "{}";
constexpr const char* kApproximate = R"({"approximate": true})";

Blob OutputOf(const Blob& x, const char* json, int threads = 1) {
  std::vector<Blob> outputs;
  const Context ctx(threads);
  const Net net = NetOf({"Softmax", "", {x}, {}, "", json}, ZEMRUNNINGMODE_AVX);
  EXPECT_EQ(ZEM_OK, Engine(ctx, net, {x}).Run({x}, outputs));
  return outputs.empty() ? Blob{} : outputs[0];
}

TEST_F(AvxSoftmax, AtEveryKindOfRowEndAndBeyondTheExponentialsRange) {
  std::vector<LayerCase> rows;
  for (const char* json : {kExact, kApproximate}) {
    const auto add = [&](const Blob& x) {
      rows.push_back({"Softmax", "", {x}, {SoftmaxOf(x)}, "", json});
    };
    for (const int width : {1, 7, 8, 9, 17, 131}) add(Noise(2, 5, 3, width));
    add(Noise(2, 139, 2, 1));
    // Value i and value i + 6 are the two channels of one pixel: 1000 beside 1001, -200 beside
    // -200, 89 beside 100, minus infinity beside 3, and then a NaN in the first channel or in the
    // second.
    add({1, 2, 1, 6, {1000, -200, 89, -INFINITY, NAN, 0, 1001, -200, 100, 3, 1, NAN}});
  }
  CheckLayers(rows, 2e-7);
}

TEST_F(AvxSoftmax, GivesTheSameBitsInBandsAndWithEightLanes) {
  const Blob x = Noise(2, 4, 90, 71);
  for (const char* json : {kExact, kApproximate}) {
    const Blob in_bands = OutputOf(x, json, 3);
    // Holds until the end of the loop body. The banded run above is finished by then, so only the
    // second run does without this mode.
    const RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
    ExpectBlob(OutputOf(x, json), in_bands, 0);
  }
}

// Beside a channel of 0 the sum is 1, so that the exponential itself comes out.
TEST_F(AvxSoftmax, EstimatesExponentialsOnlyWhenAsked) {
  constexpr int kCount = 900;
  Blob x = {1, 2, 1, kCount, std::vector(2 * kCount, 0.0f)};
  // From -18 down to about -108.2. Even the largest power, e^-18 or about 1.5e-8, is too small to
  // move a float sum away from 1.
  for (int i = 0; i < kCount; ++i) x.values[i] = -18 - 0.1003f * i;
  WithEachVectorType([&](const char* name) {
    const Blob exact = OutputOf(x, kExact), estimate = OutputOf(x, kApproximate);
    for (int i = 0; i < kCount; ++i) {
      const double power = std::exp(double{x.values[i]});
      ASSERT_EQ(static_cast<float>(power), exact.values[i]) << name << ", " << x.values[i];
      // Estimates between -88 and -87 go unchecked, because the smallest normal float, about
      // e^-87.3, lies there.
      if (x.values[i] > -87) {
        ASSERT_NEAR(power, estimate.values[i], 2e-7 * power) << name;
      } else if (x.values[i] < -88) {
        ASSERT_EQ(0, estimate.values[i]) << name;
      }
    }
  });
}

TEST_F(AvxSoftmax, PaddingDoesNotShow) {
  const Blob x = Noise(1, 3, 2, 3);
  WithEachVectorType([&](const char*) {
    const SoftmaxKernels& kernels = GetKernels<SoftmaxKernels>();
    for (const auto kernel : {kernels.exact, kernels.approximate}) {
      std::vector<float> padded(3 * 2 * 8, NAN);
      const ZEMBuffFp32Proxy view = {{1, 3, 2, 3}, 8, 48, 16, 8, padded.data()};
      // Rows of 3 values start 8 floats apart, so value 4 goes to place 9. The other 5 places of a
      // row stay NaN, which would spread to the results if it entered a sum.
      for (int i = 0; i < 18; ++i) padded[i / 3 * 8 + i % 3] = x.values[i];
      kernel(view, view, {0, 2});
      Blob y = x;
      for (int i = 0; i < 18; ++i) y.values[i] = padded[i / 3 * 8 + i % 3];
      ExpectBlob(SoftmaxOf(x), y, 2e-7);
    }
  });
}

TEST_F(AvxSoftmax, PackedPlanesAreKeptTo) {
  constexpr float kGuard = 77;
  for (const int plane : {1, 7, 8, 10, 128, 135}) {
    for (const bool vectors : {false, true}) {
      SCOPED_TRACE(std::to_string(plane) + (vectors ? " in vectors" : " plain"));
      Blob x = Noise(2, 3, 1, plane), y = x;
      std::vector<float> row(plane);
      y.values.assign(x.values.size() + 8, kGuard);
      const ZEMBuffFp32Proxy in = PackedPlanes(x.values.data(), 2, 3, plane);
      const ZEMBuffFp32Proxy out = PackedPlanes(y.values.data(), 2, 3, plane);
      vectors ? SoftmaxChannelsAVX2(in, out) : SoftmaxChannels(in, out, row.data());
      EXPECT_EQ(std::vector(8, kGuard), std::vector(y.values.end() - 8, y.values.end()));
      y.values.resize(x.values.size());
      ExpectBlob(SoftmaxOf(x), y, 2e-7);
    }
  }
}

}  // namespace
}  // namespace zem::test
