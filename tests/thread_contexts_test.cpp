/*
 * Sends one-layer nets through contexts that hand requests to other threads: complex contexts,
 * with a looper side and a direct side, and scheduler contexts, with several workers. The test
 * layers write down who ran them, their setting and their run count, and the tests compare those
 * three numbers with what the chosen thread must have said. A request that fails gives an empty
 * answer instead. The run counts carry over from one request to the next, so the order of the
 * calls inside a test is part of what it expects. The last tests follow who owns parameters and
 * models after a call that worked or was refused.
 */
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <future>
#include <mutex>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>

#include "net/layer_table.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/engine/zemcontext_complex.h"
#include "zem/engine/zemlowlightenginecomplex.h"
#include "zem/engine/zemscheduler.h"
#include "zem/engine/zemvideodenoiseenginecomplex.h"
#include "zem/layers/cpu/zempointwise.h"

// Contexts of several threads. Their looper sides are CPU contexts too, so that no device is
// needed.
namespace zem::test {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

// Put into an output pointer before a call, it tells "set to null" from "not touched", which a
// null start value couldn't.
void* const kUnwritten = reinterpret_cast<void*>(0x5a5a);
// Taken while the globals are initialized, which is on the thread that later runs the tests. Each
// witness compares itself with it.
const std::thread::id g_tests_thread = std::this_thread::get_id();

// Tells who ran it: off the tests' thread or on it, the number that Config gave it, and how often
// it ran in this stream. Off the tests' thread it fails a negative input.
class WitnessLayer : public ZEMPointwiseLayer {
 public:
  // atoi gives 0 for text that isn't a number, the same as a layer that was never configured, so
  // the tests send "7".
  ZEMErrorCode_ Config(const char* text) override {
    setting_ = std::atoi(text);
    return ZEM_OK;
  }
  // The next successful run says 1 again, which is how the tests see that a clearing reached this
  // very layer object.
  ZEMErrorCode_ ClearCalcCache() override {
    runs_ = 0;
    return ZEM_OK;
  }

 protected:
  LogPlace log_place() const override { return "test"; }
  // Writes three values, so the input must be at least three wide. The throw comes before the
  // count goes up, so a refused request leaves runs_ as it was.
  void Row(const float* in, float* out, int, int) const override {
    const bool elsewhere = std::this_thread::get_id() != g_tests_thread;
    if (elsewhere && in[0] < 0) throw std::runtime_error("not here");
    out[0] = elsewhere;
    out[1] = setting_;
    out[2] = ++runs_;
  }

 private:
  int setting_ = 0;
  // Mutable because Row is const. Each side or worker has a layer object of its own and so a count
  // of its own: two workers that serve one request each both say 1.
  mutable int runs_ = 0;
};

// Comes back when a second thread is in such a layer too, with the number that Config gave it.
class PairLayer : public WitnessLayer {
 protected:
  // The statics are shared by all objects of the layer, since the two threads that meet here run
  // different ones. The witness's part runs before the lock, as it touches only its own object.
  void Row(const float* in, float* out, int width, int channel) const override {
    static std::mutex mutex;
    static std::condition_variable arrived;
    static int count = 0;
    WitnessLayer::Row(in, out, width, channel);
    std::unique_lock lock(mutex);
    // Calls 0 and 1 make pair 0, calls 2 and 3 pair 1. Call 0 waits until count is 2, as 2 / 2 >
    // 0; call 1 brings it there and passes at once.
    const int pair = count++ / 2;
    arrived.notify_all();
    // A partner that never comes turns the setting into -1 after a minute, so the test fails on
    // its numbers and doesn't hang.
    if (!arrived.wait_for(lock, seconds(60), [&] { return count / 2 > pair; })) out[1] = -1;
  }
};

// Every second one fails to load.
class EverySecondFailsLayer : public WitnessLayer {
 public:
  // The count runs over all objects in the process: the first load works, the second fails, a
  // third would work again. A test that uses it must load an even number of them, or the next one
  // starts with a failure.
  ZEMErrorCode_ LoadParam(std::list<std::string>& tokens, bool inlined) override {
    static int count = 0;
    return count++ % 2 == 0 ? ZEMLayer::LoadParam(tokens, inlined) : ZEM_PARAM_FAILED;
  }
};

// Tells how its thread calculates, and how the one did that loaded it.
class ArithmeticLayer : public WitnessLayer {
 protected:
  // The settings fit into 16 bits, and a float holds whole numbers of that size exactly, so the
  // tests may compare them with ==.
  void Row(const float*, float* out, int, int) const override {
    out[0] = ArithmeticSettings();
    out[1] = loader_;
  }

