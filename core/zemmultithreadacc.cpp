#include "zem/core/zemmultithreadacc.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <exception>
#include <mutex>
#include <span>
#include <thread>
#include <utility>

#include "core/lookout.h"
#include "core/start_thread.h"
#include "platform/plain_arithmetic.h"
#include "platform/processor_set.h"

namespace zem {
namespace {

using Clock = std::chrono::steady_clock;
using Job = std::function<void()>;
using platform::ProcessorSet;

// run(work, i) for every step-th i from `first` to the one before `end`.
struct Share {
  const void* work = nullptr;
  void (*run)(const void* work, int i) = nullptr;
  int first = 0;
  int end = 0;
  int step = 1;
};

// A job that throws keeps none of the others from running.
void Run(const Share& share, std::exception_ptr& failure) {
  for (int i = share.first; i < share.end; i += share.step) {
    try {
      share.run(share.work, i);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
}

// What a batch's caller tells the workers, in one cache line that all of them read.
struct alignas(64) Call {
  // Counts the batches in its upper bits; the lower ones say how many workers have a share. It must
  // never wrap: a worker may have had no share since it began.
  static constexpr uint64_t kNext = 1 << 10;
  std::atomic<uint64_t> number{0};
  Share share;                // the first worker's; the next one begins with the next job
  unsigned tiny_numbers = 0;  // the caller's: results must not depend on who runs what
  bool over = false;          // the workers end
};

// A thread of the pool. Within a request it looks out for its next share, since the next layer is
// microseconds away; between requests it sleeps. A cache line that another core has written can
// take a quarter of a microsecond to come, so none is written from both sides while a batch runs.
class Worker {
 public:
  template <typename Loop>
  void Start(Loop loop) {
    thread_ = StartThread(loop);
  }
  void Join() {
    if (thread_.joinable()) thread_.join();
  }

  // Who comes first, the worker or the caller that has nothing else to do, runs the share.
  bool Claim(uint64_t call) {
    uint64_t last = claimed_;
    return call > last && claimed_.compare_exchange_strong(last, call);
  }

  // The caller deals a share, whoever has claimed it finishes it, and the caller awaits that.
  void Deal() { ++dealt_; }
  // Whether the caller had to run the last share itself.
  bool late() const { return late_; }
  void SetLate(bool late) { late_ = late; }
  void Finish() {
    ++finished_;
    finished_.notify_one();
  }
  bool finished() const { return finished_ == dealt_; }
  void Await() const {
    for (uint32_t count = finished_; count != dealt_; count = finished_) finished_.wait(count);
  }

  // Until somebody wakes it, unless called() holds by now. The worker sets asleep_ and then reads
  // the call's number; the caller writes that number and then reads asleep_. All four are
  // sequentially consistent, so one of the two sees what the other wrote. With a weaker order both
  // could miss it, and the worker would sleep through its share.
  template <typename Called>
  void Sleep(Called called) {
    const uint32_t alarm = alarm_;
    asleep_ = true;
    if (!called()) alarm_.wait(alarm);
    asleep_ = false;
    const std::lock_guard<std::mutex> lock(place_);
    if (std::exchange(tied_, false)) allowed_.ApplyToThisThread();
  }
  void Wake() {
    if (!asleep_) return;
    ++alarm_;
    alarm_.notify_one();
  }
  ProcessorSet processors() { return ProcessorSet::Of(thread_.native_handle()); }
  void MayRunOn(const ProcessorSet& allowed) {
    const std::lock_guard<std::mutex> lock(place_);
    tied_ = false;
    allowed.ApplyTo(thread_);
  }
  // The thread wakes on this processor; from there on the system may move it.
  void WakeOn(int processor, const ProcessorSet& allowed) {
    const std::lock_guard<std::mutex> lock(place_);
    allowed_ = allowed;
    tied_ = ProcessorSet::Only(processor).ApplyTo(thread_);
  }

  // The exception of the last share, if a job threw one.
  std::exception_ptr& failure() { return failure_; }

 private:
  alignas(64) std::atomic<uint64_t> claimed_{0};
  alignas(64) std::atomic<uint32_t> finished_{0};
  std::exception_ptr failure_;
  alignas(64) uint32_t dealt_ = 0;
  bool late_ = false;
  std::atomic<uint32_t> alarm_{0};
  std::atomic<bool> asleep_{false};
  std::mutex place_;
  bool tied_ = false;
  ProcessorSet allowed_;
  std::thread thread_;
};

class ZEMMultiThreadAccSTL : public ZEMMultiThreadAcc {
 public:
  // A single worker would never get a job: the caller's share is then the whole batch.
  explicit ZEMMultiThreadAccSTL(int thread_count)
      : ZEMMultiThreadAcc(std::max(thread_count, 0)),
        workers_(thread_count > 1 ? std::min<int>(thread_count, Call::kNext - 1) : 0) {
    try {
      for (size_t i = 0; i < workers_.size(); ++i) workers_[i].Start([this, i] { Work(i); });
    } catch (...) {
      ZEMMultiThreadAccSTL::Stop();
      throw;
    }
  }
  ~ZEMMultiThreadAccSTL() override { Stop(); }

  ZEMErrorCode_ RunTasks(std::vector<Job>& jobs, int requested) override {
    // A negative request is, unsigned, more than any pool has.
    const size_t used = std::min(static_cast<size_t>(requested), workers_.size());
    const auto run = [](const void* jobs, int i) { static_cast<const Job*>(jobs)[i](); };
    RunAll({jobs.data(), run, 0, static_cast<int>(jobs.size())}, static_cast<int>(used));
    return ZEM_OK;
  }
  void RunBands(int bands, const void* work, void (*run)(const void*, int)) override {
    RunAll({work, run, 0, bands}, std::min(bands, static_cast<int>(workers_.size())));
  }

  void BeginRequest() override {
    if (workers_.empty() || !lookout_.Open()) return;
    const Clock::time_point now = Clock::now();
    if (now - ended_.load() > kLongPause) spread_due_ = true;
    if (now - counted_ < kNowAndThen) return;
    counted_ = now;
    CountProcessors();
  }
  void EndRequest() override {
    if (workers_.empty()) return;
    ended_ = Clock::now();
    lookout_.Close();
  }

  ZEMErrorCode_ Stop() override {
    if (workers_.empty()) return ZEM_OK;
    call_.over = true;
    Announce(workers_.size());
    for (Worker& worker : workers_) worker.Join();
    workers_.clear();
    return ZEM_OK;
  }

 private:
  static constexpr std::chrono::microseconds kNearlyDone{10};
  static constexpr std::chrono::milliseconds kLongPause{2};
  static constexpr std::chrono::milliseconds kNowAndThen{100};

  void Work(size_t index) {
    Worker& self = workers_[index];
    for (uint64_t seen = 0;;) {
      // Who has no share, as the last worker while the caller takes part, sleeps on.
      const auto called = [&] {
        const uint64_t number = call_.number;
        return number != seen && index < number % Call::kNext;
      };
      lookout_.Watch(called);
      while (!called()) self.Sleep(called);
      seen = call_.number;
      if (index >= seen % Call::kNext || !self.Claim(seen)) continue;
      if (call_.over) return;
      platform::SetTinyNumbers(call_.tiny_numbers);
      Run(ShareOf(index), self.failure());
      self.Finish();
    }
  }

  Share ShareOf(size_t worker) const {
    Share share = call_.share;
    share.first = static_cast<int>(worker);
    return share;
  }

  // With the help of `used` workers.
  void RunAll(const Share& all, int used) {
    const int own = used == 0 ? all.end : (all.end + used - 1) / used;
    const int dealt = all.end - own;
    std::exception_ptr failure;
    // Whoever comes while a batch runs, such as one of its jobs, runs all of its own.
    if (dealt == 0 || busy_.exchange(true)) {
      Run(all, failure);
    } else {
      if (spread_due_.exchange(false)) SpreadWorkers();
      RunShared(all, dealt, used, failure);
      busy_ = false;
    }
    if (failure) std::rethrow_exception(failure);
  }

  uint64_t Announce(size_t woken) {
    const uint64_t batches = call_.number / Call::kNext + 1;
    const uint64_t number = batches * Call::kNext + woken;
    call_.number = number;
    for (size_t i = 0; i < woken; ++i) workers_[i].Wake();
    return number;
  }

  void RunShared(const Share& all, int dealt, int used, std::exception_ptr& failure) {
    const std::span woken(workers_.data(), std::min(used, dealt));
    for (Worker& worker : woken) worker.Deal();
    call_.share = {all.work, all.run, 0, dealt, used};
    call_.tiny_numbers = platform::TinyNumbers();
    const uint64_t call = Announce(woken.size());
    Run({all.work, all.run, dealt, all.end}, failure);

    // Shares that nobody has begun by now belong to workers that the system keeps from running. It
    // often does so for many batches, which needn't wait for them again.
    const auto done = [&] { return std::ranges::all_of(woken, &Worker::finished); };
    const auto nearly_done = [&] {
      return std::ranges::all_of(woken, [](const Worker& w) { return w.finished() || w.late(); });
    };
    lookout_.Watch(nearly_done, kNearlyDone);
    for (size_t i = 0; i < woken.size(); ++i) {
      woken[i].SetLate(!woken[i].finished() && woken[i].Claim(call));
      if (!woken[i].late()) continue;
      Run(ShareOf(i), failure);
      woken[i].Finish();
    }
    lookout_.Watch(done);
    for (Worker& worker : woken) {
      worker.Await();
      if (worker.failure()) failure = std::exchange(worker.failure(), nullptr);
    }
  }

  // With half as many processors as threads, or fewer, it is faster to sleep. With more, looking
  // out lets one context work up to twice as fast.
  static bool IsCrowd(int threads, int processors) {
    return processors > 0 && 2 * processors <= threads;  // 0 where the system doesn't tell
  }

  // A container may lose processors while it runs, or get others in their place. The workers then
  // keep to what is left of theirs, which may be less than the caller has.
  void CountProcessors() {
    const int threads = static_cast<int>(workers_.size());
    ProcessorSet all;  // nearly always the first worker's, but a host may give each one of its own
    for (int i = 0; i + 1 < threads && all.count() < threads; ++i) {
      all.Add(workers_[i].processors());
    }
    const ProcessorSet own = ProcessorSet::OfThisThread();
    bool crowded = IsCrowd(threads - 1, all.count());
    if (crowded && own.count() > all.count() && platform::MayMoveThreads()) {
      for (Worker& worker : workers_) worker.MayRunOn(own);
      crowded = false;
    }
    all.Add(own);
    lookout_.SetCrowded(crowded || IsCrowd(threads, all.count()));
  }

  // Lets each worker wake on a processor of its own, beside the caller's. A virtual machine that
  // has been idle for some milliseconds wakes several threads on one processor and needs as long
  // again to part them.
  void SpreadWorkers() {
    const ProcessorSet allowed = ProcessorSet::OfThisThread();
    if (allowed.count() < std::ssize(workers_) || !platform::MayMoveThreads()) return;
    lookout_.SetCrowded(false);
    int processor = platform::CurrentProcessor();
    for (size_t i = 0; i + 1 < workers_.size(); ++i) {
      processor = allowed.After(processor);
      workers_[i].WakeOn(processor, allowed);
    }
  }

  std::atomic<Clock::time_point> ended_{Clock::time_point()};  // the last request
  Clock::time_point counted_;                                  // the processors
  std::atomic<bool> spread_due_{false};  // before the next batch: a request may have none
  std::atomic<bool> busy_{false};
  Lookout lookout_;
  Call call_;
  std::vector<Worker> workers_;
};

}  // namespace

std::shared_ptr<ZEMMultiThreadAcc> CreateMultiThreadAcc(int thread_count) {
  return std::make_shared<ZEMMultiThreadAccSTL>(thread_count);
}

}  // namespace zem
