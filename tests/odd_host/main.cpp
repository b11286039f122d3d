#include <link.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cfenv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <regex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "tests/odd_host/failing_new.h"
#include "tests/odd_host/session.h"
#include "zem_core.h"

// zem_odd_host HABIT FOLDER: a host with one odd habit. It ends with 0 when the library bears it.
// ZEM_TEST_LOG=1 shows the log.

// This host's own Lua and order of letters, which are none of the library's business.
extern "C" ZEM_API void* luaL_newstate() { std::abort(); }
extern "C" ZEM_API void* lua_newstate() { std::abort(); }
extern "C" ZEM_API int strcoll(const char*, const char*) { std::abort(); }

namespace zem::test {
namespace {

// What a script makes of the expression.
std::string Evaluate(const std::string& folder, const std::string& expression) {
  const std::string path = folder + "/script.lua";
  std::ofstream(path) << "print() Lua2C('kLuaCmdSetKVConfig', 'key', " << expression << ")";
  char value[8] = "";
  ZEMSetCoreConfigFile(path.c_str());
  ZEMGetKVConfig("key", value, sizeof(value));
  return value;
}

// The library's limit for patterns is lower than that of the host's own <regex>.
int CompileLargePatterns(const std::string& folder) {
  const std::regex own("(?:a{200}){100}");
  return Evaluate(folder, "Lua2C('kLuaCmdRegexMatch', '', '(|){10000}')") != "0";
}

int WorkWhileEnding(const Session& session) {
  // Made before anything of the library, so destroyed after it.
  static const struct AtExit {
    Session session;
    ~AtExit() { session.Run(); }
  } at_exit{session};
  session.Run();
  return 0;
}

int WorkInAnotherFolder(Session session) {
  if (chdir("/") != 0) return 1;
  session.remote = true;
  session.Run();
  return 0;
}

// The loader ends a process that has no memory for those of a library loaded late.
int FindThreadLocals() {
  return dl_iterate_phdr(
      [](dl_phdr_info* library, size_t, void*) {
        const std::string_view name = library->dlpi_name;
        return int{name.ends_with("libzem_core.so") && library->dlpi_tls_modid != 0};
      },
      nullptr);
}

struct Memory {
  Memory() { std::ifstream("/proc/self/statm") >> size >> resident; }
  int64_t size = 0, resident = 0;  // pages
};
constexpr int64_t kMegabyte = 1 << 20;

// Once a host has freed a large block, its allocator keeps such blocks for the thread that frees
// them.
int EndLargeNetworks(const std::string& folder) {
  Session(folder).Run();
  ::operator delete(::operator new(31 * kMegabyte));
  const Session session(folder, 2);
  const Memory before;
  const auto work = [](Session session) {
    for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_AVX, ZEMRUNNINGMODE_AVX_NC4HW4}) {
      session.mode = mode;
      session.Run();
    }
  };
  std::vector<std::jthread> threads;
  for (int i = 0; i < 6; ++i) threads.emplace_back(work, session);
  threads.clear();
  const int64_t kept = (Memory().resident - before.resident) * sysconf(_SC_PAGESIZE) / kMegabyte;
  if (kept > 60) std::fprintf(stderr, "ended networks keep %d MB\n", static_cast<int>(kept));
  return kept > 60;
}

// Takes something from the process until the first error is logged, which must have these words.
int RunShort(const std::string& folder, void (*limit)(bool),
             const std::vector<std::string>& words) {
  static std::string error;
  static void (*limit_of)(bool);
  limit_of = limit;
  Session(folder).Run();
  const Session session(folder, 6);
  ZEMSetLogFuncSimple([](int level, const char* line) {
    if (level < 3 || !error.empty()) return;
    error = line;
    limit_of(false);
  });
  limit(true);
  session.Run(1);
  const bool told = std::ranges::all_of(
      words, [](const std::string& word) { return error.find(word) != error.npos; });
  if (!told) std::fprintf(stderr, "the first error: %s\n", error.c_str());
  return !told;
}

void LimitMemory(bool limited) {
  const rlim_t left = Memory().size * sysconf(_SC_PAGESIZE) + 40 * kMegabyte;
  const rlimit limit = {limited ? left : RLIM_INFINITY, RLIM_INFINITY};
  setrlimit(RLIMIT_AS, &limit);
}

