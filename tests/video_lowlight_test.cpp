/*
 * Checks the low light enhancement against values worked out by hand and against LowLightFormulas,
 * then the detector that switches it on and off. The engine tests go through the C functions,
 * while the detector tests use the classes directly. Only AVX code heeds the strength; plain code
 * gives the result of strength 1 whatever it is passed. That is why expectations depend on the
 * mode, on UseAvx2 and on RuledOut.
 */
#include <limits>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "tests/video_support.h"
#include "zem/effects/zemlowlightopt.h"

namespace zem::test {
namespace {

// A flat frame with another value inside its outermost rows and columns.
Frame Framed(int width, int height, uint8_t rim, uint8_t inside) {
  Frame frame(width * height, rim);
  for (int y = 1; y < height - 1; ++y) std::fill_n(&frame[y * width + 1], width - 2, inside);
  return frame;
}

TEST(LowLight, FlatFramesAtEachStrength) {
  constexpr float kInfinite = std::numeric_limits<float>::infinity();
  const struct {
    // heeded is the result where the strength counts, plain where it is ignored. For 60 the full
    // result is 104.4, so strength 0.5 gives 52.2 + 30 = 82 and -0.5 gives -52.2 + 90 = 37.
    uint8_t grey;
    float strength;
    uint8_t heeded, plain;
  } cases[] = {{60, 1, 104, 104},         {200, 1, 219, 219},
               {60, 0, 60, 104},          {60, 0.5f, 82, 104},
               {60, -0.5f, 37, 104},      {60, -9, 0, 104},
               {200, 3, 255, 219},        {200, std::nanf(""), 200, 219},
               {200, kInfinite, 255, 219}};
  const Context ctx;
  const auto check = [&](const EngineHandle& engine, bool heeds) {
    for (const auto& c : cases) {
      EXPECT_EQ(Framed(37, 4, c.grey, heeds ? c.heeded : c.plain),
                Brightened(engine, Frame(37 * 4, c.grey), c.strength))
          << +c.grey << " at " << c.strength;
    }
  };
  const EngineHandle avx = Brightener(ctx, 37, 4, ZEMRUNNINGMODE_AVX);
  check(avx, UseAvx2());
  check(Brightener(ctx, 37, 4, ZEMRUNNINGMODE_C), false);
  const RuledOut plain({ZEMRUNNINGMODE_AVX});
  // The engine was made before AVX was ruled out and still has to change over, so the choice can't
  // be fixed at creation.
  check(avx, false);
}

TEST(LowLight, GivesTheBytesOfTheFormulas) {
  const Context ctx;
  LowLightFormulas formulas;
  std::mt19937 random;
  for (const auto& [width, height] :
       {std::pair{1, 1}, {2, 5}, {3, 5}, {4, 3}, {9, 2}, {17, 6}, {19, 6}, {64, 5}, {300, 90}}) {
    // From black to white, for all local means.
    Frame in = NoisyFrame(width, height, 12, random,
                          [last = width - 1.0](int x, int) { return 300 * x / (last + 1) - 20; });
    // Adds half as many bytes again behind the picture. Comparing whole frames shows that the
    // engine leaves them alone.
    in.resize(in.size() * 3 / 2, 128);
    for (const ZEMRunningMode_ mode : kProcessorModes) {
      const EngineHandle engine = Brightener(ctx, width, height, mode);
      // Strength 1 comes again at the end, to show that the other strengths leave nothing behind
      // in the engine.
      for (const float strength : {1.0f, 0.3f, -0.5f, 3.0f, 1.0f}) {
        Frame expected = in;
        const bool heeds = mode == ZEMRUNNINGMODE_AVX && UseAvx2();
        formulas.Process(expected, width, height, heeds ? strength : 1);
        ASSERT_EQ(expected, Brightened(engine, in, strength))
            << width << "x" << height << " mode " << mode << " at " << strength;
      }
    }
  }
}

TEST(LowLight, Takes4kFrames) {
  const Context ctx;
  const Frame expected = Framed(3840, 2160, 60, 104);
  for (const ZEMRunningMode_ mode : kProcessorModes) {
    EXPECT_TRUE(expected == Brightened(Brightener(ctx, 3840, 2160, mode), Frame(3840 * 2160, 60)));
  }
}

TEST(LowLightDetector, TakesTwoFramesToChangeItsMind) {
  // Two dark frames in a row turn it on, and two bright ones turn it off. With the threshold 100,
  // 124 is not yet bright enough to count, or the 130 after it would have been the second. The 90
  // between two 130s starts the count again.
  const std::pair<uint8_t, int> frames[] = {{110, 0}, {90, 0},  {90, 1},  {124, 1}, {130, 1},
                                            {90, 1},  {130, 1}, {130, 0}, {110, 0}, {110, 0}};
  for (const auto& [width, height] : {std::pair{10, 10}, {11, 16}, {9, 9}, {4, 1}}) {
    ZEMDetectLowLight detector;
    for (const auto& [grey, dark] : frames) {
      unsigned mean = 0;
      EXPECT_EQ(dark,
                detector.Detect(Frame(width * height, grey).data(), width, height, 100, &mean));
      EXPECT_EQ(grey, mean) << width << "x" << height;
    }
    EXPECT_EQ(0, detector.Detect(nullptr, width, height, 100, nullptr));
  }
}

TEST(LowLightDetector, SwitchesTheEnhancementEveryNthFrame) {
  // Derives from the implementation to set the interval and threshold in its constructor, before
  // Init runs.
  struct Detecting : ZEMLowLightImpl {
    Detecting() {
      detection_interval_ = 2;
      threshold_ = 100;
    }
  } impl;
  const ZEMBlobDimension_ size{1, 1, 5, 5};
  impl.Init(nullptr, &size);
  // With an interval of 2 the first, third, fifth and seventh frames are examined. The third is
  // the second dark one and turns the enhancement on; the seventh is the second bright one and
  // turns it off. The frames between follow the last decision.
  const std::pair<uint8_t, uint8_t> frames[] = {{60, 60},   {60, 60},   {60, 104}, {200, 219},
                                                {200, 219}, {200, 219}, {200, 200}};
  for (const auto& [grey, result] : frames) {
    Frame frame(25, grey);
    uint8_t enhanced = 7;
    void* inputs[] = {frame.data()};
    void* outputs[] = {nullptr, &enhanced};
    EXPECT_EQ(ZEM_OK, impl.Process(nullptr, inputs, outputs, 1));
    EXPECT_EQ(result, frame[12]);
    // The flag must be written for every frame, also when nothing is enhanced: the 7 put in before
    // equals neither outcome.
    EXPECT_EQ(result != grey, enhanced);
  }
}

}  // namespace
}  // namespace zem::test
