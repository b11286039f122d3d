/*
 * Checks what the library reports about processor, graphics adapters, drivers, CUDA and its own
 * version, and which running modes it therefore allows. Answers about the real machine are
 * compared with the kernel's or with each other, while made-up registers, brand texts, adapters
 * and system versions reach the cases that this machine can't show. Those overrides and the
 * configuration are shared by the whole process, so the fixture resets them around each of its
 * tests. Some answers are also cached, which the CUDA test has to undo before it can ask again.
 */
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>

#include <gtest/gtest.h>
#include <json/json.h>

#include "config/cpu.h"
#include "config/driver_block_lists.h"
#include "platform/compute_device.h"
#include "platform/platform.h"
#include "tests/test_support.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

using Config = ZEMCoreConfig;
using platform::Adapter;

constexpr uint32_t kIntel = 0x8086;
constexpr uint32_t kNvidia = 0x10DE;
constexpr uint32_t kMicrosoft = 0x1414;

// Packs a dotted version with 16 bits for each part, the first part highest, so that versions
// compare as integers: "1.2" gives 0x10002. Only texts with the same number of parts compare
// rightly, and a part that isn't a number throws.
uint64_t Version(const std::string& text) {
  std::istringstream parts(text);
  uint64_t version = 0;
  for (std::string part; std::getline(parts, part, '.');)
    version = version << 16 | std::stoul(part);
  return version;
}

// An empty configuration and the true machine, before and after each test.
class DevInfo : public testing::Test {
 protected:
  DevInfo() { Reset(); }
  ~DevInfo() override { Reset(); }

  static void Reset() {
    config().SetConfigFile("");
    // No value takes the override away. An empty list would instead stand for a machine without
    // adapters, which gets a different answer.
    platform::SetAdaptersForTest(std::nullopt);
    platform::SetSystemVersionForTest("");
  }
  static Config& config() { return GetGlobalInstance()->core_config(); }

  test::LogLines log_;
};

TEST_F(DevInfo, CpuFlagsAreThoseOfTheKernel) {
  std::ifstream file("/proc/cpuinfo");
  std::set<std::string> kernel;
  // Stops after the first flags line, that of the first processor. The label itself lands in the
  // set too, which does no harm.
  for (std::string line; kernel.empty() && std::getline(file, line);) {
    if (line.compare(0, 5, "flags") != 0) continue;
    std::istringstream words(line);
    for (std::string word; words >> word;) kernel.insert(word);
  }
  // The names are the kernel's, which calls SSE3 "pni".
  const std::pair<const char*, bool> flags[] = {
      {"mmx", ZEMDevInfo::IsSupportMMXInner()},
      {"sse", ZEMDevInfo::IsSupportSSEInner()},
      {"sse2", ZEMDevInfo::IsSupportSSE2Inner()},
      {"pni", ZEMDevInfo::IsSupportSSE3Inner()},
      {"ssse3", ZEMDevInfo::IsSupportSSSE3Inner()},
      {"sse4_1", ZEMDevInfo::IsSupportSSE41Inner()},
      {"sse4_2", ZEMDevInfo::IsSupportSSE42Inner()},
      {"avx", ZEMDevInfo::IsSupportAVXInner()},
      {"avx2", ZEMDevInfo::IsSupportAVX2Inner()},
      {"fma", ZEMDevInfo::IsSupportFMAInner()},
      {"avx512f", ZEMDevInfo::IsSupportAVX512FInner()},
      {"avx512pf", ZEMDevInfo::IsSupportAVX512PFInner()},
      {"avx512er", ZEMDevInfo::IsSupportAVX512ERInner()},
      {"avx512cd", ZEMDevInfo::IsSupportAVX512CDInner()},
  };
  for (const auto& [name, found] : flags) EXPECT_EQ(kernel.count(name) > 0, found) << name;
}

