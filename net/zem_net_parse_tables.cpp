// Quantisation tables and hyper-parameters.

#define ZEM_LOG_FILE "zem_net_parse"

#include <algorithm>
#include <fstream>
#include <functional>

#include <json/value.h>

#include "net/json_document.h"
#include "platform/platform.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zempublicfunc.h"
#include "zem/net/zem_net_parse.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMNetParse";

using LoadEntry = std::function<ZEMErrorCode_(ZEMLayer& layer, Json::Value& entry)>;

// Composites of fp32 layers, whose inner blobs no table describes.
bool CannotBeQuantised(const std::string& type) {
  return type == "ConvTorchBnScaleRelu" || type == "ConvTorchBnScaleReluX" ||
         type == "ConvTorchBnScale" || type == "ConvolutionReLU" || type == "TorchBnFixedParam";
}

ZEMErrorCode_ LoadFailed(const std::string& table_file, const ZEMLayer& layer, ZEMErrorCode_ code) {
  ZEM_LOG(kLogError, kTag, "load quantize table:%s for layer:%s failed", table_file.c_str(),
          layer.name().c_str());
  return code;
}

// Gives every layer its entry. Entries stand in net order; a table may still list the Split layers,
// which the net has lost by now.
ZEMErrorCode_ ReadTableInOrder(const std::string& table_file, const ZEMNetParse::Layers& layers,
                               const LoadEntry& load) {
  Json::Value root;
  const ZEMErrorCode_ code = ReadTableFile(table_file, root, kTag);
  if (code != ZEM_OK) return code;
  // Index into quant_table, kept apart from the layer index i: Split entries advance it without
  // using up a layer. With entries Conv, Split, Pool and layers Conv, Pool, layer 1 is paired with
  // entry 2.
  int next = 0;
  for (size_t i = 0; i < layers.size(); ++i) {
    ZEMLayer& layer = *layers[i];
    Json::Value& table = root["quant_table"];
    while (table[next]["layer_type"].asString() == "Split") ++next;
    // Indexing a non-const Json::Value past its end adds a null element, whose layer_type reads as
    // empty text. A table that runs out before the layers do, or has no quant_table at all,
    // therefore fails the comparison below instead of being read out of bounds.
    const std::string type = table[next]["layer_type"].asString();
    if (type != layer.layer_type()) {
      ZEM_LOG(kLogError, kTag,
              "quant_table[%d].layer_type[%s] is not equal layer[%d].layer_type[%s]", next,
              type.c_str(), static_cast<int>(i), layer.layer_type().c_str());
      return ZEM_INVALID_ARGUMENT;
    }
    if (CannotBeQuantised(type)) {
      ZEM_LOG(kLogError, kTag, "int8 framework not support layer_type[%s]", type.c_str());
      return ZEM_INVALID_ARGUMENT;
    }
    const ZEMErrorCode_ code = load(layer, table[next]);
    // Nothing is rolled back: layers before this one keep the values already loaded, so after a
    // failure the list is only partly set up.
    if (code != ZEM_OK) return LoadFailed(table_file, layer, code);
    ++next;
  }
  return ZEM_OK;
}

// ---- hyper-parameters

template <typename Test>
bool AnyOf(const Json::Value& alternatives, Test test) {
  // An empty list gives false, so a filter key with no alternatives rules its set out on every
  // machine.
  return std::any_of(alternatives.begin(), alternatives.end(), test);
}

bool HoldsText(const Json::Value& alternatives, const std::string& text) {
  return AnyOf(alternatives, [&](const Json::Value& value) { return value.asString() == text; });
}

// What a filter can ask: whether one of the alternatives is this machine's.
struct FilterKey {
  const char* name;
  bool (*passes)(const Json::Value& alternatives, ZEMRunningMode_ mode);
};

const FilterKey kFilterKeys[] = {
    {"mode",
     [](const Json::Value& alternatives, ZEMRunningMode_ mode) {
       return AnyOf(alternatives, [mode](const Json::Value& value) {
         return String2RunningMode(value.asString()) == mode;
       });
     }},
    {"cpu_type",
     [](const Json::Value& alternatives, ZEMRunningMode_) {
       return HoldsText(alternatives, ZEMDevInfo::GetCpuInfoString());
     }},
    {"gpu_type",
     [](const Json::Value& alternatives, ZEMRunningMode_) {
       // Only device 0 is asked; other GPUs in the machine have no influence on the choice.
       return HoldsText(alternatives, ZEMDevInfo::GetGpuInfoString(0));
     }},
    {"model_name",
     [](const Json::Value& alternatives, ZEMRunningMode_) {
       return HoldsText(alternatives, ZEMDevInfo::GetModelName());
     }},
    {"cpu_count",
     [](const Json::Value& alternatives, ZEMRunningMode_) {
       // The physical core count must equal a listed number; it is not a minimum. [8, 16] accepts
       // 8 or 16 cores but not 12.
       const int count = ZEMDevInfo::GetPhysicalCpuCount();
       return AnyOf(alternatives, [count](const Json::Value& v) { return v.asInt() == count; });
     }},
};