 private:
  // Initialized with the object, so it keeps the settings of the thread that made the layer, at
  // that moment.
  const unsigned loader_ = ArithmeticSettings();
};

// Runs before main, so the types are known by name before a test builds a net with them.
const bool g_registered = [] {
  ZEMLayerRegistry* const registry = ZEMLayerRegistry::ShareRegistry();
  registry->RegisterLayer(ZEMRUNNINGMODE_C, "TestWitness", MakeLayer<WitnessLayer>);
  registry->RegisterLayer(ZEMRUNNINGMODE_C, "TestPair", MakeLayer<PairLayer>);
  registry->RegisterLayer(ZEMRUNNINGMODE_C, "TestArithmetic", MakeLayer<ArithmeticLayer>);
  registry->RegisterLayer(ZEMRUNNINGMODE_C, "TestEverySecondFails",
                          MakeLayer<EverySecondFailsLayer>);
  return true;
}();

// For "TestWitness" the second line is "TestWitness layer 1 1 data out": one input, one output,
// and "layer" as the name by which ZEMModelEngineConfig finds it.
Net NetOfOne(const std::string& type) {
  return {"Input in 0 1 data\n" + type + " layer 1 1 data out", {"data"}, {"out"}};
}

// Three values wide, for the three that a witness writes.
const Blob kRequest{1, 1, 1, 3, {0, 0, 0}};

// What a witness says; empty when the request failed.
std::vector<float> Ask(Engine& engine, float first = 0) {
  // A negative first value makes a witness refuse the request, unless it runs on the tests'
  // thread.
  std::vector<Blob> outputs;
  const ZEMErrorCode_ code = engine.Run({{1, 1, 1, 3, {first, 0, 0}}}, outputs);
  return code == ZEM_OK ? outputs[0].values : std::vector<float>();
}

// This is a full run and counts like one: an Ask after an Ask and a CodeOf on the same side says
// 3.
ZEMErrorCode_ CodeOf(Engine& engine) {
  std::vector<Blob> outputs;
  return engine.Run({kRequest}, outputs);
}

// Other types, such as kNone, give null, which stands for a side that isn't there. A context that
// starts takes the parameter over; after a refused start it is still the caller's to free.
ZEMInitParam_* InitParam(int32_t type, int32_t thread_count = 1) {
  ZEMInitParam_* param = nullptr;
  if (type == kInitCpu) ZEMGetInitParam4CPU(thread_count, &param);
  if (type == kInitD3D) ZEMGetInitParam4D3D(thread_count, 0, &param);
  return param;
}
constexpr int32_t kNone = -1;  // no parameter

// EXPECT and not ASSERT, because gtest's ASSERT can only be used in functions that return void.
// After a failure the test goes on with what ctx holds.
void* ComplexContext(int32_t looper_type, int32_t direct_type) {
  void* ctx = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMInitializeComplex(InitParam(looper_type), InitParam(direct_type), &ctx));
  return ctx;
}

// Zero workers are allowed, and the call is still expected to succeed; WithoutWorkers builds on
// that.
void* SchedulerContext(uint32_t workers) {
  std::vector<ZEMInitParam_*> params;
  for (uint32_t i = 0; i < workers; ++i) params.push_back(InitParam(kInitCpu));
  void* ctx = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMInitializeWithScheduler(params.data(), workers, &ctx));
  return ctx;
}

