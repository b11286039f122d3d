/*
 * Runs NV12 frames through a net of one colour-table layer, Lut or Lutu8, and compares the bytes
 * with the same arithmetic done in doubles. Grader builds the net and its engine, and its Try
 * gives the code of the creation or of the run, so refusals and results are read from one place.
 * Expected frames come from the formulas, for Lut with the device's own NV12 conversions around
 * them. Further tests make calls of the device fail during creation or a run and look at the
 * codes, the log and the next run. The last one measures the fast powers against the standard
 * library.
 */
#include "d3d/powers.h"
#include "d3d/zembuff_d3d.h"
#include "tests/device_support.h"
#include "tests/lut_formulas.h"
#include "tests/test_support.h"
#include "tests/video_support.h"
#include "zem/core/zemtensor.h"

namespace zem::test {
namespace {

using Formulas = LutFormulas<double>;

constexpr ZEMRunningMode_ kModes[] = {ZEMRUNNINGMODE_D3D_FP32, ZEMRUNNINGMODE_D3D_FP16};

// Built on the first call and kept, so Grader's constructor can take it as a default argument by
// reference.
const Frame& Identity() {
  static const Frame table = ColourTable([](double r, double g, double b) {
    return std::array{r, g, b};
  });
  return table;
}

// Gradients with noise, and patches of black and white.
Frame Nv12(int w, int h) {
  // The generator starts from its default seed, so two calls of one size give the same frame. The
  // tests that compare two runs rely on this.
  std::mt19937 random;
  return NoisyFrame(w, h * 3 / 2, 6, random, [=](int x, int y) {
    // Below the h rows of luma come h / 2 rows of chroma pairs. The first byte of a pair falls
    // with x, the second grows with y.
    if (y >= h) return x % 2 ? 90 + 2 * (y - h) : 170 - x / 2;
    // Columns 48 to 53 of each 54 hold the patches, in bands of five rows. Their 300 and -50 lie
    // outside a byte on either side.
    return x / 6 % 9 == 8 ? (y / 5 % 2 ? 300 : -50) : 60 + x % 100 + y;
  });
}

// One of the two layers, on NV12 frames of w x h.
class Grader {
 public:
  // Both shapes stand for w * h * 3 / 2 bytes of frame. For 4 x 4, Lut gets 1x3x4x4 and Lutu8
  // 1x6x2x2, whose 24 values are the 24 bytes themselves.
  Grader(const Context& ctx, const std::string& type, int w, int h, const Frame& table = Identity(),
         ZEMRunningMode_ mode = ZEMRUNNINGMODE_D3D_FP32, const std::string& levels = "0 0")
      : Grader(ctx, type, type == "Lut" ? Blob{1, 3, h, w, {}} : Blob{1, 6, h / 2, w / 2, {}},
               table, mode, levels) {}
  Grader(const Context& ctx, const std::string& type, const Blob& blob, const Frame& table,
         ZEMRunningMode_ mode, const std::string& levels = "0 0")
      : engine_(ctx, NetFor(type, blob, table, mode, levels), {blob}) {}

  void* handle() const { return engine_.handle(); }
  void SetLevels(int beauty, int whitening) {
    const std::string text = "{\"beauty_level\": " + std::to_string(beauty) +
                             ", \"whitening_level\": " + std::to_string(whitening) + "}";
    EXPECT_EQ(ZEM_OK, ZEMModelEngineConfig(handle(), "layer", text.c_str()));
  }
  // Gives the code of the creation if that failed, else that of the run. The output starts as
  // 0xAB, so bytes that a run leaves alone show up in a comparison. A failed run still fills the
  // result, a failed creation doesn't.
  int Try(Frame frame, Frame* result = nullptr) {
    if (engine_.create_code() != ZEM_OK) return engine_.create_code();
    Frame out(frame.size(), 0xAB);
    void *inputs[] = {frame.data()}, *outputs[] = {out.data()};
    const ZEMErrorCode_ code = ZEMModelEngineDoProcess(handle(), inputs, outputs);
    if (result) *result = out;
    return code;
  }
  Frame Run(const Frame& frame) {
    Frame out;
    EXPECT_EQ(0, Try(frame, &out));
    return out;
  }

 private:
  static Net NetFor(const std::string& type, const Blob& blob, const Frame& table,
                    ZEMRunningMode_ mode, const std::string& levels) {
    // An entry has four bytes and the table is square: 16 bytes are 4 entries and give a side of
    // 2. An empty table gives 0.
    const int size = std::sqrt(table.size() / 4);
    Net net =
        NetOf({type, levels + " " + std::to_string(size), {blob}, {}, {table.begin(), table.end()}},
              mode);
    net.input_type = net.output_type = type == "Lut" ? ZEM_UINT8_NV12 : ZEM_UINT8_RAW;
    return net;
  }

