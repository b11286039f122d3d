#pragma once

#include <functional>
#include <map>
#include <thread>

#include "zem/core/zemtaskqueue.h"
#include "zem/engine/zemcontext.h"

namespace zem {

// One context for each of several worker threads, made, used and ended on that thread.
//
// All parameters are the host's until InitializeWithParams has succeeded and this context's
// afterwards. Workers may share one.
class ZEM_API ZEMSchedulerContext : public ZEMContextInterface {
 public:
  ZEMSchedulerContext();
  ZEMSchedulerContext(const ZEMSchedulerContext&) = delete;
  ZEMSchedulerContext& operator=(const ZEMSchedulerContext&) = delete;

  ~ZEMSchedulerContext() override;
  bool is_init() override;  // has a worker
  bool is_inited_for_running_mode(ZEMRunningMode_ mode) override;
  ZEMErrorCode_ Initialize(ZEMInitParam_* param) override;
  ZEMErrorCode_ Uninitialize() override;
  ZEMErrorCode_ SetReportSvrInfo(const std::string& url, const std::string& dc_table,
                                 const std::string& key, const std::string& appid,
                                 const std::string& uin) override;
  ZEMErrorCode_ SetCustomReport(ZEMCustomReportFunc function) override;
  ZEMErrorCode_ ResizeTensorMemCache(uint64_t bytes) override;
  ZEMErrorCode_ GetTensorMemCache(uint64_t& bytes) override;
  ZEMHandleType_ GetContextType() override;
  ZEMInitParam_* init_param() override;
  std::shared_ptr<ZEMRTResourceMgr> rt_resource_mgr() override;
  ZEMZReport& zem_zreport() override;

  ZEMErrorCode_ InitializeWithParams(ZEMInitParam_** params, int32_t count);

  // These wait until the work is done and answer what it answered.
  ZEMErrorCode_ OnWorker(std::thread::id worker, std::function<ZEMErrorCode_()> work);
  // On the first worker that is free. Without workers it runs on the calling thread.
  ZEMErrorCode_ OnAny(std::function<ZEMErrorCode_()> work);
  // On one worker after the other, each with its own context, until one fails.
  ZEMErrorCode_ OnEvery(const std::function<ZEMErrorCode_(ZEMContextInterface&)>& work);

 private:
  ZEMTaskQueue queue_;
  std::map<std::thread::id, ZEMContextInterface*> contexts_;
  std::vector<OwnedInitParam> params_;
};

}  // namespace zem