TEST_F(DevInfo, WideRegistersNeedTheOperatingSystem) {
  constexpr uint32_t kAll = ~0u;
  struct Case {
    CpuRegisters registers;
    bool avx, avx2, avx512f;
  };
  // The last number is XCR0, the register state that the system saves. Bit 2 stands for the upper
  // halves of the AVX registers, and bits 5 to 7 for the AVX-512 state. 0xE3 lacks bit 2, which
  // rules out AVX-512 along with AVX. Bit 27 of the first register says that the system has
  // enabled XCR0 at all; without it the value mustn't count.
  const Case cases[] = {
      {{kAll, kAll, kAll, 0xE7}, true, true, true},
      {{kAll, kAll, kAll, 0x67}, true, true, false},  // the upper 16 registers aren't saved
      {{kAll, kAll, kAll, 0x07}, true, true, false},
      {{kAll, kAll, kAll, 0xE3}, false, false, false},
      {{kAll & ~(1u << 27), kAll, kAll, 0xE7}, false, false, false},
  };
  for (const Case& c : cases) {
    const CpuFeatures found = FeaturesOf(c.registers);
    EXPECT_EQ(c.avx, found.avx) << c.registers.xcr0;
    EXPECT_EQ(c.avx2, found.avx2) << c.registers.xcr0;
    EXPECT_EQ(c.avx512f, found.avx512f && found.avx512cd) << c.registers.xcr0;
    EXPECT_TRUE(found.sse42 && found.fma);
    EXPECT_FALSE(found.avx_vnni || found.avx512_vnni);
    // The bits for the dot product instructions sit in registers that the cases leave at zero,
    // hence the check above that neither is found. Once set, each must still follow the register
    // state it needs: AVX-VNNI that of AVX, AVX512-VNNI that of AVX-512.
    CpuRegisters with_dots = c.registers;
    with_dots.ecx7 = 1u << 11;
    with_dots.eax7_1 = 1u << 4;
    EXPECT_EQ(c.avx, FeaturesOf(with_dots).avx_vnni) << c.registers.xcr0;
    EXPECT_EQ(c.avx512f, FeaturesOf(with_dots).avx512_vnni) << c.registers.xcr0;
  }
}

TEST_F(DevInfo, BrandTexts) {
  struct Case {
    const char* brand;
    char maker;  // i Intel Core, a AMD Ryzen, - neither
    int series, model;
  };
  // A model counts only with text after it: "@" and a speed for Intel, "with" and the graphics for
  // Ryzen. The same names without that tail are refused. Letters behind the number are dropped, so
  // 13900K gives 13900.
  const Case cases[] = {
      {"Intel(R) Core(TM) i7-8700 CPU @ 3.20GHz", 'i', 7, 8700},
      {"13th Gen Intel(R) Core(TM) i9-13900K @ 3.0GHz", 'i', 9, 13900},
      {"13th Gen Intel(R) Core(TM) i9-13900K", '-', -1, -1},
      {"Intel(R) Core(TM) Ultra 7 155H", '-', -1, -1},
      {"Intel(R) Xeon(R) CPU E5-2680 v4 @ 2.40GHz", '-', -1, -1},
      {"AMD Ryzen 7 5800H with Radeon Graphics", 'a', 7, 5800},
      {"AMD Ryzen 7 5800H", '-', -1, -1},
      {"AMD EPYC 7763 64-Core Processor", '-', -1, -1},
      {"", '-', -1, -1},
  };
  for (const Case& c : cases) {
    int series = -1;
    int model = -1;
    // Both functions get the same two variables, so one that doesn't match must leave them alone,
    // or it would spoil the other's answer.
    EXPECT_EQ(c.maker == 'i', IsIntelCoreBrand(c.brand, series, model)) << c.brand;
    EXPECT_EQ(c.maker == 'a', IsAmdCoreBrand(c.brand, series, model)) << c.brand;
    EXPECT_EQ(c.series, series) << c.brand;
    EXPECT_EQ(c.model, model) << c.brand;
  }
}

TEST_F(DevInfo, BrandTextsInATurkishHost) {
  const test::TurkishHost host;
  int core = -1;
  int model = -1;
  EXPECT_TRUE(IsIntelCoreBrand("INTEL(R) CORE(TM) I7-8700 CPU @ 3.20GHz", core, model));
  EXPECT_EQ(8700, model);
}

