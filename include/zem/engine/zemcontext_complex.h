#pragma once

#include <functional>

#include "zem/core/zemlooper.h"
#include "zem/engine/zemcontext.h"

namespace zem {

// Two contexts in one. The direct one serves on the host's threads; the looper one, for a device
// that starts slowly, is made, used and ended on a thread of its own.
//
// Both parameters are the host's until Init has succeeded and this context's afterwards, also that
// of a looper side whose start then fails.
class ZEM_API ZEMContextComplex : public ZEMContextInterface {
 public:
  ZEMContextComplex();
  ZEMContextComplex(const ZEMContextComplex&) = delete;
  ZEMContextComplex& operator=(const ZEMContextComplex&) = delete;

  ~ZEMContextComplex() override;
  bool is_init() override;  // has a direct side
  // Waits for the looper side when the direct one can't run the mode.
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
  ZEMInitParam_* init_param() override;  // the looper side's
  std::shared_ptr<ZEMRTResourceMgr> rt_resource_mgr() override;
  ZEMZReport& zem_zreport() override;
  void ReleaseInitParam() override;

  // Either parameter may be null. The looper side starts in the background; without a direct side
  // Init waits for it. It never answers how that start went.
  ZEMErrorCode_ Init(ZEMInitParam_* looper_param, ZEMInitParam_* direct_param);

  ZEMContextInterface* direct_ctx() const { return direct_ctx_; }
  // To be asked on the looper's thread only. Null when that side failed.
  ZEMContextInterface* looper_ctx();
  // Hands work to the looper's thread, which does it in the order given. With `wait` the answer is
  // the work's.
  ZEMErrorCode_ OnLooper(std::function<ZEMErrorCode_()> work, bool wait);

 private:
  void StartLooperSide(ZEMInitParam_* param, uint64_t start);

  ZEMLooper looper_;
  ZEMContextInterface* looper_ctx_ = nullptr;  // touched on the looper's thread only
  ZEMContextInterface* direct_ctx_ = nullptr;
  OwnedInitParam looper_param_;
  OwnedInitParam direct_param_;
};

// What every start of a looper side begins with: a pause when ZEMSetDbg4ComplexMode is on.
void DelayLooperSide();

}  // namespace zem
