#define ZEM_LOG_FILE "zem_model_engine_base"

#include <list>
#include <memory>
#include <new>

#include "core/guarded.h"
#include "zem/net/zemmodeldesc.h"

using namespace zem;

namespace {

constexpr char kTag[] = "ZEMModelEngine";

// False when a text is missing.
bool CopyTexts(int count, const char** texts, std::list<std::string>& copies) {
  for (int i = 0; i < count; ++i) {
    if (!texts || !texts[i]) return false;
    copies.emplace_back(texts[i]);
  }
  return true;
}

}  // namespace

ZEMErrorCode_ ZEMGetModelDesc(ZEMModelDesc** desc) {
  if (!desc) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    *desc = new ZEMModelDesc;
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMAddModelFileDesc(ZEMModelDesc* desc, const char* first, const char* second) {
  if (!desc || !first || !second) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    auto file = std::make_shared<ZEMModelFileDesc>();
    file->Initialize(first, second);
    return desc->AddFileDesc(file);
  });
}

ZEMErrorCode_ ZEMModelDescAddLayer(ZEMModelDesc* desc, const char* layer_type, int param_count,
                                   const char** params, int input_count, const char** inputs,
                                   int next_count, const char** next_layers,
                                   const char* layer_name) {
  return ZEMModelDescAddLayerWithBin(desc, layer_type, param_count, params, 0, nullptr, input_count,
                                     inputs, next_count, next_layers, layer_name);
}

ZEMErrorCode_ ZEMModelDescAddLayerWithBin(ZEMModelDesc* desc, const char* layer_type,
                                          int param_count, const char** params, int bin_size,
                                          const void* bin, int input_count, const char** inputs,
                                          int next_count, const char** next_layers,
                                          const char* layer_name) {
  if (!desc || !layer_type || !layer_name || (bin_size > 0 && !bin)) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    std::list<std::string> param_list;
    std::list<std::string> input_list;
    std::list<std::string> next_list;
    if (!CopyTexts(param_count, params, param_list) ||
        !CopyTexts(input_count, inputs, input_list) ||
        !CopyTexts(next_count, next_layers, next_list)) {
      return ZEM_INVALID_ARGUMENT;
    }
    auto layer = std::make_shared<ZEMModelLayerDesc>();
    layer->Initialize(layer_type, layer_name, param_list, input_list, next_list);
    if (bin_size > 0) {
      const auto* bytes = static_cast<const uint8_t*>(bin);
      try {
        layer->weights.assign(bytes, bytes + bin_size);
      } catch (const std::bad_alloc&) {
        ZEM_LOG(kLogError, kTag, "create the bin buff failed");
        return ZEM_ALLOC_FAILED;
      }
    }
    return desc->AddLayerDesc(layer);
  });
}
