/*
 * Checks how contexts and engines come to life and end: which parameters an initialization takes,
 * what a refusal leaves in the output handle, and how calls answer to handles that are dead or of
 * another kind. Parameters come from the ZEMGetInitParam4 calls; a successful initialization takes
 * one over, while a refused one stays with the test, which frees it. Beside the C calls,
 * ZEMContext and ZEMHandleMonitor are also tested directly.
 */
#include "zem/engine/zemcontext.h"

#include <string>

#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/engine/zemengine.h"

namespace zem::test {
namespace {

// Not null, so that an output set to null can be told from one left alone.
void* const kUnwritten = reinterpret_cast<void*>(0x5a5a);

// Type 0 alone gives a context here, with or without its block. For type 3 a missing block turns
// ZEM_FAILED into ZEM_INVALID_ARGUMENT.
TEST(Context, InitTypes) {
  const struct {
    int32_t type;
    bool has_block;
    ZEMErrorCode_ code;
  } cases[] = {
      {0, true, ZEM_OK},
      {0, false, ZEM_OK},  // then it has one thread
      {1, true, ZEM_NOT_SUPPORTED},
      {2, true, ZEM_NOT_SUPPORTED},
      {3, true, ZEM_FAILED},
      {3, false, ZEM_INVALID_ARGUMENT},
      {4, true, ZEM_FAILED},
      {5, true, ZEM_FAILED},
      {6, true, ZEM_NOT_SUPPORTED},
      {-1, true, ZEM_NOT_SUPPORTED},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    ZEMInitParam_* param = nullptr;
    ASSERT_EQ(ZEM_OK, ZEMGetInitParam4D3D(2, 0, &param));
    param->type = c.type;
    // Kept because the row may take the block out of the parameter, and then nothing else points
    // to it.
    void* const block = param->param;
    if (!c.has_block) param->param = nullptr;
    void* ctx = kUnwritten;
    EXPECT_EQ(c.code, ZEMInitialize(param, &ctx));
    if (c.code == ZEM_OK) {
      EXPECT_EQ(ZEM_OK, ZEMUninitialize(ctx));
      // The parameter was taken over without its block, so the block is freed here.
      if (!c.has_block) free(block);
      continue;
    }
    EXPECT_EQ(nullptr, ctx);
    param->type = 0;  // a refused parameter is still ours
    // Without this the rows that dropped the block would leak it.
    param->param = block;
    FreeInitParam(param);
  }
}

// While enable_zem is "0" none of the three initializations touches the output, unlike the
// refusals in InitTypes, which set it to null. The texts "", "00" and "false" don't count as off.
TEST(Context, DisabledLibraryWritesNothing) {
  ZEMInitParam_* param = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMGetInitParam4CPU(1, &param));
  void* ctx = kUnwritten;
  {
    const KVConfig disabled("enable_zem", "0");
    EXPECT_EQ(ZEM_DISABLED, ZEMInitialize(param, &ctx));
    EXPECT_EQ(ZEM_DISABLED, ZEMInitializeComplex(param, nullptr, &ctx));
    EXPECT_EQ(ZEM_DISABLED, ZEMInitializeWithScheduler(&param, 1, &ctx));
    EXPECT_EQ(kUnwritten, ctx);
  }
  for (const char* still_on : {"", "00", "false"}) {
    const KVConfig value("enable_zem", still_on);
    ASSERT_EQ(ZEM_OK, ZEMInitialize(param, &ctx));
    EXPECT_EQ(ZEM_OK, ZEMUninitialize(ctx));
    // The initialization above used up the parameter, so each pass fetches the next one; the last
    // is freed behind the loop.
    ASSERT_EQ(ZEM_OK, ZEMGetInitParam4CPU(1, &param));
  }
  FreeInitParam(param);
}

// A null parameter still resets the output to null. A null context is ZEM_INVALID_ARGUMENT for
// these calls, whereas ZEMUninitialize answers it with ZEM_ILLEGAL_HANDLE.
TEST(Context, NullArguments) {
  void* ctx = kUnwritten;
  ZEMInitParam_* param = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMGetInitParam4CPU(1, &param));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMInitialize(nullptr, &ctx));
  EXPECT_EQ(nullptr, ctx);
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMInitialize(param, nullptr));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMGetInitParam4CPU(1, nullptr));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMSetReportSvr(nullptr, "", "", "", "", ""));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMSetCustomReport(nullptr, nullptr));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineCreate(nullptr, nullptr, &ctx));
  FreeInitParam(param);
}

TEST(Context, LongDeviceNameIsCut) {
  ZEMInitParam_* param = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMGetInitParam4OpenCL(3, std::string(2000, 'x').c_str(), &param));
  EXPECT_EQ(2, param->type);
  EXPECT_EQ(3, *static_cast<int32_t*>(param->param));
  // The name stands behind the four bytes of the number. Of 2000 characters 1023 remain, which
  // make 1024 bytes with the closing zero.
  EXPECT_EQ(std::string(1023, 'x'), static_cast<char*>(param->param) + 4);
  FreeInitParam(param);
}

