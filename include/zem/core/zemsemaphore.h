#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

#include "zem_core.h"

namespace zem {

// A counting semaphore that can also let chosen threads through once without a permit.
class ZEM_API ZEMSemaphore {
 public:
  explicit ZEMSemaphore(int count = 0) : count_(count) {}

  ZEMErrorCode_ Signal();
  ZEMErrorCode_ SignalAll();  // wakes every waiter, adds no permit
  void SetNotifiedThreadIds(const std::set<std::thread::id>& ids);
  ZEMErrorCode_ Wait();
  ZEMErrorCode_ Wait(unsigned int milliseconds, bool& timed_out);

  int count() const { return count_; }
  void set_count(int count) { count_ = count; }

 private:
  // With the mutex held.
  bool MayPass() const;
  void Pass();

  std::atomic<int> count_;
  std::mutex mutex_;
  std::condition_variable condition_;
  std::set<std::thread::id> notified_;
};

}  // namespace zem