// A side that is switched off gets a null parameter. Both EngineParams end when this returns, even
// if synchronous is false and the looper side is still starting, so a late start can't lean on
// these two objects.
void* ComplexEngine(const Context& ctx, const Net& net, bool on_looper, bool on_direct,
                    bool synchronous) {
  EngineParam looper(net, {kRequest});
  EngineParam direct(net, {kRequest});
  void* engine = nullptr;
  EXPECT_EQ(ZEM_OK,
            ZEMModelEngineComplexCreate(ctx.handle(), on_looper ? looper.get() : nullptr,
                                        on_direct ? direct.get() : nullptr, synchronous, &engine));
  return engine;
}

// ---- complex contexts

TEST(ComplexThread, RequestsGoToASideThatWorks) {
  // The order matters: kHere is 0 and kLooper is 1, just what a witness writes as its first value
  // on the tests' thread and off it. kNobody stands for an empty answer.
  enum { kHere, kLooper, kNobody };
  const struct {
    int32_t looper_type;
    int32_t direct_type;
    bool on_looper;
    bool on_direct;
    int served_by;
    int refused_elsewhere;  // who serves a request that the looper side fails
  } rows[] = {
      {kInitCpu, kInitCpu, true, true, kLooper, kHere},
      {kInitCpu, kInitCpu, true, false, kLooper, kNobody},
      {kInitCpu, kInitCpu, false, true, kHere, kHere},
      {kInitCpu, kInitCpu, false, false, kNobody, kNobody},
      {kInitCpu, kNone, true, true, kLooper, kNobody},
      {kInitD3D, kInitCpu, true, true, kHere, kHere},
      {kInitD3D, kNone, true, true, kNobody, kNobody},
      {kNone, kInitCpu, true, true, kHere, kHere},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE("row " + std::to_string(&row - rows));
    const Context ctx(ComplexContext(row.looper_type, row.direct_type));
    const Net net = NetOfOne("TestWitness");
    Engine engine(ComplexEngine(ctx, net, row.on_looper, row.on_direct, true), net);
    // The first run of its stream, though the looper side has been warmed up.
    const auto answer = [](int side, float run) {
      // The middle value is 0 because nobody configures the layer in this test.
      return side == kNobody ? std::vector<float>() : std::vector<float>{side * 1.0f, 0, run};
    };
    EXPECT_EQ(answer(row.served_by, 1), Ask(engine));
    EXPECT_EQ(row.served_by == kNobody ? ZEM_FAILED : ZEM_OK, CodeOf(engine));
    // Ask and CodeOf were runs 1 and 2 of the side that serves. If the refused request ends there
    // too, it is run 3; if it moves from the looper to the direct side, it is that side's run 1.
    const bool same_side = row.refused_elsewhere == row.served_by;
    EXPECT_EQ(answer(row.refused_elsewhere, same_side ? 3 : 1), Ask(engine, -1));
  }
}

TEST(ComplexThread, DirectSideServesWhileTheOtherStarts) {
  // While this is on, the test counts on looper sides that aren't ready. It has to be off again
  // before the loop below, which waits for one of them.
  ZEMSetDbg4ComplexMode(true);
  const Context ctx(ComplexContext(kInitCpu, kInitCpu));
  const Net net = NetOfOne("TestWitness");
  Engine both(ComplexEngine(ctx, net, true, true, false), net);
  Engine looper_only(ComplexEngine(ctx, net, true, false, false), net);
  EXPECT_EQ((std::vector<float>{0, 0, 1}), Ask(both));
  // Without a direct side there is nobody to step in. The code differs from ZEM_FAILED, so that a
  // host can tell "not yet" from "never".
  EXPECT_EQ(ZEM_ENGINE_UNREADY, CodeOf(looper_only));
  // What both sides are told reaches the one that isn't there yet.
  EXPECT_EQ(ZEM_OK, ZEMModelEngineConfig(both.handle(), "layer", "7"));
  // The direct side has the new number at once, and this is its second run.
  EXPECT_EQ((std::vector<float>{0, 7, 2}), Ask(both));
  ZEMSetDbg4ComplexMode(false);

  while (CodeOf(looper_only) == ZEM_ENGINE_UNREADY) std::this_thread::sleep_for(milliseconds(20));
  // The loop above ended with a run that worked, so this is the second. The number is still 0, as
  // only the other engine was configured.
  EXPECT_EQ((std::vector<float>{1, 0, 2}), Ask(looper_only));
  // The looper side has taken over with a count of its own, and with the 7 that was sent before it
  // was there. It was created before looper_only, so it is expected to be ready by now.
  EXPECT_EQ((std::vector<float>{1, 7, 1}), Ask(both));
  EXPECT_EQ((std::vector<float>{1, 7, 2}), Ask(both));
  EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(both.handle()));
  EXPECT_EQ((std::vector<float>{1, 7, 1}), Ask(both));
  // The refused request shows the direct side, which had reached run 2: it says 1, so the clearing
  // reached both sides.
  EXPECT_EQ((std::vector<float>{0, 7, 1}), Ask(both, -1));
  // The null arguments don't matter here: the expected answer is that complex engines don't
  // support the call.
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            ZEMModelEngineSetDynamicBlobDimension(both.handle(), nullptr, nullptr, nullptr, 0));
}

