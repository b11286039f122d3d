#include <fcntl.h>
#include <pthread.h>
#include <sched.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "platform/handle.h"
#include "platform/processor_set.h"

namespace zem::platform {
namespace {

bool Apply(const std::bitset<ProcessorSet::kMost>& processors, pthread_t thread) {
  cpu_set_t set;
  CPU_ZERO(&set);
  for (size_t i = 0; i < processors.size() && i < CPU_SETSIZE; ++i) {
    if (processors[i]) CPU_SET(i, &set);
  }
  return pthread_setaffinity_np(thread, sizeof(set), &set) == 0;
}

// Some servers hide systemd's INVOCATION_ID from their workers, and some services can't see their
// control group. A desktop's programs have the variable too, but in a scope of their user's
// manager.
bool MayBeService() {
  char text[4096];
  const Handle file(open("/proc/self/cgroup", O_RDONLY | O_CLOEXEC));
  const ssize_t size = read(file.value(), text, sizeof(text));
  if (size <= 0) return true;
  const std::string_view groups(text, size);
  const size_t manager = groups.rfind("/user@");
  if (manager != groups.npos && groups.find(".scope", manager) != groups.npos) return false;
  return groups.find(".service") != groups.npos || std::getenv("INVOCATION_ID");
}

// systemd ends a service at a call that its filter forbids, and hardened services must not choose
// their threads' processors. A process can see that it has a filter, not what it forbids. Asked
// while the library is loaded: a host may forbid itself further calls later.
const bool g_is_filtered_service = MayBeService() && prctl(PR_GET_SECCOMP) != 0;

}  // namespace

ProcessorSet ProcessorSet::Of(pthread_t thread) {
  ProcessorSet result;
  cpu_set_t set;
  if (pthread_getaffinity_np(thread, sizeof(set), &set) != 0) return result;
  for (size_t i = 0; i < result.processors_.size() && i < CPU_SETSIZE; ++i)
    result.processors_[i] = CPU_ISSET(i, &set);
  return result;
}

ProcessorSet ProcessorSet::OfThisThread() { return Of(pthread_self()); }

ProcessorSet ProcessorSet::Only(int processor) {
  ProcessorSet result;
  result.processors_[processor] = true;
  return result;
}

int ProcessorSet::After(int processor) const {
  do processor = (processor + 1) % kMost;
  while (!processors_[processor]);
  return processor;
}

bool ProcessorSet::ApplyTo(std::thread& thread) const {
  return Apply(processors_, thread.native_handle());
}

bool ProcessorSet::ApplyToThisThread() const { return Apply(processors_, pthread_self()); }

int CurrentProcessor() { return std::max(sched_getcpu(), 0); }

bool MayMoveThreads() { return !g_is_filtered_service; }

}  // namespace zem::platform
