#include <sched.h>

#include <algorithm>
#include <atomic>
#include <barrier>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "platform/processor_set.h"
#include "tests/test_support.h"
#include "zem/core/zemmultithreadacc.h"

namespace zem {
namespace {

using Jobs = std::vector<std::function<void()>>;

// Which thread ran each job of a batch: 'c' for the caller, '0' for the first other one, and so on.
// The caller takes back shares that nobody has begun, so jobs last until `threads` have come.
std::string Dealing(int workers, int requested, int job_count, size_t threads = 1) {
  std::mutex mutex;
  std::condition_variable came;
  std::set<std::thread::id> seen;
  std::vector<std::thread::id> ran_on(job_count);
  Jobs jobs;
  for (std::thread::id& id : ran_on) {
    jobs.emplace_back([&] {
      id = std::this_thread::get_id();
      std::unique_lock lock(mutex);
      seen.insert(id);
      came.notify_all();
      came.wait_for(lock, std::chrono::seconds(5), [&] { return seen.size() >= threads; });
    });
  }
  const auto pool = CreateMultiThreadAcc(workers);
  EXPECT_EQ(ZEM_OK, pool->RunTasks(jobs, requested));
  pool->Stop();

  std::map<std::thread::id, char> names{{std::this_thread::get_id(), 'c'}};
  std::string dealing;
  for (const std::thread::id id : ran_on) {
    dealing += names.emplace(id, static_cast<char>('0' + names.size() - 1)).first->second;
  }
  return dealing;
}

TEST(ThreadPool, DealsJobsInTurnAndKeepsAFullShare) {
  EXPECT_EQ("012301cc", Dealing(4, 4, 8, 5));
  EXPECT_EQ("012301cc", Dealing(4, -1, 8, 5));
  EXPECT_EQ("01ccc", Dealing(3, 2, 5, 3));
  EXPECT_EQ("012c", Dealing(4, 9, 4, 4));
  EXPECT_EQ("c", Dealing(4, 4, 1));
  EXPECT_EQ("ccc", Dealing(4, 1, 3));
  EXPECT_EQ("ccc", Dealing(4, 0, 3));
  EXPECT_EQ("ccc", Dealing(1, 4, 3));
  EXPECT_EQ("ccc", Dealing(-2, 4, 3));
  EXPECT_EQ("", Dealing(4, 4, 0));
}

TEST(ThreadPool, TakesTinyNumbersAsTheCallerDoes) {
  constexpr int kThreads = 4;
  const auto pool = CreateMultiThreadAcc(kThreads);
  const unsigned own = test::ArithmeticSettings();
  for (const unsigned callers : {own | test::kTinyNumbersAreZero, own}) {
    _mm_setcsr(callers);
    std::barrier together(kThreads);  // a job for each thread
    unsigned found[kThreads];
    Jobs jobs;
    for (unsigned& settings : found) {
      jobs.emplace_back([&] {
        together.arrive_and_wait();
        settings = test::ArithmeticSettings();
      });
    }
    pool->RunTasks(jobs, kThreads);
    for (const unsigned settings : found) EXPECT_EQ(callers, settings);
  }
}

#if defined(__SANITIZE_THREAD__)
constexpr int kPools = 1000;
#else
constexpr int kPools = 100;
#endif

TEST(ThreadPool, ReturnsOnlyWhenEveryJobOfTheBatchHasFinished) {
  // New workers are the hard case: the first batch may come before they have gone to sleep.
  for (int i = 0; i < kPools; ++i) {
    const auto pool = CreateMultiThreadAcc(2);
    int runs[4] = {};
    Jobs jobs;
    for (int& count : runs) {
      jobs.emplace_back([&count] { ++count; });
    }
    for (int batch = 1; batch <= 100; ++batch) {
      pool->RunTasks(jobs, 2);
      for (const int count : runs) ASSERT_EQ(batch, count);
    }
    pool->Stop();
  }
}

TEST(ThreadPool, ThrowingJobComesBackToTheCallerAfterTheBatch) {
  const auto pool = CreateMultiThreadAcc(3);
  for (const int thrower : {0, 4, 5}) {  // on two of the workers and on the caller
    std::atomic<int> finished{0};
    Jobs jobs(6, [&finished] { ++finished; });
    jobs[thrower] = [] { throw std::runtime_error("a job"); };
    EXPECT_THROW(pool->RunTasks(jobs, 3), std::runtime_error);
    EXPECT_EQ(5, finished);
    jobs[thrower] = nullptr;
    EXPECT_THROW(pool->RunTasks(jobs, 3), std::bad_function_call);
    jobs[thrower] = jobs[1];
    EXPECT_EQ(ZEM_OK, pool->RunTasks(jobs, 3));
  }
  pool->Stop();
}

TEST(ThreadPool, BatchWithinABatchRunsOnItsOwnThread) {
  const auto pool = CreateMultiThreadAcc(2);
  std::atomic<int> strangers{0};
  Jobs outer(4, [&] {
    const std::thread::id self = std::this_thread::get_id();
    Jobs inner(4, [&strangers, self] { strangers += std::this_thread::get_id() != self; });
    pool->RunTasks(inner, 2);
  });
  pool->RunTasks(outer, 2);
  EXPECT_EQ(0, strangers);
  pool->Stop();
}

// Twenty minutes of video have as many. The last worker never gets a share until it is to end.
TEST(WorkerPool, EndsAfterMillionsOfBatches) {
  const auto pool = CreateMultiThreadAcc(2);
  Jobs jobs(2, [] {});
  pool->BeginRequest();
  for (int i = 0; i < (1 << 21) + 10; ++i) pool->RunTasks(jobs, 2);
  pool->EndRequest();
  EXPECT_EQ(ZEM_OK, pool->Stop());
}

TEST(ThreadPool, IdleWorkersUseNoProcessorTime) {
  const auto pool = CreateMultiThreadAcc(4);
  Jobs jobs(8, [] {});
  pool->RunTasks(jobs, 4);
  const std::clock_t before = std::clock();
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 20);
  pool->Stop();
}

TEST(ThreadPool, WorkersStayAwakeInARequestOnlyWithProcessorsEnough) {
  using platform::ProcessorSet;
  const ProcessorSet allowed = ProcessorSet::OfThisThread();
  if (allowed.count() < 4 || !platform::MayMoveThreads()) GTEST_SKIP();
  ProcessorSet::Only(platform::CurrentProcessor()).ApplyToThisThread();
  const auto pool = CreateMultiThreadAcc(4);
  Jobs jobs(4, [] {});
  const auto milliseconds_awake = [&] {
    const std::clock_t before = std::clock();
    for (int request = 0; request < 50; ++request) {
      pool->BeginRequest();
      pool->RunTasks(jobs, 4);
      std::this_thread::sleep_for(std::chrono::milliseconds(3));
      pool->EndRequest();
    }
    return (std::clock() - before) * 1000 / CLOCKS_PER_SEC;
  };
  EXPECT_LT(milliseconds_awake(), 40);
  allowed.ApplyToThisThread();
  std::this_thread::sleep_for(std::chrono::milliseconds(3));
  EXPECT_GT(milliseconds_awake(), 40);  // the workers have come to the caller's processors

  // A container may lose processors, for all its threads.
  cpu_set_t all;
  sched_getaffinity(0, sizeof(all), &all);
  cpu_set_t one;
  CPU_ZERO(&one);
  CPU_SET(platform::CurrentProcessor(), &one);
  const auto run_on = [](const cpu_set_t& processors) {
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
      sched_setaffinity(std::stoi(thread.path().filename()), sizeof(processors), &processors);
    }
  };
  run_on(one);
  milliseconds_awake();  // until the pool notices
  EXPECT_LT(milliseconds_awake(), 40);
  run_on(all);
  pool->Stop();
}

