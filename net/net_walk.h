#pragma once

#include <algorithm>

#include "zem/core/zemlog.h"
#include "zem/core/zemtensor.h"
#include "zem/net/zemnet.h"

namespace zem {

// Calls work(layer) for each layer of a graph in run order, up to the first failure.
template <typename Work>
ZEMErrorCode_ ForEachLayer(const CalcGraph& graph, Work work) {
  for (const auto& stage : graph) {
    for (const auto& sequence : stage) {
      for (const std::shared_ptr<ZEMLayer>& layer : sequence) {
        const ZEMErrorCode_ code = work(*layer);
        if (code != ZEM_OK) return code;
      }
    }
  }
  return ZEM_OK;
}

template <typename Visit>
ZEMErrorCode_ ZEMNet::Walk(const CalcGraph& graph, bool may_inplace, Tensors& tensors,
                           Visit visit) {
  return ForEachLayer(graph, [&](ZEMLayer& layer) {
    const ZEMErrorCode_ code = GatherInputs(layer, tensors);
    if (code != ZEM_OK) return code;
    const bool inplace = may_inplace && RunsInplace(layer);
    if (inplace) {
      inputs_.resize(1);
      tensors[layer.output_blob_idx().front()] = inputs_.front();
    }
    outputs_.clear();
    for (const int index : layer.output_blob_idx()) {
      if (!tensors[index]) tensors[index] = std::make_shared<ZEMTensor>();
      outputs_.push_back(tensors[index]);
    }
    // Sizing such an output would change an input that the layer has checked already.
    if (outputs_.size() > 1 && std::ranges::find_first_of(outputs_, inputs_) != outputs_.end()) {
      ZEM_LOG(kLogError, "zem.ZEMNet", "layer:%s has an input among its outputs",
              layer.name().c_str());
      return ZEM_FAILED;
    }
    return visit(layer, inplace, inputs_, outputs_);
  });
}

}  // namespace zem
