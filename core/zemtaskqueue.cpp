/*
 * Runs tasks on worker threads, with one list for each target thread and one, under the empty id,
 * for tasks that any worker may take. HandOver queues a task or runs it on the calling thread;
 * WorkerLoop fetches and runs it, and RunTaskImpl signals the semaphore on which a synchronous
 * caller waits. Stop joins the workers and then releases the callers of tasks that never ran. One
 * mutex guards the lists and the spare nodes.
 */
#include "zem/core/zemtaskqueue.h"

#include <exception>
#include <system_error>
#include <utility>

#include "core/start_thread.h"
#include "platform/platform.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMTaskQueue";
// List nodes kept for reuse, so that a synchronous task can usually be queued without allocating.
constexpr size_t kSpareNodes = 8;

}  // namespace

ZEMTaskQueue::~ZEMTaskQueue() {
  if (running_ctrl()) ZEMTaskQueue::Stop();
}

ZEMErrorCode_ ZEMTaskQueue::Start(int thread_count) {
  std::lock_guard lock(mutex_);
  spare_nodes_.resize(kSpareNodes);
  tasks_.try_emplace(std::thread::id());
  // Set before the threads start, or their first look at it could end them at once.
  state_ = State::kRunning;
  // Those of an earlier run would stand before the new workers in thread_id().
  std::erase_if(threads_, [](const std::thread& thread) { return !thread.joinable(); });
  for (int i = 0; i < thread_count; ++i) {
    threads_.reserve(threads_.size() + 1);  // a running thread without a place ends the process
    threads_.push_back(StartThread([this] { WorkerLoop(); }));
    tasks_.try_emplace(threads_.back().get_id());
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTaskQueue::Stop() {
  {
    std::lock_guard lock(mutex_);
    // Changed under the lock, so a worker about to sleep can't miss the wake-up that follows.
    state_ = State::kStopped;
  }
  wake_up_.notify_all();
  // Joined without the lock, which the workers need in order to finish.
  for (std::thread& thread : threads_) {
    try {
      thread.join();
    } catch (const std::system_error&) {
      ZEM_LOG(kLogError, kTag, "system error when join the thread");
    }
  }
  std::lock_guard lock(mutex_);
  for (auto& [target, tasks] : tasks_) {
    // These tasks still have the ZEM_FAILED from HandOver, and that is what their waiting callers
    // return.
    for (const std::shared_ptr<ZEMTask>& task : tasks) task->done.Signal();
    tasks.clear();
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTaskQueue::RunsTaskAsync(std::shared_ptr<ZEMTask> task, bool front) {
  return HandOver(std::move(task), front, false);
}

ZEMErrorCode_ ZEMTaskQueue::RunTaskSync(std::shared_ptr<ZEMTask> task, bool front) {
  return HandOver(std::move(task), front, true);
}

ZEMErrorCode_ ZEMTaskQueue::RunAndWait(std::thread::id worker,
                                       std::function<ZEMErrorCode_()> work) {
  // May live on the stack, because RunTaskSync doesn't return while a worker can still use it.
  ZEMLooperTaskWithRet task(std::move(work));
  task.target_thread_id = worker;
  // A pointer that owns nothing: the task's signal is the last that a worker touches of it.
  return RunTaskSync(std::shared_ptr<ZEMTask>(std::shared_ptr<void>(), &task), false);
}

ZEMErrorCode_ ZEMTaskQueue::HandOver(std::shared_ptr<ZEMTask> task, bool front, bool wait) {
  task->result = ZEM_FAILED;  // what a task that never ends keeps
  std::unique_lock lock(mutex_);
  if (state_ == State::kStopped) return ZEM_FAILED;
  // A worker that waits for a task which only it can run would wait for ever.
  const std::thread::id self = std::this_thread::get_id();
  const bool only_self = threads_.size() == 1 && threads_.front().get_id() == self;
  // Without workers the caller runs even asynchronous tasks itself, whatever their target.
  if (threads_.empty() || (wait && (only_self || task->target_thread_id == self))) {
    lock.unlock();
    return RunTaskImpl(std::move(task));
  }
  Tasks& tasks = tasks_[task->target_thread_id];
  const auto place = front ? tasks.begin() : tasks.end();
  if (wait && !spare_nodes_.empty()) {
    spare_nodes_.front() = task;
    // Moves the node over without allocating; `place` stays valid.
    tasks.splice(place, spare_nodes_, spare_nodes_.begin());
  } else {
    tasks.insert(place, task);
  }
  lock.unlock();
  if (task->target_thread_id == std::thread::id()) {
    wake_up_.notify_one();
  } else {
    // All are woken, since a single notification could reach a worker other than the target, which
    // would just sleep again.
    wake_up_.notify_all();
  }
  if (!wait) return ZEM_OK;
  task->done.Wait();
  return task->result;
}

int ZEMTaskQueue::GetTotalTaskCnt() {
  std::lock_guard lock(mutex_);
  size_t count = 0;
  for (const auto& [target, tasks] : tasks_) count += tasks.size();
  return static_cast<int>(count);
}

void ZEMTaskQueue::WorkerLoop() {
  if (!platform::SetCurrentThreadName("zem_task_queue")) {
    ZEM_LOG(kLogError, kTag, "StoreThreadName error!");
  }
  // A stopped worker finishes its current task and leaves the queued ones to Stop.
  while (running_ctrl()) {
    std::shared_ptr<ZEMTask> task;
    FetchTask(task);
    if (task) {
      RunTaskImpl(std::move(task));
      continue;
    }
    std::unique_lock lock(mutex_);
    // The condition is checked under the lock, so a task added since FetchTask isn't missed.
    wake_up_.wait(lock, [this] { return !running_ctrl() || NextTasks(); });
  }
}

ZEMTaskQueue::Tasks* ZEMTaskQueue::NextTasks() {
  // A worker's own tasks come before the shared ones. The caller holds the mutex.
  for (const std::thread::id target : {std::this_thread::get_id(), std::thread::id()}) {
    const auto found = tasks_.find(target);
    if (found != tasks_.end() && !found->second.empty()) return &found->second;
  }
  return nullptr;
}

ZEMErrorCode_ ZEMTaskQueue::FetchTask(std::shared_ptr<ZEMTask>& task) {
  std::lock_guard lock(mutex_);
  if (Tasks* tasks = NextTasks()) {
    // Moved out, so the spare node keeps no task alive.
    task = std::move(tasks->front());
    spare_nodes_.splice(spare_nodes_.end(), *tasks, tasks->begin());
    if (spare_nodes_.size() > kSpareNodes) spare_nodes_.pop_back();
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTaskQueue::RunTaskImpl(std::shared_ptr<ZEMTask> task) {
  ++running_task_cnt_;
  // An exception that left a worker thread would end the process. The task keeps whatever result
  // it had, ZEM_FAILED if it set none.
  try {
    task->Run(nullptr);
  } catch (const std::exception& error) {
    ZEM_LOG(kLogError, kTag, "exception:%s", error.what());
  } catch (...) {
    ZEM_LOG(kLogError, kTag, "unknown exception");
  }
  --running_task_cnt_;
  // Read before the signal, after which a waiting caller may destroy the task.
  const ZEMErrorCode_ result = task->result;
  task->done.Signal();
  return result;
}

void* ZEMTaskQueue::GetEnvTag() { return nullptr; }

}  // namespace zem
