#include "zem/engine/zemcontext.h"

#include <cstdlib>
#include <mutex>

#include "build_settings.h"
#include "core/running_modes.h"
#include "engine/engine_factories.h"
#include "report/zreport.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMContext";

const std::string& OrDefault(const std::string& text, const std::string& fallback) {
  return text.empty() ? fallback : text;
}

bool IsDeviceType(int32_t init_type) { return init_type > kInitCpu && init_type <= kInitOpenGL; }

}  // namespace

void FreeInitParam(ZEMInitParam_* param) {
  if (!param) return;
  if (param->type == kInitCpu || IsDeviceType(param->type)) std::free(param->param);
  std::free(param);
}

int ThreadCount(const ZEMInitParam_* param) {
  return param && param->param ? *static_cast<const int32_t*>(param->param) : 1;
}

void EndInnerContext(ZEMContextInterface* ctx) {
  if (!ctx) return;
  ctx->ReleaseInitParam();
  ZEMUninitialize(ctx);
}

ZEMContext::ZEMContext() { ZEMHandleMonitor::Register(ZEM_HANDLE_CONTEXT, this); }

ZEMContext::~ZEMContext() {
  if (zreport_.reporter) ZReportUninit(zreport_.reporter);
  ZEMHandleMonitor::Unregister(ZEM_HANDLE_CONTEXT, this);
}

bool ZEMContext::is_init() { return rt_resource_mgr_ != nullptr; }

bool ZEMContext::is_inited_for_running_mode(ZEMRunningMode_ mode) {
  if (!is_init() || !init_param_) return false;
  const InitType needed = GetModeRow(mode).context;
  return needed == kInitCpu || needed == init_param_->type;
}

ZEMErrorCode_ ZEMContext::Initialize(ZEMInitParam_* param) {
  if (is_init()) return ZEM_ALREADY_INITED;
  if (!param) return ZEM_INVALID_ARGUMENT;
  if (param->type == kInitCuda && !ZEMDevInfo::IsSupportCuda(nullptr)) {
    ZEM_LOG(kLogError, kTag, "initialize with cuda params, but cuda is not supported");
    return ZEM_NOT_SUPPORTED;
  }
  if (param->type == kInitOpenCL && !ZEMDevInfo::IsSupportOpenCL(nullptr)) {
    ZEM_LOG(kLogError, kTag, "initialize with opencl params, but opencl is not supported");
    return ZEM_NOT_SUPPORTED;
  }
  if (IsDeviceType(param->type) && !param->param) return ZEM_INVALID_ARGUMENT;

  init_param_ = param;  // the resource reads its thread count from it
  const ZEMErrorCode_ code = MakeResourceMgr(param);
  if (code != ZEM_OK) {
    init_param_ = nullptr;
    rt_resource_mgr_ = nullptr;
    return code;
  }
  ZEM_LOG(kLogInfo, kTag, "init zem context succ");
  SetReportSvrInfo("", "", "", "", "");  // a context works without its reporter
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContext::MakeResourceMgr(ZEMInitParam_* param) {
  if (param->type == kInitCpu) {
    rt_resource_mgr_ = std::make_shared<ZEMRTResourceMgr>(this);
  } else if (param->type == kInitD3D) {
    rt_resource_mgr_ = MakeD3DResourceMgr(this);
  } else if (!IsDeviceType(param->type)) {
    ZEM_LOG(kLogError, kTag, "unknown init type:%d", param->type);
    return ZEM_NOT_SUPPORTED;
  }
  if (!rt_resource_mgr_) {
    ZEM_LOG(kLogError, kTag, "fatal error, _rt_resource_mgr is NULL");
    return ZEM_FAILED;
  }
  ZEMErrorCode_ code = rt_resource_mgr_->Initialize(param);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init the zem_rt_resource failed, ret:%d", code);
    return code;
  }
  code = rt_resource_mgr_->GenerateRTResource();
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "gen rtresource failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMContext::Uninitialize() {
  if (!is_init()) {
    ZEM_LOG(kLogError, kTag, "the task queue is not initialized");
    return ZEM_NOT_INITED;
  }
  ZEM_LOG(kLogInfo, kTag, "uninitialize zem resource_mgr begin");
  const ZEMErrorCode_ code = rt_resource_mgr_->Uninitialize();
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "Uninitialize _rt_resource_mgr failed, ret:%d", code);
    return code;
  }
  DestroyInitParam();
  ZEM_LOG(kLogInfo, kTag, "uninitialize zem resource_mgr end");
  return ZEM_OK;
}

