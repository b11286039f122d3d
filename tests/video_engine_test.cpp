/*
 * Drives the denoise and low light engines through their C functions and checks return codes,
 * pixels, log lines and usage reports against known values. An EngineHandle from Denoiser or
 * Brightener ends its engine when it goes, so an unnamed handle means an engine that is gone at
 * the end of its statement. Complex makes contexts with a looper side and an optional direct side,
 * and the looper's reports may come on another thread. Receivers of reports are plain functions
 * without captures, so the tests share state with them through statics. A report is sent when an
 * engine ends or can't be made, so ExpectOne has to come after that.
 */
#include <atomic>
#include <climits>
#include <map>
#include <thread>
#include <utility>

#include <gtest/gtest.h>

#include "tests/device_support.h"
#include "tests/test_support.h"
#include "tests/video_support.h"
#include "zem/config/tea.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"
#include "zem/effects/zemdatareport.h"
#include "zem/effects/zemvideodenoise_engine.h"
#include "zem/engine/zemcontext.h"

// The C functions of the video engines on each kind of context, and their usage reports.
namespace zem::test {
namespace {

// Put into an out parameter before a call, to tell a parameter left alone from one set to null. It
// is compared but never dereferenced.
void* const kUnwritten = reinterpret_cast<void*>(0x5a5a);
constexpr ZEMRunningMode_ kPlain = ZEMRUNNINGMODE_C;
constexpr ZEMRunningMode_ kDevice = ZEMRUNNINGMODE_D3D_FP32;

ZEMInitParam_* CpuParam() {
  ZEMInitParam_* param = nullptr;
  ZEMGetInitParam4CPU(1, &param);
  return param;
}

// A null direct gives a context with the looper's side alone.
Context Complex(ZEMInitParam_* looper, ZEMInitParam_* direct) {
  void* ctx = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMInitializeComplex(looper, direct, &ctx));
  return Context(ctx);
}

Context Scheduler() {
  ZEMInitParam_* param = CpuParam();
  void* ctx = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMInitializeWithScheduler(&param, 1, &ctx));
  return Context(ctx);
}

TEST(VideoEngineThread, CreationOnEachKindOfContext) {
  const Context plain, scheduler = Scheduler(), both = Complex(CpuParam(), CpuParam()),
                       looper_only = Complex(CpuParam(), nullptr);
  void* const contexts[] = {plain.handle(), scheduler.handle(), both.handle(),
                            looper_only.handle()};
  const struct {
    const char* name;
    ZEMErrorCode_ (*create)(void* ctx, int width, int height, void** engine);
    // The code expected on each entry of contexts, in that order: plain, scheduler, both sides,
    // looper only. On the last one the denoiser is refused in plain mode with 18, but can be made
    // in the device's mode or with the function for two sides.
    int codes[4];
  } cases[] = {
      {"denoise",
       [](void* c, int w, int h, void** e) {
         return ZEMVideoDenoiseEngineCreate(c, w, h, 1, kPlain, false, e);
       },
       {0, 18, 0, 18}},
      {"denoise, a device's mode",
       [](void* c, int w, int h, void** e) {
         return ZEMVideoDenoiseEngineCreate(c, w, h, 1, kDevice, true, e);
       },
       {0, 18, 0, 0}},
      {"denoise, two sides",
       [](void* c, int w, int h, void** e) {
         return ZEMVideoDenoiseEngineComplexCreate(c, w, h, 1, kPlain, kPlain, false, false, e);
       },
       {18, 18, 0, 0}},
      {"low light",
       [](void* c, int w, int h, void** e) {
         return ZEMLowlightEngineCreate(c, w, h, 0, 0, kDevice, e);
       },
       {0, 18, 0, 18}},
  };
  for (const auto& c : cases) {
    for (int i = 0; i < 4; ++i) {
      SCOPED_TRACE(testing::Message() << c.name << " on context " << i);
      void* engine = kUnwritten;
      EXPECT_EQ(2, c.create(nullptr, 8, 8, &engine));
      EXPECT_EQ(2, c.create(contexts[i], 8, 8, nullptr));
      // Besides zero and negative sides these are sizes whose products leave 32 bits: 65536 *
      // 65536 is 2^32, which wraps to 0, and 1431655765 fits an int but three times it does not.
      for (const auto& [width, height] : {std::pair{0, 8},
                                          {8, 0},
                                          {-8, -8},
                                          {1431655765, 1},
                                          {65536, 65536},
                                          {INT_MAX, INT_MAX}}) {
        EXPECT_EQ(2, c.create(contexts[i], width, height, &engine)) << width << "x" << height;
      }
      EXPECT_EQ(kUnwritten, engine);
      EXPECT_EQ(c.codes[i], c.create(contexts[i], 8, 8, &engine));
      if (c.codes[i] == 0) {
        // The low light engine of the last case ends through the denoiser's function too, and that
        // has to succeed.
        EXPECT_EQ(0, ZEMVideoDenoiseEngineDestroy(engine));
      } else {
        EXPECT_EQ(kUnwritten, engine);
      }
    }
  }
}

