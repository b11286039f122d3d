#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "zem_core.h"

namespace zem {

// The kernel worker pool as layers see it.
class ZEM_API ZEMMultiThreadAcc {
 public:
  explicit ZEMMultiThreadAcc(int acc_thread_cnt = 0) : acc_thread_cnt_(acc_thread_cnt) {}

  virtual ~ZEMMultiThreadAcc() = default;
  virtual ZEMErrorCode_ ConfigEnv() { return ZEM_OK; }
  // Runs every job once, on at most `requested` workers and the calling thread, and returns when
  // all have finished; an exception of theirs is then thrown again. Jobs of one batch must not
  // write the same memory. The pool serves one batch at a time: one that comes meanwhile, from a
  // job or another thread, runs where it is handed over.
  virtual ZEMErrorCode_ RunTasks(std::vector<std::function<void()>>& jobs, int requested) = 0;
  virtual ZEMErrorCode_ Stop() = 0;
  // Between the two, workers that have nothing to do stay awake for a while.
  virtual void BeginRequest() {}
  virtual void EndRequest() {}
  // RunTasks for the jobs run(work, 0) to run(work, bands - 1), each on a thread of its own.
  virtual void RunBands(int bands, const void* work, void (*run)(const void* work, int band)) = 0;

  int acc_thread_cnt() const { return acc_thread_cnt_; }

 protected:
  int acc_thread_cnt_;
};

ZEM_API std::shared_ptr<ZEMMultiThreadAcc> CreateMultiThreadAcc(int thread_count);

}  // namespace zem
