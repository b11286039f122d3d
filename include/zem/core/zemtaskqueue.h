#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "zem/core/zemsemaphore.h"
#include "zem_core.h"

namespace zem {

class ZEM_API ZEMTask {
 public:
  virtual ~ZEMTask() = default;
  virtual void Run(std::shared_ptr<void> argument) = 0;

  // The worker that must run the task; the empty id means any.
  std::thread::id target_thread_id;
  ZEMErrorCode_ result = ZEM_FAILED;
  ZEMSemaphore done;
};

class ZEM_API ZEMFunctionalTask : public ZEMTask {
 public:
  explicit ZEMFunctionalTask(std::function<ZEMErrorCode_(std::shared_ptr<void>)> function)
      : function_(std::move(function)) {}
  void Run(std::shared_ptr<void> argument) override { result = function_(std::move(argument)); }

 private:
  std::function<ZEMErrorCode_(std::shared_ptr<void>)> function_;
};

class ZEM_API ZEMLooperTask : public ZEMTask {
 public:
  explicit ZEMLooperTask(std::function<void()> function) : function_(std::move(function)) {}
  void Run(std::shared_ptr<void>) override {
    function_();
    result = ZEM_OK;
  }

 private:
  std::function<void()> function_;
};

class ZEM_API ZEMLooperTaskWithRet : public ZEMTask {
 public:
  explicit ZEMLooperTaskWithRet(std::function<ZEMErrorCode_()> function)
      : function_(std::move(function)) {}
  void Run(std::shared_ptr<void>) override { result = function_(); }

 private:
  std::function<ZEMErrorCode_()> function_;
};

// Runs tasks on worker threads of its own, each on any worker or on a named one. Without workers
// every task runs on the thread that hands it over. A task that throws answers 18. The owner stops
// a started queue before it destroys it: tasks that still wait then answer 18, and so do new ones.
class ZEM_API ZEMTaskQueue {
 public:
  ZEMTaskQueue() = default;
  ZEMTaskQueue(const ZEMTaskQueue&) = delete;
  ZEMTaskQueue& operator=(const ZEMTaskQueue&) = delete;

  virtual ~ZEMTaskQueue();
  virtual ZEMErrorCode_ Start(int thread_count);
  virtual ZEMErrorCode_ Stop();
  // `front`: before the tasks that wait already.
  virtual ZEMErrorCode_ RunsTaskAsync(std::shared_ptr<ZEMTask> task, bool front);
  virtual ZEMErrorCode_ RunTaskSync(std::shared_ptr<ZEMTask> task, bool front);
  // Waits for `work` on that worker, on any for the empty id. It allocates nothing unless many
  // threads wait at once, so owners can end what lives on the workers when memory has run out.
  ZEMErrorCode_ RunAndWait(std::thread::id worker, std::function<ZEMErrorCode_()> work);

  int GetTotalTaskCnt();  // tasks that wait
  bool running_ctrl() const { return state_ == State::kRunning; }
  int running_task_cnt() const { return running_task_cnt_; }
  int thread_cnt() const { return static_cast<int>(threads_.size()); }
  const std::vector<std::thread>& thread_id() const { return threads_; }

 protected:
  virtual ZEMErrorCode_ FetchTask(std::shared_ptr<ZEMTask>& task);
  virtual ZEMErrorCode_ RunTaskImpl(std::shared_ptr<ZEMTask> task);
  virtual void* GetEnvTag();

 private:
  using Tasks = std::list<std::shared_ptr<ZEMTask>>;
  enum class State { kIdle, kRunning, kStopped };

  ZEMErrorCode_ HandOver(std::shared_ptr<ZEMTask> task, bool front, bool wait);
  void WorkerLoop();
  // What the calling worker serves next, with the mutex held; null when nothing waits for it.
  Tasks* NextTasks();

  std::mutex mutex_;
  std::condition_variable wake_up_;
  std::map<std::thread::id, Tasks> tasks_;  // by target; the empty id's are for any worker
  Tasks spare_nodes_;                       // empty places, for tasks whose callers wait
  std::vector<std::thread> threads_;
  std::atomic<State> state_{State::kIdle};
  std::atomic<int> running_task_cnt_{0};
};

}  // namespace zem
