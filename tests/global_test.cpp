/*
 * Exercises process-wide helpers: event reporting, blocked adapters and mode codes, the memory
 * switches, and the switch that guards a probe. KVConfig objects supply configuration values, and
 * LogLines objects collect the log output that the checks look at. Much of this state is shared by
 * the whole process, so the order of the calls within a test matters.
 */
#include <map>
#include <string>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem::test {
namespace {

TEST(KeyValueReport, ReachesTheHostAndTheLog) {
  // Static, so that the lambda below can use it without a capture; cleared because a repeated run
  // would find the old text.
  static std::string received;
  received.clear();
  const LogLines log;
  ZEMKeyValueReport report;
  // The map sorts by key, so a comes out before b. The %d must arrive unchanged, which shows that
  // values are not used as formats.
  const std::map<std::string, std::string> pairs{{"b", "2%d"}, {"a", "1"}};
  report.Report("an event", pairs);
  EXPECT_FALSE(log.Has("Report:"));

  report.SetReportFunc([](const char* event, int count, const char** keys, const char** values) {
    received += event;
    for (int i = 0; i < count; ++i) received += std::string(" ") + keys[i] + "=" + values[i];
    received += "; ";
  });
  report.Report("an event", pairs);
  report.Report("load_pipline_cost", pairs);
  // All three calls reach the host function, yet the log may count only two reports, one of them
  // with both pairs.
  report.DoReport("empty", 0, nullptr, nullptr);
  EXPECT_EQ("an event a=1 b=2%d; load_pipline_cost a=1 b=2%d; empty; ", received);
  EXPECT_EQ(1, log.Count("Report:a:1;b:2%d;"));
  EXPECT_EQ(2, log.Count("Report:"));
}

TEST(CoreConfig, KeepsBlockedAdaptersAndCodes) {
  ZEMCoreConfig config;
  EXPECT_FALSE(config.is_block_list_set());
  // Even an empty list counts as set.
  config.SetGpuBlockList({});
  EXPECT_TRUE(config.is_block_list_set());
  config.SetGpuBlockList({" 3x", "1"});
  // Lists add up and their texts are read as leading numbers: " 3x" gives 3, "1" gives 1 and
  // "none" gives 0, hence {0, 1, 3}.
  config.SetGpuBlockList({"none"});
  EXPECT_EQ((std::set<int>{0, 1, 3}), config.blocked_gpus());
  EXPECT_TRUE(config.IsGpuBlocked(3));
  EXPECT_FALSE(config.IsGpuBlocked(2));

  // Starts with a value other than the expected one, so a call that leaves it alone is noticed.
  ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_MISSING;
  EXPECT_EQ(ZEM_OK, config.GetRunningModeSupportCode(ZEMRUNNINGMODE_C, &code));
  EXPECT_EQ(ZEM_SUPPORTED, code);
  config.SetRunningModeSupportCode(ZEMRUNNINGMODE_C, ZEM_UNSUPPORTED_BLOCKED);
  EXPECT_EQ(ZEM_OK, config.GetRunningModeSupportCode(ZEMRUNNINGMODE_C, &code));
  EXPECT_EQ(ZEM_UNSUPPORTED_BLOCKED, code);
}

TEST(MemorySwitches, OnlyTheTextZeroSwitchesOff) {
  EXPECT_TRUE(IsEnableMemReuse());
  EXPECT_TRUE(IsEnableMemPingpong());
  // The whole text is compared, not its number: "00" and " 0" would both be zero as integers, but
  // leave the switches on.
  for (const char* on : {"00", " 0", "", "off"}) {
    const KVConfig reuse("enable_mem_reuse", on);
    const KVConfig pingpong("enable_mem_pingpong", on);
    EXPECT_TRUE(IsEnableMemReuse()) << on;
    EXPECT_TRUE(IsEnableMemPingpong()) << on;
  }
  const KVConfig pingpong("enable_mem_pingpong", "0");
  EXPECT_TRUE(IsEnableMemReuse());
  EXPECT_FALSE(IsEnableMemPingpong());
  const LogLines log;  // the first call may have been any test's
  EXPECT_FALSE(IsEnableMemPingpong());
  EXPECT_FALSE(log.Has("mem pinpong"));
  const KVConfig reuse("enable_mem_reuse", "0");
  EXPECT_FALSE(IsEnableMemReuse());
  EXPECT_FALSE(IsEnableMemPingpong());
}

TEST(RemoteClient, ProbesNeedTheirSwitch) {
  const struct {
    const char* value;
    const char* message;
  } cases[] = {{"0", "disable ZemExternal.exe by config file"},
               {"1 ", "unknown config"},
               {"true", "unknown config"},
               {"", "unknown config"}};
  // Every value here refuses the probe, so only the message tells the cases apart. "1 " is unknown
  // because of its trailing blank.
  for (const auto& c : cases) {
    const KVConfig config("a probe's switch", c.value);
    const LogLines log;
    EXPECT_FALSE(IsZEMExExist("a probe's switch")) << c.value;
    EXPECT_TRUE(log.Has(c.message)) << c.value;
  }
  // A missing key has a message of its own, unlike a key with an empty value.
  const LogLines log;
  EXPECT_FALSE(IsZEMExExist("an absent switch"));
  EXPECT_TRUE(log.Has("no cfg, disable ZemExternal.exe"));
}

}  // namespace
}  // namespace zem::test