  Engine engine_;
};

// The formulas between the device's own conversions from and to NV12.
Frame ThroughTexture(const Device& device, const Formulas& formulas, Frame frame, int w, int h) {
  ZEMBuffD3dU8 buff;
  EXPECT_EQ(ZEM_OK, buff.Initialize(device.rt, 1, w, h, 3, std::make_shared<ZEMTensor>()));
  EXPECT_EQ(ZEM_OK, buff.SyncFromCustomBuff(ZEM_UINT8_NV12, frame.data()));
  // The texture is read and written as plain bytes, four to a pixel, so the formulas stand exactly
  // where the layer would and both conversions add the same rounding to either side.
  const Frame graded = formulas.OnPicture({buff.texture()->view().data, w, h, 4});
  device.rt->immediate_context()->UpdateSubresource(buff.texture(), graded.data());
  EXPECT_EQ(ZEM_OK, buff.SyncToCustomBuff(ZEM_UINT8_NV12, frame.data()));
  return frame;
}

TEST(ColourTables, FollowTheirFormulasAtEachLevelAndSize) {
  const Frame bent = ColourTable([](double r, double g, double b) {
    // Each channel is bent in its own way and two of them depend on others, so swapped channels or
    // axes don't go unnoticed.
    return std::array{std::sqrt(r), g * (1 - b / 2), std::abs(b - r * g)};
  });
  // The offset of 5000 is a multiple of four, so the 25 entries begin at a whole one.
  const Frame small(bent.begin() + 5000, bent.begin() + 5000 + 4 * 5 * 5), one = {9, 99, 199, 255};
  const struct {
    const Frame& table;
    int size;
    ZEMRunningMode_ mode;
  } tables[] = {{bent, 512, kModes[0]}, {small, 5, kModes[1]}, {one, 1, kModes[0]}};
  const Device device(3);
  for (const auto& [table, size, mode] : tables) {
    for (const auto& [beauty, whitening] : {std::pair{10, 70}, {80, 0}, {250, 100}}) {
      const Formulas formulas(table, size, beauty, whitening);
      for (const std::string type : {"Lut", "Lutu8"}) {
        // The net goes from engine to engine, which it wouldn't after a Config. The largest frame
        // is dealt to the threads.
        for (const auto& [w, h] : {std::pair{2, 2}, {134, size > 5 ? 62 : 4}, {134, 6}}) {
          SCOPED_TRACE(testing::Message()
                       << type << ", table " << size << ", beauty " << beauty << ", width " << w);
          Grader grader(device.ctx, type, w, h, table, mode,
                        std::to_string(beauty) + " " + std::to_string(whitening));
          const Frame frame = Nv12(w, h);
          // Lutu8 works on the bytes of the frame, so its formulas need no way through a texture.
          ExpectWithinOne(type == "Lut" ? ThroughTexture(device, formulas, frame, w, h)
                                        : formulas.OnFrame(frame, w, h),
                          grader.Run(frame));
        }
      }
    }
  }
}

TEST(ColourTables, AnIdentityTableChangesNothing) {
  for (const ZEMRunningMode_ mode : kModes) {
    const Context ctx = Context::For(mode);
    for (const std::string type : {"Lut", "Lutu8"}) {
      for (const int side : {10, 64}) {
        Grader grader(ctx, type, side, side, Identity(), mode);
        grader.SetLevels(0, 0);
        const Frame plain = grader.Run(Nv12(side, side));
        // Only the whitening changes between the two runs. What the table gives at 100 must then
        // be what the layer gives without it, but for one step of rounding.
        grader.SetLevels(0, 100);
        const Frame mapped = grader.Run(Nv12(side, side));
        for (size_t i = 0; i < plain.size(); ++i) ASSERT_NEAR(plain[i], mapped[i], 1) << type << i;
      }
    }
  }
}

TEST(ColourTables, GiveTheSameBytesWithoutAvx2OnOneThread) {
  for (const std::string type : {"Lut", "Lutu8"}) {
    const Device three(3), one;
    Grader wide(three.ctx, type, 134, 62), narrow(one.ctx, type, 134, 62);
    wide.SetLevels(60, 50);
    narrow.SetLevels(60, 50);
    const Frame expected = wide.Run(Nv12(134, 62));
    // This comes after the wide run, which may still use AVX. The results must be equal to the
    // byte, not just within one.
    const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
    EXPECT_EQ(expected, narrow.Run(Nv12(134, 62))) << type;
  }
}

TEST(ColourTables, Refusals) {
  const Frame frame = Nv12(4, 4), table(16, 7);
  for (const std::string type : {"Lut", "Lutu8"}) {
    SCOPED_TRACE(type);
    for (const TestedMode& tested : TestedModes()) {
      // Modes the machine lacks would be refused for another reason, and the two of kModes are
      // meant to work.
      if (!tested.IsSupported() || std::ranges::count(kModes, tested.mode) > 0) continue;
      EXPECT_EQ(ZEM_NOT_SUPPORTED,
                TryLayer({type, "0 0 1", {Noise(1, 6, 2, 2)}, {}, Word(0)}, tested.mode))
          << tested.mode;
    }
    const Device device;
    EXPECT_EQ(ZEM_FAILED, Grader(device.ctx, type, 4, 4, {}).Try(frame));
    const LogLines log;
    // The call fails only while the engine is created. The first run then reports the lost table,
    // and the second one succeeds because the table has been uploaded again.
    std::optional<FailingCall> failing(type == "Lut" ? "CreateTexture3D" : "CreateTexture2D");
    Grader grader(device.ctx, type, 4, 4, table);
    failing.reset();
    EXPECT_EQ(ZEM_FAILED, grader.Try(frame));
    EXPECT_TRUE(
        log.Has(type == "Lut" ? "CreateRGBATexture failed:2x2x4" : "CreateTexture2D Failed"));
    EXPECT_EQ(ZEM_OK, grader.Try(frame));
  }
}

TEST(Lutu8, TakesSixBytesForEachPosition) {
  const Device device;
  const Frame table(16, 7);
  EXPECT_EQ(ZEM_FAILED,
            Grader(device.ctx, "Lutu8", {1, 5, 1, 1, {}}, table, kModes[0]).Try(Frame(5)));
  // The seventh channel comes back as 0, neither the 55 of the input nor the 0xAB of the untouched
  // output. With both levels at 0 the table of sevens changes no colour.
  EXPECT_EQ((Frame{90, 90, 90, 90, 120, 140, 0}),
            Grader(device.ctx, "Lutu8", {1, 7, 1, 1, {}}, table, kModes[0])
                .Run({90, 90, 90, 90, 120, 140, 55}));
}

TEST(Lutu8, AnswersEachFailureOfTheDeviceAndGivesUpForOneStream) {
  const Frame frame = Nv12(4, 4), table(16, 7);
  const struct {
    // So many calls of that name go through before one fails, which picks the object or the step
    // that is hit.
    const char* call;
    int spared, code;
    const char* line;
  } rows[] = {
      {"CreateTexture2D", 1, 1, "generate_d3d_data Failed"},
      {"CreateUnorderedAccessView", 0, 1, "CreateShaderResourceView Failed"},
      {"CreateBuffer", 1, 1, "CreateBuffer Failed"},
      {"CreateBuffer", 2, 1, "CreateConstantBuffer Failed"},
      {"CreateComputeShader", 0, 18, "load shader failed"},
      {"Map", 0, 2, "update_input Failed"},
  };
  for (const auto& [call, spared, code, line] : rows) {
    // A new device for each row, so that nothing made for an earlier row is there to be reused.
    const Device device;
    Grader grader(device.ctx, "Lutu8", 4, 4, table);
    const LogLines log;
    {
      const FailingCall failing(call, spared);
      EXPECT_EQ(code, grader.Try(frame)) << line;
    }
    EXPECT_TRUE(log.Has(line)) << line;
    EXPECT_EQ(0, grader.Try(frame)) << line;
  }

  const Device device;
  Grader grader(device.ctx, "Lutu8", 4, 4, table);
  const auto fail = [&](int times, int spared, int code) {
    for (int i = 0; i < times; ++i) {
      const FailingCall failing("Map", spared);
      EXPECT_EQ(code, grader.Try(frame));
    }
  };
  EXPECT_EQ(0, grader.Try(frame));
  // Ten failures are still answered one by one, and the success after them doesn't set the count
  // back. The eleventh makes the layer give up: the next run gives 1 although nothing fails any
  // more, until the cache is cleared.
  fail(10, 0, 2);
  fail(1, 2, 8);  // the way back isn't counted
  EXPECT_EQ(0, grader.Try(frame));
  fail(1, 0, 2);
  EXPECT_EQ(1, grader.Try(frame));
  EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(grader.handle()));
  EXPECT_EQ(0, grader.Try(frame));
}

TEST(Powers, HaveTheirDigits) {
  // From 2^-60 to 2^40 the results are ordinary floats, without overflow or denormals. The first
  // two checks are of relative errors, the third of an absolute one.
  for (float x = -60; x < 40; x += 0.0137f) {
    ASSERT_NEAR(1, Exp2(x) / std::exp2(double{x}), 1e-5) << x;
    ASSERT_NEAR(1, Exp2<true>(x) / std::exp2(double{x}), 1.1e-4) << x;
    ASSERT_NEAR(x, Log2(std::exp2(x)), 1e-5);
  }
}

}  // namespace
}  // namespace zem::test
