/*
 * Checks three layers for audio and frame sequences: Spectrogram, WeightedStat and SmoothWeight.
 * Expected values come from plain reference calculations in double precision or are small enough
 * to work out by hand. CheckLayers compares tables of inputs and outputs, while the SmoothWeight
 * sequences keep one engine running, because that layer remembers earlier frames. The last test
 * lists the shapes and parameters that must be refused, with the error code of each.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <sstream>

#include "tests/blob_tensor.h"
#include "tests/net_harness.h"
#include "zem/layers/cpu/zemspectrogram.h"

namespace zem::test {
namespace {

// Every sum of every frame, in double.
Blob DirectSpectra(const Blob& in, const std::vector<float>& window, int hop) {
  const int n = static_cast<int>(window.size());
  // Only whole windows count: 30 samples with a window of 8 and a hop of 3 give 22 / 3 + 1 = 8
  // frames. Each has n / 2 + 1 = 5 bins, as the rest of a real signal's spectrum mirrors them.
  Blob out = {in.n, (in.w - n) / hop + 1, in.h, n / 2 + 1, {}};
  for (int b = 0; b < out.n; ++b) {
    for (int frame = 0; frame < out.c; ++frame) {
      // Frames start in the first row of the first channel of a batch item; its other values are
      // never read.
      const float* samples = &in.values[b * in.c * in.h * in.w + frame * hop];
      for (int k = 0; k < out.w; ++k) {
        double re = 0;
        double im = 0;
        for (int i = 0; i < n; ++i) {
          const double angle = 2 * std::numbers::pi * i * k / n;
          re += samples[i] * window[i] * std::cos(angle);
          im += samples[i] * window[i] * std::sin(angle);
        }
        // The small term keeps the root above zero and the 1 keeps the logarithm positive. Silence
        // gives 2 * ln(1 + sqrt(1e-5)), about 0.0063146, the level expected in the first test row.
        const double level = std::sqrt(re * re + im * im + 1e-5) + 1;
        out.values.push_back(static_cast<float>(std::log(level * level)));
      }
      // The output keeps the input's height, but only its first row carries levels. The others are
      // filled with zeros.
      out.values.resize(out.values.size() + (out.h - 1) * out.w);
    }
  }
  return out;
}

TEST(Spectrogram, GivesTheLevelsOfEveryFrame) {
  // 880 samples hold (880 - 400) / 160 + 1 = 4 frames of 201 bins.
  const Blob silence = {1, 1, 1, 880, std::vector<float>(880)};
  const Blob levels = {1, 4, 1, 201, std::vector<float>(4 * 201, 0.0063145645f)};
  std::vector<LayerCase> rows = {
      {"Spectrogram", "400 160", {silence}, {levels}, Floats(std::vector<float>(400, 1))}};
  // Only the first row of each batch item is a signal.
  const struct {
    int length, hop;
    Blob signal;
  } cases[] = {
      {8, 3, Noise(2, 1, 1, 30)}, {7, 7, Noise(1, 1, 1, 20)},  {1, 2, Noise(1, 1, 1, 5)},
      {2, 1, Noise(1, 1, 1, 2)},  {12, 5, Noise(2, 2, 3, 26)}, {400, 160, Noise(1, 1, 1, 1039)},
  };
  // The sizes include a window of a single sample, a hop longer than the window, and 1039 samples,
  // one short of a fifth frame for 400 and 160.
  for (const auto& c : cases) {
    const std::vector<float> window = Noise(1, 1, 1, c.length, 5).values;
    const std::string length = std::to_string(c.length);
    const std::string hop = std::to_string(c.hop);
    // The same two numbers are given as text and as JSON. Despite its name, noverlap takes the
    // hop, not the overlap.
    rows.push_back({"Spectrogram",
                    length + " " + hop,
                    {c.signal},
                    {DirectSpectra(c.signal, window, c.hop)},
                    Floats(window),
                    "{\"nperseg\": " + length + ", \"noverlap\": " + hop + "}"});
  }
  CheckLayers(rows);
}

// Whose threads would otherwise meet in one plan.
TEST(Spectrogram, ACopyNeedsAPlanOfItsOwn) {
  const Resource resource;
  ZEMSpectrogram layer;
  std::list<std::string> params = {"8", "3"};
  std::istringstream window(Floats(std::vector<float>(8, 1)));
  ASSERT_EQ(ZEM_OK, layer.LoadParam(params, true));
  ASSERT_EQ(ZEM_OK, layer.LoadBin(window));
  ASSERT_EQ(ZEM_OK, layer.SyncParamToDev());
  // The copy takes over the parameters and the window but no plan, so its Forward fails until
  // SyncParamToDev has been called on it.
  ZEMSpectrogram copy = layer;
  ZEMLayer::Tensors in = {TensorOf(resource, Noise(1, 1, 1, 8))}, out = {MakeTensor(1, 1, 1, 1)};
  EXPECT_EQ(ZEM_OK, layer.Forward(resource.rt(), false, in, out));
  EXPECT_EQ(ZEM_FAILED, copy.Forward(resource.rt(), false, in, out));
  ASSERT_EQ(ZEM_OK, copy.SyncParamToDev());
  EXPECT_EQ(ZEM_OK, copy.Forward(resource.rt(), false, in, out));
}

TEST(WeightedStat, GivesMeansAndDeviations) {
  // The first plane has the mean 2.5 and the variance 0.25 * (2.25 + 0.25 + 0.25 + 2.25) = 1.25,
  // whose root is 1.118034. The second puts all its weight on one of four equal values, so its
  // deviation is 0.
  const Blob values = {2, 1, 2, 2, {1, 2, 3, 4, 5, 5, 5, 5}};
  const Blob weights = {2, 1, 2, 2, {0.25, 0.25, 0.25, 0.25, 0, 1, 0, 0}};
  const Blob means = {2, 1, 1, 1, {2.5, 5}};
  // The second deviation shows the lower bound: eps limits the deviation itself, not the variance,
  // so 0.5 comes out as 0.5.
  const auto deviations = [](float least) { return Blob{2, 1, 1, 1, {1.118034f, least}}; };
  // Weights are not normalised. With a constant weight of 1, the values 1, 2, 3 have the "mean" 6
  // and the deviation sqrt(25 + 16 + 9) = sqrt(50). In the large plane the weight is 1 / 2^17, one
  // over its pixel count, so a true mean results if the long sum stays precise.
  CheckLayers({
      {"WeightedStat", "", {values, weights}, {means, deviations(0)}},
      {"WeightedStat",
       "",
       {values, weights},
       {means, deviations(0.5)},
       "",
       R"({"const_w": 0, "eps": 0.5})"},
      {"WeightedStat",
       "",
       {values},
       {means, deviations(1e-5f)},
       "",
       R"({"const_w": 1, "w_value": 0.25})"},
      {"WeightedStat",
       "",
       {{1, 2, 1, 3, {1, 2, 3, 4, 4, 4}}},
       {{1, 2, 1, 1, {6, 12}}, {1, 2, 1, 1, {std::sqrt(50.0f), std::sqrt(192.0f)}}},
       "",
       R"({"const_w": 1})"},
      // A plane whose sum is far larger than a pixel.
      {"WeightedStat",
       "",
       {{1, 1, 256, 512, std::vector<float>(1 << 17, 0.3f)}},
       {{1, 1, 1, 1, {0.3f}}, {1, 1, 1, 1, {1e-5f}}},
       "",
       R"({"const_w": 1, "w_value": 7.62939453125e-06})"},
  });
}

// The weights of these frames, the last of which is the newest: c of
// (products + penalty) * c = products with the newest.
std::vector<double> DirectWeights(const std::vector<Blob>& frames, double penalty) {
  const size_t count = frames.size();
  // Pixels are scaled from 0..255 to 0..1 on both sides, hence the square of 255.
  const auto product = [&](size_t i, size_t j) {
    double sum = 0;
    for (size_t k = 0; k < frames[i].values.size(); ++k) {
      sum += double{frames[i].values[k]} * frames[j].values[k] / (255.0 * 255.0);
    }
    return sum;
  };
  // Gauss and Jordan, on rows that end with the right side.
  std::vector<std::vector<double>> rows(count);
  // The penalty goes on the diagonal only. Besides its meaning for the weights, it keeps the
  // matrix invertible when frames resemble each other.
  for (size_t i = 0; i < count; ++i) {
    for (size_t j = 0; j < count; ++j) rows[i].push_back(product(i, j) + (i == j ? penalty : 0));
    rows[i].push_back(product(i, count - 1));
  }
  for (size_t i = 0; i < count; ++i) {
    for (size_t other = 0; other < count; ++other) {
      // Rows are not exchanged, which works as long as the diagonal stays positive; a positive
      // penalty guarantees that for sums of products like these.
      const double factor = rows[other][i] / rows[i][i];
      for (size_t j = 0; j <= count && other != i; ++j) rows[other][j] -= factor * rows[i][j];
    }
  }
  std::vector<double> weights;
  // Only the diagonal and the right side are left by now, so each weight is one division.
  for (size_t i = 0; i < count; ++i) weights.push_back(rows[i][count] / rows[i][i]);
  return weights;
}

TEST(SmoothWeight, MixesTheLastFrames) {
  constexpr size_t kLength = 3;
  // The parameters are the penalty and the number of frames remembered, the latter matching
  // kLength.
  const Net net = NetOf({"SmoothWeight", "0.5 3", {Noise(1, 1, 1, 1)}, {}});
  const Context ctx;
  // The second engine takes over the first one's net, the third one has frames of another size.
  for (const int width : {11, 11, 6}) {
    std::vector<Blob> frames;
    for (int t = 0; t < 8; ++t) {
      frames.push_back(Noise(1, 1, 5, width, t));
      // Moves the noise to around 100, so the frames resemble pixels and have large products with
      // each other.
      for (float& value : frames.back().values) value = 100 + 40 * value;
    }
    Engine engine(ctx, net, {frames[0]});
    for (size_t t = 0; t < frames.size(); ++t) {
      SCOPED_TRACE("frame " + std::to_string(t));
      std::vector<Blob> outputs;
      ASSERT_EQ(ZEM_OK, engine.Run({frames[t]}, outputs));
      // At t = 5 the window covers frames 3 to 5. Before it is full, it starts at frame 0.
      const size_t first = t < kLength ? 0 : t + 1 - kLength;
      const std::vector<double> weights =
          DirectWeights({frames.begin() + first, frames.begin() + t + 1}, 0.5);
      Blob expected = {1, 1, 1, kLength, {weights.begin(), weights.end()}};
      // While fewer than three frames exist, their weights come first, oldest to newest, and zeros
      // fill the rest.
      expected.values.resize(kLength);
      ExpectBlob(expected, outputs[0]);
    }
  }
}

TEST(SmoothWeight, StartsAnew) {
  const Blob frame = {1, 1, 1, 2, {255, 510}};  // its square is 5
  // With one frame the weight is its square over square plus penalty: 5 / (5 + 1), and the place
  // of the absent second frame is 0. Without a penalty it is 1, except for a black frame, where 0
  // / 0 has to come out as 0.
  CheckLayers({
      {"SmoothWeight",
       "1 2",
       {frame},
       {{1, 1, 1, 2, {5.0f / 6, 0}}},
       "",
       R"({"punish": 1, "frame_len": 2})"},
      {"SmoothWeight", "0 1", {frame}, {{1, 1, 1, 1, {1}}}},
      {"SmoothWeight", "0 1", {{1, 1, 1, 2, {0, 0}}}, {{1, 1, 1, 1, {0}}}},
  });
}

// Without a penalty, equal frames leave open which of them gets the weight.
TEST(SmoothWeight, StaysFiniteOnAStill) {
  const Blob frame = Noise(1, 1, 4, 9);
  const Context ctx;
  Engine engine(ctx, NetOf({"SmoothWeight", "0 3", {frame}, {}}), {frame});
  for (int t = 0; t < 5; ++t) {
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, engine.Run({frame}, outputs));
    // The oldest frame gets all the weight, from the first run on and also once the memory is
    // full.
    ExpectBlob({1, 1, 1, 3, {1, 0, 0}}, outputs[0]);
  }
}

TEST(AudioLayers, RefuseWhatDoesNotFit) {
  // Eight values, so a declared length of 9 or 2147483647 asks for more than the data holds and
  // fails as a bad model file.
  const std::string window = Floats(std::vector<float>(8, 1));
  const Blob signal = Noise(1, 1, 1, 8);
  // A signal exactly as long as the window gives one frame, so even the largest hop is accepted.
  // Zero lengths, zero hops and missing or surplus numbers are parameter errors. WeightedStat
  // needs two outputs, weights shaped like the values or a constant weight, and const_w beside eps
  // in its JSON. SmoothWeight takes one channel and one batch item.
  const struct {
    LayerCase layer;
    ZEMErrorCode_ code;
  } cases[] = {
      {{"Spectrogram", "8 3", {signal}, {}, window}, ZEM_OK},
      {{"Spectrogram", "8 2147483647", {signal}, {}, window}, ZEM_OK},
      {{"Spectrogram", "8 3", {Noise(1, 1, 2, 7)}, {}, window}, ZEM_FAILED},
      {{"Spectrogram", "8 3", {Noise(1, 0, 1, 9)}, {}, window}, ZEM_FAILED},
      {{"Spectrogram", "8 3", {Noise(1, 1, 0, 9)}, {}, window}, ZEM_FAILED},
      {{"Spectrogram", "8 3", {signal}, {}}, ZEM_FAILED},  // no window
      {{"Spectrogram", "9 3", {signal}, {}, window}, ZEM_MODEL_FILE_FAILED},
      {{"Spectrogram", "2147483647 3", {signal}, {}, window}, ZEM_MODEL_FILE_FAILED},
      {{"Spectrogram", "0 3", {signal}, {}, window}, ZEM_PARAM_FAILED},
      {{"Spectrogram", "8 0", {signal}, {}, window}, ZEM_PARAM_FAILED},
      {{"Spectrogram", "8", {signal}, {}, window}, ZEM_PARAM_FAILED},
      {{"Spectrogram", "", {signal}, {}, window, R"({"nperseg": 8})"}, ZEM_PARAM_FAILED},
      {{"WeightedStat", "", {signal, signal}, {signal, signal}}, ZEM_OK},
      {{"WeightedStat", "", {signal, signal}, {signal}}, ZEM_PARAM_FAILED},
      {{"WeightedStat", "", {signal}, {signal, signal}}, ZEM_FAILED},
      {{"WeightedStat", "", {signal, Noise(1, 1, 2, 4)}, {signal, signal}}, ZEM_FAILED},
      {{"WeightedStat", "", {signal}, {signal, signal}, "", R"({"eps": 1})"}, ZEM_PARAM_FAILED},
      {{"SmoothWeight", "1 2", {signal}, {}}, ZEM_OK},
      {{"SmoothWeight", "1 2", {Noise(1, 2, 1, 8)}, {}}, ZEM_NOT_SUPPORTED},
      {{"SmoothWeight", "1 2", {Noise(2, 1, 1, 8)}, {}}, ZEM_NOT_SUPPORTED},
      {{"SmoothWeight", "1 0", {signal}, {}}, ZEM_PARAM_FAILED},
      {{"SmoothWeight", "1 2 3", {signal}, {}}, ZEM_PARAM_FAILED},
      {{"SmoothWeight", "1", {signal}, {}}, ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer(c.layer)) << c.layer.type << " " << c.layer.params << c.layer.json;
  }
}

}  // namespace
}  // namespace zem::test
