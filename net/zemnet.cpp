/*
 * Builds a runnable net from a model description and answers questions about its layers and blobs.
 * Initialize picks a reader by file extension, LoadLayers fills layers_ and their weights,
 * IndexBlobs numbers the blobs and records who makes and reads them, and only then can mergeable
 * layers be found and the calculation graphs be traced. Later steps rest on the earlier ones, so
 * the first error ends the loading. The methods share layers_, tensor_name_to_idx_ and blobs_; a
 * blob's index is its place in blobs_ and in the tensor map of the runtime resource.
 */
#include "zem/net/zemnet.h"

#include <algorithm>
#include <ranges>
#include <set>

#include <json/value.h>

#include "net/json_document.h"
#include "zem/config/tea.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemrtresource.h"
#include "zem/engine/zem_model_engine_base.h"
#include "zem/engine/zemcontext.h"
#include "zem/layers/cpu/zempooling.h"
#include "zem/net/zem_net_parse.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMNet";

// How a net is read and in which order it is loaded.
enum class Road { kPlain, kInt8, kWtsInt8, kUint8, kArmQat };

// The tests run in order and the first match decides. Without a table file the mode makes no
// difference.
Road RoadOf(ZEMRunningMode_ mode, bool has_table) {
  if (!has_table) return Road::kPlain;
  if (IsInt8RunningMode(mode)) return Road::kInt8;
  if (IsWtInt8ActFp32RunningMode(mode)) return Road::kWtsInt8;
  if (IsUint8RunningMode(mode)) return Road::kUint8;
  if (IsArmInt8QATRunningMode(mode) || IsArmInt7QATRunningMode(mode)) return Road::kArmQat;
  return Road::kPlain;  // the table isn't for this mode
}

// The extension that tells the format; that of an enciphered file stands in front of its own.
std::string FormatOf(const std::string& path) {
  const std::string extension = GetFileExtName(path);
  if (extension != "en" && extension != "en2") return extension;
  // For net.param.en the extension has 2 letters, so 12 - 2 - 1 = 9 characters are kept,
  // net.param, and the answer is param.
  return GetFileExtName(path.substr(0, path.size() - extension.size() - 1));
}

std::unique_ptr<ZEMNetParse> MakeReader(const std::string& format, const LayerCreatorMap& creators,
                                        ZEMRunningMode_ mode) {
  if (format == "param") return std::make_unique<ZEMTextNetParse>(creators, mode);
  // A net without a file has no extension and goes to the JSON reader. Other formats give null,
  // which Initialize turns into ZEM_NOT_SUPPORTED.
  if (format == "json" || format.empty()) return std::make_unique<ZEMJsonNetParse>(creators, mode);
  return nullptr;
}

// The blobs that an average may get in the type in which they are made: in blocks of channels it
// adds up in another order than in planes.
std::vector<bool> FindAveraged(const std::vector<std::shared_ptr<ZEMLayer>>& layers, size_t blobs) {
  std::vector<bool> averaged(blobs);
  // Backwards, since a layer can pass on the mark of its output only after the readers of that
  // output have been seen; this counts on layers_ listing makers before readers. If A feeds B and
  // B feeds an average pooling, the pooling marks B's input-side neighbour, its own input, first;
  // then B, if it calculates in ZEM_FP32, marks what A made.
  for (const std::shared_ptr<ZEMLayer>& layer : layers | std::views::reverse) {
    const auto* pooling = dynamic_cast<const ZEMPooling*>(layer.get());
    const bool passes_on =
        layer->CalcRequirementDataType() == ZEM_FP32 &&
        std::ranges::any_of(layer->output_blob_idx(), [&](int i) { return averaged[i]; });
    if (!passes_on && !(pooling && pooling->averages())) continue;
    for (const int index : layer->input_blob_idx()) averaged[index] = true;
  }
  return averaged;
}

}  // namespace