TEST(VideoEngineThread, CallsOnPlainAndComplexContexts) {
  const Context plain, complex = Complex(CpuParam(), CpuParam());
  for (const Context* ctx : {&plain, &complex}) {
    const EngineHandle denoiser = Denoiser(*ctx, 5, 3, kDefaultFp32, false);
    const EngineHandle brightener = Brightener(*ctx, 5, 3, kDefaultFp32);
    Frame frame(15, 60);
    float strength = 1;
    uint8_t flag = 7;
    void* inputs[] = {frame.data(), &strength};
    void* outputs[] = {nullptr, &flag};
    void* no_frame[] = {nullptr, &strength};
    // Used on both sides: as inputs it lacks the strength, as outputs it lacks the flag.
    void* no_second[] = {frame.data(), nullptr};
    EXPECT_EQ(2, ZEMVideoDenoiseDoProcessInplace(denoiser.get(), nullptr));
    EXPECT_EQ(2, ZEMVideoDenoiseDoProcessInplace(denoiser.get(), no_frame));
    for (const auto process : {ZEMLowlightEngineDoProcess, ZEMModelEngineDoProcess}) {
      EXPECT_EQ(2, process(brightener.get(), nullptr, outputs));
      EXPECT_EQ(2, process(brightener.get(), inputs, nullptr));
      EXPECT_EQ(2, process(brightener.get(), no_frame, outputs));
      EXPECT_EQ(2, process(brightener.get(), no_second, outputs));
      EXPECT_EQ(2, process(brightener.get(), inputs, no_second));
      EXPECT_EQ(3, process(denoiser.get(), inputs, outputs));
    }
    // The two kinds are not symmetric: a brightener accepts the denoiser's call and leaves the
    // frame as it is, while a denoiser answers the brightener's calls with 3.
    EXPECT_EQ(0, ZEMVideoDenoiseDoProcessInplace(brightener.get(), inputs));
    EXPECT_EQ(3, ZEMModelEngineConfig(denoiser.get(), "", ""));
    EXPECT_EQ(0, ZEMModelEngineConfig(brightener.get(), "", ""));
    EXPECT_EQ(Frame(15, 60), frame);
    EXPECT_EQ(7, flag);

    const auto size_of = [](const EngineHandle& engine) {
      ZEMBlobDimension_ size{};
      EXPECT_EQ(0, ZEMModelEngineGetBlobDimension(engine.get(), nullptr, &size));
      return std::vector{size.n, size.c, size.h, size.w};
    };
    // The denoiser gives one row instead of height and width; 22 is 5 * 3 * 3 / 2 rounded down.
    EXPECT_EQ((std::vector{1, 1, 1, 22}), size_of(denoiser));
    EXPECT_EQ((std::vector{1, 1, 3, 5}), size_of(brightener));
    // Pixel 7 is the middle one, so it has all four neighbours. For the denoiser's first frame d
    // is -60, p is 0.15 * 3600 = 540 and the gain 540 / 541, which gives 59.9998, cut to 59.
    // Denoised works on a copy, so the brightener still gets 60s.
    EXPECT_EQ(59, Denoised(denoiser, frame)[7]);
    EXPECT_EQ(104, Brightened(brightener, frame)[7]);
  }
}