// Keys are joined by "and", the alternatives within a key by "or". With cpu_count [8, 16] and two
// modes listed, an 8-core machine running in either mode passes, while a 12-core machine fails
// whatever its mode. A filter without keys passes everywhere, so it can serve as a fallback set.
bool PassesFilter(const Json::Value& filter, ZEMRunningMode_ mode) {
  for (const std::string& name : filter.getMemberNames()) {
    const auto key = std::find_if(std::begin(kFilterKeys), std::end(kFilterKeys),
                                  [&](const FilterKey& known) { return name == known.name; });
    // An unknown key counts as not met rather than being skipped, so a set made for a condition
    // without a row in kFilterKeys is not applied. A new kind of condition needs its row there
    // first.
    if (key == std::end(kFilterKeys)) {
      ZEM_LOG(kLogInfo, kTag, "not ready to match this type in hyper_param filter.");
      return false;
    }
    const Json::Value& alternatives = filter[name];
    if (!alternatives.isArray()) {
      ZEM_LOG(kLogError, kTag, "hyper_param filter get %s_list error.", key->name);
      return false;
    }
    if (!key->passes(alternatives, mode)) return false;
  }
  return true;
}

// The overrides of the first set made for this machine; null when there is none.
Json::Value* FindOverrides(Json::Value& sets, ZEMRunningMode_ mode) {
  // Sets are tried in file order and the first match wins, so narrow filters must stand before
  // broad ones. With a set for 8 cores followed by one with an empty filter, an 8-core machine
  // gets the first and a 12-core machine the second.
  for (Json::Value& set : sets) {
    const Json::Value& filter = set["filter"];
    // A filter that is no object ends the whole search, whereas a bad list inside a filter only
    // makes PassesFilter reject that one set.
    if (!filter.isObject()) {
      ZEM_LOG(kLogError, kTag, "parse hyper_param filter error.");
      return nullptr;
    }
    if (!PassesFilter(filter, mode)) continue;
    // The pointer leads into the caller's JSON tree, so that tree must outlive its use and must
    // not be restructured meanwhile.
    if (set["layers"].isArray()) return &set["layers"];
    ZEM_LOG(kLogError, kTag, "hyper_param layers get error.");
    return nullptr;
  }
  return nullptr;
}

}  // namespace

// Entries go to the LoadTable overload that stores reciprocals of the weight scales. The lambda
// can capture by reference because ReadTableInOrder runs it before returning.
ZEMErrorCode_ ZEMNetParse::ParseTable(const std::string& table_file, bool use_int8bin,
                                      const std::string& weight_qat_method, Layers& layers) {
  return ReadTableInOrder(table_file, layers, [&](ZEMLayer& layer, Json::Value& entry) {
    return layer.LoadTable(entry, use_int8bin, weight_qat_method);
  });
}

// Same walk through the table, but the longer LoadTable overload takes weight scales without
// inverting them and, unless quantization is dynamic, demands output scales.
ZEMErrorCode_ ZEMNetParse::ParseTable(const std::string& table_file, bool use_int8bin,
                                      bool dynamic_quantization, bool reduce_range,
                                      const std::string& weight_qat_method, Layers& layers) {
  return ReadTableInOrder(table_file, layers, [&](ZEMLayer& layer, Json::Value& entry) {
    return layer.LoadTable(entry, use_int8bin, dynamic_quantization, reduce_range,
                           weight_qat_method);
  });
}