TEST(ComplexThread, TinyNumbersAreWhatTheyAreToTheCaller) {
  // No direct side, so the complex context can only answer from its looper thread. Two workers, so
  // either may get a request.
  const Context complex(ComplexContext(kInitCpu, kNone)), scheduler(SchedulerContext(2));
  const Net net = NetOfOne("TestArithmetic");
  Engine on_looper(ComplexEngine(complex, net, true, false, true), net);
  Engine on_worker(scheduler, net, {kRequest});
  const unsigned own = ArithmeticSettings();
  // First with the flags, then without, so a serving thread must follow the caller in both
  // directions. With the processor's usual 0x1f80 the two rounds expect 0x9fc0 and 0x1f80. The
  // second round also gives this thread its own settings back.
  for (const unsigned callers : {own | kTinyNumbersAreZero, own}) {
    _mm_setcsr(callers);
    EXPECT_EQ(callers, Ask(on_looper)[0]);
    EXPECT_EQ(callers, Ask(on_worker)[0]);
  }
  // The flags are on only around the create call. The layer is loaded later, on another thread,
  // and must still see the settings of the moment of creation, which its second value tells.
  _mm_setcsr(own | kTinyNumbersAreZero);
  Engine in_background(ComplexEngine(complex, net, true, false, false), net);
  _mm_setcsr(own);
  while (CodeOf(in_background) == ZEM_ENGINE_UNREADY) std::this_thread::yield();
  EXPECT_EQ(own | kTinyNumbersAreZero, Ask(in_background)[1]);
}

// The warm-up's buffers must hold whole blocks of channels.
TEST(ComplexThread, WarmsUpWithBlockedHostData) {
  const Context ctx(ComplexContext(kInitCpu, kNone));
  // ZEM_FP32_NC4HW4 stores channels in groups of four, while the request has just one.
  for (const ZEMDataType_ type : {ZEM_FP32_NC4HW4, ZEM_UINT8_IMAGE}) {
    // Made anew for each type, which empties the lines, and before the engine, so that it hears
    // the warm-up.
    const LogLines log;
    Net net = NetOfOne("TestWitness");
    net.input_type = type;
    net.output_type = type;
    // Synchronous, so that the warm-up has been tried before the log is read.
    const Engine engine(ComplexEngine(ctx, net, true, false, true), net);
    EXPECT_FALSE(log.Has("do process failed")) << type;
  }
}

