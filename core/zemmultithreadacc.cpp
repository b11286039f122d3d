#include "zem/core/zemmultithreadacc.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <exception>
#include <thread>
#include <utility>

namespace zem {
namespace {

using Job = std::function<void()>;

// Every step-th job from `first` to the one before `end`.
struct Share {
  Job* jobs = nullptr;
  size_t first = 0;
  size_t end = 0;
  size_t step = 1;
};

// A job that throws keeps none of the others from running.
void Run(const Share& share, std::exception_ptr& failure) {
  for (size_t i = share.first; i < share.end; i += share.step) {
    try {
      share.jobs[i]();
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
}

// Counts a batch's workers down to 0, which its caller waits for.
class Countdown {
 public:
  void Set(int count) { left_ = count; }
  void Tick() {
    if (--left_ == 0) left_.notify_one();
  }
  void Wait() const {
    for (int left = left_; left > 0; left = left_) left_.wait(left);
  }

 private:
  std::atomic<int> left_{0};
};

// A thread that sleeps until it gets a share. It goes to sleep at once: looking out for the next
// share first made small batches five times slower on a machine that has other work. Each has cache
// lines of its own.
class alignas(64) Worker {
 public:
  ~Worker() {
    if (!thread_.joinable()) return;
    Give({});
    thread_.join();
  }

  void Start(Countdown& batch) {
    thread_ = std::thread([this, &batch] { Loop(batch); });
  }

  // An empty share ends the thread.
  void Give(const Share& share) {
    share_ = share;
    ++given_;
    given_.notify_one();
  }

  // The exception of the last share, if a job threw one.
  std::exception_ptr TakeFailure() { return std::exchange(failure_, nullptr); }

 private:
  void Loop(Countdown& batch) {
    for (uint32_t done = 0;; ++done) {
      given_.wait(done);
      if (!share_.jobs) return;
      Run(share_, failure_);
      batch.Tick();
    }
  }

  std::atomic<uint32_t> given_{0};
  Share share_;
  std::exception_ptr failure_;
  std::thread thread_;
};

class ZEMMultiThreadAccSTL : public ZEMMultiThreadAcc {
 public:
  // A single worker would never get a job: the caller's share is then the whole batch.
  explicit ZEMMultiThreadAccSTL(int thread_count)
      : ZEMMultiThreadAcc(std::max(thread_count, 0)),
        workers_(thread_count > 1 ? thread_count : 0) {
    for (Worker& worker : workers_) worker.Start(batch_);
  }

  ZEMErrorCode_ RunTasks(std::vector<Job>& jobs, int requested) override {
    // A negative request is, unsigned, more than any pool has.
    const size_t used = std::min(static_cast<size_t>(requested), workers_.size());
    const size_t own = used == 0 ? jobs.size() : (jobs.size() + used - 1) / used;
    const size_t dealt = jobs.size() - own;
    std::exception_ptr failure;
    // Whoever comes while a batch runs, such as one of its jobs, runs all of its own.
    if (dealt == 0 || busy_.exchange(true)) {
      Run({jobs.data(), 0, jobs.size(), 1}, failure);
    } else {
      const size_t woken = std::min(used, dealt);
      batch_.Set(static_cast<int>(woken));
      for (size_t i = 0; i < woken; ++i) workers_[i].Give({jobs.data(), i, dealt, used});
      Run({jobs.data(), dealt, jobs.size(), 1}, failure);
      batch_.Wait();
      for (size_t i = 0; i < woken; ++i) {
        if (std::exception_ptr thrown = workers_[i].TakeFailure()) failure = thrown;
      }
      busy_ = false;
    }
    if (failure) std::rethrow_exception(failure);
    return ZEM_OK;
  }

  ZEMErrorCode_ Stop() override {
    workers_.clear();
    return ZEM_OK;
  }

 private:
  std::atomic<bool> busy_{false};
  Countdown batch_;
  std::vector<Worker> workers_;
};

}  // namespace

std::shared_ptr<ZEMMultiThreadAcc> CreateMultiThreadAcc(int thread_count) {
  return std::make_shared<ZEMMultiThreadAccSTL>(thread_count);
}

}  // namespace zem
