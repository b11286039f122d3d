/*
 * Turns a net's description into a list of layers and gives them their weights. ReadLayers takes
 * layers first from the stream, as text lines or JSON, then from a description in memory; it
 * checks their blob counts and removes the splits. NewLayer creates the layer for all these
 * sources. Weights that come with the description in memory wait in waiting_weights_ until Parse
 * or ParseBin loads them, while weights_in_memory_ goes on remembering which layers had them.
 */
#include "zem/net/zem_net_parse.h"

#include <algorithm>
#include <fstream>
#include <sstream>
#include <utility>

#include <json/value.h>

#include "net/json_document.h"
#include "platform/platform.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMNetParse";

ZEMErrorCode_ LoadParamFailed(const ZEMLayer& layer) {
  ZEM_LOG(kLogError, kTag, "the layer %s load param failed", layer.name().c_str());
  return ZEM_PARAM_FAILED;
}

}  // namespace

ZEMNetParse::ZEMNetParse(const LayerCreatorMap& creators, ZEMRunningMode_ mode)
    : creators_(creators), running_mode_(mode) {}

ZEMErrorCode_ ZEMNetParse::ReadLayers(std::istream& desc,
                                      const std::shared_ptr<ZEMModelDesc>& model_desc,
                                      Layers& layers) {
  // A model that is only described in memory comes with an empty stream.
  if (desc.rdbuf()->in_avail() > 0) {
    // Parsed into a list of its own, so that a stream that fails halfway adds nothing to the
    // caller's layers.
    Layers described;
    const ZEMErrorCode_ code = ParseParam(desc, described);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "ParseParam failed:%d", code);
      return code;
    }
    layers.insert(layers.end(), described.begin(), described.end());
  }
  // After the stream, because a description in memory may name layers from the stream as its
  // consumers.
  if (model_desc) {
    const ZEMErrorCode_ code = ParseModelDesc(model_desc, layers);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "parse custom layer failed, ret:%d", code);
      return code;
    }
  }
  // Checked once both sources are in, since ParseModelDesc can replace a layer's inputs: one that
  // needs two and was named as a consumer is left with one and refused here.
  for (const std::shared_ptr<ZEMLayer>& layer : layers) {
    const int inputs = static_cast<int>(layer->input_blobs().size());
    const int outputs = static_cast<int>(layer->output_blobs().size());
    if (inputs < layer->least_inputs() || outputs < layer->least_outputs()) {
      ZEM_LOG(kLogError, kTag, "the layer %s has too few blobs, inputs:%d, outputs:%d",
              layer->name().c_str(), inputs, outputs);
      return ZEM_PARAM_FAILED;
    }
  }
  return RemoveSplit(layers);
}

ZEMErrorCode_ ZEMNetParse::Parse(std::istream& desc, const std::string&,
                                 std::shared_ptr<ZEMModelDesc> model_desc, Layers& layers) {
  const ZEMErrorCode_ code = ReadLayers(desc, model_desc, layers);
  return code == ZEM_OK ? LoadWeightsInMemory() : code;
}

std::shared_ptr<ZEMLayer> ZEMNetParse::NewLayer(const std::string& type, const std::string& name) {
  const auto creator = creators_.find(type);
  if (creator == creators_.end()) return nullptr;
  std::shared_ptr<ZEMLayer> layer = creator->second();
  // FilterLayer may put another object in place of this one, so the type and name are set after
  // it.
  FilterLayer(layer, type);
  layer->set_layer_type(type);
  layer->set_name(name);
  return layer;
}

