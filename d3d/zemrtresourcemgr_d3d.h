#pragma once

#include "platform/device.h"
#include "zem/core/zemrtresource.h"

namespace zem {

// Chooses the adapter of a Direct3D context: the one that the init parameter names, or for -1 the
// first that runs the library's programs and isn't blocked.
class ZEMRTResourceMgrD3D : public ZEMRTResourceMgr {
 public:
  using ZEMRTResourceMgr::ZEMRTResourceMgr;

  ZEMErrorCode_ Initialize(ZEMInitParam_* param) override;
  ZEMErrorCode_ Uninitialize() override;

 protected:
  std::shared_ptr<ZEMRTResource> CreateRTResource(unsigned int index) override;

 private:
  Ref<IDXGIAdapter1> chosen_adapter_;
  uint64_t adapter_key_ = 0;
};

}  // namespace zem
