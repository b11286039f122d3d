#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

#include <gtest/gtest.h>

#include "core/remote_calc.h"
#include "platform/message_channel.h"
#include "platform/process.h"
#include "tests/child_processes.h"
#include "tests/remote_module/module.h"
#include "tests/test_support.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

// Calculation processes that work with the library in remote_module/.
namespace zem::test {
namespace {

constexpr int kNotStarted = 10001;
constexpr int kTimedOut = 10007;
constexpr int kDied = 10013;

_ZEMRCParam ModuleParam(const std::string& request = "") {
  return MakeRCParam(ZEM_TEST_MODULE, kEntries, request);
}

RemoteCalcHandle Start(_ZEMRCParam param = ModuleParam()) {
  void* handle = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcStartup(&param, &handle));
  return RemoteCalcHandle(handle);
}

class RemoteCalc : public testing::Test {
 protected:
  RemoteCalc() : open_files_((GetGlobalInstance(), OpenFiles())) {}
  // No test leaves a process, a zombie or an open file.
  void TearDown() override {
    EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
    EXPECT_EQ(open_files_, OpenFiles());
  }

  const size_t open_files_;
};

TEST_F(RemoteCalc, BothSidesSeeTheMemory) {
  const RemoteCalcHandle process = Start();
  for (const uint64_t gap : {0, 4096}) {  // the second time it is made anew
    _ZEMRCMemInfo info{};
    info.input_bytes = 128;
    info.output_bytes = 129 + gap;
    info.input_count = info.output_count = 2;
    info.input_offsets[1] = 64;
    info.output_offsets[0] = 193 + gap;
    info.output_offsets[1] = 128;
    void* memory = nullptr;
    ASSERT_EQ(ZEM_OK, ZEMRemoteCalcUpdateMemInfo(process.get(), &info));
    ASSERT_EQ(ZEM_OK, ZEMRemoteCalcGetSharedMem(process.get(), &memory));
    char* const bytes = static_cast<char*>(memory);
    for (int i = 0; i < 128; ++i) bytes[i] = static_cast<char>(i);
    ASSERT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(process.get(), kReverse));
    for (int i = 0; i < 64; ++i) {
      ASSERT_EQ(63 - i, bytes[info.output_offsets[0] + i]);
      ASSERT_EQ(127 - i, bytes[info.output_offsets[1] + i]);
    }
  }
  _ZEMRCRuntimeParam param;
  std::memset(param.content, 'x', sizeof(param.content));  // no end mark
  EXPECT_EQ(9999 + 8192, ZEMRemoteCalcUpdateRuntimeParam(process.get(), &param));
  // An entry's code arrives as it is, also where the client has one like it.
  EXPECT_EQ(kTimedOut, ZEMRemoteCalcDoProcess(process.get(), kAnswer + 8));
  EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kAnswer - 1));
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(process.get(), kAnswer));
}

TEST_F(RemoteCalc, MemoryThatDoesNotFitIsRefused) {
  const RemoteCalcHandle process = Start();
  const auto ask = [&](auto change) {
    _ZEMRCMemInfo info{};
    info.input_bytes = 16;
    change(info);
    return static_cast<int>(ZEMRemoteCalcUpdateMemInfo(process.get(), &info));
  };
  EXPECT_EQ(kNotStarted, ask([](auto& info) { info.input_count = 9; }));
  EXPECT_EQ(kNotStarted, ask([](auto& info) { info.output_count = -1; }));
  EXPECT_EQ(kNotStarted, ask([](auto& info) { info.output_bytes = UINT64_MAX; }));
  EXPECT_EQ(kNotStarted, ask([](auto& info) {
              info.output_count = 8;
              info.output_offsets[7] = 17;
            }));
  EXPECT_EQ(10000, ask([](auto& info) { info.output_bytes = 1ull << 60; }));
  void* memory = nullptr;
  EXPECT_NE(ZEM_OK, ZEMRemoteCalcGetSharedMem(process.get(), &memory));
  EXPECT_EQ(ZEM_OK, ask([](auto& info) { info.input_bytes = 0; }));
}

