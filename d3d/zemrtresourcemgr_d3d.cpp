/*
 * Finds the adapter that a context's devices will run on and hands it to the resources made later.
 * Initialize needs the d3d11 module and a DXGI factory, then lets Choose walk the adapters and
 * keeps the winner with its LUID. CreateRTResource passes both on, so it has to come after
 * Initialize.
 */
#include "d3d/zemrtresourcemgr_d3d.h"

#include "core/device_module.h"
#include "d3d/zemrtresource_d3d.h"
#include "engine/engine_factories.h"
#include "platform/wide_string.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRTResourceMgrD3D";
constexpr int kAnyAdapter = -1;

// Prints the low half of the LUID, then the high half: 0x0000000100000002 gives 2_1.
void LogAdapter(const char* verdict, const IDXGIAdapter1& adapter) {
  const DXGI_ADAPTER_DESC desc = adapter.GetDesc();
  ZEM_LOG(kLogInfo, kTag, "%s device name:%s,deviceid:%d,v_mem:%llu,luid:%d_%d", verdict,
          WideStringToUtf8(desc.name).c_str(), desc.device_id,
          static_cast<unsigned long long>(desc.video_memory), static_cast<int32_t>(desc.luid),
          static_cast<int32_t>(desc.luid >> 32));
}

// For -1 the first usable adapter ends the search. For a wanted index the walk goes on until DXGI
// has no more, and logs the others: with adapters 0 to 2 and wanted 1, it logs 0 and 2 as not
// used, and index 3 ends the loop with adapter 1. An index past the end, or one whose adapter
// isn't usable, gives null.
Ref<IDXGIAdapter1> Choose(const IDXGIFactory1& factory, int wanted) {
  Ref<IDXGIAdapter1> chosen;
  for (int i = 0;; ++i) {
    Ref<IDXGIAdapter1> adapter;
    const HRESULT result = factory.EnumAdapters1(i, adapter);
    ZEM_LOG(kLogInfo, kTag, "enum ret:%d", result);
    if (result == DXGI_ERROR_NOT_FOUND) return chosen;
    ZEM_LOG(kLogInfo, kTag, "enum the idx:%d adapter", i);
    if (!adapter) {
      ZEM_LOG(kLogInfo, kTag, "the adapter idx:%d is nullptr", i);
      continue;
    }
    // That asks the host's block list too.
    const bool usable =
        ZEMDevInfo::IsDeviceSupportComputeShaders(i, true, &adapter->facts, nullptr);
    if (wanted == kAnyAdapter) {
      if (usable) return adapter;
      ZEM_LOG(kLogError, kTag, "the adapter idx:%d does not support shader", i);
    } else if (usable && i == wanted) {
      chosen = adapter;
    } else {
      LogAdapter("not use", *adapter);
    }
  }
}

}  // namespace

ZEMErrorCode_ ZEMRTResourceMgrD3D::Initialize(ZEMInitParam_* param) {
  const ZEMErrorCode_ code = ZEMRTResourceMgr::Initialize(param);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "initialize ZEMRTResourceMgr failed");
    return code;
  }
  if (!LoadD3D11Module()) {
    ZEM_LOG(kLogError, kTag, "load d3d11 module fail");
    return ZEM_FAILED;
  }
  Ref<IDXGIFactory1> factory;
  if (CreateDXGIFactory1(factory) != S_OK) {
    ZEM_LOG(kLogError, kTag, "create factory failed");
    return ZEM_FAILED;
  }
  // param->param has to point to at least two int32 values.
  const int gpu_index = static_cast<const int32_t*>(param->param)[1];  // behind the thread count
  chosen_adapter_ = Choose(*factory, gpu_index);
  if (!chosen_adapter_) {
    ZEM_LOG(kLogError, kTag, "no adapters is available");
    return ZEM_FAILED;
  }
  adapter_key_ = chosen_adapter_->GetDesc().luid;
  LogAdapter("use", *chosen_adapter_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResourceMgrD3D::Uninitialize() {
  chosen_adapter_ = nullptr;
  return ZEMRTResourceMgr::Uninitialize();
}

// Every resource gets the same key and adapter, whatever its index. shared_from_this needs a
// manager that a shared_ptr owns, as MakeD3DResourceMgr makes it.
std::shared_ptr<ZEMRTResource> ZEMRTResourceMgrD3D::CreateRTResource(unsigned int) {
  return std::make_shared<ZEMRTResourceD3D>(shared_from_this(), adapter_key_, chosen_adapter_);
}

std::shared_ptr<ZEMRTResourceMgr> MakeD3DResourceMgr(ZEMContextInterface* ctx) {
  return std::make_shared<ZEMRTResourceMgrD3D>(ctx);
}

}  // namespace zem