TEST(VideoEngine, RefusesWhatIsNoLiveEngine) {
  const Context ctx;
  // The unnamed handle ends its engine at the semicolon, so this address is stale on purpose. The
  // loop adds a live handle that is no engine, and null, for which only the destroy functions
  // answer 2 instead of 14.
  void* const destroyed = Denoiser(ctx, 4, 4, kPlain, false).get();
  for (void* handle : {destroyed, ctx.handle(), static_cast<void*>(nullptr)}) {
    EXPECT_EQ(14, ZEMVideoDenoiseDoProcessInplace(handle, nullptr));
    EXPECT_EQ(14, ZEMLowlightEngineDoProcess(handle, nullptr, nullptr));
    EXPECT_EQ(handle ? 14 : 2, ZEMVideoDenoiseEngineDestroy(handle));
    EXPECT_EQ(handle ? 14 : 2, ZEMLowlightEngineDestroy(handle));
  }
}

TEST(VideoEngine, ModesWithoutCodeOfTheirOwnRunPlain) {
  const Context ctx;
  const auto check = [&](int mode, int runs_as) {
    const LogLines log;
    Denoiser(ctx, 4, 4, static_cast<ZEMRunningMode_>(mode), false);
    Brightener(ctx, 4, 4, static_cast<ZEMRunningMode_>(mode));
    const std::string said = " running_mode [" + std::to_string(runs_as) + "]";
    EXPECT_TRUE(log.Has("VideoDenoise" + said) && log.Has("LowLight" + said)) << mode;
  };
  // These two modes take AVX where the processor has it. While RuledOut is in scope below they
  // must fall back to plain code, as the other modes do anyway.
  for (const int mode : {-1, 2}) check(mode, UseAvx2() ? 2 : 0);
  for (const int mode : {0, -2, 12, 13, 45, 999}) check(mode, 0);
  const RuledOut plain({ZEMRUNNINGMODE_AVX});
  for (const int mode : {-1, 2}) check(mode, 0);
}

TEST(VideoEngineThread, TheWarmUpFrameLeavesNoTrace) {
  const Context ctx = Complex(CpuParam(), nullptr);
  for (const bool v2 : {false, true}) {
    const EngineHandle engine = Denoiser(ctx, 8, 8, kDevice, v2);
    Frame frame(64);
    for (int i = 0; i < 64; ++i) frame[i] = i / 4;  // bright pixels would hide a black frame
    const Frame out = Denoised(engine, frame);
    // These formulas start with all their state at zero, so anything that an earlier frame had
    // left in the engine would change the result.
    DenoiseFormulas(8, 8, v2).Process(frame);
    EXPECT_EQ(frame, out);
  }
}

TEST(VideoEngineThread, ALooperSideWithoutItsDevice) {
  ZEMInitParam_* device = nullptr;
  ZEMGetInitParam4D3D(1, 0, &device);
  const Context ctx = Complex(device, CpuParam());
  Frame frame(64, 100);
  void* frames[] = {frame.data()};
  // Creation succeeds although the device is missing; the error comes only with the first frame.
  EXPECT_EQ(18, ZEMVideoDenoiseDoProcessInplace(Denoiser(ctx, 8, 8, kDevice, false).get(), frames));

  void* made = nullptr;
  ASSERT_EQ(0, ZEMVideoDenoiseEngineComplexCreate(ctx.handle(), 8, 8, 1, kDevice, kPlain, false,
                                                  true, &made));
  // With a plain direct side the same looper serves frames. As in a first frame of 60s, the
  // estimate ends just below the input and is cut, here from 100 to 99.
  EXPECT_EQ(Frame(64, 99), Denoised({made, ZEMVideoDenoiseEngineDestroy}, frame));
}

TEST(VideoEngineThread, TheDeviceServesAComplexContextUntilItFails) {
  const KVConfig key("enable_software_device", "1");
  ZEMInitParam_* device = nullptr;
  ZEMGetInitParam4D3D(2, 0, &device);
  const Context ctx = Complex(device, CpuParam());
  void* made = nullptr;
  ASSERT_EQ(0, ZEMVideoDenoiseEngineComplexCreate(ctx.handle(), 33, 35, 1, kDevice, kPlain, false,
                                                  true, &made));
  const EngineHandle engine = {made, ZEMVideoDenoiseEngineDestroy};
  std::mt19937 random;
  const auto next = [&] { return NoisyFrame(33, 35, 3, random, [](int x, int) { return x; }); };
  BilateralDenoiseFormulas<double> formulas(33, 35);
  for (int i = 0; i < 3; ++i) {
    Frame frame = next();
    const Frame out = Denoised(engine, frame);
    formulas.Process(frame);
    ExpectWithinOne(frame, out);
  }
  // From here on the device's Map call fails. The frame must still succeed, and it equals the
  // first frame of fresh plain formulas: the direct side takes over without the device's history.
  const FailingCall failing("Map");
  Frame frame = next();
  const Frame out = Denoised(engine, frame);
  DenoiseFormulas(33, 35, false).Process(frame);
  EXPECT_EQ(frame, out);
}