TEST_F(RemoteCalc, WhatTheProcessSaysArrivesDuringTheCall) {
  static std::string received;
  received.clear();
  ZEMRemoteCalcSetReportCallback(
      [](const char* event, const char** keys, const char** values, int count) {
        received = event;
        for (int i = 0; i < count; ++i) received += std::string(" ") + keys[i] + "=" + values[i];
      });
  const LogLines log;
  _ZEMRCParam param = ModuleParam();
  SetRecordText(param.entry_set_report, std::string(kEntries) + "SetReport");
  RemoteCalcHandle process = Start(param);
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(process.get(), kTalk));
  ZEMRemoteCalcSetReportCallback(nullptr);
  EXPECT_EQ("an event one=1 two=", received);
  ASSERT_TRUE(log.Has("|zemrc|"));
  EXPECT_TRUE(log.Lines().back().text.ends_with("||a line")) << log.Lines().back().text;
  process.reset();
  EXPECT_TRUE(log.Has("released"));
}

TEST_F(RemoteCalc, StartsThatFail) {
  const struct {
    int code;
    void (*change)(_ZEMRCParam& param);
  } cases[] = {
      {kNotStarted, [](auto& param) { SetRecordText(param.module_name, "no such.dll"); }},
      {kNotStarted, [](auto& param) { SetRecordText(param.entry_do_process, "NoSuchEntry"); }},
      {9999 + 7, [](auto& param) { SetRecordText(param.param_text, kRefuse); }},
      {kTimedOut,
       [](auto& param) {  // a probe: it names a report entry
         SetRecordText(param.param_text, kHangAtStart);
         SetRecordText(param.entry_set_report, std::string(kEntries) + "SetReport");
         param.option = 300;
       }},
  };
  for (const auto& c : cases) {
    _ZEMRCParam param = ModuleParam();
    c.change(param);
    void* handle = nullptr;
    EXPECT_EQ(c.code, ZEMRemoteCalcStartup(&param, &handle));
    EXPECT_EQ(nullptr, handle);
    EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
  }
  EXPECT_EQ(kNotStarted, ZEMRemoteCalcDoProcess(nullptr, 0));
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDestroy(nullptr));

  ZEMSetRemoteCalcEnable(false);
  _ZEMRCParam param = ModuleParam();
  void* handle = nullptr;
  EXPECT_EQ(kNotStarted, ZEMRemoteCalcStartup(&param, &handle));
  ZEMSetRemoteCalcEnable(true);
}

TEST_F(RemoteCalc, SaysWhyNothingStarts) {
  Start();  // once, since sanitizers read files at first
  const LogLines log;
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit none = {0, files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  _ZEMRCParam param = ModuleParam();
  void* handle = nullptr;
  EXPECT_EQ(kNotStarted, ZEMRemoteCalcStartup(&param, &handle));
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_TRUE(log.Has("ZemExternal: Too many open files"));

  const auto [ours, theirs] = platform::MessageChannel::Pair();
  EXPECT_FALSE(platform::Process("/no such program", "", theirs));
  EXPECT_EQ(ENOENT, errno);
}

// Opens files until there is no room for another, so the test below runs it where that is soon.
TEST_F(RemoteCalc, DISABLED_NoRoomForAHandle) {
  const auto [ours, theirs] = platform::MessageChannel::Pair();
  const int own_id = OwnProcess();
  std::vector<platform::Process> handles;
  while (handles.emplace_back(own_id)) continue;
  const platform::Process started("/bin/sleep", "60", theirs);
  EXPECT_EQ(EMFILE, errno);
  handles.clear();
  EXPECT_FALSE(started);
  EXPECT_EQ(std::vector<int>(), ChildrenOf(own_id));
}

TEST_F(RemoteCalc, AProcessThatCannotBeWatchedIsEnded) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string command = "ulimit -n 64 && '" + program +
                              "' --gtest_also_run_disabled_tests --gtest_brief=1 "
                              "--gtest_filter=RemoteCalc.DISABLED_NoRoomForAHandle";
  EXPECT_EQ(0, std::system(command.c_str()));
}

