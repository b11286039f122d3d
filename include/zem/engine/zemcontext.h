#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "zem/core/zemlog.h"
#include "zem/engine/zemhandlemonitor.h"
#include "zem_core.h"

namespace zem {

class ZEMRTResource;
class ZEMRTResourceMgr;

// ZEMInitParam_::type
enum InitType : int32_t {
  kInitCpu = 0,
  kInitCuda = 1,
  kInitOpenCL = 2,
  kInitMetal = 3,
  kInitD3D = 4,
  kInitOpenGL = 5,
};

// A context's settings of the usage reports.
struct ZEMZReport {
  std::string uin = "000000";
  std::string appid = "lusare";
  void* reporter = nullptr;  // made by ZReportInit
  std::string spare;
  uint64_t change_count = 0;  // raised by every SetReportSvrInfo
};

// What stands behind every context handle.
class ZEM_API ZEMContextInterface {
 public:
  virtual ~ZEMContextInterface() = default;
  virtual bool is_init() = 0;
  virtual bool is_inited_for_running_mode(ZEMRunningMode_ mode) = 0;
  // The context keeps the parameter and frees it in Uninitialize.
  virtual ZEMErrorCode_ Initialize(ZEMInitParam_* param) = 0;
  virtual ZEMErrorCode_ Uninitialize() = 0;
  virtual ZEMErrorCode_ SetReportSvrInfo(const std::string& url, const std::string& dc_table,
                                         const std::string& key, const std::string& appid,
                                         const std::string& uin) = 0;
  virtual ZEMErrorCode_ SetCustomReport(ZEMCustomReportFunc function) = 0;
  virtual ZEMErrorCode_ ResizeTensorMemCache(uint64_t bytes) = 0;
  virtual ZEMErrorCode_ GetTensorMemCache(uint64_t& bytes) = 0;
  virtual ZEMHandleType_ GetContextType() = 0;
  virtual ZEMInitParam_* init_param() = 0;
  virtual std::shared_ptr<ZEMRTResourceMgr> rt_resource_mgr() = 0;
  virtual ZEMZReport& zem_zreport() = 0;
  // Gives init_param() back to whoever handed it in: Uninitialize then doesn't free it.
  virtual void ReleaseInitParam() {}
};

// A context for one device.
class ZEM_API ZEMContext : public ZEMContextInterface {
 public:
  ZEMContext();
  ZEMContext(const ZEMContext&) = delete;  // two copies would close one reporter twice
  ZEMContext& operator=(const ZEMContext&) = delete;

  ~ZEMContext() override;
  bool is_init() override;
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
  void ReleaseInitParam() override;

 protected:
  void DestroyInitParam();
  static void SetZReportLogCallback(void (*function)(int level, const char* text));
  static void ZRepotLogCallBack(int level, const char* text);

 private:
  ZEMErrorCode_ MakeResourceMgr(ZEMInitParam_* param);
  ZEMErrorCode_ GetResource(std::shared_ptr<ZEMRTResource>& resource);

  ZEMInitParam_* init_param_ = nullptr;
  std::shared_ptr<ZEMRTResourceMgr> rt_resource_mgr_;
  ZEMZReport zreport_;
};

// Makes a plain context. A parameter whose initialisation failed stays the caller's.
ZEM_API ZEMErrorCode_ ZEMInitializeImpl(ZEMInitParam_* param, void** ctx);
// What every initialisation begins with: 20 when the library is disabled, then the layer registry.
ZEMErrorCode_ CheckStartUp(LogPlace place);
// Frees a parameter and its block.
void FreeInitParam(ZEMInitParam_* param);
int ThreadCount(const ZEMInitParam_* param);  // 1 when it doesn't say
struct InitParamDeleter {
  void operator()(ZEMInitParam_* param) const { FreeInitParam(param); }
};
using OwnedInitParam = std::unique_ptr<ZEMInitParam_, InitParamDeleter>;

// Contexts of several threads are made of ordinary ones, which only borrow their parameters: these
// are all the host's until the whole initialisation has succeeded, and from then on the outer
// context's. This ends an inner context, if there is one.
void EndInnerContext(ZEMContextInterface* ctx);

// ZEMSetDbg4ComplexMode is on.
bool IsComplexModeDebugged();

}  // namespace zem