// Entries are found by layer name, not by position as in ReadTableInOrder, so their order is free,
// surplus ones are ignored and the first of two with the same name counts. Each layer needs an
// entry, though. The list is a copy, but its shared pointers lead to the caller's layers, so those
// are the ones filled.
ZEMErrorCode_ ZEMNetParse::ParseU8StaticQatTable(const std::string& table_file, Layers layers) {
  Json::Value root;
  const ZEMErrorCode_ code = ReadTableFile(table_file, root, kTag);
  if (code != ZEM_OK) return code;
  Json::Value& table = root["quant_table"];
  if (table.isNull()) {
    ZEM_LOG(kLogError, kTag, "the table_file:%s has no quant_table field", table_file.c_str());
    return ZEM_TABLE_FAILED;
  }
  for (const std::shared_ptr<ZEMLayer>& layer : layers) {
    const auto entry = std::find_if(table.begin(), table.end(), [&](const Json::Value& entry) {
      return entry["layer_name"] == layer->name();
    });
    if (entry == table.end()) {
      ZEM_LOG(kLogError, kTag, "no table itm for layer:%s", layer->name().c_str());
      return ZEM_TABLE_FAILED;
    }
    const ZEMErrorCode_ code = layer->LoadTable4StaticQuantization(*entry, "per_channel");
    if (code != ZEM_OK) return LoadFailed(table_file, *layer, code);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::ParseWithTable(std::istream& desc, const std::string& table_file,
                                          bool use_int8bin, const std::string& weight_qat_method,
                                          Names, Names, std::shared_ptr<ZEMModelDesc> model_desc,
                                          Layers& layers) {
  weight_qat_method_ = weight_qat_method;
  ZEMErrorCode_ code = ReadLayers(desc, model_desc, layers);
  if (code != ZEM_OK) return code;
  code = ParseTable(table_file, use_int8bin, weight_qat_method, layers);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ParseTable failed:%d,%s", code, table_file.c_str());
  }
  return code;
}

ZEMErrorCode_ ZEMNetParse::ParseWithTable(std::istream& desc, const std::string& table_file,
                                          bool use_int8bin, bool dynamic_quantization,
                                          bool reduce_range, const std::string& weight_qat_method,
                                          Names, Names output_names,
                                          std::shared_ptr<ZEMModelDesc> model_desc,
                                          bool add_quant_nodes, Layers& layers) {
  // Which classes the layers get depends on it.
  dynamic_quantization_ = dynamic_quantization;
  reduce_range_ = reduce_range;
  weight_qat_method_ = weight_qat_method;
  ZEMErrorCode_ code = ReadLayers(desc, model_desc, layers);
  if (code != ZEM_OK) return code;
  code = ParseTable(table_file, use_int8bin, dynamic_quantization, reduce_range, weight_qat_method,
                    layers);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ParseTable failed:%d,%s", code, table_file.c_str());
    return code;
  }
  // Nodes are added only after the table is read: ReadTableInOrder pairs layers and entries by
  // position, and extra layers in between would break that pairing.
  return add_quant_nodes ? AddQuantNode(output_names, dynamic_quantization, layers) : ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::ParseWithTable4StaticQat(std::istream& desc,
                                                    const std::string& table_file,
                                                    Names input_names, Names output_names,
                                                    std::shared_ptr<ZEMModelDesc> model_desc,
                                                    Layers& layers, ZEMDataType_ input_data_type,
                                                    ZEMDataType_ output_data_type) {
  ZEMErrorCode_ code = ReadLayers(desc, model_desc, layers);
  if (code != ZEM_OK) return code;
  // Must run before AddQuantNode4U8: each layer in the list is looked up in the table by name, and
  // one without an entry fails the load.
  code = ParseU8StaticQatTable(table_file, layers);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "load table file failed, ret:%d", code);
    return code;
  }
  code = AddQuantNode4U8(input_names, output_names, layers, input_data_type, output_data_type);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "add quant/dequant node failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMNetParse::ParseHyperParam(const std::string& hyper_param_file, Layers& layers) {
  std::ifstream file(platform::NativePath(hyper_param_file), std::ios::binary);
  if (!file) {
    ZEM_LOG(kLogError, kTag, "open the hyper_param file failed.");
    return ZEM_PARAM_FAILED;
  }
  // A damaged text is applied as far as it could be read.
  Json::Value root;
  ReadJson(file, root);
  Json::Value& sets = root["hyperparam_set"];
  if (!sets.isArray()) {
    ZEM_LOG(kLogError, kTag, "parse hyperparam_set error.");
    return ZEM_PARAM_FAILED;
  }
  Json::Value* overrides = FindOverrides(sets, running_mode_);
  // Having no set for this machine is no error. A search that broke off on a bad set ends here
  // too, since FindOverrides reports both with null.
  if (!overrides) {
    ZEM_LOG(kLogInfo, kTag, "can't pass all filter in hyperparam_set, use default param.");
    return ZEM_OK;
  }
  // Entries are applied in file order, each to every layer of that name, so for a repeated name
  // the later entry has the last word. Names that fit no layer are passed over, and an error
  // leaves earlier overrides in place.
  for (Json::Value& entry : *overrides) {
    for (const std::shared_ptr<ZEMLayer>& layer : layers) {
      if (entry["layer_name"].asString() != layer->name()) continue;
      const ZEMErrorCode_ code = layer->LoadHyperParamJson(entry);
      if (code != ZEM_OK) return code;
    }
  }
  return ZEM_OK;
}

}  // namespace zem