TEST_F(RemoteCalc, EntriesMayBeMissing) {
  _ZEMRCParam param{};
  SetRecordText(param.module_name, ZEM_TEST_MODULE);
  SetRecordText(param.remote_tag, "a tag");
  const RemoteCalcHandle process = Start(param);
  const std::string child = std::to_string(ChildrenOf(OwnProcess()).at(0));
  std::string name;
  std::getline(std::ifstream("/proc/" + child + "/comm"), name);
  EXPECT_EQ("a tag", name);
  EXPECT_EQ(kNotStarted, ZEMRemoteCalcDoProcess(process.get(), 0));
}

TEST_F(RemoteCalc, StartsInTheBackground) {
  _ZEMRCParam param = ModuleParam();
  void* handle = nullptr;
  _ZEMRCInitState state;
  const auto settles = [&] {
    return Eventually([&] {
      EXPECT_EQ(ZEM_OK, ZEMRemoteCalcIsInited(handle, &state));
      return state != ZEMRC_STARTING;
    });
  };
  ASSERT_EQ(ZEM_OK, ZEMRemoteCalcStartupAsync(&param, &handle));
  EXPECT_TRUE(settles());
  EXPECT_EQ(ZEMRC_INITED, state);
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(handle, kAnswer));
  ZEMRemoteCalcDestroy(handle);

  param = ModuleParam(kRefuse);
  ASSERT_EQ(ZEM_OK, ZEMRemoteCalcStartupAsync(&param, &handle));
  EXPECT_EQ(9999 + 7, ZEMRemoteCalcDoProcess(handle, kAnswer));
  EXPECT_TRUE(settles());
  EXPECT_EQ(ZEMRC_INIT_FAILED, state);
  ZEMRemoteCalcDestroy(handle);

  param = ModuleParam(kHangAtStart);
  ASSERT_EQ(ZEM_OK, ZEMRemoteCalcStartupAsync(&param, &handle));
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcIsInited(handle, &state));
  EXPECT_EQ(ZEMRC_STARTING, state);
  ZEMRemoteCalcDestroy(handle);
  EXPECT_NE(ZEM_OK, ZEMRemoteCalcIsInited(handle, &state));
}

TEST_F(RemoteCalc, CallsTakeTheirTimeOutAtMost) {
  const RemoteCalcHandle process = Start();
  ZEMRemoteCalcSetDoProcessTimeout(process.get(), 200);
  const uint64_t start = GetTickCount();
  EXPECT_EQ(kTimedOut, ZEMRemoteCalcDoProcess(process.get(), kHang));
  EXPECT_GE(GetTickCount() - start, 200u);
  EXPECT_LT(GetTickCount() - start, 2000u);
  EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
  EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kAnswer));
}

class RemoteCalcThread : public RemoteCalc {};

TEST_F(RemoteCalcThread, DeathsAreNoticedAtOnce) {
  const LogLines log;
  {
    const RemoteCalcHandle process = Start();
    const int child = ChildrenOf(OwnProcess()).at(0);
    std::thread killer([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      platform::Process(child).Kill();
    });
    const uint64_t start = GetTickCount();
    EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kHang));
    EXPECT_LT(GetTickCount() - start, 2000u);
    killer.join();
    EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
    EXPECT_TRUE(log.Has("ended with code 137"));
  }
  {  // between two calls
    const RemoteCalcHandle process = Start();
    const platform::Process child(ChildrenOf(OwnProcess()).at(0));
    child.Kill();
    EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kAnswer));
    EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kAnswer));
  }
  EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(Start().get(), kAnswer));
}