// The net must be held by a shared_ptr, because LoadLayers hands shared_from_this to the layers.
// If memory runs out, the handler logs which files were being loaded and throws on, so callers
// meet std::bad_alloc and not an error code.
ZEMErrorCode_ ZEMNet::Initialize(const std::string& param_file, const std::string& bin_file,
                                 bool inplace_mode, Names input_names, Names output_names,
                                 std::shared_ptr<ZEMModelDesc> model_desc,
                                 const LayerCreatorMap& creators) try {
  inplace_mode_ = inplace_mode;
  std::stringstream desc;
  if (param_file.empty()) {
    ZEM_LOG(kLogInfo, kTag, "create custom net without net file");
  } else if (!decryptFileByExeNameToStream(param_file.c_str(), desc)) {
    ZEM_LOG(kLogInfo, kTag, "decrypt file(%s) failed", param_file.c_str());
    return ZEM_MODEL_FILE_FAILED;
  }
  const std::unique_ptr<ZEMNetParse> reader =
      MakeReader(FormatOf(param_file), creators, engine_impl_->inner_engine_param().running_mode);
  if (!reader) return ZEM_NOT_SUPPORTED;

  ZEMErrorCode_ code = LoadLayers(*reader, desc, bin_file, input_names, output_names, model_desc);
  if (code != ZEM_OK) return code;
  code = IndexBlobs(output_names);
  if (code != ZEM_OK) return code;
  FindMergeableLayers();
  tracer_ = std::make_shared<ZEMNetCalcTrace>(this);
  code = tracer_->Initialize(input_names, output_names);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "trace calc graph failed, ret:%d", code);
  return code;
} catch (const std::bad_alloc& error) {
  const char *const param = param_file.c_str(), *const bin = bin_file.c_str();
  if (const auto* array = dynamic_cast<const ArrayTooLarge*>(&error))
    ZEM_LOG(kLogError, kTag, "no memory for an array of %zu bytes, loading %s %s", array->bytes,
            param, bin);
  else
    ZEM_LOG(kLogError, kTag, "no memory, loading %s %s", param, bin);
  throw;
}

ZEMErrorCode_ ZEMNet::LoadLayers(ZEMNetParse& reader, std::istream& desc,
                                 const std::string& bin_file, const Names& input_names,
                                 const Names& output_names,
                                 const std::shared_ptr<ZEMModelDesc>& model_desc) {
  const ZEMModelEngineParamInner& param = engine_impl_->inner_engine_param();
  const std::string& table_file = param.table_file;
  Json::Value table;
  ZEMErrorCode_ code = ReadTableFile(table_file, table, kTag);
  if (code != ZEM_OK) return code;

  const Road road = RoadOf(param.running_mode, !table_file.empty());
  // Checked before parsing, so layers_ is still untouched when the net is refused.
  if ((road == Road::kUint8 || road == Road::kArmQat) && !param.use_int8bin) {
    ZEM_LOG(kLogError, kTag, "use fp32 bin file for %s static qat runningmode is not supported",
            road == Road::kUint8 ? "u8" : "int8");
    return ZEM_NOT_SUPPORTED;
  }
  const bool dynamic = road == Road::kInt8 && table["dynamic_quantization"].asBool();
  switch (road) {
    case Road::kPlain:
      code = reader.Parse(desc, bin_file, model_desc, layers_);
      break;
    case Road::kInt8: {
      // Left out of the table, reduce_range counts as true, and only a false value turns it off.
      // For dynamic_quantization it is the other way round: left out, it is false.
      const Json::Value& reduce_range = table["reduce_range"];
      code = reader.ParseWithTable(desc, table_file, param.use_int8bin, dynamic,
                                   reduce_range.isNull() || reduce_range.asBool(),
                                   table["weight_qat_method"].asString(), input_names, output_names,
                                   model_desc, true, layers_);
      break;
    }
    case Road::kWtsInt8:
      code = reader.ParseWithTable(desc, table_file, param.use_int8bin,
                                   table["weight_qat_method"].asString(), input_names, output_names,
                                   model_desc, layers_);
      break;
    case Road::kUint8:
      code =
          reader.ParseWithTable4StaticQat(desc, table_file, input_names, output_names, model_desc,
                                          layers_, param.input_data_type, param.output_data_type);
      break;
    case Road::kArmQat:
      code = ZEM_NOT_SUPPORTED;
      break;
  }
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "parse net failed, ret:%d", code);
    return code;
  }

  const int thread_cnt = ctx_->rt_resource_mgr()->rtresource()->acc_threads()->acc_thread_cnt();
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    layer->set_is_inlined_layer(false);
    layer->set_net(shared_from_this());
    layer->set_default_thread_cnt(thread_cnt);
    // A missing producer is the trace's to report.
    if (road == Road::kInt8 && !dynamic) layer->ParseLayerScale();
  }
  // Quantised layers must know their hyper-parameters before they convert their weights.
  if (road != Road::kPlain) code = LoadHyperParams(reader);
  if (code == ZEM_OK) code = LoadWeights(reader, bin_file);
  if (code == ZEM_OK && road == Road::kPlain) code = LoadHyperParams(reader);
  return code;
}

