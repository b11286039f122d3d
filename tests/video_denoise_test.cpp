/*
 * Feeds made-up pictures to the video denoisers, in each processor mode and both versions, and
 * checks them against simple bounds or, byte for byte, against DenoiseFormulas. A denoiser carries
 * its history from frame to frame, so it and the formulas must see the same frames in the same
 * order. The last tests drive the noise estimator and the blur on their own, without an engine.
 */
#include <cfenv>
#include <optional>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "tests/video_support.h"
#include "zem/effects/zemvideodenoiseimpl.h"

namespace zem::test {
namespace {

// Each mode and version gets a new denoiser without history. It is a temporary that ends with the
// call, so check mustn't keep a reference to it.
template <typename Check>
void ForEachDenoiser(int width, int height, Check check) {
  const Context ctx;
  for (const ZEMRunningMode_ mode : kProcessorModes) {
    for (const bool v2 : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << width << "x" << height << " mode " << mode << " v2 " << v2);
      check(Denoiser(ctx, width, height, mode, v2), v2);
    }
  }
}

// The caller's generator goes on from frame to frame, so each frame has other noise, while its
// default seed makes every test run the same.
Frame NoisyGrey(int width, int height, float deviation, std::mt19937& random) {
  return NoisyFrame(width, height, deviation, random, [](int, int) { return 100; });
}

TEST(VideoDenoise, FirstFlatFrameKeepsItsRimAndItsChroma) {
  ForEachDenoiser(40, 6, [](const EngineHandle& engine, bool v2) {
    // 240 bytes of brightness, then 120 of colour up to 40 * 9 = 360. The first version gives 99
    // for a flat 100, the second keeps it; the colour stays 100 in both.
    Frame expected(40 * 6, v2 ? 100 : 99);
    expected.resize(40 * 9, 100);
    EXPECT_EQ(expected, Denoised(engine, Frame(40 * 9, 100)));
  });
}

TEST(VideoDenoise, CalmsAStillPicture) {
  ForEachDenoiser(48, 32, [](const EngineHandle& engine, bool) {
    std::mt19937 random;
    Frame frame;
    // Only the last of the 30 results is measured, when the history has had time to build up.
    for (int i = 0; i < 30; ++i) frame = Denoised(engine, NoisyGrey(48, 32, 3, random));
    double sum = 0, squares = 0;
    for (const int value : frame) sum += value, squares += value * value;
    const double mean = sum / frame.size();
    EXPECT_NEAR(100, mean, 1.5);
    // The deviation is the root of the mean square less the squared mean. The noise went in with
    // 3.
    EXPECT_LE(std::sqrt(squares / frame.size() - mean * mean), 1.7);
  });
}

TEST(VideoDenoise, AMovingEdgeLeavesNoTrail) {
  ForEachDenoiser(96, 5, [](const EngineHandle& engine, bool) {
    std::mt19937 random;
    for (int edge = 8; edge < 90; edge += 4) {
      const Frame in =
          NoisyFrame(96, 5, 0, random, [&](int x, int) { return x < edge ? 40 : 200; });
      const Frame out = Denoised(engine, in);
      for (int i = 0; i < 96 * 5; ++i) {
        // Two columns on each side of the edge may be blurred: for edge 8 these are 6 to 9. The
        // others must already be within 2 of the new picture, so nothing of the earlier edges may
        // remain.
        if (i % 96 >= edge - 2 && i % 96 < edge + 2) continue;
        ASSERT_NEAR(in[i], out[i], 2) << "edge " << edge << " pixel " << i;
      }
    }
  });
}

// A bar moves through the lower rows; black and white stripes drive the noise into both limits.
TEST(VideoDenoise, GivesTheBytesOfTheFormulasAlsoInASecondVideo) {
  // Widths on and off a multiple of 8, and pictures as small as one pixel, so that the ends of
  // rows and the rims are met as well.
  for (const auto& size : {std::pair{1, 1}, {2, 5}, {17, 13}, {19, 3}, {64, 24}, {107, 2}}) {
    const int width = size.first, height = size.second;
    ForEachDenoiser(width, height, [&](const EngineHandle& engine, bool v2) {
      std::mt19937 random;
      // Both videos last beyond frame 60, where the noise estimate starts to move. The second has
      // new formulas but the same engine, so the clearing below must remove all history.
      for (const int length : {70, 62}) {
        DenoiseFormulas formulas(width, height, v2);
        for (int i = 0; i < length; ++i) {
          Frame frame = NoisyFrame(width, height, 3, random, [&](int x, int y) {
            return y >= height / 2 && (x + i) % 23 < 4 ? 180 : x % 7 * 43;
          });
          // Before formulas.Process, which overwrites the frame in place with the expected bytes.
          const Frame out = Denoised(engine, frame);
          formulas.Process(frame);
          ASSERT_EQ(frame, out) << "frame " << i << " of " << length;
        }
        EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(engine.get()));
      }
    });
  }
}

TEST(VideoDenoise, GoesOnWithTheSameVideoWhenAvxIsRuledOut) {
  ForEachDenoiser(40, 4, [](const EngineHandle& engine, bool v2) {
    std::mt19937 random;
    DenoiseFormulas formulas(40, 4, v2);
    // Optional, so that it can begin in the middle of the video and still last until its end.
    // Frames 0 and 1 run with AVX allowed, 2 and 3 without, all on one history.
    std::optional<RuledOut> plain;
    for (int i = 0; i < 4; ++i) {
      if (i == 2) plain.emplace(std::initializer_list<int>{ZEMRUNNINGMODE_AVX});
      Frame frame = NoisyGrey(40, 4, 5, random);
      const Frame out = Denoised(engine, frame);
      formulas.Process(frame);
      ASSERT_EQ(frame, out);
    }
  });
}

