#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "zem/net/zemlayer.h"
#include "zem_core.h"

namespace zem {

using LayerCreator = std::function<std::shared_ptr<ZEMLayer>()>;
using LayerCreatorMap = std::map<std::string, LayerCreator>;  // by type string

// Which class stands for a layer's type string in a running mode.
class ZEM_API ZEMLayerRegistry {
 public:
  static ZEMLayerRegistry* ShareRegistry();

  ZEMErrorCode_ RegisterLayer(ZEMRunningMode_ mode, const std::string& type, LayerCreator creator);
  // The mode's own classes, completed by those of the modes that it falls back to.
  LayerCreatorMap GetLayerCreatorMap(ZEMRunningMode_ mode) const;
  // The fp32 class for a layer that cannot run quantised in `mode`; empty when there is none.
  LayerCreator GetFp32LayerCreator(ZEMRunningMode_ mode, std::string type);
  LayerCreator GetNCxHWCxFp32LayerCreator(ZEMRunningMode_ mode, std::string type);

 private:
  // The mode's own class, or else the plain one.
  LayerCreator FindCreator(ZEMRunningMode_ mode, const std::string& type) const;

  std::map<ZEMRunningMode_, LayerCreatorMap> creators_;
  mutable std::mutex mutex_;
};

ZEM_API ZEMErrorCode_ InitLayerMap();  // fills the registry once per process
ZEM_API ZEMErrorCode_ RegisterAllLayers();
// One class under up to four type strings.
ZEM_API ZEMErrorCode_ RegisterLayerCreator(ZEMRunningMode_ mode, LayerCreator creator,
                                           const char* type, const char* type2 = nullptr,
                                           const char* type3 = nullptr,
                                           const char* type4 = nullptr);

}  // namespace zem