TEST_F(DevInfo, BuiltInDriverLists) {
  struct Case {
    uint32_t vendor;
    const char* driver;
    const char* system;
    bool shaders, decoder;
    const char* description = "adapter";
  };
  // Neighbouring versions mark the edges of the lists, such as 4551 and 4552 for Intel. A list
  // isn't always a plain minimum: on 6.2.9200 NVIDIA's 21.21.13.6909 is refused while the older
  // 9.18.13.3302 runs. Shaders and decoding are judged apart, so a driver may fail one and pass
  // the other. The Microsoft adapter is refused by its description, not its vendor.
  const Case cases[] = {
      {kIntel, "21.20.16.4551", "10.0.19045", false, true},
      {kIntel, "21.20.16.4552", "10.0.19045", true, true},
      {kNvidia, "9.18.13.1269", "10.0.19045", false, true},
      {kNvidia, "21.21.13.6909", "6.2.9200", false, true},
      {kNvidia, "21.21.13.6909", "6.3.9600", true, true},
      {kNvidia, "21.21.13.6909", "10.0.19045", true, true},
      {kNvidia, "9.18.13.3302", "6.2.9200", true, true},
      {kIntel, "27.20.100.8682", "10.0.19045", true, false},
      {kIntel, "27.20.100.8683", "10.0.19045", true, true},
      {kNvidia, "27.20.100.8682", "10.0.19045", true, true},
      {kIntel, "27.20.100.8683", "6.1.7601", true, false},  // no decoding on that system
      {kMicrosoft, "10.0.19041.1", "10.0.19045", false, true, "Microsoft Basic Render Driver"},
      {kMicrosoft, "10.0.19041.1", "10.0.19045", true, true},
  };
  for (const Case& c : cases) {
    platform::SetAdaptersForTest(
        std::vector<Adapter>{{c.vendor, c.description, Version(c.driver)}});
    platform::SetSystemVersionForTest(c.system);
    // Starts as undecided so that an answer which was never written shows up.
    ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_UNDECIDED;
    EXPECT_EQ(c.shaders, ZEMIsSupportD3DInner(&code, false)) << c.driver << " on " << c.system;
    EXPECT_EQ(c.shaders ? ZEM_SUPPORTED : ZEM_UNSUPPORTED_BLOCKED, code) << c.driver;
    EXPECT_EQ(c.decoder, ZEMDevInfo::IsSupportDecoderHwaccels()) << c.driver;
  }
}

TEST_F(DevInfo, HostsBlockListReplacesTheBuiltInOnes) {
  const Adapter blocked{kIntel, "old", Version("9.17.10.4459")};
  const Adapter sound{kIntel, "new", Version("31.0.101.2111")};
  platform::SetAdaptersForTest(std::vector<Adapter>{blocked, sound});
  // Hands over the adapter that belongs to the index, since the check takes both.
  const auto runs = [&](int index) {
    const Adapter& adapter = index == 0 ? blocked : sound;
    return ZEMDevInfo::IsDeviceSupportComputeShaders(index, false, &adapter, nullptr);
  };
  EXPECT_FALSE(runs(0));
  EXPECT_TRUE(runs(1));
  // The entry hits the adapter at index 1. That index 0 now runs shows that the built-in lists no
  // longer apply, rather than being added to.
  config().SetGpuBlockList({"1"});
  EXPECT_TRUE(runs(0));
  EXPECT_FALSE(runs(1));

  EXPECT_EQ(2, ZEMDevInfo::GetGpuCount());
  // The vendor in decimal, 0x8086 = 32902, then the description and the four 16-bit parts of the
  // version, each ended by a line break.
  EXPECT_EQ("32902\nnew\n31\n0\n101\n2111\n", ZEMDevInfo::GetGpuInfoString(1));
  EXPECT_EQ("", ZEMDevInfo::GetGpuInfoString(2));
  EXPECT_EQ("", ZEMDevInfo::GetGpuInfoString(-1));
}