TEST(ComplexThread, EnginesOfOtherCreateCalls) {
  const Net net = NetOfOne("TestWitness");
  {
    const Context ctx(ComplexContext(kInitCpu, kNone));
    EngineParam param(net, {kRequest});
    void* engine = kUnwritten;
    // The plain create call needs the direct side, and this context has none. The pointer is set
    // to null, no longer kUnwritten.
    EXPECT_EQ(ZEM_FAILED, ZEMModelEngineCreate(ctx.handle(), param.get(), &engine));
    EXPECT_EQ(nullptr, engine);
  }
  {
    const Context ctx(ComplexContext(kInitD3D, kInitCpu));
    // A plain engine of a complex context runs on the direct side, so on the caller's thread: the
    // first value is 0.
    Engine on_cpu(ctx, net, {kRequest});
    EXPECT_EQ((std::vector<float>{0, 0, 1}), Ask(on_cpu));
    Net on_device = net;
    on_device.mode = ZEMRUNNINGMODE_D3D_FP32;
    Engine engine(ctx, on_device, {kRequest});
    // Creation works for a mode that nobody can serve here; only the request fails.
    EXPECT_EQ(ZEM_OK, engine.create_code());
    EXPECT_EQ(ZEM_FAILED, CodeOf(engine));
  }
  const Context plain;
  EngineParam param(net, {kRequest});
  // An empty model description, just to see who owns it after the refused call below.
  ASSERT_EQ(ZEM_OK, ZEMGetModelDesc(&param.get()->model_desc));
  void* engine = kUnwritten;
  EXPECT_EQ(ZEM_FAILED,
            ZEMModelEngineComplexCreate(plain.handle(), param.get(), param.get(), true, &engine));
  // Unlike the plain create call above, this refusal leaves the pointer alone. It takes the model
  // description all the same, though the same parameter was passed for both sides.
  EXPECT_EQ(kUnwritten, engine);
  EXPECT_EQ(nullptr, param.get()->model_desc);
}

TEST(ComplexThread, DefaultModeGivesDevicesACpuSide) {
  const KVConfig on("enable_default_complex_mode", "1");
  void* handle = nullptr;
  // Three threads, a number that the direct side's parameter must repeat below.
  ASSERT_EQ(ZEM_OK, ZEMInitialize(InitParam(kInitD3D, 3), &handle));
  const Context device(handle);
  auto* complex_ctx = static_cast<ZEMContextComplex*>(handle);
  // An ASSERT, since the calls below exist only for a complex context and mustn't be made on
  // another kind.
  ASSERT_EQ(ZEM_HANDLE_COMPLEX_CONTEXT, complex_ctx->GetContextType());
  const ZEMInitParam_* direct_param = complex_ctx->direct_ctx()->init_param();
  EXPECT_EQ(kInitCpu, direct_param->type);
  EXPECT_EQ(3, *static_cast<int32_t*>(direct_param->param));
  EXPECT_TRUE(complex_ctx->is_inited_for_running_mode(ZEMRUNNINGMODE_C));
  EXPECT_FALSE(complex_ctx->is_inited_for_running_mode(ZEMRUNNINGMODE_D3D_FP32));
  EXPECT_EQ(nullptr, complex_ctx->looper_ctx());  // this isn't its thread

  // The key is still on, but a CPU context stays a plain one.
  const Context cpu;
  EXPECT_EQ(ZEM_HANDLE_CONTEXT, static_cast<ZEMContextInterface*>(cpu.handle())->GetContextType());
}

TEST(ComplexThread, EffectEnginesUseTheirOwnSides) {
  const Context ctx(ComplexContext(kInitCpu, kInitCpu));
  auto* complex_ctx = static_cast<ZEMContextInterface*>(ctx.handle());
  // Both engines are declared after ctx, so they end before the context they were given.
  ZEMVideoDenoiseEngineComplex denoise(complex_ctx, 8, 8, 1, ZEMRUNNINGMODE_C, ZEMRUNNINGMODE_C,
                                       false, true, ZEMVideoDenoiseEngineComplex::kDirectOnly);
  ZEMLowlightEngineComplex lowlight(complex_ctx, 8, 8, 1, 1, ZEMRUNNINGMODE_C);
  ZEMEngine* none = nullptr;
  // The two kinds refuse the same call with different codes, and neither is expected to hand out
  // an engine.
  EXPECT_EQ(ZEM_FAILED, denoise.CreateEngine(complex_ctx, false, &none));
  EXPECT_EQ(ZEM_NO_ENGINE_PARAM, lowlight.CreateEngine(complex_ctx, false, &none));
  for (ZEMEngineComplex* engine :
       {static_cast<ZEMEngineComplex*>(&denoise), static_cast<ZEMEngineComplex*>(&lowlight)}) {
    EXPECT_EQ(ZEM_FAILED, engine->CreateEngine(nullptr, true, &none));
    for (int i = 0; i < 2; ++i) {  // an ended one may begin again
      EXPECT_EQ(ZEM_OK, engine->Initialize());
      EXPECT_EQ(ZEM_OK, engine->Uninitialize());
    }
  }
}

