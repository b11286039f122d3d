/*
 * Wraps functions into task objects and passes them to the looper's own ways of running them.
 * PostTask takes the asynchronous way and SendTask the synchronous one, each for functions with
 * and without an error code.
 */
#include "zem/core/zemlooper.h"

#include <memory>
#include <utility>

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDetachedThread";

}  // namespace

ZEMLooper::~ZEMLooper() = default;

// A lambda that returns an error code converts to both std::function types, so callers must name
// the type to choose an overload. What a posted function captures by reference must live until it
// has run.
ZEMErrorCode_ ZEMLooper::PostTask(std::function<ZEMErrorCode_()> function) {
  return RunsTaskAsync(std::make_shared<ZEMLooperTaskWithRet>(std::move(function)), false);
}

ZEMErrorCode_ ZEMLooper::PostTask(std::function<void()> function) {
  return RunsTaskAsync(std::make_shared<ZEMLooperTask>(std::move(function)), false);
}

ZEMErrorCode_ ZEMLooper::SendTask(std::function<ZEMErrorCode_()> function) {
  return RunAndWait(std::thread::id(), std::move(function));
}

ZEMErrorCode_ ZEMLooper::SendTask(std::function<void()> function) {
  return RunTaskSync(std::make_shared<ZEMLooperTask>(std::move(function)), false);
}

ZEMErrorCode_ ZEMLooper::GetThreadId(std::thread::id& id) {
  if (thread_id().empty()) {
    ZEM_LOG(kLogError, kTag, "_thread_id is empty");
    return ZEM_NOT_INITED;
  }
  // Reports the first thread only; on failure id stays unchanged.
  id = thread_id().front().get_id();
  return ZEM_OK;
}

}  // namespace zem