// No stack can be as large.
void LimitThreads(bool limited) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, limited ? size_t{1} << 50 : 8 * kMegabyte);
  pthread_setattr_default_np(&attributes);
}

// False when no place was left.
template <class Session>
bool FailOneAllocation(const Session& session) {
  FailNextNewPlace();
  session.Run(1);
  return StopFailing();
}

template <typename Body>
int InFreshProcess(Body body) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(300);  // a hang is a failure too
    _exit(body());
  }
  int status = 0;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

int RunOutOfMemory(Session session, Session::Kind kind, ZEMRunningMode_ mode = ZEMRUNNINGMODE_C) {
  constexpr int kMore = 77;
  session.kind = kind;
  session.mode = mode;
  ForgetPlaces();
  // One body for both rounds, so that their stacks are equally deep.
  for (bool warm = true;; warm = false) {
    const int code = InFreshProcess([&] {
      // What every session allocates fails in one process. What only the first one does, the
      // library's singletons, takes a new process each time.
      if (warm) session.Run();
      int failed = 0;
      while (FailOneAllocation(session) && ++failed && warm) continue;
      session.Run();
      if (!warm) return failed > 0 ? kMore : 0;
      std::exit(failed > 100 ? kMore : 1);  // where the address sanitizer looks for leaks
    });
    if (code != kMore) return code;
  }
}

// Those of this processor. In all of them layers keep something from frame to frame.
std::vector<ZEMRunningMode_> Modes() {
  std::vector<ZEMRunningMode_> modes = {ZEMRUNNINGMODE_C,
                                        ZEMRUNNINGMODE_AVX,
                                        ZEMRUNNINGMODE_C_INT8,
                                        ZEMRUNNINGMODE_AVX2_INT8,
                                        ZEMRUNNINGMODE_AVX_NC4HW4,
                                        ZEMRUNNINGMODE_FMA_NC8HWC8_FP32,
                                        ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32};
  std::erase_if(modes, [](ZEMRunningMode_ mode) {
    int supported = 0;
    return ZEMIsSupportModelRunningMode(mode, &supported) != ZEM_OK || !supported;
  });
  return modes;
}

int GrowOutOfMemory(const std::string& folder) {
  for (const ZEMRunningMode_ mode : Modes()) {
    const GrowingSession session(folder, mode);
    session.Run();
    ForgetPlaces();
    int failed = 0;
    while (FailOneAllocation(session)) ++failed;
    session.Run();
    if (failed < 100) return 1;
  }
  return 0;
}

// The host's errors in calculations are fatal, and its numbers round up.
int CalculateOddly(const std::string& folder) {
  constexpr int kFatal = FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW;
  for (const ZEMRunningMode_ mode : Modes()) {
    const GrowingSession session(folder, mode);
    session.Run();
    std::fesetround(FE_UPWARD);
    feenableexcept(kFatal);
    session.Run();
    if (std::fegetround() != FE_UPWARD || fegetexcept() != kFatal) return 1;
    std::fesetenv(FE_DFL_ENV);
  }
  return 0;
}

// As systemd starts services that must not choose their processors: the call ends them.
int StartAsAHardenedService(char** arguments) {
  sock_filter steps[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                         BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_sched_setaffinity, 0, 1),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  const sock_fprog filter = {std::size(steps), steps};
  if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0) return 1;
  if (prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0) return 1;
  static char habit[] = "calculates-oddly";
  arguments[1] = habit;
  return execv("/proc/self/exe", arguments);
}

// What the host prints all the same must arrive nowhere.
int PrintWithoutOutput(Session session) {
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(stream);
  ZEMSetLogFuncSimple([](int, const char*) {
    for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) {
      if (write(stream, ".", 1) >= 0) std::_Exit(1);
    }
  });
  session.remote = true;
  session.Run();
  return 0;
}

int WorkOnASmallStack(const std::string& folder) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 64 << 10);
  pthread_attr_setguardsize(&attributes, kMegabyte);  // which no large array gets over
  for (const ZEMRunningMode_ mode : Modes()) {
    GrowingSession session(folder, mode);
    const auto run = [](void* session) -> void* {
      static_cast<GrowingSession*>(session)->Run();
      return nullptr;
    };
    pthread_t thread;
    if (pthread_create(&thread, &attributes, run, &session) != 0) return 1;
    pthread_join(thread, nullptr);
  }
  return 0;
}

