/*
 * Gives the parser tests a layer with readable weights, a maker of layers and a printable form of
 * the result. A creator makes the layer, its load methods read the count and then that many bytes
 * of the weights, and the finished list goes through Describe to be compared as strings. LoadBin
 * needs the count, so a parameter loader has to run before it.
 */
#pragma once

#include <algorithm>
#include <sstream>
#include <string>
#include <vector>

#include "net/param_reader.h"
#include "zem/net/zem_net_parse.h"

namespace zem::test {

// A layer with one parameter, the number of its weights.
class CountLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadParam(std::list<std::string>& tokens, bool inlined) override {
    // The base class goes first, since the count follows what it takes: in "Count first 1 1 x1 a
    // 3" it is the last number, 3.
    const ZEMErrorCode_ code = ZEMLayer::LoadParam(tokens, inlined);
    return code != ZEM_OK ? code : ParamReader(tokens).Int("count", count_, 0).code();
  }
  ZEMErrorCode_ LoadParamJson(Json::Value& json, bool inlined) override {
    const ZEMErrorCode_ code = ZEMLayer::LoadParamJson(json, inlined);
    return code != ZEM_OK ? code : ParamReader(json).Int("count", count_, 0).code();
  }
  ZEMErrorCode_ LoadBin(std::istream& weights) override {
    return ReadWeights(weights, count_, 0, weights_, "zem.CountLayer");
  }
  // Without loaded weights the range is empty, whatever the count, so nothing is read through a
  // null pointer.
  std::string weights() const { return {weights_.get(), weights_.get() + (weights_ ? count_ : 0)}; }

 private:
  int count_ = 0;
  std::shared_ptr<char> weights_;
};

// "type name: inputs > outputs" of each layer, with its weights in brackets.
inline std::vector<std::string> Describe(const ZEMNetParse::Layers& layers) {
  std::vector<std::string> lines;
  for (const std::shared_ptr<ZEMLayer>& layer : layers) {
    std::ostringstream line;
    line << layer->layer_type() << ' ' << layer->name() << ':';
    for (const std::string& blob : layer->input_blobs()) line << ' ' << blob;
    line << " >";
    for (const std::string& blob : layer->output_blobs()) line << ' ' << blob;
    const auto* counted = dynamic_cast<const CountLayer*>(layer.get());
    if (counted && !counted->weights().empty()) line << " [" << counted->weights() << ']';
    lines.push_back(line.str());
  }
  return lines;
}

template <class Layer>
LayerCreator Creator(int least_inputs = 0, int least_outputs = 0) {
  // Captures by value, since the creator outlives this call.
  return [=] {
    auto layer = std::make_shared<Layer>();
    layer->set_least_blobs(least_inputs, least_outputs);
    return layer;
  };
}

}  // namespace zem::test
