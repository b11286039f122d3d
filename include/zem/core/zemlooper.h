#pragma once

#include <functional>

#include "zem/core/zemtaskqueue.h"

namespace zem {

// A task queue that is fed with callables; its owners start it with one thread.
class ZEM_API ZEMLooper : public ZEMTaskQueue {
 public:
  ~ZEMLooper() override;

  // Post: queue and return. Send: queue, wait and answer the result.
  ZEMErrorCode_ PostTask(std::function<ZEMErrorCode_()> function);
  ZEMErrorCode_ PostTask(std::function<void()> function);
  ZEMErrorCode_ SendTask(std::function<ZEMErrorCode_()> function);
  ZEMErrorCode_ SendTask(std::function<void()> function);
  ZEMErrorCode_ GetThreadId(std::thread::id& id);
};

}  // namespace zem