// Only the thread that waits for a signal may get it: anywhere else it ends the process.
int WaitForASignal() {
  ZEMInitParam_* params[2] = {};
  void* ctx = nullptr;
  for (ZEMInitParam_*& param : params) ZEMGetInitParam4CPU(4, &param);
  if (ZEMInitializeComplex(params[0], params[1], &ctx) != ZEM_OK) return 1;
  bool arrived = true;
  for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGALRM, SIGCHLD, SIGPIPE}) {
    sigset_t awaited;
    sigemptyset(&awaited);
    sigaddset(&awaited, signal);
    pthread_sigmask(SIG_BLOCK, &awaited, nullptr);
    kill(getpid(), signal);
    usleep(10'000);  // for any other thread that would take it
    const timespec patience = {60, 0};
    arrived = arrived && sigtimedwait(&awaited, nullptr, &patience) == signal;
  }
  return ZEMUninitialize(ctx) != ZEM_OK || !arrived;
}

// Some languages stop every thread to collect garbage, and go on when all have answered.
int StopAllThreads() {
  static std::atomic<int> answers = 0;
  ZEMInitParam_* params[2] = {};
  void* ctx = nullptr;
  for (ZEMInitParam_*& param : params) ZEMGetInitParam4CPU(2, &param);
  if (ZEMInitializeWithScheduler(params, 2, &ctx) != ZEM_OK) return 1;
  const int signals[] = {SIGUSR1, SIGUSR2, SIGURG, SIGPWR, SIGXCPU, SIGRTMIN};
  int asked = 0;
  for (const int signal : signals) {
    std::signal(signal, [](int) { ++answers; });
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
      const int thread = std::stoi(task.path().filename());
      if (syscall(SYS_tgkill, getpid(), thread, signal) == 0) ++asked;
    }
  }
  for (int i = 0; i < 6000 && answers < asked; ++i) usleep(10'000);
  return asked <= std::ssize(signals) || answers != asked || ZEMUninitialize(ctx) != ZEM_OK;
}

}  // namespace
}  // namespace zem::test

int main(int argc, char** argv) {
  using namespace zem::test;
  if (argc != 3) return 2;
  FailNextNewPlace();  // a host in C has nobody to catch what its first call would throw
  ZEMSetLogFuncSimple(nullptr);
  if (StopFailing()) return 2;
  if (!std::getenv("ZEM_TEST_LOG")) ZEMSetLogFuncSimple([](int, const char*) {});
  const std::string habit = argv[1];
  const Session session(argv[2]);
  if (habit == "own-lua") return Evaluate(argv[2], "'B' < 'a' and 6 * 7") != "42";
  if (habit == "has-large-patterns") return CompileLargePatterns(argv[2]);
  if (habit == "works-at-exit") return WorkWhileEnding(session);
  if (habit == "changes-folder") return WorkInAnotherFolder(session);
  if (habit == "finds-thread-locals") return FindThreadLocals();
  if (habit == "ends-networks") return EndLargeNetworks(argv[2]);
  if (habit == "short-of-memory") {
    return RunShort(argv[2], LimitMemory, {"net.param", "net.bin", " 94"});
  }
  if (habit == "short-of-threads")
    return RunShort(argv[2], LimitThreads, {"thread", "temporarily"});
  if (habit == "calculates-oddly") return CalculateOddly(argv[2]);
  if (habit == "is-a-hardened-service") return StartAsAHardenedService(argv);
  if (habit == "prints-without-output") return PrintWithoutOutput(session);
  if (habit == "has-small-stacks") return WorkOnASmallStack(argv[2]);
  if (habit == "waits-for-a-signal") return WaitForASignal();
  if (habit == "stops-all-threads") return StopAllThreads();
  if (habit == "no-memory-plain") return RunOutOfMemory(session, Session::kPlain);
  if (habit == "no-memory-avx") return RunOutOfMemory(session, Session::kPlain, ZEMRUNNINGMODE_AVX);
  if (habit == "no-memory-device") {
    ZEMSetKVConfig("enable_software_device", "1");
    return RunOutOfMemory(session, Session::kPlain, ZEMRUNNINGMODE_D3D_FP32);
  }
  if (habit == "no-memory-growing") return GrowOutOfMemory(argv[2]);
  if (habit == "no-memory-complex") return RunOutOfMemory(session, Session::kComplex);
  if (habit == "no-memory-scheduler") return RunOutOfMemory(session, Session::kScheduler);
  return 2;
}