TEST_F(DevInfo, MissingModuleAndMissingAdaptersDiffer) {
  ZEMUnsupportedCode_ code = ZEM_SUPPORTED;
  EXPECT_EQ(0, ZEMDevInfo::GetGpuCount());
  // ZEM_OK only says that the question could be answered; the answer itself is in code. With no
  // adapters set, this test counts on a machine that has no Direct3D module.
  EXPECT_EQ(ZEM_OK, IsSupportRunningModeInner(ZEMRUNNINGMODE_D3D_FP16, &code));
  EXPECT_EQ(ZEM_UNSUPPORTED_MISSING, code);
  // A probing process tells "undecided" by the value that it started from.
  code = ZEM_UNSUPPORTED_UNDECIDED;
  EXPECT_FALSE(ZEMIsSupportD3DInner(&code, true));
  EXPECT_EQ(ZEM_UNSUPPORTED_UNDECIDED, code);

  // An empty list means that the module is there but finds nothing, so the answer changes from
  // missing to blocked.
  platform::SetAdaptersForTest(std::vector<Adapter>());
  EXPECT_EQ(0, ZEMDevInfo::GetGpuCount());
  EXPECT_EQ(ZEM_OK, IsSupportRunningModeInner(ZEMRUNNINGMODE_D3D_FP16, &code));
  EXPECT_EQ(ZEM_UNSUPPORTED_BLOCKED, code);
}

TEST_F(DevInfo, AdapterCheckReportsItsCost) {
  // Static because the report function is a plain function pointer and can't capture. It copies
  // the texts into strings, so nothing depends on how long the reported pointers live.
  static std::map<std::string, std::string> pairs;
  static std::string event;
  GetGlobalInstance()->key_value_report().SetReportFunc(
      [](const char* name, int count, const char** keys, const char** values) {
        event = name;
        for (int i = 0; i < count; ++i) pairs[keys[i]] = values[i];
      });
  platform::SetAdaptersForTest(std::vector<Adapter>{{kIntel, "new", Version("31.0.101.2111")}});
  EXPECT_TRUE(ZEMDevInfo::IsSupportD3D(nullptr));
  // The callback sits in the global instance and would otherwise go on receiving the reports of
  // later tests.
  GetGlobalInstance()->key_value_report().SetReportFunc(nullptr);
  EXPECT_EQ("check_d3d_device_cost", event);
  EXPECT_EQ("1", pairs["available_count"]);
  EXPECT_EQ(3u, pairs.size());
}

TEST_F(DevInfo, BuiltInSupportOfModes) {
  // In this test 0 means supported. The modes that need AVX2 or AVX-512 are expected to follow the
  // machine, so the test holds on old processors too.
  const int avx2 = ZEMDevInfo::IsSupportAVX2Inner() ? 0 : 1;
  const int avx512 = ZEMDevInfo::IsSupportAVX512FInner() ? 0 : 1;
  const std::pair<int, int> cases[] = {{0, 0},  {2, avx2}, {26, avx2}, {46, avx512}, {7, 0},
                                       {17, 1}, {4, 1},    {36, 1},    {30, 1},      {49, 1},
                                       {44, 0}, {53, 0},   {-6, 0}};
  for (const auto& [mode, expected] : cases) {
    ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_UNDECIDED;
    EXPECT_EQ(ZEM_OK, IsSupportRunningModeInner(static_cast<ZEMRunningMode_>(mode), &code));
    EXPECT_EQ(expected, code) << mode;
  }
  ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_UNDECIDED;
  // An unknown mode is an error of the caller, and code keeps the value it came with.
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, IsSupportRunningModeInner(kUnknownRunningMode, &code));
  EXPECT_EQ(ZEM_UNSUPPORTED_UNDECIDED, code);
}