// ---- scheduler contexts

TEST(SchedulerThread, WorkersServeSideBySide) {
  const Context ctx(SchedulerContext(2));
  Engine engine(ctx, NetOfOne("TestPair"), {kRequest});
  ASSERT_EQ(ZEM_OK, engine.create_code());
  EXPECT_EQ(ZEM_OK, ZEMModelEngineConfig(engine.handle(), "layer", "7"));
  // The third round says 1 again because of the clearing after the second.
  for (const float run : {1, 2, 1}) {
    // Each waits for the other, so neither can be served alone.
    auto other = std::async(std::launch::async, [&] { return Ask(engine); });
    // Equal run numbers on both answers show that each worker served one request. Had one worker
    // taken both, its count would have differed between them.
    EXPECT_EQ((std::vector<float>{1, 7, run}), Ask(engine));
    EXPECT_EQ((std::vector<float>{1, 7, run}), other.get());
    // Both answers are in by now, so the clearing can't fall into a running request.
    if (run == 2) ZEMModelEngineClearCalcCache(engine.handle());
  }
}

TEST(SchedulerThread, EngineThatFailsOnOneWorker) {
  const Context ctx(SchedulerContext(3));
  const LogLines log;
  {
    const Engine engine(ctx, NetOfOne("TestEverySecondFails"), {kRequest});
    EXPECT_EQ(ZEM_PARAM_FAILED, engine.create_code());
    // Even a failed creation gives a handle, which the end of this block destroys.
    EXPECT_NE(nullptr, engine.handle());
  }
  // The first worker loads its layer, the second fails, and the third is left out: two of three
  // have nothing to destroy. Had the third tried, its load would have worked and only one line
  // would be there.
  EXPECT_EQ(2, log.Count("try to destroy a null engine"));
  void* engine = nullptr;
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineCreate(ctx.handle(), nullptr, &engine));
  // Destroying must cope with whatever the refused create call left in the pointer.
  EXPECT_EQ(ZEM_OK, ZEMModelEngineDestroy(engine));
}

TEST(SchedulerThread, WithoutWorkers) {
  const Context ctx(SchedulerContext(0));
  EXPECT_FALSE(static_cast<ZEMContextInterface*>(ctx.handle())->is_init());
  Engine engine(ctx, NetOfOne("TestWitness"), {kRequest});
  // With no worker there is nobody whose creation could fail, so only the request shows that the
  // context can't serve.
  EXPECT_EQ(ZEM_OK, engine.create_code());
  EXPECT_EQ(ZEM_FAILED, CodeOf(engine));
}

TEST(SchedulerThread, AnswersForAllWorkers) {
  const Context ctx(SchedulerContext(2));
  const Engine engine(ctx, NetOfOne("TestWitness"), {kRequest});
  auto* scheduler = static_cast<ZEMContextInterface*>(ctx.handle());
  EXPECT_TRUE(scheduler->is_inited_for_running_mode(ZEMRUNNINGMODE_C));
  EXPECT_FALSE(scheduler->is_inited_for_running_mode(ZEMRUNNINGMODE_D3D_FP32));
  EXPECT_EQ(ZEM_OK, ZEMSetReportSvr(ctx.handle(), "http://a", nullptr, nullptr, "app", "7"));
  EXPECT_EQ(ZEM_OK, ZEMSetCustomReport(ctx.handle(), [](const char*, unsigned char*, int) {}));
  // The net's layer is called "layer"; a name that no layer has is an invalid argument for the
  // whole engine.
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineConfig(engine.handle(), "nobody", "{}"));
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            ZEMModelEngineSetDynamicBlobDimension(engine.handle(), nullptr, nullptr, nullptr, 0));
}

TEST(SchedulerThread, TheFirstWorkerAnswersForTheModes) {
  const KVConfig device("enable_software_device", "1");
  for (const int32_t first : {kInitCpu, kInitD3D}) {
    // The sum less the first type gives the other type, so the two rounds have the same workers in
    // opposite order.
    ZEMInitParam_* params[] = {InitParam(first), InitParam(kInitD3D + kInitCpu - first)};
    void* handle = nullptr;
    ASSERT_EQ(ZEM_OK, ZEMInitializeWithScheduler(params, 2, &handle));
    const Context ctx(handle);
    // One worker of each kind is there in both rounds, yet the answer changes with the first.
    EXPECT_EQ(first == kInitD3D,
              static_cast<ZEMContextInterface*>(handle)->is_inited_for_running_mode(
                  ZEMRUNNINGMODE_D3D_FP32));
  }
}

