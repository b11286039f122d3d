#pragma once

#include <bitset>
#include <thread>

namespace zem::platform {

// The processors that a thread may run on.
class ProcessorSet {
 public:
  static constexpr int kMost = 1024;

  // None where the system doesn't tell.
  static ProcessorSet OfThisThread();
  static ProcessorSet Of(std::thread::native_handle_type thread);
  static ProcessorSet Only(int processor);

  int count() const { return static_cast<int>(processors_.count()); }
  void Add(const ProcessorSet& others) { processors_ |= others.processors_; }
  // The next one behind `processor`, round and round. There must be one.
  int After(int processor) const;

  // False when the system refuses.
  bool ApplyTo(std::thread& thread) const;
  bool ApplyToThisThread() const;

 private:
  std::bitset<kMost> processors_;
};

int CurrentProcessor();

// False where the system might end the process for giving a thread other processors.
bool MayMoveThreads();

}  // namespace zem::platform
