/*
 * Compares the eight-lane functions with double precision ones over wide ranges, then at
 * infinities, NaN and signed zero. Two further tests are about threads: one keeps a net running
 * while a second thread makes and drops RuledOut objects, the other counts how often a row is
 * visited when bands are cut into pieces. The AvxGround tests are skipped without AVX2 and FMA;
 * the Bands test isn't.
 */
#include <atomic>
#include <cmath>
#include <thread>

#include <gtest/gtest.h>

#include "core/bands.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "tests/vector_math_rows.h"
#include "zem/engine/zemcontext.h"

namespace zem::test {
namespace {

using enum VectorFunction;

class AvxGround : public testing::Test {
  void SetUp() override {
    if (!ZEMDevInfo::IsSupportFMAInner()) GTEST_SKIP() << "the processor lacks AVX2 or FMA";
  }
};

float Of(VectorFunction function, float x) {
  // The same array is source and destination, so the functions must work in place. Lane 5 is in
  // the upper half of the vector.
  float lanes[8] = {x, x, x, x, x, x, x, x};
  Apply8(function, lanes, lanes);
  return lanes[5];
}

TEST_F(AvxGround, FunctionsAgreeWithDoublePrecision) {
  const struct {
    VectorFunction function;
    double (*exact)(double);
    double from, to;
    bool relative;
  } cases[] = {
      {kExp, std::exp, -87, 88, true},
      {kExpFused, std::exp, -87, 88, true},
      {kLog, std::log, 1e-30, 1e-25, true},
      {kLog, std::log, 0.01, 4, true},
      {kLog, std::log, 4, 1e30, true},
      {kAtan, std::atan, -100, 100, false},
      {kSin, std::sin, -100, 100, false},
      {kCos, std::cos, -100, 100, false},
      {kReciprocal, [](double x) { return 1 / x; }, 0.01, 100, true},
  };
  for (const auto& c : cases) {
    for (int i = 0; i <= 20011; ++i) {
      const float x = static_cast<float>(c.from + (c.to - c.from) * i / 20011);
      // The reference takes the rounded float x, so rounding the sample doesn't count as an error
      // of the function.
      const double exact = c.exact(x);
      ASSERT_NEAR(exact, Of(c.function, x), 2e-7 * (c.relative ? std::abs(exact) : 1))
          << "function " << static_cast<int>(c.function) << " of " << x;
    }
    EXPECT_TRUE(std::isnan(Of(c.function, NAN))) << static_cast<int>(c.function);
  }
}

TEST_F(AvxGround, FunctionsAtTheEndsOfTheirRanges) {
  EXPECT_EQ(0, Of(kExp, -INFINITY));
  EXPECT_FLOAT_EQ(std::exp(88.37626f), Of(kExp, INFINITY));
  EXPECT_EQ(-INFINITY, Of(kLog, 0));
  EXPECT_EQ(INFINITY, Of(kLog, INFINITY));
  EXPECT_TRUE(std::isnan(Of(kLog, -1)));
  EXPECT_EQ(-1.5707964f, Of(kAtan, -INFINITY));
  EXPECT_TRUE(std::signbit(Of(kSin, -0.0f)));
  EXPECT_TRUE(std::isnan(Of(kCos, INFINITY)));

  // Pins the order of addition: from left to right 1e8 + 1 stays 1e8, -1e8 leaves 0, and the last
  // 1 gives 1. Adding neighbours first would give 0, the exact sum is 2.
  const float cancelling[8] = {1e8f, 1, -1e8f, 1};
  EXPECT_EQ(1, Sum8(cancelling));
  // 8 * (2^31 - 1) is 2^34 - 8, which wraps to -8 in 32 bits.
  const std::vector<int32_t> largest(8, INT32_MAX);
  EXPECT_EQ(-8, Sum8(largest.data()));
}

TEST_F(AvxGround, ThreadsLoadFilesWhileANetRuns) {
  const LayerCase row{"ELU", "0.5", {Noise(1, 8, 80, 57)}, {}};
  std::vector<Blob> expected, outputs;
  ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), row.inputs, expected));
  const Context ctx(3);
  Engine engine(ctx, NetOf(row, ZEMRUNNINGMODE_AVX), row.inputs);
  std::atomic<bool> done = false;
  std::thread loader([&] {
    for (int i = 0; i < 40; ++i) RuledOut({i % 2 ? 2 : 46});
    done = true;
  });
  while (!done && !HasFailure()) {
    // Not ASSERT_EQ, which would return before the join; destroying a joinable thread ends the
    // program.
    EXPECT_EQ(ZEM_OK, engine.Run(row.inputs, outputs));
    ExpectBlob(expected[0], outputs[0]);
  }
  loader.join();
}

TEST(Bands, ThreadsTakeEveryPieceOnce) {
  const Context ctx(4);
  ZEMRTResource& rt =
      *static_cast<ZEMContextInterface*>(ctx.handle())->rt_resource_mgr()->rtresource();
  for (const int bands : {1, 4, 7}) {
    std::vector<std::atomic<int>> taken(101);
    const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, 3);
    ForPieces(rt, bands, 5, [&](int band, int piece, int worker) {
      scratch[worker][0] = 1;  // the thread sanitizer minds two threads in one piece
      // 101 is prime, so neither the bands nor their pieces can come out even.
      const Band rows = PartOf(PartOf({0, 101}, 4, band, bands), 1, piece, 5);
      for (int row = rows.first; row < rows.end; ++row) ++taken[row];
    });
    for (const std::atomic<int>& count : taken) ASSERT_EQ(1, count) << bands;
  }
}

}  // namespace
}  // namespace zem::test