TEST(Context, RunsModesOfItsDevice) {
  ZEMContext idle;
  EXPECT_FALSE(idle.is_inited_for_running_mode(ZEMRUNNINGMODE_C));
  uint64_t bytes = 0;
  EXPECT_EQ(ZEM_NOT_INITED, idle.GetTensorMemCache(bytes));
  EXPECT_EQ(ZEM_NOT_INITED, idle.Uninitialize());

  ZEMInitParam_* param = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMGetInitParam4CPU(1, &param));
  ASSERT_EQ(ZEM_OK, idle.Initialize(param));
  // The state is what refuses this call, since the same parameter was good enough a line earlier.
  EXPECT_EQ(ZEM_ALREADY_INITED, idle.Initialize(param));
  const std::pair<int, bool> modes[] = {{0, true},   {2, true},   {17, true},  {50, true},
                                        {-1, true},  {5, false},  {8, false},  {12, false},
                                        {19, false}, {36, false}, {38, false}, {40, false}};
  for (const auto& [mode, runs] : modes) {
    EXPECT_EQ(runs, idle.is_inited_for_running_mode(static_cast<ZEMRunningMode_>(mode))) << mode;
  }
  EXPECT_EQ(ZEM_OK, idle.ResizeTensorMemCache(4096));
  EXPECT_EQ(ZEM_OK, idle.GetTensorMemCache(bytes));
  EXPECT_EQ(4096u, bytes);
  EXPECT_EQ(ZEM_OK, idle.Uninitialize());
}

TEST(Context, ReportSettings) {
  const Context ctx;
  ZEMZReport& report = static_cast<ZEMContextInterface*>(ctx.handle())->zem_zreport();
  EXPECT_EQ("000000", report.uin);
  EXPECT_EQ("lusare", report.appid);
  EXPECT_EQ(ZEM_OK, ZEMSetCustomReport(ctx.handle(), [](const char*, unsigned char*, int) {}));

  // Compared for being different, so the test doesn't fix by how much a change raises the count.
  const uint64_t before = report.change_count;
  EXPECT_EQ(ZEM_OK, ZEMSetReportSvr(ctx.handle(), "http://a", nullptr, nullptr, "app", "7"));
  EXPECT_EQ("7", report.uin);
  EXPECT_EQ("app", report.appid);
  EXPECT_NE(before, report.change_count);
  // A null brings the default back; it doesn't keep the "7" set before.
  EXPECT_EQ(ZEM_OK, ZEMSetReportSvr(ctx.handle(), nullptr, nullptr, nullptr, nullptr, nullptr));
  EXPECT_EQ("000000", report.uin);
}

// A context, an engine whose creation failed, and what becomes of their handles.
TEST(Handles, OnlyLiveOnesOfTheRightKind) {
  ZEMInitParam_* param = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMGetInitParam4CPU(1, &param));
  void* ctx = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMInitialize(param, &ctx));
  void* engine = nullptr;
  // The creation fails and still hands out a live engine, which the caller has to destroy.
  ASSERT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineCreate(ctx, nullptr, &engine));
  ASSERT_NE(nullptr, engine);

  ZEMBlobDimension_ dim{};
  double gflops = 0;
  // An engine without a net can be asked anything.
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineDoProcess(engine, nullptr, nullptr));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineGetBlobDimension(engine, "out", &dim));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineConfig(engine, "layer", "{}"));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineClearCalcCache(engine));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineDoCalcNetGflops(engine, nullptr, nullptr, &gflops));
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            ZEMModelEngineSetDynamicBlobDimension(engine, nullptr, nullptr, nullptr, 0));
  // The handle is alive, but it belongs to an engine and not to a context.
  EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMUninitialize(engine));

  EXPECT_EQ(ZEM_OK, ZEMModelEngineDestroy(engine));
  // One handle already destroyed, one alive but of another kind, and null.
  for (void* bad : {engine, ctx, static_cast<void*>(nullptr)}) {
    const LogLines log;
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMModelEngineDoProcess(bad, nullptr, nullptr));
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMModelEngineGetBlobDimension(bad, "out", &dim));
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMModelEngineConfig(bad, "layer", "{}"));
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMModelEngineClearCalcCache(bad));
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMModelEngineDoCalcNetGflops(bad, nullptr, nullptr, &gflops));
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE,
              ZEMModelEngineSetDynamicBlobDimension(bad, nullptr, nullptr, nullptr, 0));
    EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMModelEngineDestroy(bad));
    // One line for each of the seven calls above, with the address written as a decimal number.
    // The log is made anew in each pass, so the counts don't add up.
    EXPECT_EQ(7, log.Count("the engine handle:" + std::to_string(reinterpret_cast<uintptr_t>(bad)) +
                           " is not legal"));
  }
  EXPECT_EQ(ZEM_OK, ZEMUninitialize(ctx));
  // The same value is refused once its context is gone.
  EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMUninitialize(ctx));
  EXPECT_EQ(ZEM_ILLEGAL_HANDLE, ZEMUninitialize(nullptr));
  // Unlike ZEMModelEngineDestroy, this one calls a null an invalid argument.
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, DestroyZEMEngine(nullptr));
}

TEST(Handles, MonitorKnowsFourKinds) {
  const LogLines log;
  // A plain int will do, as the monitor is given just a kind and an address.
  int object = 0;
  ZEMHandleMonitor::Register(7, &object);
  EXPECT_TRUE(log.Has("the handle type is not legal, type:7"));
  EXPECT_FALSE(ZEMHandleMonitor::IsValid(7, &object));
  for (const int kind : {0, 1, 2, 3}) {
    ZEMHandleMonitor::Register(kind, &object);
    // Registering twice doesn't count twice: the single Unregister below ends the handle.
    ZEMHandleMonitor::Register(kind, &object);
    EXPECT_TRUE(ZEMHandleMonitor::IsValid(kind, &object));
    // The same address under the next kind is unknown; for kind 3 the next one is 0.
    EXPECT_FALSE(ZEMHandleMonitor::IsValid((kind + 1) % 4, &object));
    ZEMHandleMonitor::Unregister(kind, &object);
    EXPECT_FALSE(ZEMHandleMonitor::IsValid(kind, &object));
  }
}

}  // namespace
}  // namespace zem::test
