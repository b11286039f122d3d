/*
 * Runs image-effect layers and a video denoiser on a Direct3D device and holds the results against
 * the processor, hand-written numbers or reference formulas. The layer tests describe a net of one
 * layer as a LayerCase, run it through OutputOf, TryLayer or an Engine, and compare blobs,
 * statuses and log lines. The denoiser tests feed the frames of MovingEdge, which are the same on
 * each call, to engines that carry a stream. RuledOut, LogLines and FailingCall act from their
 * construction to the end of their scope, so the place where one is declared decides which calls
 * it touches.
 */
#include "tests/device_support.h"
#include "tests/effect_support.h"
#include "tests/test_support.h"
#include "tests/video_support.h"

// Where the device's image effects and its denoiser differ from the processor's.
namespace zem::test {
namespace {

constexpr ZEMRunningMode_ kFloats = ZEMRUNNINGMODE_D3D_FP32;
constexpr char kKeyAndKernel[] = R"({"r": 0, "g": 255, "b": 0, "kernel_w": 2, "kernel_h": 4})";

// Eight values fill a kernel of 2 by 4, so both filter layers below can share them.
const std::string g_weights = Floats({0.5f, 0.25f, 0, 1, 0.125f, 2, 0.75f, 0.5f});

// Channels lie one whole plane after another, so cutting the tail of the values leaves the first
// planes intact. That holds for a batch of one. The blob comes in as a copy, and the caller's
// keeps all its channels.
Blob FirstChannels(Blob blob, int channels) {
  blob.c = channels;
  blob.values.resize(channels * blob.h * blob.w);
  return blob;
}

TEST(DeviceEffects, ReadTheChannelsTheyNeedOfInputsThatMayBeLarger) {
  const Blob picture = Picture(1, 6, 90, 100), larger = Picture(1, 5, 92, 103, 2);
  const Blob near = Noise(1, 5, 91, 105);
  const std::pair<LayerCase, std::vector<int>> rows[] = {
      {{"CKUVDistance", Ten("30 200 90"), {picture}, {}}, {3}},
      {{"CKSUVDistance", Ten("30 200 90"), {picture}, {}}, {3}},
      {{"CKUVDistanceFilter", "", {picture}, {}, g_weights, kKeyAndKernel}, {3}},
      {{"CKAlphaAdjust", Ten("0.1 0.6 0.3"), {near}, {}}, {1}},
      {{"CKColorAdjust", Ten("0.1 0.6 0.3"), {picture, near}, {}}, {3, 1}},
      {{"CKAlphaMap", "0.8 0.1", {picture}, {}}, {6}},
      {{"Filter", "2 4", {picture}, {}, g_weights}, {1}},
      {{"FrameSmooth", "2 0", {picture, near}, {}}, {1, 1}},
      {{"ImgFusion", "", {picture, larger, larger}, {}}, {3, 3, 1}},
  };
  for (const auto& [row, channels] : rows) {
    SCOPED_TRACE(row.type);
    LayerCase plain = row;
    // Only channels are cut. The second and third inputs of ImgFusion stay 92 by 103 beside a
    // picture of 90 by 100, for the processor as well.
    for (size_t i = 0; i < channels.size(); ++i) {
      plain.inputs[i] = FirstChannels(row.inputs[i], channels[i]);
    }
    const Blob expected = OutputOf(plain, ZEMRUNNINGMODE_C);
    const Device device(3);
    Engine engine(device.ctx, NetOf(row, kFloats), row.inputs);
    ExpectBlob(expected, OutputOf(engine, row.inputs), 0);
    // FrameSmooth remembers frames, so without this the second pass would mix in what the first
    // one left.
    ZEMModelEngineClearCalcCache(engine.handle());
    const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
    ExpectBlob(expected, OutputOf(engine, row.inputs), 0);
  }
}

TEST(DeviceEffects, RefuseInputsThatAreTooSmall) {
  // low has one row where the others have two, which is what the "smaller" and "too low" rows rest
  // on.
  const Blob rgb = Picture(1, 3, 2, 2), map = Picture(1, 1, 2, 2), low = Picture(1, 1, 1, 2);
  const std::pair<LayerCase, const char*> rows[] = {
      {{"CKUVDistance", Ten("0 0 0"), {map}, {}}, "input must has 3 channel get 1"},
      {{"CKUVDistanceFilter", "", {map}, {}, g_weights, kKeyAndKernel}, "3 channel get 1"},
      {{"CKColorAdjust", Ten("0.1 0.1 0.1"), {rgb, low}, {}}, "smaller"},
      {{"FrameSmooth", "2000000000 0", {map, map}, {}}, "weights get 2"},
      {{"ImgFusion", "", {rgb, rgb, low}, {}}, "too low"},
      {{"ImgFusion", "", {rgb, map, map}, {}}, "3 channel get 1"},
  };
  for (const auto& [row, line] : rows) {
    const LogLines log;
    EXPECT_EQ(ZEM_NOT_SUPPORTED, TryLayer(row, kFloats)) << line;
    EXPECT_TRUE(log.Has(line)) << line;
  }
}

TEST(DeviceEffects, LabelWhatLiesAboveZeroInTheFirstChannel) {
  // A label is the place, counted from one, of the first element of its group: the pair in the top
  // row starts at index 3 and gets 4, the pair in the bottom row starts at index 10 and gets 11.
  // Negative values and NaN count as background.
  Blob map = {1, 5, 3, 5, {0, 0, 0, 1, 1, 0, 0, 0, 0, -1, 7, 2, NAN, 0, 0}};
  Blob labels = {1, 5, 3, 5, {0, 0, 0, 4, 4, 0, 0, 0, 0, 0, 11, 11, 0, 0, 0}};
  // The other four channels are all above zero in the input and yet zero in the result, so a layer
  // that looked past the first channel would show.
  map.values.resize(75, 1);
  labels.values.resize(75);
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    ExpectBlob(labels, OutputOf({"ConnectComponentsLabeling", "", {map}, {}}, mode), 0);
  }
  // Halves can't count so many elements, so the processor does.
  const Blob below = {1, 3, 2, 1030, std::vector<float>(6180, -1)};
  // A plane has 2 * 1030 = 2060 elements, while halves hold every whole number only up to 2048.
  const Blob none = {1, 3, 2, 1030, std::vector<float>(6180)};
  for (const ZEMRunningMode_ mode : kDeviceModes) {
    ExpectBlob(none, OutputOf({"ConnectComponentsLabeling", "", {below}, {}}, mode), 0);
  }
}

TEST(DeviceEffects, AFrameThatFailsIsNoPartOfTheStream) {
  const Blob shares = {1, 1, 1, 2, {1, 10}};
  const auto frame = [](float value) { return Blob{1, 1, 1, 1, {value}}; };
  const LogLines log;
  // Each view that a first frame needs fails in turn.
  for (int spared = 0; spared < 8; ++spared) {
    // A new device and engine for each turn make the first frame create its views again, so that
    // spared counts from the same point.
    const Device device;
    const LayerCase row = {"FrameSmooth", "2 0", {frame(7), shares}, {}};
    Engine engine(device.ctx, NetOf(row, kFloats), row.inputs);
    {
      const FailingCall failing("CreateUnorderedAccessView", spared);
      std::vector<Blob> outputs;
      // Once spared exceeds the views a first frame needs, nothing fails and there is nothing to
      // check.
      if (engine.Run(row.inputs, outputs) != ZEM_FAILED) continue;
    }
    // The stream starts here, so 2 comes out unweighted. The next result is 1 * 2 + 10 * 3 = 32.
    // Had the failed 7 been kept, this frame would give 1 * 7 + 10 * 2 = 27.
    ExpectBlob(frame(2), OutputOf(engine, {frame(2), shares}));
    ExpectBlob(frame(32), OutputOf(engine, {frame(3), shares}));
  }
  // Proves that at least one turn did fail, since turns that succeed are skipped.
  EXPECT_TRUE(log.Has("create CreateBufferUAV failed:2x1x1"));
}

// ---- the denoiser

std::vector<Frame> MovingEdge(int width, int height) {
  // The default seed makes each call return the same noise, which lets tests call this again
  // instead of keeping the frames.
  std::mt19937 random;
  std::vector<Frame> video;
  for (int t = 0; t < 5; ++t) {
    // The bright part grows by three columns a frame, from none at t = 0 to columns 0 to 11 at t =
    // 4.
    video.push_back(NoisyFrame(width, height, 4, random,
                               [t](int x, int y) { return x < 3 * t ? 250 : 2 * y + x; }));
  }
  return video;
}

TEST(DeviceDenoiser, FollowsItsFormulasOnAnyThreadsAndFromANewStart) {
  for (const auto& [w, h] : {std::pair{33, 70}, {7, 3}, {1, 1}, {10, 12}, {11, 2}}) {
    SCOPED_TRACE(testing::Message() << w << "x" << h);
    const Device three(3), one;
    const EngineHandle engine = Denoiser(three.ctx, w, h, kFloats, false);
    const EngineHandle other = Denoiser(one.ctx, w, h, kFloats, true);
    // A flat frame gives this engine a past, which the clearing must wipe out for the exact
    // comparison below to hold.
    Denoised(other, Frame(w * h, 9));
    EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(other.get()));
    BilateralDenoiseFormulas<double> formulas(w, h);
    std::vector<Frame> results;
    // Taken by value because the formulas overwrite the frame, after the engine has read it.
    for (Frame frame : MovingEdge(w, h)) {
      results.push_back(Denoised(engine, frame));
      formulas.Process(frame);
      ExpectWithinOne(frame, results.back());
    }
    const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
    for (int t = 0; const Frame& frame : MovingEdge(w, h)) {
      EXPECT_EQ(results[t++], Denoised(other, frame));
    }
  }
}

