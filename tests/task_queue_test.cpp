/*
 * Exercises the semaphore, the task queue and the looper with real threads. Where order or counts
 * matter, a worker is first parked on a Barrier, the queue is filled, and only then is the barrier
 * opened, so the result doesn't depend on timing. Tasks reach the test's locals by reference, so a
 * test must wait for them or stop the queue before those locals go. Results come back through a
 * semaphore, a task's done or the error code of a send.
 */
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "zem/core/zemlooper.h"
#include "zem/core/zemsemaphore.h"
#include "zem/core/zemtaskqueue.h"

namespace zem {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

std::shared_ptr<ZEMTask> Task(std::function<void()> function, std::thread::id target = {}) {
  auto task = std::make_shared<ZEMLooperTask>(std::move(function));
  task->target_thread_id = target;
  return task;
}

// Keeps a queue's worker busy until it is opened.
class Barrier {
 public:
  // The task keeps a pointer to this barrier, so the barrier must outlive it. AwaitWorker returns
  // once a worker is inside the task, and the worker then stays there until Open.
  std::shared_ptr<ZEMTask> Task(std::thread::id target = {}) {
    // The qualification is needed because the member Task hides the free function.
    return zem::Task(
        [this] {
          reached_.Signal();
          open_.Wait();
        },
        target);
  }
  void AwaitWorker() { reached_.Wait(); }
  void Open() { open_.Signal(); }

