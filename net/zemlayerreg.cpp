#include "zem/net/zemlayerreg.h"

#include <algorithm>
#include <initializer_list>

#include "net/layer_table.h"
#include "zem/config/zemdevinfo.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMReg";

// In a chain: the AVX classes, on machines with AVX2.
constexpr auto kAvxIfSupported = static_cast<ZEMRunningMode_>(-1);

// Where running modes look for a type that they have no class of their own for. The first of
// `then` that has one is taken, and at last the plain class.
struct Fallback {
  std::initializer_list<ZEMRunningMode_> modes;
  std::initializer_list<ZEMRunningMode_> then;
};

constexpr Fallback kFallbacks[] = {
    {{ZEMRUNNINGMODE_METAL_FP32,
      ZEMRUNNINGMODE_METAL_FP16,
      ZEMRUNNINGMODE_OPENCL_FP32,
      ZEMRUNNINGMODE_OPENCL_FP16,
      ZEMRUNNINGMODE_CUDA_FP32,
      ZEMRUNNINGMODE_CUDA_FP16,
      ZEMRUNNINGMODE_D3D_FP32,
      ZEMRUNNINGMODE_D3D_FP16,
      ZEMRUNNINGMODE_OPENGL_FP32,
      ZEMRUNNINGMODE_OPENGL_FP16,
      ZEMRUNNINGMODE_METAL_NC4HWC4_FP32,
      ZEMRUNNINGMODE_METAL_NC4HWC4_FP16,
      ZEMRUNNINGMODE_NEON_NC4HW4,
      ZEMRUNNINGMODE_AVX_NC4HW4,
      ZEMRUNNINGMODE_NEON_FP16,
      ZEMRUNNINGMODE_OPENCL_NHXCW4_FP32,
      ZEMRUNNINGMODE_OPENCL_NHXCW4_FP16,
      ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP32,
      ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP16,
      ZEMRUNNINGMODE_D3D_TEX3D_FP32,
      ZEMRUNNINGMODE_D3D_TEX3D_FP16,
      ZEMRUNNINGMODE_NEON_FP16_NC8X,
      ZEMRUNNINGMODE_FMA_NC8HWC8_FP32,
      ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32},
     {kAvxIfSupported}},
    {{ZEMRUNNINGMODE_NEON, ZEMRUNNINGMODE_AVX, ZEMRUNNINGMODE_C_INT8,
      ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32, ZEMRUNNINGMODE_QAT_C_UINT8,
      ZEMRUNNINGMODE_AVX2_NC8HWC8_WTS_INT8_ACT_FP32, ZEMRUNNINGMODE_QAT_NEON_INT8,
      ZEMRUNNINGMODE_QAT_NEON_INT7},
     {}},
    {{ZEMRUNNINGMODE_AVX512}, {ZEMRUNNINGMODE_AVX}},
    {{ZEMRUNNINGMODE_AVX2_INT8}, {ZEMRUNNINGMODE_C_INT8, ZEMRUNNINGMODE_AVX}},
    {{ZEMRUNNINGMODE_NEON_INT8}, {ZEMRUNNINGMODE_C_INT8, ZEMRUNNINGMODE_NEON}},
    {{ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32},
     {ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32, ZEMRUNNINGMODE_AVX}},
    {{ZEMRUNNINGMODE_NEON_WTS_INT8_ACT_FP32},
     {ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32, ZEMRUNNINGMODE_NEON}},
    {{ZEMRUNNINGMODE_QAT_AVX2_UINT8}, {ZEMRUNNINGMODE_QAT_C_UINT8, ZEMRUNNINGMODE_AVX}},
    {{ZEMRUNNINGMODE_NEON_NC4HWC4_WTS_INT8_ACT_FP32}, {ZEMRUNNINGMODE_NEON_NC4HW4}},
};

const Fallback* FindFallback(ZEMRunningMode_ mode) {
  for (const Fallback& fallback : kFallbacks) {
    const auto& modes = fallback.modes;
    if (std::find(modes.begin(), modes.end(), mode) != modes.end()) return &fallback;
  }
  return nullptr;
}

}  // namespace

ZEMLayerRegistry* ZEMLayerRegistry::ShareRegistry() {
  static ZEMLayerRegistry registry;
  return &registry;
}

ZEMErrorCode_ ZEMLayerRegistry::RegisterLayer(ZEMRunningMode_ mode, const std::string& type,
                                              LayerCreator creator) {
  std::lock_guard lock(mutex_);
  creators_[mode][type] = std::move(creator);
  return ZEM_OK;
}

LayerCreatorMap ZEMLayerRegistry::GetLayerCreatorMap(ZEMRunningMode_ mode) const {
  std::lock_guard lock(mutex_);
  LayerCreatorMap map;
  const auto complete_from = [&](ZEMRunningMode_ source) {
    const auto found = creators_.find(source);
    if (found != creators_.end()) map.insert(found->second.begin(), found->second.end());
  };
  complete_from(mode);
  const Fallback* fallback = FindFallback(mode);
  if (!fallback) return map;
  for (ZEMRunningMode_ next : fallback->then) {
    if (next != kAvxIfSupported) {
      complete_from(next);
    } else if (ZEMDevInfo::IsSupportAVX2(nullptr)) {
      complete_from(ZEMRUNNINGMODE_AVX);
    }
  }
  complete_from(ZEMRUNNINGMODE_C);
  return map;
}

LayerCreator ZEMLayerRegistry::GetFp32LayerCreator(ZEMRunningMode_ mode, std::string type) {
  const bool avx = (mode == ZEMRUNNINGMODE_AVX2_INT8 || mode == ZEMRUNNINGMODE_QAT_AVX2_UINT8) &&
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
  filled = true;
  return RegisterAllLayers();
}

ZEMErrorCode_ RegisterAllLayers() {
  RegisterCpuLayers();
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