// ---- usage reports

// On the looper's own thread an engine ends ahead of what it still has to do there.
TEST(VideoEngineThread, AReceiverOfReportsMayMakeAndEndEngines) {
  static const auto make = [](void* ctx, bool synchronous) {
    void* made = nullptr;
    EXPECT_EQ(0, ZEMVideoDenoiseEngineComplexCreate(ctx, 8, 8, 1, kPlain, kPlain, false,
                                                    synchronous, &made));
    return EngineHandle(made, ZEMVideoDenoiseEngineDestroy);
  };
  // The receiver can't capture, so it reads these. They are set anew below because statics outlive
  // one run of the test.
  static void* handle;
  static std::thread::id host;
  static int left;
  const Context ctx = Complex(CpuParam(), CpuParam());
  handle = ctx.handle();
  host = std::this_thread::get_id();
  left = 20;
  ASSERT_EQ(0, ZEMSetReportSvr(handle, "", "table", "sixteen_letters!", "", ""));
  ASSERT_EQ(0, ZEMSetCustomReport(handle, [](const char*, unsigned char*, int) {
              // The thread is checked first, so calls on the host's thread leave the count alone.
              // Elsewhere each report makes and ends another engine, whose own report continues
              // the chain until 20 have been made.
              if (std::this_thread::get_id() == host || left-- <= 0) return;
              ZEMModelEngineClearCalcCache(make(handle, false).get());
            }));
  make(handle, true);
  EXPECT_LE(left, 0);
}

// The looper's side can't serve so wide a frame. Its report comes while it still starts.
TEST(VideoEngineThread, AReceiverOfReportsMayEndTheEngineThatFailed) {
  static std::atomic<void*> engine;
  static bool ends;
  engine = nullptr;
  ends = false;
  const KVConfig key("enable_software_device", "1");
  ZEMInitParam_* device = nullptr;
  ZEMGetInitParam4D3D(1, 0, &device);
  const Context ctx = Complex(device, CpuParam());
  ASSERT_EQ(0, ZEMSetReportSvr(ctx.handle(), "", "table", "sixteen_letters!", "", ""));
  ASSERT_EQ(0, ZEMSetCustomReport(ctx.handle(), [](const char*, unsigned char*, int) {
              if (std::exchange(ends, true)) return;  // the direct side reports too
              // The report can come before the create function has returned the handle, so the
              // receiver waits until the test has stored it. ends is set before that, so a second
              // report returns at once and doesn't wait for an engine that is gone.
              engine.wait(nullptr);
              EXPECT_EQ(0, ZEMVideoDenoiseEngineDestroy(engine));
              engine = nullptr;
              engine.notify_all();
            }));
  void* made = nullptr;
  ASSERT_EQ(0, ZEMVideoDenoiseEngineComplexCreate(ctx.handle(), 4'000'000, 1, 1, kDevice, kPlain,
                                                  false, false, &made));
  engine = made;
  engine.notify_all();
  // Holds the context alive until the receiver has ended the engine and put null in place of the
  // handle.
  engine.wait(made);
}

// Catches the encrypted reports of one context and keeps them as maps of their pairs. The list is
// static because Receive is a plain function, so SetUp has to empty it for each test.
class UsageReport : public testing::Test {
 protected:
  using Pairs = std::map<std::string, std::string>;
  static constexpr char kKey[] = "sixteen_letters!";

  void SetUp() override {
    received.clear();
    Listen("first");
  }

  void Listen(const char* appid) {
    ASSERT_EQ(0, ZEMSetReportSvr(ctx.handle(), "", "table", kKey, appid, "4711"));
    ASSERT_EQ(0, ZEMSetCustomReport(ctx.handle(), Receive));
  }