TEST(DeviceDenoiser, ServesMode12OnItsOwnContextOnly) {
  const Device device;
  const Context processor;
  const Frame frame = MovingEdge(9, 8)[1];
  Frame plain = frame;
  DenoiseFormulas(9, 8, false).Process(plain);
  EXPECT_EQ(plain, Denoised(Denoiser(processor, 9, 8, kFloats, false), frame));
  EXPECT_EQ(plain, Denoised(Denoiser(device.ctx, 9, 8, ZEMRUNNINGMODE_D3D_FP16, false), frame));
  // The inequality shows that the device runs a denoiser of its own; the two engines above fall
  // back to the plain formulas.
  EXPECT_NE(plain, Denoised(Denoiser(device.ctx, 9, 8, kFloats, false), frame));
}

TEST(DeviceDenoiser, AnswersFailuresAndLeavesTheFrame) {
  // Buffers are made with the engine, so their failure shows in the create call. The shader and
  // the mapping are first needed by a frame, so there the engine is made and the processing fails.
  // The 72 in the lines is 9 * 8 pixels.
  const struct {
    const char* call;
    int spared;
    bool is_made;
    const char* line;
  } rows[] = {
      {"CreateBuffer", 2, false, "create CreateBufferUAV failed:72x1x1"},
      {"CreateUnorderedAccessView", 6, false, "create CreateBufferUAV failed:72x1x1"},
      {"CreateBuffer", 7, false, "create CreateConstantBuffer failed1:4x1x1"},
      {"CreateComputeShader", 0, true, "LoadShader failed:type:14 "},
      {"Map", 0, true, "Map.fail"},
  };
  const Device device;
  const Frame before = MovingEdge(9, 8)[1];
  for (const auto& [call, spared, is_made, line] : rows) {
    SCOPED_TRACE(line);
    const LogLines log;
    // Stays in force over both the create call and the processing.
    const FailingCall failing(call, spared);
    void* made = nullptr;
    EXPECT_EQ(is_made ? ZEM_OK : ZEM_FAILED,
              ZEMVideoDenoiseEngineCreate(device.ctx.handle(), 9, 8, 1, kFloats, false, &made));
    if (const EngineHandle engine{made, ZEMVideoDenoiseEngineDestroy}) {
      Frame frame = before;
      void* frames[] = {frame.data()};
      EXPECT_EQ(ZEM_FAILED, ZEMVideoDenoiseDoProcessInplace(made, frames));
      EXPECT_EQ(before, frame);
    }
    EXPECT_TRUE(log.Has(line));
  }
}

}  // namespace
}  // namespace zem::test