ZEMErrorCode_ ZEMTextNetParse::ParseParam(std::istream& desc, Layers& layers) {
  int count = 0;
  int unused = 0;
  std::string line;
  // The host's locale could otherwise bring its own digit grouping into the two counts.
  desc.imbue(std::locale::classic());
  desc >> count >> unused;
  // Takes the rest of the first line, so that the next getline starts on the first layer. A failed
  // number leaves the stream failed, so one check covers both steps.
  std::getline(desc, line);
  if (desc.fail()) {
    ZEM_LOG(kLogError, kTag, "getline on %d failed", 0);
    return ZEM_PARAM_FAILED;
  }
  for (int i = 1; i <= count; ++i) {
    std::getline(desc, line);
    if (desc.fail()) {
      ZEM_LOG(kLogError, kTag, "getline on %d failed", i);
      return ZEM_PARAM_FAILED;
    }
    std::vector<std::string> fields;
    SplitString(line, " ", fields);
    if (fields.size() < 2) {
      ZEM_LOG(kLogError, kTag, "line %d is no layer", i + 1);
      return ZEM_PARAM_FAILED;
    }
    const std::shared_ptr<ZEMLayer> layer = NewLayer(fields[0], fields[1]);
    if (!layer) {
      ZEM_LOG(kLogError, kTag, "the layer_type:%s is not supported yet", fields[0].c_str());
      return ZEM_NOT_SUPPORTED;
    }
    std::list<std::string> tokens(fields.begin() + 2, fields.end());
    if (layer->LoadParam(tokens, false) != ZEM_OK) return LoadParamFailed(*layer);
    layers.push_back(layer);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMJsonNetParse::ParseParam(std::istream& desc, Layers& layers) {
  Json::Value root;
  if (!ReadJson(desc, root)) return ZEM_PARAM_FAILED;
  // This count, not the length of the list, decides how many layers are read; an absent key reads
  // as 0 and gives an empty net.
  const int count = root["layer_cnt"].asInt();
  for (int i = 0; i < count; ++i) {
    Json::Value& item = root["layer_info"][i];
    const std::string type = item["layer_type"].asString();
    const std::shared_ptr<ZEMLayer> layer = NewLayer(type, item["layer_name"].asString());
    if (!layer) {
      ZEM_LOG(kLogError, kTag, "the layer_type:%s is not supported", type.c_str());
      return ZEM_NOT_SUPPORTED;
    }
    try {
      if (layer->LoadParamJson(item, false) != ZEM_OK) return LoadParamFailed(*layer);
    } catch (const Json::Exception&) {  // a value of another kind
      // ParamReader has logged only the key, so the layer's name is added before the exception
      // goes on.
      LoadParamFailed(*layer);
      throw;
    }
    layers.push_back(layer);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::ParseModelDesc(std::shared_ptr<ZEMModelDesc> model_desc,
                                          Layers& layers) {
  for (const std::shared_ptr<ZEMModelLayerDesc>& desc : model_desc->layers) {
    const std::shared_ptr<ZEMLayer> layer = NewLayer(desc->type, desc->name);
    if (!layer) {
      ZEM_LOG(kLogError, kTag, "the layer_type:%s is not supported yet", desc->type.c_str());
      return ZEM_NOT_SUPPORTED;
    }
    // The blobs come from the description here and are set before LoadParam, which gets true; the
    // stream parsers set none and pass false.
    layer->set_input_blobs({desc->inputs.begin(), desc->inputs.end()});
    layer->set_output_blobs({desc->output_blob});
    // A copy, because a ParamReader takes tokens off the list that it reads.
    std::list<std::string> tokens = desc->params;
    const ZEMErrorCode_ code = layer->LoadParam(tokens, true);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "the %s %s load param failed, ret:%d", desc->type.c_str(),
              desc->name.c_str(), code);
      return code;
    }
    if (!desc->weights.empty()) {
      waiting_weights_.emplace_back(layer, std::string(desc->weights.begin(), desc->weights.end()));
      weights_in_memory_.push_back(layer);
    }
    layers.push_back(layer);
  }
  // A second pass, since a consumer may stand anywhere in the list. It replaces the consumer's
  // whole input list, so of two descriptions that name the same consumer the later one counts.
  for (const std::shared_ptr<ZEMModelLayerDesc>& desc : model_desc->layers) {
    for (const std::string& consumer : desc->consumers) {
      for (const std::shared_ptr<ZEMLayer>& layer : layers) {
        if (layer->name() == consumer) layer->set_input_blobs({desc->output_blob});
      }
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::LoadWeightsInMemory() {
  // The exchange empties the member before loading starts, so each waiting entry is tried once:
  // when Parse has run, the call in ParseBin finds nothing to do.
  for (auto& [layer, bytes] : std::exchange(waiting_weights_, {})) {
    std::istringstream weights(std::move(bytes));
    const ZEMErrorCode_ code = layer->LoadBin(weights);
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::ParseBin(const std::string& bin_file, Layers& layers) {
  if (const ZEMErrorCode_ code = LoadWeightsInMemory(); code != ZEM_OK) return code;
  std::ifstream bin(platform::NativePath(bin_file), std::ios::binary);
  if (!IsFileReadable(bin_file)) {
    ZEM_LOG(kLogError, kTag, "open the bin file failed");
    return ZEM_MODEL_FILE_FAILED;
  }
  // sgetc looks at the next byte without taking it and leaves the stream's state flags as they
  // are.
  const auto at_end = [&bin] { return bin.rdbuf()->sgetc() == std::ifstream::traits_type::eof(); };
  // Each layer reads on from where the one before stopped, so the list must have the order of the
  // file. A layer with weights from memory is passed over only at the end of the file; while bytes
  // remain, it reads its share like the others.
  for (const std::shared_ptr<ZEMLayer>& layer : layers) {
    const auto& own = weights_in_memory_;
    if (std::find(own.begin(), own.end(), layer) != own.end() && at_end()) continue;
    const ZEMErrorCode_ code = layer->LoadBin(bin);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "load bin:%s for layer:%s failed", bin_file.c_str(),
              layer->name().c_str());
      return code;
    }
  }
  return ZEM_OK;
}

}  // namespace zem