  static void Receive(const char*, unsigned char* data, int size) {
    Frame plain(size);
    int64_t length = size;
    ASSERT_TRUE(
        teaDecrypt(data, size, plain.data(), &length, reinterpret_cast<const uint8_t*>(kKey)));
    Pairs& pairs = received.emplace_back();
    for (const std::string& pair : SplitToVector({plain.begin(), plain.begin() + length}, '&')) {
      // Splits at the first '=' only, so a value may contain more of them. A piece without one
      // becomes both key and value, because npos + 1 is 0. A repeated key would overwrite the
      // earlier pair and show in the count of 21.
      pairs[pair.substr(0, pair.find('='))] = pair.substr(pair.find('=') + 1);
    }
  }

  // The one report that has arrived is whole and has these pairs.
  static void ExpectOne(const Pairs& expected) {
    ASSERT_EQ(1u, received.size());
    EXPECT_EQ(21u, received[0].size());
    for (const auto& [key, value] : expected) EXPECT_EQ(value, received[0].at(key)) << key;
    // The times can't be known beforehand, so they only have to lie near the present.
    for (const char* key : {"model_load_time", "model_unload_time"}) {
      EXPECT_NEAR(GetGmtTimeStamp(), std::stoll(received[0].at(key)), 600);
    }
    received.clear();
  }

  static inline std::vector<Pairs> received;
  const Context ctx{2};
};

TEST_F(UsageReport, ComesWhenTheEngineGoes) {
  EngineHandle engine = Denoiser(ctx, 6, 4, kDefaultFp32, true);
  Denoised(engine, Frame(24));
  Denoised(engine, Frame(24));
  // A refused call must not count: the report below still says 2.
  EXPECT_EQ(2, ZEMVideoDenoiseDoProcessInplace(engine.get(), nullptr));
  EXPECT_TRUE(received.empty());
  engine.reset();
  // The report writes the width before the height, unlike ZEMModelEngineGetBlobDimension, which
  // has fields for both.
  ExpectOne({{"appid", "first"},
             {"uin", "4711"},
             {"reserver00", ZEMGetVersion()},
             {"reserver01", "0"},
             {"reserver05", "0"},
             {"openmp_thread_cnt", "2"},
             {"model_load_err_code", "0"},
             {"running_mode", UseAvx2() ? "2" : "0"},
             {"model_name", "VideoDenoise"},
             {"input_size", "1x1x6x4"},
             {"forward_count", "2"}});

  // Both the engine and its handle are gone at the semicolon, so the report is already there. It
  // gives the mode as 12, although the log in the test of modes shows that 12 runs as 0.
  Brightened(Brightener(ctx, 6, 4, kDevice), Frame(24));
  ExpectOne({{"model_name", "zemlowlight"},
             {"input_size", "1x1x6x4"},
             {"running_mode", "12"},
             {"reserver01", ""},
             {"forward_count", "1"}});

  void* none = nullptr;
  // A creation that fails reports as well, with its error code. With no calls the average is 0.
  EXPECT_EQ(2, ZEMLowlightEngineCreate(ctx.handle(), -6, 4, 0, 0, kPlain, &none));
  ExpectOne({{"model_load_err_code", "2"}, {"forward_count", "0"}, {"average_forward_time", "0"}});
}

TEST_F(UsageReport, AveragesTheCalls) {
  ZEMVideoDenoiseEngine engine(static_cast<ZEMContextInterface*>(ctx.handle()), 4, 4, 1, kPlain,
                               false);
  ZEMVideoDenoiseDataReport report(&engine);
  report.ReportModelLoad(0);
  // The sum is 601, and a third of it is 200 after rounding down. The times are fed in by hand
  // because those of real frames vary.
  for (const int microseconds : {100, 200, 301}) report.RecordForward(microseconds);
  report.Finish();
  report.Finish();  // sends nothing more
  ExpectOne({{"forward_count", "3"}, {"average_forward_time", "200"}});
}

TEST_F(UsageReport, OfAnEarlierReporterStaysOutOfTheNextOnes) {
  EngineHandle earlier = Denoiser(ctx, 4, 4, kPlain, false);
  // Replaces the reporter while the earlier engine still lives. That engine's report must not
  // reach the new one, nor may its frame count for the later engine.
  Listen("second");
  EngineHandle later = Brightener(ctx, 6, 4, kPlain);
  Denoised(earlier, Frame(16));
  earlier.reset();
  EXPECT_TRUE(received.empty());
  later.reset();
  ExpectOne({{"appid", "second"}, {"model_name", "zemlowlight"}, {"forward_count", "0"}});
}

}  // namespace
}  // namespace zem::test
