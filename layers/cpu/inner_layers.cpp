#include "layers/cpu/inner_layers.h"

namespace zem {
namespace {

// Calls `work` for each layer up to the first failure.
template <typename Work>
ZEMErrorCode_ ForEach(const InnerLayers& inner, Work work) {
  for (const InnerLayer& part : inner) {
    const ZEMErrorCode_ code = work(part);
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

template <typename Load>
ZEMErrorCode_ LoadParams(const InnerLayers& inner, const std::string& owner_name,
                         const LogPlace& place, Load load) {
  return ForEach(inner, [&](const InnerLayer& part) {
    if (part.type) part.layer->set_layer_type(part.type);
    const ZEMErrorCode_ code = load(*part.layer);
    if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "%s", part.load_failed);
    part.layer->set_name(owner_name + part.suffix);
    return code;
  });
}

}  // namespace

ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              std::list<std::string>& tokens, LogPlace place) {
  return LoadParams(inner, owner_name, place,
                    [&](ZEMLayer& layer) { return layer.LoadParam(tokens, true); });
}

ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              Json::Value& json, LogPlace place) {
  return LoadParams(inner, owner_name, place,
                    [&](ZEMLayer& layer) { return layer.LoadParamJson(json, true); });
}

ZEMErrorCode_ LoadInnerBins(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net,
                            std::istream& weights) {
  return ForEach(inner, [&](const InnerLayer& part) {
    part.layer->set_net(net);
    return part.layer->LoadBin(weights);
  });
}

ZEMErrorCode_ SyncInnerParams(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net) {
  return ForEach(inner, [&](const InnerLayer& part) {
    part.layer->set_net(net);
    return part.layer->SyncParamToDev();
  });
}

ZEMErrorCode_ ClearInnerCalcCaches(const InnerLayers& inner) {
  return ForEach(inner, [](const InnerLayer& part) { return part.layer->ClearCalcCache(); });
}

ZEMErrorCode_ ClearInner(const InnerLayers& inner) {
  return ForEach(inner, [](const InnerLayer& part) { return part.layer->Clear(); });
}

}  // namespace zem
