#pragma once

#include <istream>
#include <memory>
#include <string>

#include "zem/layers/cpu/zemcomposite.h"

namespace zem {

// What a composite does with all of its inner layers, in their order, up to the first failure.

// Each takes its parameters from the composite's own token list or JSON object.
ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              std::list<std::string>& tokens, LogPlace place);
ZEMErrorCode_ LoadInnerParams(const InnerLayers& inner, const std::string& owner_name,
                              Json::Value& json, LogPlace place);
ZEMErrorCode_ LoadInnerBins(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net,
                            std::istream& weights, LogPlace place);
ZEMErrorCode_ SyncInnerParams(const InnerLayers& inner, const std::shared_ptr<ZEMNet>& net,
                              LogPlace place);
ZEMErrorCode_ ClearInnerCalcCaches(const InnerLayers& inner);
ZEMErrorCode_ ClearInner(const InnerLayers& inner);
// The sum of their work on the composite's own inputs and outputs.
ZEMErrorCode_ CalcInnerGflops(const InnerLayers& inner, const std::shared_ptr<ZEMRTResource>& rt,
                              ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                              LayerStats& stats);

}  // namespace zem
