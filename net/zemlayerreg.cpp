/*
 * Keeps one table for the whole process that leads from a running mode and a layer type to the
 * function that makes such a layer. RegisterLayerRows and RegisterLayerCreator feed it, and
 * InitLayerMap sees to it that the layers are registered once. GetLayerCreatorMap gives a merged
 * copy for a mode, while the two FP32 lookups fetch a single creator and fall back on the plain C
 * one. Lookups find nothing before the table is filled, and its mutex guards the access.
 */
#include "zem/net/zemlayerreg.h"

#include <algorithm>

#include "core/running_modes.h"
#include "net/layer_table.h"
#include "zem/config/zemdevinfo.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMReg";

}  // namespace

// Never freed: loopers and the host's static destructors still make engines while the process ends.
ZEMLayerRegistry* ZEMLayerRegistry::ShareRegistry() {
  static ZEMLayerRegistry& registry = *new ZEMLayerRegistry;
  return &registry;
}

ZEMErrorCode_ ZEMLayerRegistry::RegisterLayer(ZEMRunningMode_ mode, const std::string& type,
                                              LayerCreator creator) {
  std::lock_guard lock(mutex_);
  // A second creator for the same mode and type replaces the first.
  creators_[mode][type] = std::move(creator);
  return ZEM_OK;
}

LayerCreatorMap ZEMLayerRegistry::GetLayerCreatorMap(ZEMRunningMode_ mode) const {
  std::lock_guard lock(mutex_);
  LayerCreatorMap map;
  const auto complete_from = [&](ZEMRunningMode_ source) {
    const auto found = creators_.find(source);
    // insert keeps what is already there, so the mode's own creators win, then the sources in the
    // order of layers_from. If the mode and a later source both have a type A, the mode's stays.
    if (found != creators_.end()) map.insert(found->second.begin(), found->second.end());
  };
  complete_from(mode);
  for (const int next : GetModeRow(mode).layers_from) {
    if (next != kAvxIfSupported) {
      complete_from(static_cast<ZEMRunningMode_>(next));
    } else if (ZEMDevInfo::IsSupportAVX2(nullptr)) {
      complete_from(ZEMRUNNINGMODE_AVX);
    }
  }
  return map;
}

LayerCreator ZEMLayerRegistry::GetFp32LayerCreator(ZEMRunningMode_ mode, std::string type) {
  const bool avx = std::ranges::count(GetModeRow(mode).layers_from, ZEMRUNNINGMODE_AVX) > 0 &&
                   ZEMDevInfo::IsSupportAVX2(nullptr);
  return FindCreator(avx ? ZEMRUNNINGMODE_AVX : ZEMRUNNINGMODE_C, type);
}

LayerCreator ZEMLayerRegistry::GetNCxHWCxFp32LayerCreator(ZEMRunningMode_ mode, std::string type) {
  const bool neon =
      mode == ZEMRUNNINGMODE_NEON_NC4HWC4_WTS_INT8_ACT_FP32 && ZEMDevInfo::IsSupportNEON(nullptr);
  return FindCreator(neon ? ZEMRUNNINGMODE_NEON_NC4HW4 : ZEMRUNNINGMODE_C, type);
}

LayerCreator ZEMLayerRegistry::FindCreator(ZEMRunningMode_ mode, const std::string& type) const {
  std::lock_guard lock(mutex_);
  for (ZEMRunningMode_ source : {mode, ZEMRUNNINGMODE_C}) {
    const auto creators = creators_.find(source);
    if (creators == creators_.end()) continue;
    const auto found = creators->second.find(type);
    if (found != creators->second.end()) return found->second;
  }
  // This is an empty function, so callers must test it before they call it.
  return {};
}

ZEMErrorCode_ InitLayerMap() {
  static std::mutex mutex;
  static bool filled = false;
  std::lock_guard lock(mutex);
  if (filled) {
    ZEM_LOG(kLogDebug, kTag, "layer map inited");
    return ZEM_OK;
  }
  const ZEMErrorCode_ code = RegisterAllLayers();
  // Set only on success, so a failed attempt can be repeated. The lock is held throughout, and a
  // second thread waits until the table is complete.
  filled = code == ZEM_OK;
  return code;
}

ZEMErrorCode_ RegisterAllLayers() {
  RegisterCpuLayers();
  RegisterQuantLayers();
  RegisterAvxLayers();
  RegisterD3dLayers();
  RegisterBlockedLayers();
  return ZEM_OK;
}

ZEMErrorCode_ RegisterLayerCreator(ZEMRunningMode_ mode, LayerCreator creator, const char* type,
                                   const char* type2, const char* type3, const char* type4) {
  for (const char* name : {type, type2, type3, type4}) {
    if (name) ZEMLayerRegistry::ShareRegistry()->RegisterLayer(mode, name, creator);
  }
  return ZEM_OK;
}

void RegisterLayerRows(const LayerRow* rows, size_t count) {
  for (const LayerRow* row = rows; row != rows + count; ++row) {
    // The values are copied into the creator, which doesn't need the row afterwards.
    const auto create = [make = row->make, inputs = row->least_inputs,
                         outputs = row->least_outputs] {
      std::shared_ptr<ZEMLayer> layer = make();
      layer->set_least_blobs(inputs, outputs);
      return layer;
    };
    RegisterLayerCreator(row->mode, create, row->types[0], row->types[1], row->types[2],
                         row->types[3]);
  }
}

}  // namespace zem
