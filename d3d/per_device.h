#pragma once

#include <map>
#include <memory>

#include "d3d/zemrtresource_d3d.h"

namespace zem {

class ZEMLayer;

// The resource of the context that a layer's net belongs to. Empty when the net is gone or the
// context has no device.
std::shared_ptr<ZEMRTResourceD3D> DeviceOf(const ZEMLayer& layer);

// What a layer keeps on each device that it has met.
template <class State>
class PerDevice {
 public:
  // Makes one when there is none.
  State& On(const ZEMRTResourceD3D& rt) { return states_[rt.device_key()]; }
  // Null when there is none, or no resource.
  State* Find(const ZEMRTResourceD3D* rt) {
    const auto found = rt ? states_.find(rt->device_key()) : states_.end();
    return found == states_.end() ? nullptr : &found->second;
  }
  void Clear() { states_.clear(); }

  auto begin() { return states_.begin(); }
  auto end() { return states_.end(); }

 private:
  std::map<uint64_t, State> states_;
};

}  // namespace zem