TEST(SchedulerThread, ContextsCanStartAgain) {
  const Net net = NetOfOne("TestWitness");
  const Context scheduler(SchedulerContext(2));
  auto* scheduler_ctx = static_cast<ZEMSchedulerContext*>(scheduler.handle());
  EXPECT_EQ(ZEM_OK, scheduler_ctx->Uninitialize());
  // New parameters, because the context took over those of its first start.
  ZEMInitParam_* params[] = {InitParam(kInitCpu), InitParam(kInitCpu)};
  EXPECT_EQ(ZEM_OK, scheduler_ctx->InitializeWithParams(params, 2));
  Engine on_workers(scheduler, net, {kRequest});
  // Either worker may answer; both are new and say run 1.
  EXPECT_EQ((std::vector<float>{1, 0, 1}), Ask(on_workers));

  const Context complex_ctx(ComplexContext(kInitCpu, kNone));
  auto* ctx = static_cast<ZEMContextComplex*>(complex_ctx.handle());
  EXPECT_EQ(ZEM_OK, ctx->Uninitialize());
  EXPECT_EQ(ZEM_OK, ctx->Init(InitParam(kInitCpu), nullptr));
  Engine on_looper(ComplexEngine(complex_ctx, net, true, false, true), net);
  EXPECT_EQ((std::vector<float>{1, 0, 1}), Ask(on_looper));
}

// ---- who frees what: the address sanitizer sees both a second free and a missing one

TEST(ComplexThread, RefusedInitParametersStayTheHosts) {
  ZEMInitParam_* looper = InitParam(kInitCpu);
  ZEMInitParam_* direct = InitParam(kInitD3D);
  void* ctx = kUnwritten;
  // The refusal comes from the direct parameter, yet neither may be freed: looper is used again
  // right below.
  EXPECT_EQ(ZEM_FAILED, ZEMInitializeComplex(looper, direct, &ctx));
  EXPECT_EQ(nullptr, ctx);
  // A parameter may also serve both sides.
  EXPECT_EQ(ZEM_OK, ZEMInitializeComplex(looper, looper, &ctx));
  // Frees looper once, though it was given for both sides. The context never took direct, so the
  // test frees that one itself.
  EXPECT_EQ(ZEM_OK, ZEMUninitialize(ctx));
  FreeInitParam(direct);
}

TEST(SchedulerThread, RefusedInitParametersStayTheHosts) {
  // With the default complex mode on, the first worker has a complex context.
  for (const char* complex_mode : {"0", "1"}) {
    const KVConfig mode("enable_default_complex_mode", complex_mode);
    ZEMInitParam_* params[] = {InitParam(kInitD3D), InitParam(kInitCpu), InitParam(kInitCpu)};
    // Only the last parameter is bad, so the first two workers have already been given theirs when
    // the start is refused, and they must let go of them.
    params[2]->type = 6;
    void* ctx = kUnwritten;
    EXPECT_NE(ZEM_OK, ZEMInitializeWithScheduler(params, 3, &ctx));
    // Unlike ZEMInitializeComplex, this call leaves the pointer alone when it refuses.
    EXPECT_EQ(kUnwritten, ctx);
    params[2]->type = kInitCpu;
    // The test frees it because the next line drops the last pointer to it. The second start then
    // succeeds, and the shared parameter must be freed just once.
    FreeInitParam(params[0]);
    params[0] = params[1];  // workers may share one
    EXPECT_EQ(ZEM_OK, ZEMInitializeWithScheduler(params, 3, &ctx));
    EXPECT_EQ(ZEM_OK, ZEMUninitialize(ctx));
  }
}

