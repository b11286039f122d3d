#pragma once

#include "d3d/zemrtresource_d3d.h"
#include "tests/net_harness.h"
#include "zem/engine/zemcontext.h"

namespace zem::test {

inline constexpr ZEMRunningMode_ kDeviceModes[] = {ZEMRUNNINGMODE_D3D_FP32, ZEMRUNNINGMODE_D3D_FP16,
                                                   ZEMRUNNINGMODE_D3D_TEX3D_FP32,
                                                   ZEMRUNNINGMODE_D3D_TEX3D_FP16};

// A Direct3D context and its resource.
struct Device {
  explicit Device(int thread_count = 1)
      : ctx(Context::For(ZEMRUNNINGMODE_D3D_FP32, thread_count)),
        rt(WithDevice(
            static_cast<ZEMContextInterface*>(ctx.handle())->rt_resource_mgr()->rtresource())) {}

  const Context ctx;
  const std::shared_ptr<ZEMRTResourceD3D> rt;
};

// The device's calls of one name fail, for one test.
struct FailingCall {
  explicit FailingCall(const char* call, int spared = 0) { FailDeviceCallForTest(call, spared); }
  ~FailingCall() { FailDeviceCallForTest(nullptr); }
};

// The machine seems to have these, for one test.
struct Adapters {
  explicit Adapters(std::vector<platform::Adapter> list) { platform::SetAdaptersForTest(list); }
  ~Adapters() { platform::SetAdaptersForTest(std::nullopt); }
};

}  // namespace zem::test
