/*
 * Checks layers that smooth, filter and label single channel maps, some of them across the frames
 * of a stream. Windows, FloodFill and the loops in the FrameSmooth tests compute the expected
 * results in a slow and direct way, and small rows worked out by hand pin down edges and bounds.
 * FrameSmooth keeps state between runs, so its tests hold on to one Engine, and the order of the
 * frames they feed it matters. The last test goes through parameters and inputs that have to be
 * refused, some with a given log line.
 */
#include <algorithm>

#include "tests/blob_tensor.h"
#include "tests/effect_support.h"
#include "tests/test_support.h"
#include "zem/layers/cpu/zembilateralfilter.h"

namespace zem::test {
namespace {

int Tap(int position, int offset, int size) {
  // A tap that falls outside is taken at the opposite offset from the pixel: position 1 with
  // offset -2 reads 3 in a row of 5. If that is outside too, as in images smaller than the kernel,
  // it is clamped to the edge.
  const int tap = position + offset;
  return tap >= 0 && tap < size ? tap : std::clamp(position - offset, 0, size - 1);
}

// The weighted sum of each window of channel 0. weight(index, dy, dx, difference) gets the distance
// of the place that is read.
template <typename Weight>
Blob Windows(const Blob& in, int kernel_w, int kernel_h, bool mean, Weight weight) {
  Blob out = {in.n, 1, in.h, in.w, {}};
  for (int i = 0; i < in.n * in.h * in.w; ++i) {
    const int x = i % in.w, y = i / in.w % in.h;
    // Steps over all channels of the images before: with 2 channels of 2 by 3, the second image
    // starts at value 12.
    const float* plane = &in.values[i / in.w / in.h * in.c * in.h * in.w];
    double sum = 0, total = 0;
    for (int k = 0; k < kernel_w * kernel_h; ++k) {
      // An even kernel reaches one further down and right: size 4 covers offsets -1 to 2.
      const int yy = Tap(y, k / kernel_w - (kernel_h - 1) / 2, in.h);
      const int xx = Tap(x, k % kernel_w - (kernel_w - 1) / 2, in.w);
      const double value = plane[yy * in.w + xx];
      const double factor = weight(k, yy - y, xx - x, value - plane[y * in.w + x]);
      sum += factor * value;
      total += factor;
    }
    // Dividing by the sum of the weights is what the bilateral filter needs; the plain filter uses
    // its weights as they are.
    out.values.push_back(mean ? sum / total : sum);
  }
  return out;
}

TEST(Filter, UsesItsWeightsWithTapsMirroredAboutThePixel) {
  // The first row reads 2 to the left, so pixel 0 mirrors to index 2 and gives 3. FilterNorm
  // scales by 255 and stretches between the bounds: 63.75 * 2 / 255 is 0.5, halfway from 0.3 to
  // 0.7, so 127.5 comes out. Below the lower bound the result is 0, above the upper one 255, and
  // NAN ends at 255 too. With equal bounds, a value on the bound counts as above it.
  std::vector<LayerCase> rows = {
      // About the edge, the second would be 2.
      {"Filter",
       "5 1",
       {{1, 1, 1, 5, {1, 2, 3, 4, 5}}},
       {{1, 1, 1, 5, {3, 4, 1, 2, 3}}},
       Floats({1, 0, 0, 0, 0}),
       R"({"kernel_w": 5, "kernel_h": 1})"},
      {"FilterNorm",
       "1 1 0.7 0.3",
       {{1, 1, 1, 4, {30, 63.75f, 90, NAN}}},
       {{1, 1, 1, 4, {0, 127.5f, 255, 255}}},
       Floats({2}),
       R"({"kernel_w": 1, "kernel_h": 1, "upper": 0.7, "lower": 0.3})"},
      {"FilterNorm",
       "1 1 0.5 0.5",
       {{1, 1, 1, 2, {127, 127.5f}}},
       {{1, 1, 1, 2, {0, 255}}},
       Floats({1})},
  };
  // Kernel width, kernel height, image height, image width. Some kernels are larger than their
  // image, so that both the mirroring and the clamping in Tap are used.
  const int shapes[][4] = {{3, 3, 4, 21}, {5, 5, 6, 20}, {4, 2, 3, 13}, {1, 7, 9, 9},
                           {7, 7, 2, 3},  {3, 3, 1, 1},  {5, 3, 3, 5}};
  for (const auto& [kernel_w, kernel_h, h, w] : shapes) {
    const Blob in = InHalves(Noise(2, 2, h, w));
    const std::vector<float> weights = InHalves(Noise(1, 1, kernel_h, kernel_w, 2)).values;
    rows.push_back({"Filter",
                    std::to_string(kernel_w) + " " + std::to_string(kernel_h),
                    {in},
                    {Windows(in, kernel_w, kernel_h, false,
                             [&](int k, int, int, double) { return weights[k]; })},
                    Floats(weights)});
  }
  CheckLayers(rows);
}

TEST(BilateralFilter, SmoothesAndKeepsSteps) {
  // The step of 100 is far beyond a sigmaColor of 5.5: its weight is about exp(-165), so neither
  // side leaks into the other.
  const Blob step = {1, 1, 1, 6, {0, 0, 0, 100, 100, 100}};
  std::vector<LayerCase> rows = {
      {"BilateralFilter",
       "",
       {step},
       {step},
       "",
       R"({"d": 5, "sigmaColor": 5.5, "sigmaSpace": 2, "minColor": 0, "maxColor": 100,
           "mapCoefficient": 100, "useTableValue": true})"}};
  for (const auto& [d, h, w] : {std::tuple{5, 6, 7}, {4, 5, 5}, {7, 2, 3}}) {
    const Blob in = Picture(2, 1, h, w);
    const auto weight = [](int, int dy, int dx, double apart) {
      // Twice the squared sigmas: 2 * 2 * 2 is 8 for space and 2 * 60 * 60 is 7200 for color. The
      // text form has d in sixth place, after the two colors.
      return std::exp(-(dy * dy + dx * dx) / 8.0 - apart * apart / 7200);
    };
    rows.push_back({"BilateralFilter",
                    "0 60 2 0 100 " + std::to_string(d) + " 100 1",
                    {in},
                    {Windows(in, d, d, true, weight)},
                    "",
                    R"({"sigmaColor": 60, "sigmaSpace": 2, "minColor": 0, "maxColor": 100,
                        "mapCoefficient": 100, "useTableValue": true, "d": )" +
                        std::to_string(d) + "}"});
  }
  CheckLayers(rows);
}

TEST(BilateralFilter, HasItsDefaultsBeforeItIsLoaded) {
  const Resource resource;
  const Blob in = Noise(1, 1, 6, 9);
  std::vector<Blob> loaded;
  ASSERT_EQ(ZEM_OK,
            RunNet(NetOf({"BilateralFilter", "0 5 2 0 100 5 100 1", {in}, {}}), {in}, loaded));
  std::vector<std::shared_ptr<ZEMTensor>> inputs = {TensorOf(resource, in)};
  std::vector<std::shared_ptr<ZEMTensor>> outputs = {std::make_shared<ZEMTensor>()};
  // This layer has had no parameters loaded, so it has to match the loaded one bit for bit on its
  // defaults alone.
  ASSERT_EQ(ZEM_OK, ZEMBilateralFilter().Forward(resource.rt(), false, inputs, outputs));
  ExpectBlob(loaded[0], BlobOf(resource, *outputs[0]), 0);
}

TEST(FrameSmooth, MixesTheLastFramesOfOneStream) {
  // A list of one weight uses just the current frame; the longer ones need a history of 3 and 11
  // frames.
  const std::vector<float> lists[] = {{0.2f, 0.3f, 0.5f}, {2}, InHalves(Noise(1, 1, 1, 11)).values};
  InEachMode([&](const TestedMode& tested) {
    for (const std::vector<float>& weights : lists) {
      const int length = weights.size();
      const Context ctx = tested.context(3);
      // Each engine gets the net of the one before. Threads share the last frames.
      for (const int w : {9, 20, 20, 200}) {
        const Blob shares = {1, 1, 1, length, weights};
        const LayerCase row = {
            "FrameSmooth", std::to_string(length) + ".0 0", {Noise(1, 1, w / 4, w), shares}, {}};
        Engine engine(ctx, NetOf(row, tested.mode), row.inputs);
        // The first round is long enough to fill the history and replace all of it. The second has
        // to begin with an empty history, which the clearing call below sees to.
        for (const int frames : {2 * length + 1, 2}) {
          for (int now = 0; now < frames; ++now) {
            Blob expected = {1, 1, w / 4, w, std::vector<float>(w / 4 * w)};
            // While the history is short, the weights are used from the front. With 3 weights,
            // frames 0 and 1 take the first two at time 1, and frames 2, 3 and 4 take all three at
            // time 4.
            for (int first = std::max(now + 1 - length, 0), t = first; t <= now; ++t) {
              // The frame number is the seed, so older frames can be made again instead of being
              // kept.
              const Blob frame = InHalves(Noise(1, 1, w / 4, w, t));
              for (int i = 0; i < w / 4 * w; ++i)
                expected.values[i] += weights[t - first] * frame.values[i];
            }
            ExpectBlob(expected, OutputOf(engine, {InHalves(Noise(1, 1, w / 4, w, now)), shares}),
                       std::max(1e-5, tested.tolerance));
          }
          if (frames > 2) ZEMModelEngineClearCalcCache(engine.handle());
        }
      }
    }
  });
}

TEST(FrameSmooth, TakesItsWeightsFromSmoothWeight) {
  InEachMode([](const TestedMode& tested) {
    const Net net = {
        "Input input 0 1 frame\n"
        "SmoothWeight weigh 1 1 frame weights 1 3\n"
        "FrameSmooth mix 2 1 frame weights mixed 3 0\n",
        {"frame"},
        {"mixed", "weights"},
        "",
        tested.mode};
    const Context ctx = tested.context(1);
    Engine engine(ctx, net, {Picture(1, 1, 4, 9)});
    std::vector<Blob> outputs;
    // After four frames only the last three count, which is why the expected sum below starts at
    // frame 1.
    for (int t = 0; t < 4; ++t) ASSERT_EQ(ZEM_OK, engine.Run({Picture(1, 1, 4, 9, t)}, outputs));
    Blob expected = {1, 1, 4, 9, std::vector<float>(36)};
    for (int k = 0; k < 3; ++k) {
      const Blob frame = Picture(1, 1, 4, 9, k + 1);
      for (int i = 0; i < 36; ++i) expected.values[i] += outputs[1].values[k] * frame.values[i];
    }
    // The newest frame has the last weight, and it has to outweigh the other two together.
    EXPECT_GT(outputs[1].values[2], 0.5);
    ExpectBlob(expected, outputs[0], std::max(1e-5, tested.tolerance));
  });
}

TEST(FrameSmooth, WithFilterAndBounds) {
  // In the first frame only the weight 0.5 is used, giving 50, 127.5 and 200. The filter then
  // takes the right neighbour, mirrored at the end: 127.5, 200, 127.5. The bounds turn 127.5 / 255
  // = 0.5 into 127.5 again and lift 200 to 255.
  CheckLayers({{"FrameSmoothfn",
                "",
                {{1, 1, 1, 3, {100, 255, 400}}, {1, 1, 1, 2, {0.5f, 9}}},
                {{1, 1, 1, 3, {127.5f, 255, 127.5f}}},
                Floats({0, 0, 1}),
                R"({"frame_len": 2, "kernel_w": 3, "kernel_h": 1, "upper": 0.7, "lower": 0.3})"}});
}

Blob FloodFill(const Blob& map) {
  Blob labels = {map.n, 1, map.h, map.w, std::vector<float>(map.values.size())};
  const int size = map.h * map.w;
  for (int first = 0; first < map.n * size; ++first) {
    for (std::vector<int> open = {first}; !open.empty();) {
      const int i = open.back();
      open.pop_back();
      // A place can be pushed several times, and the label it already has stops the second visit.
      if (map.values[i] == 0 || labels.values[i] != 0) continue;
      // Places are tried in reading order, so a region gets the index of its first element plus 1,
      // counted anew in each image.
      labels.values[i] = first % size + 1;
      if (i % map.w > 0) open.push_back(i - 1);
      if (i % map.w < map.w - 1) open.push_back(i + 1);
      // Taken modulo the image size, so that a fill can't run over into the next image of the
      // batch. Diagonal neighbours don't connect.
      if (i % size >= map.w) open.push_back(i - map.w);
      if (i % size < size - map.w) open.push_back(i + map.w);
    }
  }
  return labels;
}

TEST(Labeling, AgreesWithAFloodFill) {
  // Anything but 0 belongs to a region, also -1 and NAN. Elements 9 and 10 are neighbours in
  // memory but lie on different rows, so their regions stay apart with labels 4 and 11.
  const LayerCase small = {"ConnectComponentsLabeling",
                           "",
                           {{1, 1, 3, 5, {0, 0, 0, 1, 1, 0, 0, 0, 0, -1, 7, NAN, 0, 0, 0}}},
                           {{1, 1, 3, 5, {0, 0, 0, 4, 4, 0, 0, 0, 0, 4, 11, 11, 0, 0, 0}}}};
  ExpectBlob(small.outputs[0], OutputOf(small, ZEMRUNNINGMODE_C), 0);
  InEachMode([](const TestedMode& tested) {
    const Context ctx = tested.context(1);
    for (const auto& [h, w, level] :
         {std::tuple{3, 5, 0.0f}, {70, 100, -0.2f}, {70, 100, 0.3f}, {9, 1, -0.5f}}) {
      Blob map = ImagesFor(tested.mode, Noise(2, 1, h, w));
      // The level sets how dense the map is: a higher one leaves fewer places set.
      for (float& value : map.values) value = value > level;
      Engine engine(ctx, NetOf({"ConnectComponentsLabeling", "", {map}, {}}, tested.mode), {map});
      ExpectBlob(FloodFill(map), OutputOf(engine, {map}), 0);
    }
  });
}

TEST(MatteLayers, Refusals) {
  const Blob map = Noise(1, 1, 2, 3), two = Noise(1, 2, 2, 3);
  const std::string one = Floats({1});
  // The size 65536 by 65536 would wrap to 0 in 32 bits, and it still has to be refused for lack of
  // data. The BilateralFilter rows with eight numbers and one channel set a sigma or d out of
  // range; 0 and 256 are both refused for d.
  const struct {
    LayerCase row;
    ZEMErrorCode_ code;
    const char* line = "";
  } rows[] = {
      {{"Filter", "0 3", {map}, {}, one}, ZEM_PARAM_FAILED},
      {{"Filter", "65536 65536", {map}, {}, one}, ZEM_MODEL_FILE_FAILED, "only 4 bytes"},
      {{"FilterNorm", "1 1", {map}, {}, one}, ZEM_PARAM_FAILED},
      {{"FilterNorm", "1 1 1 0", {two}, {}, one}, ZEM_NOT_SUPPORTED},
      {{"BilateralFilter", "5 5", {map}, {}}, ZEM_PARAM_FAILED},
      {{"BilateralFilter", "5 0 2 0 0 5 0 0", {map}, {}}, ZEM_PARAM_FAILED},
      {{"BilateralFilter", "5 5 0 0 0 5 0 0", {map}, {}}, ZEM_PARAM_FAILED},
      {{"BilateralFilter", "5 5 2 0 0 0 0 0", {map}, {}}, ZEM_PARAM_FAILED},
      {{"BilateralFilter", "5 5 2 0 0 256 0 0", {map}, {}}, ZEM_PARAM_FAILED},
      {{"BilateralFilter", "5 5 2 0 0 5 0 0", {two}, {}}, ZEM_NOT_SUPPORTED},
      {{"FrameSmooth", "0.9 0", {map, map}, {}}, ZEM_PARAM_FAILED},
      {{"FrameSmooth", "3", {map, map}, {}}, ZEM_PARAM_FAILED},
      {{"FrameSmooth", "4 0", {map, map}, {}}, ZEM_NOT_SUPPORTED},
      {{"FrameSmooth", "2000000000 0", {map, map}, {}}, ZEM_NOT_SUPPORTED},
      {{"FrameSmooth", "3 0", {two, map}, {}}, ZEM_NOT_SUPPORTED, "input must has 1 channel get 2"},
      {{"FrameSmooth", "3 0", {Noise(2, 1, 2, 3), map}, {}},
       ZEM_NOT_SUPPORTED,
       "input batch must be 1 get 2"},
      {{"FrameSmoothfn", "", {map, map}, {}, one, R"({"frame_len": 2})"},
       ZEM_PARAM_FAILED,
       "load _filter param failed"},
      {{"FrameSmoothfn",
        "",
        {map, map},
        {},
        one,
        R"({"frame_len": 2, "kernel_w": 3, "kernel_h": 1, "upper": 1, "lower": 0})"},
       ZEM_MODEL_FILE_FAILED,
       "load filternorm bin failed"},
  };
  for (const auto& [row, code, line] : rows) {
    for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_C, ZEMRUNNINGMODE_AVX}) {
      if (mode == ZEMRUNNINGMODE_AVX && !UseAvx2()) continue;
      // Made anew for each run, so a line logged by an earlier row can't satisfy this one.
      const LogLines log;
      EXPECT_EQ(code, TryLayer(row, mode)) << row.type << " " << row.params << row.json;
      EXPECT_TRUE(log.Has(line)) << line;
    }
  }
}

}  // namespace
}  // namespace zem::test