void ZEMContext::DestroyInitParam() {
  FreeInitParam(init_param_);
  init_param_ = nullptr;
}

ZEMErrorCode_ ZEMContext::SetReportSvrInfo(const std::string& url, const std::string& dc_table,
                                           const std::string& key, const std::string& appid,
                                           const std::string& uin) {
  ++zreport_.change_count;
  if (zreport_.reporter) {
    ZReportUninit(zreport_.reporter);
    zreport_.reporter = nullptr;
  }
  const int result = ZReportInit(OrDefault(url, ZEM_REPORT_URL).c_str(),
                                 OrDefault(dc_table, ZEM_REPORT_TABLE).c_str(),
                                 OrDefault(key, ZEM_REPORT_KEY).c_str(), &zreport_.reporter);
  if (result != 0) {
    ZEM_LOG(kLogError, kTag, "the zreport init failed, ret:%d", result);
    return ZEM_FAILED;
  }
  const ZEMZReport defaults;
  zreport_.appid = OrDefault(appid, defaults.appid);
  zreport_.uin = OrDefault(uin, defaults.uin);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContext::SetCustomReport(ZEMCustomReportFunc function) {
  if (!zreport_.reporter) {
    ZEM_LOG(kLogError, kTag, "%s", "the report handle is null");
    return ZEM_FAILED;
  }
  const int result = ZReportSetCustomHttp(zreport_.reporter, function);
  if (result != 0) {
    ZEM_LOG(kLogError, kTag, "the zreport set custom http failed, zreport_ret:%d", result);
    return ZEM_FAILED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContext::GetResource(std::shared_ptr<ZEMRTResource>& resource) {
  if (!is_init()) {
    ZEM_LOG(kLogError, kTag, "the context:%llu is not inited",
            reinterpret_cast<unsigned long long>(this));
    return ZEM_NOT_INITED;
  }
  resource = rt_resource_mgr_->rtresource();
  if (!resource) {
    ZEM_LOG(kLogError, kTag, "the rt_resousrce is null");
    return ZEM_FAILED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMContext::ResizeTensorMemCache(uint64_t bytes) {
  std::shared_ptr<ZEMRTResource> resource;
  ZEMErrorCode_ code = GetResource(resource);
  if (code != ZEM_OK) return code;
  code = resource->tensor_mem_cache().Resize(bytes);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "resize failed, zem_ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMContext::GetTensorMemCache(uint64_t& bytes) {
  std::shared_ptr<ZEMRTResource> resource;
  ZEMErrorCode_ code = GetResource(resource);
  if (code != ZEM_OK) return code;
  code = resource->tensor_mem_cache().GetCacheSize(bytes);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "get size failed, zem_ret:%d", code);
  return code;
}

ZEMHandleType_ ZEMContext::GetContextType() { return ZEM_HANDLE_CONTEXT; }

ZEMInitParam_* ZEMContext::init_param() { return init_param_; }

std::shared_ptr<ZEMRTResourceMgr> ZEMContext::rt_resource_mgr() { return rt_resource_mgr_; }

ZEMZReport& ZEMContext::zem_zreport() { return zreport_; }

void ZEMContext::ReleaseInitParam() { init_param_ = nullptr; }

void ZEMContext::SetZReportLogCallback(void (*function)(int level, const char* text)) {
  static std::once_flag installed;
  std::call_once(installed, [function] { ZReportSetLogCallback(function); });
}

void ZEMContext::ZRepotLogCallBack(int level, const char* text) {
  const bool known = level >= kLogDebug && level <= kLogError;
  ZEM_LOG(known ? level : static_cast<int>(kLogError), "zreport", "%s", text);
}

}  // namespace zem
