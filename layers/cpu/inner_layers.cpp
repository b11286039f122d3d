/*
 * Runs one step of a composite's life, such as loading, syncing or clearing, on its inner layers
 * one after the other. The public functions hand a callback to ForEach, which stops at the first
 * code other than ZEM_OK and returns it; layers already handled aren't rolled back, and later ones
 * aren't touched. Both parameter loaders go through LoadParams and differ only in where a layer's
 * parameters come from.
 */
#include "layers/cpu/inner_layers.h"

#include <cstring>

#include <json/value.h>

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
    // Set before `load` runs, so that the layer already has its type while it reads parameters.
    if (part.type) part.layer->set_layer_type(part.type);
    const ZEMErrorCode_ code = load(part);
    if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "%s", part.load_failed);
    // Happens after a failed load too. Owner `a` and suffix `_b` give `a_b`.
    part.layer->set_name(owner_name + part.suffix);
    return code;
  });
}

// An object with the parameters whose keys begin with the prefix, without it.
Json::Value SelectParams(const Json::Value& layer, const char* prefix) {
  const Json::Value& params = layer["layer_param"];
  // With the prefix `conv_`, the key `conv_pad` becomes `pad`. Without a match this stays null and
  // has no `layer_param`.
  Json::Value selected;
  for (const std::string& key : params.getMemberNames()) {
    if (key.starts_with(prefix)) {
      selected["layer_param"][key.substr(std::strlen(prefix))] = params[key];
    }
  }
  return selected;
}

}  // namespace

ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              std::list<std::string>& tokens, LogPlace place) {
  // One list goes from layer to layer, so whatever a layer takes off it is gone for the next.
  return LoadParams(inner, owner_name, place,
                    [&](const InnerLayer& part) { return part.layer->LoadParam(tokens, true); });
}

ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              Json::Value& json, LogPlace place) {
  return LoadParams(inner, owner_name, place, [&](const InnerLayer& part) {
    if (!*part.key_prefix) return part.layer->LoadParamJson(json, true);
    // A filtered copy, so changes that the layer makes to it don't reach the composite's object;
    // with an empty prefix it gets that object itself.
    Json::Value own = SelectParams(json, part.key_prefix);
    return part.layer->LoadParamJson(own, true);
  });
}

ZEMErrorCode_ LoadInnerBins(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net,
                            std::istream& weights, LogPlace place) {
  return ForEach(inner, [&](const InnerLayer& part) {
    part.layer->set_net(net);
    const ZEMErrorCode_ code = part.layer->LoadBin(weights);
    // The message leaves out the suffix's first character, so a suffix needs at least one.
    if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "load %s bin failed", part.suffix + 1);
    return code;
  });
}

ZEMErrorCode_ SyncInnerParams(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net,
                              LogPlace place) {
  return ForEach(inner, [&](const InnerLayer& part) {
    part.layer->set_net(net);
    const ZEMErrorCode_ code = part.layer->SyncParamToDev();
    if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "%s sync param to dev failed", part.suffix);
    return code;
  });
}

ZEMErrorCode_ ClearInnerCalcCaches(const InnerLayers& inner) {
  return ForEach(inner, [](const InnerLayer& part) { return part.layer->ClearCalcCache(); });
}

ZEMErrorCode_ ClearInner(const InnerLayers& inner) {
  return ForEach(inner, [](const InnerLayer& part) { return part.layer->Clear(); });
}

ZEMErrorCode_ CalcInnerGflops(const InnerLayers& inner, const std::shared_ptr<ZEMRTResource>& rt,
                              ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                              LayerStats& stats) {
  stats = {};
  return ForEach(inner, [&](const InnerLayer& part) {
    LayerStats own;
    const ZEMErrorCode_ code = part.layer->CalcLayerGflops(rt, inputs, outputs, own);
    // Added whatever the code is, so after a failure the sum includes what the failing layer
    // reported.
    stats += own;
    return code;
  });
}

}  // namespace zem
