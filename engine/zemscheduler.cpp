/*
 * Runs one inner context per worker thread and presents them as a single context.
 * InitializeWithParams starts the queue and makes each context on the worker that will own it;
 * contexts_ maps the thread id to the context, and later calls reach it through OnWorker, which
 * waits for the result. OnEvery visits the contexts one after another, while OnAny passes an empty
 * thread id, which names no particular worker. Uninitialize also runs from the destructor.
 */
#include "zem/engine/zemscheduler.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "platform/plain_arithmetic.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMScheduler";

}  // namespace

ZEMSchedulerContext::ZEMSchedulerContext() {
  ZEMHandleMonitor::Register(ZEM_HANDLE_SCHEDULER_CONTEXT, this);
}

ZEMSchedulerContext::~ZEMSchedulerContext() {
  ZEMSchedulerContext::Uninitialize();
  ZEMHandleMonitor::Unregister(ZEM_HANDLE_SCHEDULER_CONTEXT, this);
}

ZEMErrorCode_ ZEMSchedulerContext::InitializeWithParams(ZEMInitParam_** params, int32_t count) {
  if (queue_.running_ctrl()) return ZEM_ALREADY_INITED;
  queue_.Start(count);
  for (int32_t i = 0; i < count; ++i) {
    const std::thread::id worker = queue_.thread_id()[i].get_id();
    ZEMContextInterface*& ctx = contexts_[worker];  // first, so that what is made has its place
    void* made = nullptr;
    const auto make = [&made, param = params[i]] { return ZEMInitialize(param, &made); };
    const ZEMErrorCode_ code = OnWorker(worker, make);
    if (code != ZEM_OK) {
      // The place still holds a null pointer, which OnEvery would dereference. Contexts made for
      // earlier workers stay until Uninitialize.
      contexts_.erase(worker);
      ZEM_LOG(kLogError, kTag, "init ctx %d failed, ret:%d", i, code);
      return code;
    }
    ctx = static_cast<ZEMContextInterface*>(made);
  }
  params_.reserve(std::max(count, 0));  // nothing may fail from here on
  for (int32_t i = 0; i < count; ++i) {
    // Several workers may share a param, but params_ takes it once. With {A, B, A}, the search for
    // i = 2 stops at index 0, so the second A is skipped.
    const bool is_first = std::find(params, params + i, params[i]) == params + i;
    if (is_first) params_.emplace_back(params[i]);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSchedulerContext::Initialize(ZEMInitParam_* param) {
  return InitializeWithParams(&param, 1);
}

ZEMErrorCode_ ZEMSchedulerContext::Uninitialize() {
  if (!queue_.running_ctrl()) return ZEM_OK;
  // The contexts must end on their own workers, so this comes before Stop. Answering ZEM_OK each
  // time lets OnEvery go on to the next one.
  OnEvery([](ZEMContextInterface& ctx) {
    EndInnerContext(&ctx);
    return ZEM_OK;
  });
  queue_.Stop();
  contexts_.clear();
  params_.clear();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSchedulerContext::OnWorker(std::thread::id worker,
                                            std::function<ZEMErrorCode_()> work) {
  return queue_.RunAndWait(worker, platform::WithTinyNumbersOfHere(std::ref(work)));
}

ZEMErrorCode_ ZEMSchedulerContext::OnAny(std::function<ZEMErrorCode_()> work) {
  return OnWorker(std::thread::id(), std::move(work));
}

ZEMErrorCode_ ZEMSchedulerContext::OnEvery(
    const std::function<ZEMErrorCode_(ZEMContextInterface&)>& work) {
  // The first failure ends the round: with three contexts and an error on the second, the first
  // keeps its change and the third isn't reached.
  for (const auto& [worker, ctx] : contexts_) {
    const ZEMErrorCode_ code = OnWorker(worker, [&work, ctx = ctx] { return work(*ctx); });
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

bool ZEMSchedulerContext::is_init() { return !contexts_.empty(); }

bool ZEMSchedulerContext::is_inited_for_running_mode(ZEMRunningMode_ mode) {
  if (!is_init()) return false;
  // Contexts are added in worker order, so a non-empty map holds the first worker's. Only that one
  // is asked, and its answer stands for all.
  const std::thread::id first = queue_.thread_id()[0].get_id();
  const auto ask = [mode, ctx = contexts_.at(first)] {
    return ctx->is_inited_for_running_mode(mode) ? ZEM_OK : ZEM_FAILED;
  };
  return OnWorker(first, ask) == ZEM_OK;
}

ZEMErrorCode_ ZEMSchedulerContext::SetReportSvrInfo(const std::string& url,
                                                    const std::string& dc_table,
                                                    const std::string& key,
                                                    const std::string& appid,
                                                    const std::string& uin) {
  const ZEMErrorCode_ code = OnEvery([&](ZEMContextInterface& ctx) {
    return ctx.SetReportSvrInfo(url, dc_table, key, appid, uin);
  });
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "set svr info failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMSchedulerContext::SetCustomReport(ZEMCustomReportFunc function) {
  const ZEMErrorCode_ code =
      OnEvery([&](ZEMContextInterface& ctx) { return ctx.SetCustomReport(function); });
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "ZEMSetCustomReport failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMSchedulerContext::ResizeTensorMemCache(uint64_t) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ ZEMSchedulerContext::GetTensorMemCache(uint64_t&) { return ZEM_NOT_SUPPORTED; }

ZEMHandleType_ ZEMSchedulerContext::GetContextType() { return ZEM_HANDLE_SCHEDULER_CONTEXT; }

ZEMInitParam_* ZEMSchedulerContext::init_param() { return nullptr; }

std::shared_ptr<ZEMRTResourceMgr> ZEMSchedulerContext::rt_resource_mgr() { return nullptr; }

ZEMZReport& ZEMSchedulerContext::zem_zreport() {
  // Made on the heap and never deleted, so it outlives other static objects at exit. All scheduler
  // contexts share it.
  static ZEMZReport& defaults = *new ZEMZReport;
  return defaults;
}

}  // namespace zem
