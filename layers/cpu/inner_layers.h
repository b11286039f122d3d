#pragma once

#include <istream>
#include <memory>
#include <string>
#include <vector>

#include "zem/net/zemlayer.h"

namespace zem {

// One of the layers that a composite layer is made of.
struct InnerLayer {
  std::shared_ptr<ZEMLayer> layer;
  const char* suffix;          // of its name, behind the composite's
  const char* load_failed;     // logged when its parameters can't be read
  const char* type = nullptr;  // its type string, where its formula depends on one
};

// What a composite does with all of its inner layers, in their order. A composite keeps its layers
// in fields of their own classes and lists them in one function, `std::vector<InnerLayer> inner()`.
using InnerLayers = std::vector<InnerLayer>;

// `Source` is the composite's own token list or JSON object, from which each takes its parameters.
ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              std::list<std::string>& tokens, LogPlace place);
ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              Json::Value& json, LogPlace place);
ZEMErrorCode_ LoadInnerBins(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net,
                            std::istream& weights);
ZEMErrorCode_ SyncInnerParams(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net);
ZEMErrorCode_ ClearInnerCalcCaches(const InnerLayers& inner);
ZEMErrorCode_ ClearInner(const InnerLayers& inner);

}  // namespace zem
