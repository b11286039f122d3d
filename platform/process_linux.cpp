/*
 * Starts, watches and ends other processes through pidfds, which go on meaning the same process
 * when its number is reused. A started program finds its channel under a fixed descriptor and its
 * requests to end blocked, until it calls IgnoreRequestsToEnd. WaitForEnd first waits for the
 * pidfd and then collects the exit status, which also clears a child from the system's table.
 */
#include "platform/process.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "platform/message_channel.h"
#include "platform/wait_linux.h"

namespace zem::platform {
namespace {

// Blocked at the start and ignored later from this one list: a signal in only one of the two steps
// could strike early or stay pending.
constexpr int kRequestsToEnd[] = {SIGINT, SIGHUP, SIGQUIT, SIGTERM};

// The host may ignore or block signals that the program counts on. Requests to end are held back,
// so that none strikes before the program can ignore it.
void UseDefaultSignals(posix_spawnattr_t& attributes) {
  sigset_t signals;
  sigfillset(&signals);
  // Exec resets handlers by itself, but a signal that the host ignores would stay ignored.
  posix_spawnattr_setsigdefault(&attributes, &signals);
  sigemptyset(&signals);
  for (const int request : kRequestsToEnd) sigaddset(&signals, request);
  posix_spawnattr_setsigmask(&attributes, &signals);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
}

}  // namespace

void IgnoreRequestsToEnd() {
  // Ignoring a signal also discards one that arrived while it was blocked.
  for (const int request : kRequestsToEnd) signal(request, SIG_IGN);
}

Process::Process(int64_t id)
    : handle_(id > 0 ? static_cast<int>(syscall(SYS_pidfd_open, static_cast<pid_t>(id), 0)) : -1) {}

Process::Process(const std::string& program, const std::string& argument,
                 const MessageChannel& channel) {
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  UseDefaultSignals(attributes);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  constexpr int kInherited = MessageChannel::kInheritedHandle;
  // These run in the child in this order: the channel must be copied before its old number is
  // closed with the others.
  posix_spawn_file_actions_adddup2(&files, channel.handle().value(), kInherited);
  posix_spawn_file_actions_addclosefrom_np(&files, kInherited + 1);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);

  std::string texts[] = {program, argument};
  char* const arguments[] = {texts[0].data(), texts[1].data(), nullptr};
  pid_t id = 0;
  const int error = posix_spawn(&id, program.c_str(), &files, &attributes, arguments, environ);
  posix_spawn_file_actions_destroy(&files);
  posix_spawnattr_destroy(&attributes);
  if (error != 0) {
    // posix_spawn returns its error. It is put into errno last, so that the clean-up can't
    // overwrite it.
    errno = error;
    return;
  }
  *this = Process(id);
  if (handle_) return;
  // kill and waitpid may change errno, and the caller is to learn why there is no pidfd.
  const int reason = errno;
  kill(id, SIGKILL);  // nobody could end it or wait for it later
  while (waitpid(id, nullptr, 0) < 0 && errno == EINTR) {
  }
  errno = reason;
}

void Process::Kill() const {
  if (handle_) syscall(SYS_pidfd_send_signal, handle_.value(), SIGKILL, nullptr, 0);
}

bool Process::WaitForEnd(Deadline deadline, int* code) const {
  // `code` stays untouched here and whenever the deadline passes.
  if (!handle_) return true;
  pollfd entry{handle_.value(), POLLIN, 0};
  if (!WaitForAny({&entry, 1}, deadline)) return false;
  // A child whose last threads or debugger still hold it can't be waited for yet.
  siginfo_t end{};
  // While the child can't be collected, waitid succeeds with si_pid 0. For somebody else's
  // process, or a child collected before, it fails and leaves `end` zeroed, so the code is 0.
  while (waitid(P_PIDFD, handle_.value(), &end, WEXITED | WNOHANG) == 0 && end.si_pid == 0) {
    if (Deadline::clock::now() >= deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  const bool killed = end.si_code == CLD_KILLED || end.si_code == CLD_DUMPED;
  // Exit code 3 gives 3; SIGKILL, which is 9, gives 137.
  if (code) *code = killed ? 128 + end.si_status : end.si_status;
  return true;
}

}  // namespace zem::platform
