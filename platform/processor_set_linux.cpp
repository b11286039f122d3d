#include <pthread.h>
#include <sched.h>

#include <algorithm>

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

}  // namespace

ProcessorSet ProcessorSet::OfThisThread() {
  ProcessorSet result;
  cpu_set_t set;
  if (sched_getaffinity(0, sizeof(set), &set) != 0) return result;
  for (size_t i = 0; i < result.processors_.size() && i < CPU_SETSIZE; ++i)
    result.processors_[i] = CPU_ISSET(i, &set);
  return result;
}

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

}  // namespace zem::platform
