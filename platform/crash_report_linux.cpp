#include "platform/crash_report.h"

#include <execinfo.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <climits>

namespace zem::platform {
namespace {

constexpr int kMaxFrames = 64;

char g_path[PATH_MAX];
alignas(16) char g_stack[64 << 10];  // the crashed thread's own may be what overflowed

// Calls nothing that may wait for a lock of the crashed thread.
void WriteReport(int signal) {
  raise(signal);  // held back until the handler returns, and then nobody handles it
  // In a folder that others may write to, a link could lead to any file of this user's, and a pipe
  // would keep the process from its end.
  constexpr int kNoTraps = O_NOFOLLOW | O_NONBLOCK;
  const int file = open(g_path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | kNoTraps, 0644);
  if (file < 0) return;
  char text[] = "signal 00\n";
  text[7] = static_cast<char>('0' + signal / 10);
  text[8] = static_cast<char>('0' + signal % 10);
  if (write(file, text, sizeof(text) - 1) > 0) {
    void* frames[kMaxFrames];
    backtrace_symbols_fd(frames, backtrace(frames, kMaxFrames), file);
  }
  close(file);
}

}  // namespace

void ReportCrashesTo(const std::string& path) {
  g_path[path.copy(g_path, sizeof(g_path) - 1)] = '\0';
  void* frame;
  backtrace(&frame, 1);  // the first call allocates

  stack_t stack{};
  stack.ss_sp = g_stack;
  stack.ss_size = sizeof(g_stack);
  sigaltstack(&stack, nullptr);
  struct sigaction action {};
  action.sa_handler = WriteReport;
  action.sa_flags = static_cast<int>(SA_ONSTACK | SA_RESETHAND);
  for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) {
    sigaction(signal, &action, nullptr);
  }
}

}  // namespace zem::platform
