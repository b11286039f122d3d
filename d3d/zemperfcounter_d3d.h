#pragma once

#include "platform/device.h"
#include "zem/core/zemperfcounter.h"

namespace zem {

// Also takes the device's own time around every layer. Layers are timed one after another.
class ZEMPerfCounterD3D : public ZEMPerfCounterCpu {
 public:
  ZEMPerfCounterD3D(const std::shared_ptr<ZEMRTResource>& resource, int run_capacity);

  ZEMErrorCode_ RecordLayerStart(const std::string& layer, int run) override;
  ZEMErrorCode_ RecordLayerEnd(const std::string& layer, int run) override;

 private:
  void TakeDeviceStamps(ID3D11DeviceContext& context, const std::string& layer, int run);

  Ref<ID3D11Query> disjoint_query_;
  std::map<std::string, Ref<ID3D11Query>> timestamp_queries_;  // null where none could be made
};

}  // namespace zem