TEST_F(RemoteCalc, CrashesAndLinesLeaveFiles) {
  const TempFolder folder;
  EXPECT_EQ(kNotStarted, ZEMRemoteCalcSetLogDir(std::string(255, 'x')));
  {
    const KVConfig allowed("enable_gen_remote_dump_file", "1");
    ZEMSetRemoteCalcDumpFileDir(folder.path().c_str());
    ZEMSetRemoteCalcLogDir(folder.path().c_str());
    const RemoteCalcHandle process = Start();
    const std::string child = std::to_string(ChildrenOf(OwnProcess()).at(0));
    EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(process.get(), kTalk));
    EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kCrash));
    std::string report;
    EXPECT_EQ(ZEM_OK, LoadFileToString(folder.path() + "/ZemExternal_" + child + ".txt", report));
    EXPECT_TRUE(report.starts_with("signal 06\n")) << report;
    EXPECT_NE(std::string::npos, report.find("libzem.so")) << report;
    std::string lines;
    EXPECT_EQ(ZEM_OK, LoadFileToString(folder.path() + "/ZemExternal.log", lines));
    EXPECT_EQ("a line\n", lines);
    ZEMSetRemoteCalcDumpFileDir("");
    ZEMSetRemoteCalcLogDir("");
  }
}

TEST_F(RemoteCalc, CrashesFollowNoLinkAndWaitForNoPipe) {
  const TempFolder folder;
  const std::string other = folder.Write("other", "text");
  const KVConfig allowed("enable_gen_remote_dump_file", "1");
  ZEMSetRemoteCalcDumpFileDir(folder.path().c_str());
  for (const bool pipe : {false, true}) {
    const RemoteCalcHandle process = Start();
    const int child = ChildrenOf(OwnProcess()).at(0);
    const std::string report = folder.path() + "/ZemExternal_" + std::to_string(child) + ".txt";
    ASSERT_EQ(0, pipe ? mkfifo(report.c_str(), 0600) : symlink(other.c_str(), report.c_str()));
    EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(process.get(), kCrash));
  }
  EXPECT_EQ(4u, std::filesystem::file_size(other));
  ZEMSetRemoteCalcDumpFileDir("");
}

TEST_F(RemoteCalc, APipeInPlaceOfTheLogFileHoldsNobodyUp) {
  const TempFolder folder;
  ASSERT_EQ(0, mkfifo((folder.path() + "/ZemExternal.log").c_str(), 0600));
  ZEMSetRemoteCalcLogDir(folder.path().c_str());
  _ZEMRCParam param = ModuleParam();
  SetRecordText(param.entry_set_report, std::string(kEntries) + "SetReport");
  param.option = 5000;  // only probes have a limit
  Start(param);
  ZEMSetRemoteCalcLogDir("");
}

TEST_F(RemoteCalc, EndsWithItsHost) {
  const RemoteCalcHandle host = Start();
  const int host_id = ChildrenOf(OwnProcess()).at(0);
  std::vector<int> second;
  std::thread killer([&] {
    EXPECT_TRUE(Eventually([&] { return !(second = ChildrenOf(host_id)).empty(); }));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // now it works
    platform::Process(host_id).Kill();
  });
  EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(host.get(), kHostAnother));
  killer.join();
  ASSERT_EQ(1u, second.size());
  EXPECT_TRUE(Eventually(
      [&] { return !std::filesystem::exists("/proc/" + std::to_string(second.front())); }));
}

TEST_F(RemoteCalcThread, FinalDestroyEndsThemAll) {
  const RemoteCalcHandle idle = Start();
  _ZEMRCMemInfo info{};
  info.input_bytes = 1;
  void* memory = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMRemoteCalcUpdateMemInfo(idle.get(), &info));
  ASSERT_EQ(ZEM_OK, ZEMRemoteCalcGetSharedMem(idle.get(), &memory));
  const RemoteCalcHandle busy = Start();
  std::thread ender([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    ZEMRemoteCalcFinalDestroy();
  });
  EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(busy.get(), kHang));
  ender.join();
  EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
  *static_cast<char*>(memory) = 1;  // an engine may still write its inputs
  EXPECT_EQ(kDied, ZEMRemoteCalcDoProcess(idle.get(), kAnswer));
}

