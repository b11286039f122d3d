/*
 * Fills the description of a model: one record per layer, one per pair of file texts, and a
 * ZEMModelDesc that gathers both in the order they are added. Arguments are taken by value and
 * moved on, and these methods have no failure result.
 */
#include "zem/core/zemlog.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMModelLayerDesc";

}  // namespace

ZEMErrorCode_ ZEMModelLayerDesc::Initialize(std::string layer_type, std::string layer_name,
                                            std::list<std::string> parameters,
                                            std::list<std::string> input_blobs,
                                            std::list<std::string> consumer_names) {
  type = std::move(layer_type);
  // Copied before layer_name is moved from, so the output blob bears the layer's name.
  output_blob = layer_name;
  name = std::move(layer_name);
  params = std::move(parameters);
  inputs = std::move(input_blobs);
  consumers = std::move(consumer_names);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelFileDesc::Initialize(std::string first_text, std::string second_text) {
  first = std::move(first_text);
  second = std::move(second_text);
  return ZEM_OK;
}

ZEMModelDesc::~ZEMModelDesc() { ZEM_LOG(kLogInfo, kTag, "~ZEMModelDesc"); }

ZEMErrorCode_ ZEMModelDesc::AddLayerDesc(std::shared_ptr<ZEMModelLayerDesc> layer) {
  layers.push_back(std::move(layer));
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelDesc::AddFileDesc(std::shared_ptr<ZEMModelFileDesc> file) {
  files.push_back(std::move(file));
  return ZEM_OK;
}

}  // namespace zem