// A model in memory, with its weights, that triples its input.
ZEMModelDesc* Tripler() {
  // The caller owns the description until it hands it to a create call. The factor is a local
  // variable, so the description needs its own copy of those bytes to work after the return.
  ZEMModelDesc* desc = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMGetModelDesc(&desc));
  const char* params[] = {"1", "0"};
  const char* input = "data";
  const float factor = 3;
  EXPECT_EQ(ZEM_OK, ZEMModelDescAddLayer(desc, "Input", 0, nullptr, 0, nullptr, 0, nullptr, input));
  EXPECT_EQ(ZEM_OK, ZEMModelDescAddLayerWithBin(desc, "Scale", 2, params, sizeof(factor), &factor,
                                                1, &input, 0, nullptr, "out"));
  return desc;
}

// Hosts of the class interface may end an engine before they destroy it.
TEST(SchedulerThread, EndedEnginesRefuse) {
  const Net net = NetOfOne("TestWitness");
  const Context scheduler(SchedulerContext(2));
  Engine served(scheduler, net, {kRequest});
  const Context complex(ComplexContext(kInitCpu, kInitCpu));
  Engine two_sided(ComplexEngine(complex, net, true, true, true), net);
  for (Engine* engine : {&served, &two_sided}) {
    EXPECT_EQ(ZEM_OK, CodeOf(*engine));
    // Ends the engine but leaves the handle valid: the calls below must answer with ZEM_FAILED,
    // and the engine is destroyed as usual afterwards.
    static_cast<ZEMEngineInterface*>(engine->handle())->Uninitialize();
    EXPECT_EQ(ZEM_FAILED, CodeOf(*engine));
    EXPECT_EQ(ZEM_FAILED, ZEMModelEngineClearCalcCache(engine->handle()));
  }
}

TEST(SchedulerThread, EnginesShareAModelInMemory) {
  // No text, as the model comes from the description in memory.
  const Net net{"", {"data"}, {"out"}};
  const Context scheduler(SchedulerContext(3));
  const Context complex_ctx(ComplexContext(kInitCpu, kInitCpu));
  for (const int mode : {ZEMRUNNINGMODE_C, ZEMRUNNINGMODE_CUDA_FP32}) {  // the second isn't there
    SCOPED_TRACE(mode);
    EngineParam first(net, {kRequest});
    EngineParam second(net, {kRequest});
    // Points both parameters to one model and one block of extra data, and creates an engine.
    // Whatever the create call returns, it must have taken both from the first parameter and freed
    // each just once in the end.
    const auto hand_over = [&](auto create) {
      for (EngineParam* param : {&first, &second}) param->get()->running_mode = mode;
      first.get()->model_desc = Tripler();
      first.get()->extra_param = std::calloc(3, sizeof(int32_t));
      second.get()->model_desc = first.get()->model_desc;
      second.get()->extra_param = first.get()->extra_param;
      void* handle = nullptr;
      const ZEMErrorCode_ code = create(&handle);
      EXPECT_EQ(nullptr, first.get()->model_desc);
      EXPECT_EQ(nullptr, first.get()->extra_param);
      Engine engine(handle, net);
      std::vector<Blob> outputs;
      if (code == ZEM_OK && engine.Run({{1, 1, 1, 3, {1, 2, 3}}}, outputs) == ZEM_OK) {
        EXPECT_EQ((std::vector<float>{3, 6, 9}), outputs[0].values);
      } else {
        // Only the mode that isn't there may fail, at creation or at the request. Ownership has
        // been checked for it above all the same.
        EXPECT_EQ(ZEMRUNNINGMODE_CUDA_FP32, mode);
      }
    };
    // This call doesn't get the second parameter, which therefore still points to what the engine
    // took. The next hand_over overwrites those pointers, so the two must stay in this order.
    hand_over([&](void** engine) {
      return ZEMModelEngineCreate(scheduler.handle(), first.get(), engine);
    });
    hand_over([&](void** engine) {
      return ZEMModelEngineComplexCreate(complex_ctx.handle(), first.get(), second.get(), true,
                                         engine);
    });
    // The complex call empties both parameters, though they shared one model.
    EXPECT_EQ(nullptr, second.get()->model_desc);
    EXPECT_EQ(nullptr, second.get()->extra_param);
  }
}

}  // namespace
}  // namespace zem::test