TEST(VideoDenoise, APictureThatFadesToBlackMeetsNoDenormalNumbers) {
  ZEMVideoDenoiseImpl_V2 denoiser;
  denoiser.Init(nullptr, 1, 1, 0);
  // The flag stays up once it is raised, so it is cleared here and one look after the loop covers
  // all 20000 frames.
  std::feclearexcept(FE_UNDERFLOW);
  for (int i = 0; i < 20000; ++i) {
    uint8_t pixel = i == 0 ? 2 : 0;
    denoiser.Process(nullptr, &pixel);
  }
  EXPECT_FALSE(std::fetestexcept(FE_UNDERFLOW));
}

// ---- the noise estimator

TEST(NoiseEstimator, StepsFromFrame60OnAndFollowsItsHistory) {
  std::mt19937 random;
  NoiseEstimator estimator;
  estimator.Init(32, 24);
  DenoiseFormulas formulas(32, 24, true);
  for (int i = 1; i <= 480; ++i) {
    Frame frame = NoisyGrey(32, 24, i <= 60 ? 3 : i <= 240 ? 0.7f : 1.5f, random);
    // Before formulas.Process, which changes the frame.
    estimator.Observe(frame.data());
    formulas.Process(frame);
    ASSERT_EQ(formulas.q(), estimator.process_noise()) << i;
    if (i <= 61) {
      // 0.1 up to frame 59, 0.098 at frame 60, 0.096 at frame 61.
      ASSERT_FLOAT_EQ(0.1f - 0.002f * std::max(i - 59, 0), estimator.process_noise()) << i;
    }
    if (i == 119) {
      ASSERT_NEAR(0.05f, estimator.process_noise(), 0.0021f);  // its least
    }
  }
}

TEST(NoiseEstimator, CountsOnlyFramesThatShowNoise) {
  // Each case changes a flat picture from frame to frame. A change of 19 counts as noise, 20 as
  // motion, 1 as nothing. The flash at frame 40 spoils the change into it and the one out of it,
  // so the first step moves from 60 to 62.
  const struct {
    const char* name;
    int height;
    int (*grey)(int frame);
    int first_step;  // 0: none in 200 frames
  } cases[] = {
      {"changes of 19", 12, [](int i) { return i % 2 * 19; }, 60},
      {"changes of 20 are motion", 12, [](int i) { return i % 2 * 20; }, 0},
      {"below the floor", 12, [](int i) { return i % 2; }, 0},
      {"no row of samples", 11, [](int i) { return i % 2 * 5; }, 0},
      {"a first frame far from the grid", 12, [](int i) { return 100 + i % 2 * 5; }, 60},
      {"a flash spoils two frames", 12, [](int i) { return i == 40 ? 200 : i % 2 * 5; }, 62},
  };
  for (const auto& c : cases) {
    NoiseEstimator estimator;
    estimator.Init(8, c.height);
    int first_step = 0;
    for (int i = 1; i <= 200 && first_step == 0; ++i) {
      estimator.Observe(Frame(8 * c.height, c.grey(i)).data());
      // 0.1 is the value it starts with, so the first other value marks the first step.
      if (estimator.process_noise() != 0.1f) first_step = i;
    }
    EXPECT_EQ(c.first_step, first_step) << c.name;
  }
}

// ---- the blur

TEST(Blur, SmoothsSmallStepsAndKeepsEdges) {
  // The result is the mean of both directions, rounded down: 100 and 101 give 100. Strength -3
  // leaves steps of 9 alone, while 12 smooths steps of 10 and still keeps the one of 100.
  const struct {
    int strength;
    Frame line, along_row;
  } cases[] = {
      // Backward 101 103 103 100 100, forward 100 103 103 101 100.
      {0, {100, 104, 104, 100, 100}, {100, 103, 103, 100, 100}},
      {-3, {100, 109, 100, 109, 100}, {100, 109, 100, 109, 100}},
      {12, {100, 110, 100, 200, 200}, {102, 105, 102, 200, 200}},
  };
  for (const auto& c : cases) {
    ZEMBlurProcessingVECT blur;
    Frame row = c.line;
    blur.Init(5, 1, c.strength);
    blur.VerticalPass(nullptr, row.data());  // no inner rows
    blur.HorizontalPass(nullptr, row.data());
    EXPECT_EQ(c.along_row, row) << c.strength;
  }
}

TEST(Blur, ColumnsAreFilteredLikeRowsButKeepTheirEnds) {
  for (const auto& [width, height] : {std::pair{3, 2600}, {2600, 3}, {4, 2}}) {
    std::mt19937 random;
    const Frame in = NoisyGrey(width, height, 4, random);
    Frame out = in, turned = in;
    // Turns the picture on its side, so that columns become rows: with width 3 and height 2600,
    // pixel 4 (x 1, y 1) goes to 2601.
    for (int i = 0; i < width * height; ++i) turned[i % width * height + i / width] = in[i];
    ZEMBlurProcessing blur;
    blur.Init(width, height, 5);
    blur.VerticalPass(nullptr, out.data());
    // The same object starts again with the sides swapped, to fit the turned picture.
    blur.Init(height, width, 5);
    blur.HorizontalPass(nullptr, turned.data());
    for (int i = 0; i < width * height; ++i) {
      const int y = i / width;
      // The first and last rows must come out as they went in. The others must equal the row
      // filter's result at the turned place. At 4 by 2 there are only such end rows.
      ASSERT_EQ(y == 0 || y == height - 1 ? in[i] : turned[i % width * height + y], out[i]) << i;
    }
  }
}

}  // namespace
}  // namespace zem::test
