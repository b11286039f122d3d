/*
 * Lets threads wait until the count is above zero or until their id is on a list. For the second
 * way, SetNotifiedThreadIds comes first and SignalAll then wakes the sleepers to look.
 */
#include "zem/core/zemsemaphore.h"

#include <algorithm>
#include <chrono>

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSemaphore";

}  // namespace

ZEMErrorCode_ ZEMSemaphore::Signal() {
  std::lock_guard lock(mutex_);
  // Notified under the lock, so a waiter can't return and destroy the semaphore before notify_one
  // is done.
  if (++count_ > 0) condition_.notify_one();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSemaphore::SignalAll() {
  std::lock_guard lock(mutex_);
  condition_.notify_all();
  return ZEM_OK;
}

void ZEMSemaphore::SetNotifiedThreadIds(const std::set<std::thread::id>& ids) {
  std::lock_guard lock(mutex_);
  notified_ = ids;
}

ZEMErrorCode_ ZEMSemaphore::Wait() {
  std::unique_lock lock(mutex_);
  condition_.wait(lock, [this] { return MayPass(); });
  Pass();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSemaphore::Wait(unsigned int milliseconds, bool& timed_out) {
  // Taken before the lock, so time spent getting the mutex counts as waiting.
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
  std::unique_lock lock(mutex_);
  const bool waits = !MayPass();
  timed_out = waits && !condition_.wait_until(lock, deadline, [this] { return MayPass(); });
  const int count = count_;
  if (!timed_out) Pass();
  lock.unlock();
  if (waits) ZEM_LOG(kLogInfo, kTag, "status:%d, _count:%d", timed_out, count);
  return ZEM_OK;
}

bool ZEMSemaphore::MayPass() const {
  return count_ > 0 || notified_.count(std::this_thread::get_id()) > 0;
}

void ZEMSemaphore::Pass() {
  // A place on the list is good for one pass.
  notified_.erase(std::this_thread::get_id());
  // A listed thread may pass at count 0, which must not become -1.
  count_ = std::max(count_ - 1, 0);
}

}  // namespace zem
