#pragma once

#include <array>

#include "platform/device.h"
#include "zem/core/zemrtresource.h"

namespace zem {

// The run-time resource of a Direct3D context: the processor's, and a device that computes on its
// threads.
class ZEMRTResourceD3D : public ZEMRTResource, private DeviceWorkers {
 public:
  ZEMRTResourceD3D(std::shared_ptr<ZEMRTResourceMgr> resource_mgr, uint64_t device_key,
                   IDXGIAdapter1* adapter);
  ~ZEMRTResourceD3D() override;

  ZEMErrorCode_ Initialize() override;
  ZEMErrorCode_ FlushRunningEnv() override;
  // For good: it can't be initialised again.
  ZEMErrorCode_ Clear() override;
  std::string GetDeviceDesc() override;
  std::unique_ptr<ZEMPerfCounter> CreateZEMPerfCounter(
      int run_capacity, std::shared_ptr<ZEMRTResource> resource) override;

  // Of the programs that work on tensors.
  ZEMErrorCode_ GetThreadGroupSize(uint32_t& x, uint32_t& y, uint32_t& z) const;

  // The conversions, made when first asked for. Null on failure.
  ID3D11ComputeShader* GetDownloadRGBATextureShader(ZEMDataType_ type) {
    return Conversion(0, type);
  }
  ID3D11ComputeShader* GetDownloadNV12Shader(ZEMDataType_ type) { return Conversion(1, type); }
  ID3D11ComputeShader* GetDownloadRGBShader(ZEMDataType_ type) { return Conversion(2, type); }
  ID3D11ComputeShader* GetUpdateRGBATextureShader(ZEMDataType_ type) { return Conversion(3, type); }
  ID3D11ComputeShader* GetUpdateFromNV12Shader(ZEMDataType_ type) { return Conversion(4, type); }
  ID3D11ComputeShader* GetUpdateFromRGBShader(ZEMDataType_ type) { return Conversion(5, type); }

  // Null before Initialize and after Clear.
  ID3D11Device* device() const { return device_; }
  ID3D11DeviceContext* immediate_context() const { return immediate_context_; }
  // Tells devices apart: layers keep their states under it.
  uint64_t device_key() const { return device_key_; }

 private:
  int BandsFor(double work, bool light) override;
  void RunBands(int bands, const void* work, void (*run)(const void* work, int band)) override;

  ID3D11ComputeShader* Conversion(int index, ZEMDataType_ type);
  void ReleaseDevice();

  Ref<IDXGIAdapter1> adapter_;
  Ref<ID3D11Device> device_;
  Ref<ID3D11DeviceContext> immediate_context_;
  uint64_t device_key_;
  // For ZEM_D3D_FP32, and for every other type.
  std::array<std::array<Ref<ID3D11ComputeShader>, 2>, 6> conversions_;
};

// Empty unless the resource has a device.
std::shared_ptr<ZEMRTResourceD3D> WithDevice(const std::shared_ptr<ZEMRTResource>& resource);

}  // namespace zem
