#include "zem/engine/zemcontext_complex.h"

#include <chrono>
#include <functional>
#include <thread>
#include <utility>

#include "platform/plain_arithmetic.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMContextComplex";

ZEMErrorCode_ MakeInnerContext(ZEMInitParam_* param, ZEMContextInterface*& ctx) {
  void* made = nullptr;
  const ZEMErrorCode_ code = ZEMInitializeImpl(param, &made);
  ctx = static_cast<ZEMContextInterface*>(made);
  return code;
}

}  // namespace

void DelayLooperSide() {
  if (IsComplexModeDebugged()) std::this_thread::sleep_for(std::chrono::seconds(4));
}

ZEMContextComplex::ZEMContextComplex() {
  ZEMHandleMonitor::Register(ZEM_HANDLE_COMPLEX_CONTEXT, this);
}

ZEMContextComplex::~ZEMContextComplex() {
  ZEMContextComplex::Uninitialize();
  ZEMHandleMonitor::Unregister(ZEM_HANDLE_COMPLEX_CONTEXT, this);
}

ZEMErrorCode_ ZEMContextComplex::Init(ZEMInitParam_* looper_param, ZEMInitParam_* direct_param) {
  if (looper_.running_ctrl()) return ZEM_ALREADY_INITED;
  if (direct_param) {
    ZEM_LOG(kLogInfo, kTag, "start init direct ctx");
    const uint64_t start = ZEMGetTickCount();
    const ZEMErrorCode_ code = MakeInnerContext(direct_param, direct_ctx_);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "init direct ctx failed, ret:%d", code);
      return code;
    }
    ZEM_LOG(kLogInfo, kTag, "create direct ctx costs:%llu ms",
            static_cast<unsigned long long>(ZEMGetTickCount() - start));
  }

  ZEMErrorCode_ code = looper_.Start(1);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "start the looper failed, ret:%d", code);
    return code;
  }
  if (looper_param) {
    const auto start_side = [this, looper_param, start = ZEMGetTickCount()] {
      StartLooperSide(looper_param, start);
      return ZEM_OK;
    };
    code = OnLooper(start_side, !direct_ctx_);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "post init_lambda failed, ret:%d", code);
      return code;
    }
  }
  looper_param_.reset(looper_param);
  if (direct_param != looper_param) direct_param_.reset(direct_param);
  return ZEM_OK;
}

void ZEMContextComplex::StartLooperSide(ZEMInitParam_* param, uint64_t start) {
  DelayLooperSide();
  ZEM_LOG(kLogInfo, kTag, "start init looper ctx");
  const ZEMErrorCode_ code = MakeInnerContext(param, looper_ctx_);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init failed, ret:%d", code);
    return;
  }
  ZEM_LOG(kLogInfo, kTag, "looper ctx create costs:%llu ms",
          static_cast<unsigned long long>(ZEMGetTickCount() - start));
}

ZEMErrorCode_ ZEMContextComplex::Uninitialize() {
  if (direct_ctx_) {
    ZEM_LOG(kLogInfo, kTag, "start uninit direct ctx");
    EndInnerContext(std::exchange(direct_ctx_, nullptr));
  }
  if (looper_.running_ctrl()) {
    ZEM_LOG(kLogInfo, kTag, "start uninit looper ctx");
    const auto end_side = [this] {
      EndInnerContext(std::exchange(looper_ctx_, nullptr));
      return ZEM_OK;
    };
    OnLooper(end_side, true);
    looper_.Stop();
  }
  looper_param_.reset();
  direct_param_.reset();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContextComplex::OnLooper(std::function<ZEMErrorCode_()> work, bool wait) {
  using Work = std::function<ZEMErrorCode_()>;
  // Who waits allocates nothing.
  if (wait) return looper_.SendTask(Work(platform::WithTinyNumbersOfHere(std::ref(work))));
  return looper_.PostTask(Work(platform::WithTinyNumbersOfHere(std::move(work))));
}

ZEMContextInterface* ZEMContextComplex::looper_ctx() {
  std::thread::id looper_thread;
  looper_.GetThreadId(looper_thread);
  if (looper_thread != std::this_thread::get_id()) {
    ZEM_LOG(kLogError, kTag, "get looper ctx must be in looper thread");
    return nullptr;
  }
  return looper_ctx_;
}

bool ZEMContextComplex::is_init() { return direct_ctx_ != nullptr; }

bool ZEMContextComplex::is_inited_for_running_mode(ZEMRunningMode_ mode) {
  if (direct_ctx_ && direct_ctx_->is_inited_for_running_mode(mode)) return true;
  const auto ask = [this, mode] {
    return looper_ctx_ && looper_ctx_->is_inited_for_running_mode(mode) ? ZEM_OK : ZEM_FAILED;
  };
  return OnLooper(ask, true) == ZEM_OK;
}

ZEMErrorCode_ ZEMContextComplex::Initialize(ZEMInitParam_*) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ ZEMContextComplex::SetReportSvrInfo(const std::string& url,
                                                  const std::string& dc_table,
                                                  const std::string& key, const std::string& appid,
                                                  const std::string& uin) {
  if (direct_ctx_) direct_ctx_->SetReportSvrInfo(url, dc_table, key, appid, uin);
  const auto set = [=, this] {
    return looper_ctx_ ? looper_ctx_->SetReportSvrInfo(url, dc_table, key, appid, uin) : ZEM_OK;
  };
  OnLooper(set, false);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContextComplex::SetCustomReport(ZEMCustomReportFunc function) {
  if (direct_ctx_) direct_ctx_->SetCustomReport(function);
  const auto set = [this, function] {
    return looper_ctx_ ? looper_ctx_->SetCustomReport(function) : ZEM_OK;
  };
  OnLooper(set, false);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContextComplex::ResizeTensorMemCache(uint64_t) { return ZEM_NOT_SUPPORTED; }

ZEMErrorCode_ ZEMContextComplex::GetTensorMemCache(uint64_t&) { return ZEM_NOT_SUPPORTED; }

ZEMHandleType_ ZEMContextComplex::GetContextType() { return ZEM_HANDLE_COMPLEX_CONTEXT; }

ZEMInitParam_* ZEMContextComplex::init_param() { return looper_param_.get(); }

std::shared_ptr<ZEMRTResourceMgr> ZEMContextComplex::rt_resource_mgr() { return nullptr; }

ZEMZReport& ZEMContextComplex::zem_zreport() {
  static ZEMZReport& defaults = *new ZEMZReport;
  return direct_ctx_ ? direct_ctx_->zem_zreport() : defaults;
}

// The looper side's is what the host handed to ZEMInitialize, which made the direct one itself.
void ZEMContextComplex::ReleaseInitParam() { looper_param_.release(); }

}  // namespace zem