TEST_F(RemoteCalcThread, ProcessesWorkSideBySide) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([i] {
      const RemoteCalcHandle process = Start();
      EXPECT_EQ(9999 + 20 + i, ZEMRemoteCalcDoProcess(process.get(), kAnswer + 20 + i));
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(RemoteCalcThread, ProcessesThatWillNotGoAreEndedSideBySide) {
  const LogLines log;
  const _ZEMRCParam param = ModuleParam(kHangAtEnd);
  const RemoteCalcHandle processes[] = {Start(param), Start(param), Start(param)};
  const uint64_t start = GetTickCount();
  ZEMRemoteCalcFinalDestroy();
  EXPECT_LT(GetTickCount() - start, 6000u);  // each has 3 seconds
  EXPECT_EQ(3, log.Count("ended with code 137"));
}

TEST_F(RemoteCalc, SignalsThatAreMeantForTheHostDoNoHarm) {
  const RemoteCalcHandle process = Start();
  const int child = ChildrenOf(OwnProcess()).at(0);
  for (const int signal : {SIGINT, SIGHUP, SIGQUIT, SIGTERM}) {
    ASSERT_EQ(0, kill(child, signal));
    ASSERT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(process.get(), kAnswer)) << signal;
  }
}

// ---- processes that the host starts

std::string g_generator_texts;

// As a shell's, so it is no child of this process.
int StartInShell(const char* executable, const char* arguments, const char* folder,
                 void** process) {
  g_generator_texts = folder;
  const std::string command = std::string("cd '") + folder + "' && '" + executable + "' '" +
                              arguments + "' >/dev/null 2>&1 & echo $!";
  std::FILE* shell = popen(command.c_str(), "r");
  long id = 0;
  const bool started = std::fscanf(shell, "%ld", &id) == 1;
  pclose(shell);
  *process = reinterpret_cast<void*>(id);
  return started ? 0 : 1;
}

TEST_F(RemoteCalc, TheHostMayStartTheProcess) {
  EXPECT_FALSE(ZEMRemoteCalcIsSetCustomProcessGenerator(nullptr));
  ZEMSetRemoteProcessGenerator(StartInShell);
  ZEMRemoteProcessGenerator set = nullptr;
  EXPECT_TRUE(ZEMRemoteCalcIsSetCustomProcessGenerator(&set));
  EXPECT_EQ(StartInShell, set);
  {
    const RemoteCalcHandle process = Start();
    EXPECT_EQ(std::filesystem::current_path(), g_generator_texts);
    EXPECT_EQ(ZEM_OK, ZEMRemoteCalcDoProcess(process.get(), kAnswer));
    ZEMRemoteCalcSetDoProcessTimeout(process.get(), 100);
    EXPECT_EQ(kTimedOut, ZEMRemoteCalcDoProcess(process.get(), kHang));
  }
  _ZEMRCParam param = ModuleParam();
  void* handle = nullptr;
  ZEMSetRemoteProcessGenerator([](auto...) { return 1; });
  EXPECT_EQ(kNotStarted, ZEMRemoteCalcStartup(&param, &handle));
  ZEMSetRemoteProcessGenerator([](auto...) { return 0; });  // and nothing comes
  ZEMRemoteCalcSetProcCreateTimeout(100);
  EXPECT_EQ(kTimedOut, ZEMRemoteCalcStartup(&param, &handle));
  ZEMRemoteCalcSetProcCreateTimeout(0);
  ZEMSetRemoteProcessGenerator(nullptr);
}

TEST_F(RemoteCalc, ObeysNoOtherUser) {
  // The call itself, unlike the C library's function, changes this thread alone.
  const auto become = [](uid_t user) { return syscall(SYS_setresuid, -1, user, -1); };
  const uid_t self = geteuid();
  if (become(self + 1) != 0) GTEST_SKIP() << "only root can be somebody else";
  const platform::MessageListener stranger;
  ASSERT_EQ(0, become(self));
  prctl(PR_SET_DUMPABLE, 1);  // a process that was somebody else may not look at itself
  EXPECT_FALSE(platform::MessageChannel::Open(stranger.name()));
  const platform::MessageListener host;
  EXPECT_TRUE(platform::MessageChannel::Open(host.name()));
}

// ---- probes

TEST_F(RemoteCalc, DecoderCheck) {
  const std::string folder = GetFileCatalog(ZEM_TEST_MODULE);
  bool supported = true;
  EXPECT_EQ(kNotStarted, ZEMHWDecodeRemoteCheck(5000).Check(supported));  // the host has no zem.dll
  EXPECT_FALSE(supported);
  setenv("LD_LIBRARY_PATH", folder.c_str(), 1);
  const struct {
    const char* file;
    int code;
    bool supported;
  } cases[] = {
      {R"({"support_code": 1})", ZEM_OK, true},
      {R"({"support_code": 2})", ZEM_OK, false},
      {R"({"support_code": "1"})", ZEM_OK, false},
      {"{}", ZEM_OK, false},
      {"null", ZEM_OK, false},
      {"{", ZEM_FAILED, false},
      {"[1]", ZEM_FAILED, false},
      {"endless", ZEM_FAILED, false},
      {"hang", kTimedOut, false},
  };
  for (const auto& c : cases) {
    supported = !c.supported;
    ZEMHWDecodeRemoteCheck check(c.code == kTimedOut ? 300 : 10000);
    EXPECT_EQ(c.code, check.Check(c.file, supported)) << c.file;
    EXPECT_EQ(c.supported, supported) << c.file;
  }
  EXPECT_EQ(ZEM_FAILED,
            ZEMHWDecodeRemoteCheck(2000).Check(supported));  // no file: no text, no answer
  const std::string long_path(sizeof(_ZEMRCParam::param_text), 'x');
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMHWDecodeRemoteCheck(2000).Check(long_path, supported));
  unsetenv("LD_LIBRARY_PATH");
}