ZEMErrorCode_ ZEMNet::LoadWeights(ZEMNetParse& reader, const std::string& bin_file) {
  if (const ZEMErrorCode_ code = reader.LoadWeightsInMemory(); code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "parse net failed, ret:%d", code);
    return code;
  }
  // The step above runs for each net, this one only when there is a file name.
  if (!bin_file.empty()) {
    const ZEMErrorCode_ code = reader.ParseBin(bin_file, layers_);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "ParseBin failed:%d,%s", code, bin_file.c_str());
      return code;
    }
  }
  // Comes after all weights are read, so that no layer passes on parameters that are still to be
  // filled.
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    const ZEMErrorCode_ code = layer->SyncParamToDev();
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "SyncParamToDev failed:%d,%s", code, layer->name().c_str());
      return code;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::LoadHyperParams(ZEMNetParse& reader) {
  const std::string& file = engine_impl_->inner_engine_param().hyper_param_file;
  if (file.empty()) return ZEM_OK;
  const ZEMErrorCode_ code = reader.ParseHyperParam(file, layers_);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ParseHyperParam failed:%d,%s", code, file.c_str());
  }
  return code;
}

ZEMErrorCode_ ZEMNet::IndexBlobs(const Names& output_names) {
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    // The names are collected first and numbered afterwards, so that a blob that is named many
    // times gets one number and the numbers have no gaps.
    for (const std::string& name : layer->input_blobs()) tensor_name_to_idx_[name] = 0;
    for (const std::string& name : layer->output_blobs()) tensor_name_to_idx_[name] = 0;
  }
  int next = 0;
  // The map is sorted by name, so the numbers follow the alphabet and not the order of the layers:
  // conv, data and prob become 0, 1 and 2.
  for (auto& [name, index] : tensor_name_to_idx_) index = next++;

  std::shared_ptr<ZEMRTResource::TensorMap> tensors;
  const ZEMErrorCode_ code = ctx_->rt_resource_mgr()->rtresource()->GetTensorMap4Net(this, tensors);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "get tensor map 4 net failed, ret:%d", code);
    return code;
  }
  // The map comes from the runtime resource and may hold tensors already. They are kept when the
  // count fits; otherwise each blob starts with a null pointer.
  if (tensors->size() != tensor_name_to_idx_.size()) tensors->assign(next, nullptr);

  const auto indices_of = [this](const Names& names) {
    std::vector<int32_t> indices;
    for (const std::string& name : names) indices.push_back(tensor_name_to_idx_[name]);
    return indices;
  };
  blobs_.assign(next, {});
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    layer->input_blob_idx() = indices_of(layer->input_blobs());
    layer->output_blob_idx() = indices_of(layer->output_blobs());
    // The set makes a layer that reads a blob twice count as one consumer. OnlyFeedsNext compares
    // this count with 1 to learn whether a single layer reads the blob.
    const std::set<int> read(layer->input_blob_idx().begin(), layer->input_blob_idx().end());
    for (const int index : read) ++blobs_[index].consumer_cnt;
    for (const int index : layer->output_blob_idx()) {
      std::shared_ptr<ZEMLayer>& producer = blobs_[index].producer;
      // The first layer in the list keeps the blob, which agrees with GetProducor, where the first
      // match is also taken.
      if (!producer) producer = layer;
      if (producer == layer) continue;
      ZEM_LOG(kLogWarning, kTag, "layer:%s gives its output the name of layer:%s's, and is lost",
              layer->name().c_str(), producer->name().c_str());
    }
  }
  for (const std::string& name : output_names) {
    const auto found = tensor_name_to_idx_.find(name);
    // An unknown name is passed over here; the trace looks for its producer and fails.
    if (found != tensor_name_to_idx_.end()) blobs_[found->second].requested = true;
  }
  const std::vector<bool> averaged = FindAveraged(layers_, blobs_.size());
  const bool gives_floats = engine_impl_->inner_engine_param().output_data_type == ZEM_FP32;
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    const std::vector<int32_t>& inputs = layer->input_blob_idx();
    if (inputs.empty() || layer->output_blob_idx().size() != 1) continue;
    const auto type_of = [&](int index) {
      const std::shared_ptr<ZEMLayer>& producer = blobs_[index].producer;
      return producer ? producer->CalcRequirementDataType() : ZEMDataType_{};
    };
    const ZEMDataType_ type = type_of(inputs.front());
    const int output = layer->output_blob_idx().front();
    // Only planes serve every type that a host can ask for.
    const bool free = !blobs_[output].requested || (type == ZEM_FP32 && gives_floats);
    // FollowInput takes a single type for all inputs. A layer that gets one in ZEM_FP32_NC4HW4 and
    // another in ZEM_FP32 is therefore told nothing.
    const bool all_come_so = std::ranges::all_of(inputs, [&](int i) { return type_of(i) == type; });
    // An averaged output holds back only the following of planes; blocks may still be followed.
    if (free && all_come_so && !(type == ZEM_FP32 && averaged[output])) layer->FollowInput(type);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::Clear() {
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    // A null entry counts as cleared. The first failure ends the loop, and the layers after it are
    // not cleared.
    const ZEMErrorCode_ code = layer ? layer->Clear() : ZEM_OK;
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "clear the layer:%s failed, ret:%d", layer->name().c_str(), code);
      return code;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::ClearCalcCache() {
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    const ZEMErrorCode_ code = layer->ClearCalcCache();
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "clear the layer:%s calc cache failed, ret:%d",
              layer->name().c_str(), code);
      return code;
    }
  }
  return ZEM_OK;
}