TEST_F(DevInfo, CudaIsSearchedOnce) {
  // Copied into a string before setenv changes the variable, for the last line to put back.
  const std::string path = std::getenv("PATH");
  const test::TempFolder folder;
  const auto search = [&](const std::string& directories) {
    setenv("PATH", directories.c_str(), 1);
    // Clearing the flag makes the next question search the PATH again; otherwise the earlier
    // answer stands.
    ZEMDevInfo::_has_get_cuda_version = false;
    return ZEMDevInfo::IsSupportCudaInner();
  };
  EXPECT_FALSE(search("/nowhere:" + folder.path()));
  folder.Write("cudart64.dll", "");
  // The library is there now, but the flag wasn't cleared, so the cached "no" must remain.
  EXPECT_FALSE(ZEMDevInfo::IsSupportCudaInner());
  EXPECT_TRUE(search("/nowhere:" + folder.path()));
  // A file name without a number counts as found but gives no version; "110" below comes from
  // cudart64_110.dll.
  EXPECT_EQ("", ZEMDevInfo::GetCudaVersion());
  std::filesystem::remove(folder.path() + "/cudart64.dll");
  folder.Write("cudart64_110.dll", "");
  EXPECT_TRUE(search("/nowhere:" + folder.path()));
  EXPECT_EQ("110", ZEMDevInfo::GetCudaVersion());
  // Restores the PATH and searches once more, so that later tests don't meet the cached "110".
  search(path);
}

TEST_F(DevInfo, PowerThresholds) {
  const std::string cpus = std::to_string(ZEMDevInfo::GetLogicalCpuCount());
  const std::string more = std::to_string(ZEMDevInfo::GetLogicalCpuCount() + 1);
  // Thresholds are inclusive: the machine's own processor count passes and one more fails. A
  // missing or empty limit passes. The chip limits are given for two families at once, so the
  // refusal doesn't hang on which of them this machine belongs to.
  const std::pair<std::string, bool> cases[] = {
      {"{}", true},
      {"[]", true},
      {R"({"min_cpu_cnt":)" + cpus + "}", true},
      {R"({"min_cpu_cnt":)" + more + "}", false},
      {R"({"min_cpu_cnt":"1000"})", true},  // no number, no threshold
      {R"({"min_mem_size":1})", true},
      {R"({"min_mem_size":1000000000000})", false},
      {R"({"min_chip_model":{}})", true},
      {R"({"min_chip_model":{"other":{"generation":99},"intel-core":{"generation":99}}})", false},
      {R"({"min_chip_model":{"other":{"phy_cpu_cnt":9999},"intel-core":{"phy_cpu_cnt":9999}}})",
       false},
  };
  for (const auto& [text, expected] : cases) {
    Json::Value request;
    std::istringstream(text) >> request;
    // Kept because the plain operator[] of a Json::Value inserts a null member for a key it
    // doesn't find; a lookup done that way would alter the caller's request.
    const Json::Value before = request;
    EXPECT_EQ(expected, ConfirmDevPower(request)) << text;
    EXPECT_EQ(before, request);
  }
}

TEST_F(DevInfo, VersionTexts) {
  const std::string hash = ZEMGetCommitHash();
  EXPECT_EQ(8u, hash.size());
  EXPECT_EQ("1.0." + hash, ZEMGetVersion());
  // The fixture's log was opened before the test body, so it has the line whichever of the two
  // calls wrote it.
  EXPECT_TRUE(log_.Has("version string:the zemversion:" + hash));
}

// Four threads ask at once for answers that may be found on first use. These are truly first
// questions only when the test has its process to itself, since tests before it may have filled
// the caches.
TEST(DevInfoThreads, FirstQuestionsMayComeTogether) {
  const test::LogLines log;
  std::atomic<int> with_avx2{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      with_avx2 += ZEMDevInfo::IsSupportAVX2Inner();
      ZEMDevInfo::GetCudaVersion();
      ZEMDevInfo::GetModelName();
      ZEMDevInfo::IsSupportD3D12Inner(nullptr);
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Either all four threads saw AVX2 or none did; a number in between would mean that a thread
  // read a half-finished answer.
  EXPECT_EQ(ZEMDevInfo::IsSupportAVX2Inner() ? 4 : 0, with_avx2);
}

}  // namespace
}  // namespace zem
