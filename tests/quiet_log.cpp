#include <cstdlib>

#include <gtest/gtest.h>

#include "report/zreport.h"
#include "zem_core.h"

namespace zem::test {
namespace {

// Tests that look at log lines collect them; the others only drown a failure in theirs.
// ZEM_TEST_LOG=1 shows them.
class QuietLog : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override {
    ZEMSetLogFuncSimple([](int, const char*) {});
    ZReportSetLogCallback([](int, const char*) {});
  }
};

const bool g_quiet = [] {
  if (!std::getenv("ZEM_TEST_LOG"))
    testing::UnitTest::GetInstance()->listeners().Append(new QuietLog);
  return true;
}();

}  // namespace
}  // namespace zem::test
