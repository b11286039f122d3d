#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "zem_core.h"

namespace zem {

// One layer of a model that is described in memory.
struct ZEM_API ZEMModelLayerDesc {
  explicit ZEMModelLayerDesc(std::string tag = "") : tag(std::move(tag)) {}

  ZEMErrorCode_ Initialize(std::string layer_type, std::string layer_name,
                           std::list<std::string> parameters, std::list<std::string> input_blobs,
                           std::list<std::string> consumer_names);

  std::string tag;
  std::string type;
  std::string name;
  std::string output_blob;           // the one output, named after the layer
  std::list<std::string> consumers;  // layers that read this one's output and nothing else
  std::list<std::string> inputs;
  std::list<std::string> params;  // as in a text line, behind the blob names
  std::vector<uint8_t> weights;   // as in a weights file
};

struct ZEM_API ZEMModelFileDesc {
  ZEMErrorCode_ Initialize(std::string first_text, std::string second_text);

  std::string tag;
  std::string first;
  std::string second;
};

// A model described in memory, alone or on top of a net description file. Building a net from it
// changes nothing, so it can serve several nets.
struct ZEM_API ZEMModelDesc {
  ~ZEMModelDesc();

  ZEMErrorCode_ AddLayerDesc(std::shared_ptr<ZEMModelLayerDesc> layer);
  ZEMErrorCode_ AddFileDesc(std::shared_ptr<ZEMModelFileDesc> file);

  std::list<std::shared_ptr<ZEMModelLayerDesc>> layers;
  std::list<std::shared_ptr<ZEMModelFileDesc>> files;
};

}  // namespace zem