// Requests to a pool of three threads, each of which counts the processors that it may run on.
class CountingRequests {
 public:
  CountingRequests() {
    for (int& count : found_) {
      jobs_.emplace_back([&] {
        count = platform::ProcessorSet::OfThisThread().count();
        together_.arrive_and_wait();
      });
    }
  }

  // The fewest.
  int Next() {
    pool_->BeginRequest();
    pool_->RunTasks(jobs_, 3);
    pool_->EndRequest();
    return *std::ranges::min_element(found_);
  }

 private:
  const std::shared_ptr<ZEMMultiThreadAcc> pool_ = CreateMultiThreadAcc(3);
  std::barrier<> together_{3};
  int found_[3] = {};
  Jobs jobs_;
};

// After a pause each worker wakes on a processor of its own, but must not stay there.
TEST(ThreadPool, WorkersMayRunOnAnyProcessorOnceTheyAreAwake) {
  const int allowed = platform::ProcessorSet::OfThisThread().count();
  if (allowed < 3) GTEST_SKIP();
  CountingRequests requests;
  int fewest = 0;
  // A worker that had not gone to sleep yet is free from the next request on.
  for (int i = 0; i < 50 && fewest < allowed; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    fewest = requests.Next();
  }
  EXPECT_EQ(allowed, fewest);
}

TEST(ThreadPool, WorkersWithTooFewProcessorsGetTheCallersWithoutAPause) {
  using platform::ProcessorSet;
  const ProcessorSet allowed = ProcessorSet::OfThisThread();
  if (allowed.count() < 3 || !platform::MayMoveThreads()) GTEST_SKIP();
  ProcessorSet::Only(platform::CurrentProcessor()).ApplyToThisThread();
  CountingRequests requests;
  EXPECT_EQ(1, requests.Next());  // which counts as one after a pause
  allowed.ApplyToThisThread();
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
  while (std::chrono::steady_clock::now() < end) requests.Next();
  EXPECT_EQ(allowed.count(), requests.Next());
}

}  // namespace
}  // namespace zem
