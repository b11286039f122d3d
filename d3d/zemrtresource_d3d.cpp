/*
 * Gives a Direct3D context its device and runs that device's work on the processor's threads.
 * Initialize creates the device and registers this object as the immediate context's workers,
 * which supplies BandsFor for splitting work and RunBands for carrying it out. Conversion shaders
 * are made on demand from a fixed table and cached. Clear and the destructor meet in
 * ReleaseDevice, which unregisters the workers before it drops the references.
 */
#include "d3d/zemrtresource_d3d.h"

#include "config/driver_block_lists.h"
#include "core/bands.h"
#include "core/device_module.h"
#include "d3d/conversion_programs.h"
#include "d3d/zemperfcounter_d3d.h"
#include "platform/wide_string.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRTResourceD3D";

// The row number is the index that the header's getters pass to Conversion, 0 to 5, so another
// order or a new row has to be matched there and in the size of conversions_.
constexpr struct {
  const Program* program;
  const char* failures[2];
} kConversions[] = {
    {&g_download_rgba_texture,
     {"download d3d rgba half texture failed.", "download d3d rgba texture failed."}},
    {&g_download_rgba_texture_to_nv12,
     {"load g_download_rgba_texture_to_nv12 failed.",
      "load g_download_rgba_texture_to_nv12_half failed."}},
    {&g_download_rgba_texture_to_rgb,
     {"load g_download_rgba_texture_to_rgb failed.",
      "load g_download_rgba_texture_to_rgb_half failed."}},
    {&g_update_rgba_texture,
     {"load g_update_rgba_texture failed.", "load g_update_rgba_texture_half failed."}},
    {&g_update_rgba_texture_from_nv12,
     {"load g_update_rgba_texture_from_nv12 failed.",
      "load g_update_rgba_texture_from_nv12_half failed."}},
    {&g_update_rgba_texture_from_rgb,
     {"load g_update_rgba_texture_from_rgb failed.",
      "load g_update_rgba_texture_from_rgb_half failed."}},
};

}  // namespace

ZEMRTResourceD3D::ZEMRTResourceD3D(std::shared_ptr<ZEMRTResourceMgr> resource_mgr,
                                   uint64_t device_key, IDXGIAdapter1* adapter)
    : ZEMRTResource(std::move(resource_mgr)), adapter_(adapter), device_key_(device_key) {}

// Needed where Clear was never called or failed: the context would otherwise keep a pointer to a
// destroyed object.
ZEMRTResourceD3D::~ZEMRTResourceD3D() { ReleaseDevice(); }

ZEMErrorCode_ ZEMRTResourceD3D::Initialize() {
  if (!LoadD3D11Module()) {
    ZEM_LOG(kLogError, kTag, "load d3d11 module fail");
    return ZEM_FAILED;
  }
  const HRESULT result = D3D11CreateDevice(adapter_ ? &adapter_->facts : nullptr,
                                           {0xB000, 0xA100, 0xA000}, device_, &immediate_context_);
  if (result != S_OK) {
    ZEM_LOG(kLogError, kTag, "Failed creating Direct3D 11 device %08X\n", result);
    return ZEM_NOT_SUPPORTED;
  }
  immediate_context_->SetWorkers(this);
  return ZEMRTResource::Initialize();
}

ZEMErrorCode_ ZEMRTResourceD3D::FlushRunningEnv() {
  if (immediate_context_) immediate_context_->Flush();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResourceD3D::Clear() {
  const ZEMErrorCode_ code = ZEMRTResource::Clear();
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ZEMRTResourceD3D::Clear failed, ret:%d", code);
    return code;
  }
  ReleaseDevice();
  return ZEM_OK;
}

// May run twice, from Clear and then from the destructor; the second time the null check skips the
// unregistering. adapter_ goes too, so GetDeviceDesc is empty from then on.
void ZEMRTResourceD3D::ReleaseDevice() {
  if (immediate_context_) immediate_context_->SetWorkers(nullptr);  // others may still hold it
  conversions_ = {};
  device_ = nullptr;
  immediate_context_ = nullptr;
  adapter_ = nullptr;
}

std::string ZEMRTResourceD3D::GetDeviceDesc() {
  if (!adapter_) return {};
  uint64_t version = 0;
  adapter_->CheckInterfaceSupport(version);
  const DXGI_ADAPTER_DESC desc = adapter_->GetDesc();
  return "name:" + WideStringToUtf8(desc.name) + ",vendor:" + std::to_string(desc.vendor_id) +
         ",version:" + DriverVersionText(version);
}

std::unique_ptr<ZEMPerfCounter> ZEMRTResourceD3D::CreateZEMPerfCounter(
    int run_capacity, std::shared_ptr<ZEMRTResource> resource) {
  if (IsEnablePerfDump() != 2) return ZEMRTResource::CreateZEMPerfCounter(run_capacity, resource);
  return std::make_unique<ZEMPerfCounterD3D>(resource, std::max(run_capacity, 1));
}

ZEMErrorCode_ ZEMRTResourceD3D::GetThreadGroupSize(uint32_t& x, uint32_t& y, uint32_t& z) const {
  constexpr Extent3 kGroup = Program().group;
  x = kGroup.x;
  y = kGroup.y;
  z = kGroup.z;
  return ZEM_OK;
}

// The cache owns what this returns, so the plain pointer alone doesn't keep a shader beyond
// ReleaseDevice. ZEM_D3D_FP32 takes slot 0 and any other type slot 1, both from the same program.
// A slot that is still empty is tried again at the next request.
ID3D11ComputeShader* ZEMRTResourceD3D::Conversion(int index, ZEMDataType_ type) {
  const bool half = type != ZEM_D3D_FP32;
  Ref<ID3D11ComputeShader>& shader = conversions_[index][half];
  if (!shader &&
      !CreateComputeShader(device_, kConversions[index].program, sizeof(Program), shader)) {
    ZEM_LOG(kLogError, kTag, "%s", kConversions[index].failures[half]);
  }
  return shader;
}

int ZEMRTResourceD3D::BandsFor(double work, bool light) {
  // The qualifier reaches the free function, which this method's name hides.
  return zem::BandsFor(work, acc_threads()->acc_thread_cnt(), light ? kLeastLightWork : kLeastWork);
}

void ZEMRTResourceD3D::RunBands(int bands, const void* work, void (*run)(const void*, int)) {
  // Without the qualifier this would call itself without end.
  ZEMRTResource::RunBands(bands, work, run);
}

std::shared_ptr<ZEMRTResourceD3D> WithDevice(const std::shared_ptr<ZEMRTResource>& resource) {
  // The cast gives null for a null pointer and for a resource of another kind; before Initialize
  // and after Clear it is the device that is missing.
  std::shared_ptr<ZEMRTResourceD3D> found = std::dynamic_pointer_cast<ZEMRTResourceD3D>(resource);
  return found && found->device() ? found : nullptr;
}

}  // namespace zem