 private:
  ZEMSemaphore reached_;
  ZEMSemaphore open_;
};

TEST(ThreadSemaphore, PermitsAndNotificationsLetThrough) {
  test::LogLines log;
  bool timed_out = false;
  ZEMSemaphore semaphore(2);
  semaphore.Wait();
  semaphore.Wait();
  semaphore.Wait(0, timed_out);
  EXPECT_TRUE(timed_out);
  EXPECT_TRUE(log.Has("status:1, _count:0"));

  // The count is 0 by now, so the next Wait gets through on the notification alone. That works
  // once, as the timeout after it shows.
  semaphore.SetNotifiedThreadIds({std::this_thread::get_id()});
  semaphore.Wait();
  EXPECT_EQ(0, semaphore.count());
  semaphore.Wait(0, timed_out);
  EXPECT_TRUE(timed_out);

  // From -1 the first Signal only reaches 0, which lets no one through; the second makes it 1.
  semaphore.set_count(-1);
  semaphore.Signal();
  semaphore.Wait(0, timed_out);
  EXPECT_TRUE(timed_out);
  semaphore.Signal();
  semaphore.Wait(0, timed_out);
  EXPECT_FALSE(timed_out);
}

TEST(ThreadSemaphore, WakingUpIsNoPermit) {
  test::LogLines log;
  ZEMSemaphore semaphore;
  std::atomic<bool> over{false};
  // SignalAll wakes the waiter again and again without adding a permit, so Wait must recheck the
  // count and still last its full 50 ms.
  std::thread waker([&] {
    while (!over) semaphore.SignalAll();
  });
  bool timed_out = false;
  const auto start = Clock::now();
  semaphore.Wait(50, timed_out);
  EXPECT_TRUE(timed_out);
  EXPECT_GE(Clock::now() - start, milliseconds(50));
  over = true;
  waker.join();
}

TEST(ThreadQueue, RunsTasksOnTheirWorkerAndInOrder) {
  ZEMTaskQueue queue;
  queue.Start(2);
  const std::thread::id first = queue.thread_id()[0].get_id();
  const std::thread::id second = queue.thread_id()[1].get_id();
  Barrier barriers[2];
  queue.RunsTaskAsync(barriers[0].Task(first), false);
  queue.RunsTaskAsync(barriers[1].Task(second), false);
  barriers[0].AwaitWorker();
  barriers[1].AwaitWorker();

  // Only the first worker goes on, so it takes everything but the second's own task.
  std::string order;
  std::thread::id ran_on;
  const auto add = [&order](char c) { return [&order, c] { order += c; }; };
  // The flag puts a task at the front, so b passes c. The task addressed to the first worker runs
  // before both, though it was queued after them.
  queue.RunsTaskAsync(Task(add('c')), false);
  queue.RunsTaskAsync(Task(add('b')), true);
  queue.RunsTaskAsync(Task(add('a'), first), false);
  const auto addressed = Task([&ran_on] { ran_on = std::this_thread::get_id(); }, second);
  queue.RunsTaskAsync(addressed, false);
  EXPECT_EQ(4, queue.GetTotalTaskCnt());
  EXPECT_EQ(2, queue.running_task_cnt());
  barriers[0].Open();
  // d is queued last and waited for, so a, b and c have run when this returns, and order can be
  // read without a lock.
  EXPECT_EQ(ZEM_OK, queue.RunTaskSync(Task(add('d')), false));
  EXPECT_EQ("abcd", order);
  EXPECT_EQ(1, queue.GetTotalTaskCnt());

  barriers[1].Open();
  addressed->done.Wait();
  EXPECT_EQ(second, ran_on);
  queue.Stop();
}

TEST(ThreadQueue, EveryTaskRunsOnce) {
  test::LogLines log;
  ZEMTaskQueue queue;
  queue.Start(4);
  ZEMSemaphore ran;
  std::atomic<int> astray{0};
  std::vector<std::thread> senders;
  for (int s = 0; s < 4; ++s) {
    senders.emplace_back([&, target = queue.thread_id()[s].get_id()] {
      for (int i = 0; i < 500; ++i) {
        // Four senders with 500 rounds of two signalling tasks give the 4000 permits awaited
        // below.
        queue.RunsTaskAsync(Task([&] { ran.Signal(); }), i % 2);
        queue.RunTaskSync(Task([&] { astray += std::this_thread::get_id() != target; }, target),
                          false);
        queue.RunTaskSync(Task([&] { ran.Signal(); }), false);
      }
    });
  }
  for (std::thread& sender : senders) sender.join();
  for (int i = 0; i < 4000; ++i) {
    bool timed_out = false;
    // The limit turns a lost task into a failure instead of a hang. A task run twice would leave a
    // permit over for the count check.
    ran.Wait(60000, timed_out);
    ASSERT_FALSE(timed_out) << i;
  }
  queue.Stop();
  EXPECT_EQ(0, ran.count());
  EXPECT_EQ(0, astray);
}

TEST(ThreadQueue, StopAnswersWhoeverWaits) {
  test::LogLines log;
  ZEMLooper looper;
  looper.Start(1);
  Barrier barrier;
  looper.RunsTaskAsync(barrier.Task(), false);
  barrier.AwaitWorker();
  bool ran = false;
  std::vector<std::future<ZEMErrorCode_>> senders;
  for (int i = 0; i < 3; ++i) {
    senders.push_back(std::async(std::launch::async, [&] {
      return looper.SendTask(std::function<void()>([&ran] { ran = true; }));
    }));
  }
  while (looper.GetTotalTaskCnt() < 3) std::this_thread::yield();
  // Stop needs its own thread, since the worker is still held by the barrier. Opening only after
  // running_ctrl has gone false keeps the worker from running the three queued tasks, which must
  // answer ZEM_FAILED instead.
  std::thread stopper([&looper] { looper.Stop(); });
  while (looper.running_ctrl()) std::this_thread::yield();
  barrier.Open();
  stopper.join();
  for (auto& sender : senders) EXPECT_EQ(ZEM_FAILED, sender.get());
  EXPECT_EQ(ZEM_FAILED, looper.PostTask(std::function<void()>([&ran] { ran = true; })));
  EXPECT_FALSE(ran);

  looper.Stop();
  EXPECT_EQ(1, log.Count("system error when join the thread"));
}

TEST(ThreadQueue, ThrowingTaskAnswers18AndTheWorkerLivesOn) {
  test::LogLines log;
  ZEMLooper looper;
  for (const int workers : {0, 1}) {
    looper.Start(workers);
    EXPECT_EQ(ZEM_FAILED,
              looper.SendTask(std::function<void()>([] { throw std::runtime_error("a task"); })));
    // An int isn't derived from std::exception, so a handler for that type alone would miss it.
    EXPECT_EQ(ZEM_FAILED, looper.SendTask(std::function<void()>([] { throw 1; })));
    EXPECT_EQ(ZEM_FAILED, looper.SendTask(std::function<ZEMErrorCode_()>()));
    EXPECT_EQ(ZEM_NO_DATA,
              looper.SendTask(std::function<ZEMErrorCode_()>([] { return ZEM_NO_DATA; })));
  }
  looper.Stop();
  EXPECT_EQ(2, log.Count("a task"));
}

TEST(ThreadLooper, WithoutAThreadTasksRunWhereTheyAreHandedOver) {
  test::LogLines log;
  ZEMLooper looper;
  std::thread::id id;
  EXPECT_EQ(ZEM_NOT_INITED, looper.GetThreadId(id));
  EXPECT_TRUE(log.Has("|zem.ZEMDetachedThread|zemlooper:"));
  const auto keep_id = std::function<ZEMErrorCode_()>([&id] {
    id = std::this_thread::get_id();
    return ZEM_NO_DATA;
  });
  // The task has already run on this thread when PostTask returns, so the call can give the task's
  // own code and id can be read at once.
  EXPECT_EQ(ZEM_NO_DATA, looper.PostTask(keep_id));
  EXPECT_EQ(std::this_thread::get_id(), id);

  looper.Start(1);
  std::thread::id worker;
  EXPECT_EQ(ZEM_OK, looper.GetThreadId(worker));
  EXPECT_EQ(ZEM_NO_DATA, looper.SendTask(keep_id));
  EXPECT_EQ(worker, id);
  looper.Stop();
}

TEST(ThreadLooper, MayWaitForATaskOfItsOwn) {
  ZEMLooper looper;
  looper.Start(1);
  const std::function<ZEMErrorCode_()> inner = [] { return ZEM_NO_DATA; };
  // The only worker is busy with outer while outer waits for inner, so a SendTask that merely
  // queued inner would never return.
  const std::function<ZEMErrorCode_()> outer = [&] { return looper.SendTask(inner); };
  EXPECT_EQ(ZEM_NO_DATA, looper.SendTask(outer));
  looper.Stop();
}

}  // namespace
}  // namespace zem
