/*
 * Checks how log lines are formatted, which callback receives them, and how start and end times
 * are paired under a tag.
 */
#include <cstdarg>
#include <string>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

// The callbacks capture nothing, so they leave their results in variables that outlive the call.
std::string g_line;
std::string g_product;

TEST(Log, LineGoesToTheFirstCallbackThatIsSet) {
  static std::string v2_line;
  ZEMSetLogFuncSimple([](int, const char* line) { g_line = line; });
  ZEMSetLogFuncV2([](int, const char*, const char*, const char* line) { v2_line = line; });

  g_line.clear();
  // With both callbacks set, only the V2 one is called. The path loses its folders at either kind
  // of slash.
  ZEMLogImpl("100%d", "value %d", 7, "a\\b/file.cpp", "", 12, 5);
  EXPECT_EQ("100%d|file.cpp:12||value 5\r\n", v2_line);
  EXPECT_EQ("", g_line);

  ZEMSetLogFuncV2(nullptr);
  ZEMLogImpl("tag", "value %d", 0, "file", "", 12, 5);
  const std::string end = "|" + GetCurThreadIdentifier() + "|tag|file:12||value 5\r\n";
  ASSERT_EQ(19 + end.size(), g_line.size());  // a time such as 2024-03-05 07:09:02
  EXPECT_EQ(end, g_line.substr(19));
  ZEMSetLogFuncSimple(nullptr);
}

TEST(Log, FullCallbackGetsItsOwnArguments) {
  // The line is already formatted, yet the arguments must still start at the first one: reading 41
  // again shows that formatting did not use them up.
  ZEMSetLogFunc([](int, const char* product, const char* line, va_list arguments) {
    g_product = product;
    const int first = va_arg(arguments, int);
    g_line = std::string(line) + "first:" + std::to_string(first);
  });
  ZEMLogImpl("tag", "%d %s", 1, "file", "", 1, 41, "text");
  ZEMSetLogFunc(nullptr);
  EXPECT_EQ("ZEM", g_product);
  EXPECT_NE(std::string::npos, g_line.find("|41 text\r\nfirst:41"));
}

TEST(Log, LongLineIsCut) {
  ZEMSetLogFuncSimple([](int, const char* line) { g_line = line; });
  ZEMLogImpl("tag", "%s", 1, "file", "", 1, std::string(20000, 'x').c_str());
  ZEMSetLogFuncSimple(nullptr);
  // The cut also takes the line's end: the last character is an x, not a newline.
  EXPECT_EQ(10239u, g_line.size());
  EXPECT_EQ('x', g_line.back());
}

TEST(Log, MacroNamesTheSourceWithoutFolderAndExtension) {
  test::LogLines log;
  ZEM_LOG(kLogError, "tag", "plain");
  EXPECT_TRUE(log.Has("|tag|log_test:"));
}

TEST(TimeRecord, PairsStartsWithEnds) {
  test::LogLines log;
  EXPECT_EQ(-1.0f, GetAVGTimeByTag("never"));
  RecordStartTimeWithTAG("a tag");
  EXPECT_EQ(-1.0f, GetAVGTimeByTag("a tag"));
  RecordEndTimeWithTAG("a tag");
  RecordStartTimeWithTAG("a tag");
  // The second start has no end yet, so it must not spoil the average, and the count below stays
  // 1.
  EXPECT_GE(GetAVGTimeByTag("a tag"), 0.0f);
  PrintTimeInRecord();
  EXPECT_TRUE(log.Has("a tag AVG: "));
  EXPECT_TRUE(log.Has(" count: 1"));
}

}  // namespace
}  // namespace zem
