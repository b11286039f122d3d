/*
 * Calls the library's exported functions as a host would and checks their error codes and the
 * buffers they fill. Output variables start with recognisable values, so that a test can tell an
 * untouched output from a written one. Plugin folders and the report function belong to the whole
 * process, and the tests that set them put them back at their end. The last test runs a host
 * written in C.
 */
#include <cstdlib>
#include <map>
#include <string>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"

namespace zem::test {
namespace {

TEST(Interface, RunningModeSupport) {
  const struct {
    int mode;
    int supported;
    int reason;
  } cases[] = {{0, 1, 0},  {-3, 1, 0}, {-6, 0, 1}, {7, 0, 1},  {11, 0, 1}, {32, 0, 1},
               {34, 0, 1}, {1, 0, 1},  {16, 0, 1}, {17, 0, 1}, {47, 0, 1}, {53, 0, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.mode);
    int supported = 7;
    ZEMUnsupportedCode_ reason = ZEM_UNSUPPORTED_PROBE_TIMED_OUT;
    // An unsupported mode is still a successful query: the code is ZEM_OK, and the answer lies in
    // the two outputs.
    EXPECT_EQ(ZEM_OK, ZEMIsSupportModelRunningModeDetails(c.mode, &supported, &reason));
    EXPECT_EQ(c.supported, supported);
    EXPECT_EQ(c.reason, reason);
  }
  int supported = 7;
  ZEMUnsupportedCode_ reason = ZEM_UNSUPPORTED_PROBE_TIMED_OUT;
  // Mode 53 above is known, 54 is out of range. The call must then leave both outputs as they
  // were.
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMIsSupportModelRunningModeDetails(54, &supported, &reason));
  EXPECT_EQ(7, supported);
  EXPECT_EQ(ZEM_UNSUPPORTED_PROBE_TIMED_OUT, reason);
  // The answer for these modes depends on the processor, so it is compared with the detection
  // instead of a fixed value.
  for (const int avx2_mode : {2, 15, 23, 26, 28, 44}) {
    EXPECT_EQ(ZEM_OK, ZEMIsSupportModelRunningMode(avx2_mode, &supported));
    EXPECT_EQ(ZEMDevInfo::IsSupportAVX2Inner(), supported == 1);
  }
}

TEST(Interface, KeyValueConfiguration) {
  const KVConfig config("a key", "1");
  char text[8] = "xxxxxxx";
  // The length includes the terminating zero: "1" needs 2 bytes, and a length of 1 fails below.
  EXPECT_EQ(ZEM_OK, ZEMGetKVConfig("a key", text, 2));
  EXPECT_STREQ("1", text);
  const LogLines log;
  EXPECT_EQ(ZEM_FAILED, ZEMGetKVConfig("a key", text, 1));
  EXPECT_TRUE(log.Has("the buff len:1 is too short, need:2"));
  // An absent key is no failure but gives an empty text, for which one byte is enough.
  EXPECT_EQ(ZEM_OK, ZEMGetKVConfig("an absent key", text, 1));
  EXPECT_STREQ("", text);
}

TEST(Interface, PluginDirectories) {
  char text[5] = "xxxx";
  EXPECT_EQ(ZEM_OK, ZEMGetPluginDir(text, 5, "qnn"));
  EXPECT_STREQ("./", text);
  EXPECT_EQ(ZEM_OK, ZEMSetPluginDir("/a/folder", "qnn"));
  // Unlike the configuration above, a folder that is too long is cut without an error: 4 bytes
  // hold "/a/" and the terminator.
  EXPECT_EQ(ZEM_OK, ZEMGetPluginDir(text, 4, "qnn"));
  EXPECT_STREQ("/a/", text);
  // With a length of 0 not even a terminator is written, so the earlier text remains.
  EXPECT_EQ(ZEM_OK, ZEMGetPluginDir(text, 0, "qnn"));
  EXPECT_STREQ("/a/", text);
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMSetPluginDir("/a", "cuda"));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMSetPluginDir(nullptr, "qnn"));
  // Forgets the folder, as other tests in this process share the instance.
  GetGlobalInstance()->plugin_dirs().clear();
}

// At namespace scope, because the report function is a lambda without captures.
std::map<std::string, std::map<std::string, std::string>> g_events;

TEST(Interface, Events) {
  g_events.clear();
  ZEMSetKeyValueReport([](const char* event, int count, const char** keys, const char** values) {
    for (int i = 0; i < count; ++i) g_events[event][keys[i]] = values[i];
  });
  ZEMKeyValuePair_ first{"a", "1"}, again{"a", "2"}, no_value{"b", nullptr}, other{"c", "3"};
  // The null pair and the pair without a value are skipped, though both count towards the 5. Key a
  // occurs twice and ends up with its later value, 2.
  ZEMKeyValuePair_* pairs[] = {&first, nullptr, &no_value, &again, &other};
  ZEMDoKeyValueReport("mine", pairs, 5);
  const std::map<std::string, std::string> expected = {{"a", "2"}, {"c", "3"}};
  EXPECT_EQ(expected, g_events["mine"]);
  {
    const LogLines log;
    ZEMDoKeyValueReport("empty", pairs, 0);
    ZEMDoKeyValueReport("empty", nullptr, 3);
    EXPECT_EQ(2, log.Count("ZEMDoKeyValueReport fail"));
    EXPECT_EQ(0u, g_events.count("empty"));
  }

  EXPECT_EQ(ZEM_OK, ZEMReportDeviceSupportInfo());
  std::map<std::string, std::string>& record = g_events["device_support_info"];
  const bool avx2 = ZEMDevInfo::IsSupportAVX2Inner();
  // A processor with AVX2 adds one entry to the record.
  EXPECT_EQ(avx2 ? 30u : 29u, record.size());
  EXPECT_EQ(avx2 ? "support" : "not_support", record["support_avx2"]);
  EXPECT_EQ("windows", record["platform"]);
  EXPECT_EQ("gpu_count=0", record["gpu_info"]);
  EXPECT_EQ(std::to_string(ZEMGetCPUCount()), record["logical_cpu_count"]);
  EXPECT_EQ(ZEMGetCpuInfoString(), record["cpu_info"]);

  // The call itself sends the event that is examined next, so it has to come first.
  const bool hardware_decoding = ZEMIsSupportDecoderHwaccels();
  EXPECT_EQ(hardware_decoding ? "1" : "0",
            g_events["zemmedia_decoder"]["is_driver_support_hwaccel"]);
  // Detaches the lambda, so later events of this process no longer land in g_events.
  ZEMSetKeyValueReport(nullptr);
}

// Another process that links the shared library as hosts do, in C.
TEST(Interface, HostInC) { EXPECT_EQ(0, std::system("'" ZEM_C_HOST "'")); }

}  // namespace
}  // namespace zem::test