int ZEMNet::GetConsumerCount(int tensor_index) {
  return IsBlob(tensor_index) ? blobs_[tensor_index].consumer_cnt : 0;
}

// With a negative count all readers are appended to what the vector holds. Otherwise the vector
// gets exactly count places, filled from the front: for a count of 3 and two readers, an empty
// vector ends as two layers and a null. Callers must therefore test the entries, as the memory
// plan does with its single one.
ZEMErrorCode_ ZEMNet::GetConsumers(const std::string& blob, int count,
                                   std::vector<std::shared_ptr<ZEMLayer>>& consumers) {
  if (layers_.empty()) return ZEM_NOT_INITED;
  const bool all = count < 0;
  if (!all) consumers.resize(count);
  int found = 0;
  for (const std::shared_ptr<ZEMLayer>& layer : layers_) {
    if (!layer->IsConsumer(blob)) continue;
    if (all) {
      consumers.push_back(layer);
    } else if (found < count) {
      consumers[found++] = layer;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GetLayer(const std::string& name, std::shared_ptr<ZEMLayer>& layer) {
  if (layers_.empty()) return ZEM_NOT_INITED;
  const auto found = std::find_if(layers_.begin(), layers_.end(),
                                  [&](const auto& one) { return one->name() == name; });
  if (found == layers_.end()) return ZEM_INVALID_ARGUMENT;
  layer = *found;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GetProdocor(int tensor_index, std::shared_ptr<ZEMLayer>& layer) {
  if (layers_.empty()) return ZEM_NOT_INITED;
  // A blob without a producer is no error here: ZEM_OK comes back and layer keeps its old value,
  // so callers should pass a null pointer and test it. GetProducor, which looks up by name,
  // returns ZEM_TRACE_FAILED instead.
  if (IsBlob(tensor_index) && blobs_[tensor_index].producer) layer = blobs_[tensor_index].producer;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GetProducor(const std::string& blob, std::shared_ptr<ZEMLayer>& layer) {
  if (layers_.empty()) return ZEM_NOT_INITED;
  const auto found = std::find_if(layers_.begin(), layers_.end(),
                                  [&](const auto& one) { return one->IsProducor(blob); });
  if (found == layers_.end()) return ZEM_TRACE_FAILED;
  layer = *found;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GetTensorNameByIdx(int tensor_index, std::string& name) {
  // Indices are unique, so at most one name matches. For an unknown index, name stays as it was,
  // still with ZEM_OK.
  for (const auto& [blob, index] : tensor_name_to_idx_) {
    if (index == tensor_index) name = blob;
  }
  return ZEM_OK;
}

}  // namespace zem