TEST_F(RemoteCalc, TimeOutsThatAreNoPositiveNumbersAreTheUsualOnes) {
  const KVConfig device("enable_zem_ex_d3d_check", "1", "0");
  const KVConfig decoder("enable_zem_ex_ffmpeg_hw_check", "1", "0");
  ZEMSetRemoteCalcEnable(false);
  for (const std::string text : {"0", "soon", "-1", "70"}) {
    const KVConfig device_time("d3d_load_timeout", text.c_str());
    const KVConfig decoder_time("hwcheck_timeout", text.c_str());
    const LogLines log;
    ZEMDevInfo::IsSupportD3D12(nullptr);
    ZEMDevInfo::IsSupportDecoderHwaccels();
    const bool taken = text == "70";
    EXPECT_TRUE(log.Has(taken ? "use timeout:70 " : "use timeout:5000 ")) << text;
    EXPECT_TRUE(log.Has(taken ? "from config file:70" : "from config file:1000")) << text;
  }
  ZEMSetRemoteCalcEnable(true);
}

TEST_F(RemoteCalc, RunningModeCheck) {
  const KVConfig enabled("enable_zem_ex_d3d_check", "1", "0");
  const LogLines log;
  ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_PROBE_TIMED_OUT;
  EXPECT_EQ(ZEM_OK, ZEMRunningModeRemoteCheck::Check(ZEMRUNNINGMODE_C, 10000, &code));
  EXPECT_EQ(ZEM_SUPPORTED, code);
  EXPECT_EQ(ZEM_OK, ZEMRunningModeRemoteCheck::Check(ZEMRUNNINGMODE_NEON, 10000, &code));
  EXPECT_EQ(ZEM_UNSUPPORTED_MISSING, code);
  // The other process finds no device, which is its own reason and no failed check.
  int supported = 1;
  EXPECT_EQ(ZEM_OK,
            ZEMIsSupportModelRunningModeDetails(ZEMRUNNINGMODE_D3D_FP32, &supported, &code));
  EXPECT_EQ(0, supported);
  EXPECT_TRUE(code == ZEM_UNSUPPORTED_UNDECIDED || code == ZEM_UNSUPPORTED_BLOCKED) << code;
  EXPECT_TRUE(log.Has("use ZemExternal.exe to detect d3d"));
  EXPECT_FALSE(log.Has("run the zemcore_ex failed"));
}

}  // namespace
}  // namespace zem::test
