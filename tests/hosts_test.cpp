/*
 * Runs a separate host program against the shared library, once for each habit under test, and
 * expects exit status 0. RunHost builds the shell command and gives the program a temporary
 * folder; some tests first arrange an installation, a link or an environment. Separate processes
 * are needed because habits such as running out of memory or working at exit would disturb the
 * test program itself. Another test only configures an outer CMake project that includes this one.
 */
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tests/test_support.h"

// The shared library in hosts with odd habits, each a process of its own: see odd_host/.
namespace zem::test {
namespace {

// The text in before goes ahead of the program in the shell command, so it can be a variable
// assignment or a cd that ends in &&. The result is that of std::system, which is also nonzero if
// a signal ends the host. The folder lives until the command has returned.
int RunHost(const std::string& habit, const std::string& before = "") {
  const TempFolder folder;
  return std::system(
      (before + " '" ZEM_ODD_HOST "' " + habit + " '" + folder.path() + "'").c_str());
}

TEST(Hosts, MayExportALuaOfTheirOwn) { EXPECT_EQ(0, RunHost("own-lua")); }

TEST(Hosts, MayHaveLargerPatternsThanScripts) { EXPECT_EQ(0, RunHost("has-large-patterns")); }

TEST(Hosts, MayMakeEnginesInStaticDestructors) { EXPECT_EQ(0, RunHost("works-at-exit")); }

TEST(Hosts, MayLoadTheLibraryByARelativePathOrALink) {
  const std::string built = std::filesystem::path(ZEM_ODD_HOST).parent_path();
  // The cd makes the library path "." relative to the build folder. The host is started by the
  // same ZEM_ODD_HOST after the cd, so that path has to be absolute.
  EXPECT_EQ(0, RunHost("changes-folder", "cd '" + built + "' && LD_LIBRARY_PATH=."));
  const TempFolder links;
  // This folder holds nothing but the link, so the library is loaded from a place where its
  // neighbours in the build folder are absent.
  std::filesystem::create_symlink(built + "/libzem_core.so", links.path() + "/libzem_core.so");
  EXPECT_EQ(0, RunHost("changes-folder", "LD_LIBRARY_PATH='" + links.path() + "'"));
}

TEST(Hosts, MayUseTheInstalledFiles) {
  const TempFolder folder;
  const std::string install = ZEM_CMAKE " --install '" ZEM_BUILD "' --prefix " + folder.path();
  ASSERT_EQ(0, std::system((install + " >/dev/null").c_str()));
  EXPECT_TRUE(std::filesystem::exists(folder.path() + "/include/zem_core.h"));
  // An assertion, since the run below means nothing without the installed library.
  ASSERT_TRUE(std::filesystem::exists(folder.path() + "/lib/libzem_core.so"));
  EXPECT_EQ(0, RunHost("changes-folder", "LD_LIBRARY_PATH='" + folder.path() + "/lib'"));
}

// With its own settings, and with a compiler that may warn of other things.
TEST(Hosts, MayAddTheProjectToTheirOwn) {
  const TempFolder folder;
  // The raw string is interrupted to insert the source path. FATAL_ERROR makes configuring fail,
  // and thereby the test, if warnings are errors, the tests are added or the generated header is
  // not in the subproject's own build folder.
  folder.Write("CMakeLists.txt", R"(
      cmake_minimum_required(VERSION 3.25)
      project(host)
      add_subdirectory(")" ZEM_SOURCE R"(" zem)
      get_target_property(warnings_are_errors zem_core COMPILE_WARNING_AS_ERROR)
      if(warnings_are_errors OR TARGET zem_tests OR NOT EXISTS
          "${CMAKE_BINARY_DIR}/zem/generated/build_settings.h")
        message(FATAL_ERROR "not as a part of another project")
      endif())");
  const std::string configure =
      ZEM_CMAKE " -G Ninja -S " + folder.path() + " -B " + folder.path() + "/build";
  // Only configures and builds nothing; the discarded output leaves error messages visible.
  EXPECT_EQ(0, std::system((configure + " >/dev/null").c_str()));
}

TEST(Hosts, FindNoThreadLocalsInTheLibrary) { EXPECT_EQ(0, RunHost("finds-thread-locals")); }

TEST(Hosts, MayCalculateOddly) { EXPECT_EQ(0, RunHost("calculates-oddly")); }

TEST(Hosts, MayBeHardenedServices) {
  const bool on_desktop = std::system("grep -q '/user@.*[.]scope' /proc/self/cgroup") == 0;
  if (on_desktop) GTEST_SKIP() << "a desktop's programs are no services";
  // INVOCATION_ID is a variable that systemd sets for the services it starts.
  EXPECT_EQ(0, RunHost("is-a-hardened-service", "INVOCATION_ID=0"));
}

TEST(Hosts, MayPrintWithoutStandardOutput) { EXPECT_EQ(0, RunHost("prints-without-output")); }

TEST(Hosts, MayWaitForSignalsWithOneThread) { EXPECT_EQ(0, RunHost("waits-for-a-signal")); }

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// A constant rather than conditional tests, so the affected tests are compiled in every build and
// reported as skipped.
constexpr bool kHasAllocatorOfItsOwn = true;
#else
constexpr bool kHasAllocatorOfItsOwn = false;
#endif

TEST(Hosts, GetBackTheMemoryOfEndedNetworks) {
  if (kHasAllocatorOfItsOwn) GTEST_SKIP() << "the sanitizer keeps what is freed";
  EXPECT_EQ(0, RunHost("ends-networks"));
}

TEST(Hosts, MayHaveThreadsWithSmallStacks) {
  if (kHasAllocatorOfItsOwn) GTEST_SKIP() << "a sanitizer takes most of such a stack";
  EXPECT_EQ(0, RunHost("has-small-stacks"));
}

TEST(Hosts, MayStopAllThreads) {
  if (kHasAllocatorOfItsOwn) GTEST_SKIP() << "a sanitizer holds signals back";
  EXPECT_EQ(0, RunHost("stops-all-threads"));
}

TEST(Hosts, AreToldWhatACallLacked) {
  if (kHasAllocatorOfItsOwn) GTEST_SKIP() << "the sanitizer ends a process that lacks memory";
  EXPECT_EQ(0, RunHost("short-of-memory"));
  EXPECT_EQ(0, RunHost("short-of-threads"));
}

TEST(Hosts, AFailedAllocationDoesNotOutliveItsCall) {
  std::vector<std::jthread> side_by_side;
  for (const std::string kind : {"plain", "avx", "growing", "device", "complex", "scheduler"}) {
    // The lambda copies kind, as the loop variable is gone before the thread ends. The vector's
    // destructor joins the threads, so all failures still belong to this test.
    side_by_side.emplace_back([kind] { EXPECT_EQ(0, RunHost("no-memory-" + kind)) << kind; });
  }
}

}  // namespace
}  // namespace zem::test
