#include "zem/net/zemnetpool.h"

#include <algorithm>
#include <filesystem>
#include <iomanip>
#include <sstream>

#include "zem/core/zemlog.h"
#include "zem/core/zemrtresource.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemmodelengineimpl.h"
#include "zem/net/zemlayerreg.h"
#include "zem/net/zemmodeldesc.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMNetPool";

// Enough of a net's address to follow it through the log.
unsigned int ShortAddress(const ZEMNet& net) {
  return static_cast<unsigned int>(reinterpret_cast<uintptr_t>(&net));
}

// Writes texts so that no two different lists give the same key.
class KeyWriter {
 public:
  explicit KeyWriter(std::map<std::string, std::string>& stamps) : stamps_(stamps) {
    text_.exceptions(std::ios::badbit);  // a key cut short may be another model's
  }

  template <typename Value>
  KeyWriter& operator<<(const Value& value) {
    text_ << '@' << value;
    return *this;
  }
  KeyWriter& operator<<(const std::string& text) {
    text_ << '@' << std::quoted(text);
    return *this;
  }
  template <typename Texts>
  KeyWriter& List(const Texts& texts) {
    *this << texts.size();
    for (const std::string& text : texts) *this << text;
    return *this;
  }
  // What tells a file from the one that it has replaced. One that is gone keeps its last stamp:
  // hosts delete what they unpacked for the first engine.
  KeyWriter& Stamp(const std::string& path) {
    std::error_code missing;
    const auto time = std::filesystem::last_write_time(path, missing).time_since_epoch().count();
    const uintmax_t size = std::filesystem::file_size(path, missing);
    std::string& stamp = stamps_[path];
    if (!missing) stamp = std::to_string(time) + ' ' + std::to_string(size);
    files_ += '@' + stamp;
    return *this;
  }

  // The files' stamps stand at the end, behind the last '#'.
  std::string str() const { return text_.str() + '#' + files_; }

 private:
  std::map<std::string, std::string>& stamps_;
  std::ostringstream text_;
  std::string files_;
};

// What a model's key keeps when its files are replaced.
std::string WithoutStamps(const std::string& key) { return key.substr(0, key.rfind('#')); }

// Everything that decides what a net becomes when it is loaded. The size of its inputs doesn't:
// layers follow new shapes.
std::string ModelKey(const ZEMModelEngineParamInner& param,
                     std::map<std::string, std::string>& stamps) {
  KeyWriter key(stamps);
  key << param.param_file << param.bin_file << param.inplace << param.running_mode;
  key.List(param.output_blobs).List(param.input_blobs);
  key << param.table_file << param.use_int8bin << param.hyper_param_file << param.training_tool
      << param.input_data_type << param.output_data_type;
  for (const std::string& file :
       {param.param_file, param.bin_file, param.table_file, param.hyper_param_file}) {
    if (!file.empty()) key.Stamp(file);
  }
  if (!param.model_desc) return key.str();
  key << param.model_desc->layers.size();
  for (const auto& layer : param.model_desc->layers) {
    key << layer->type << layer->name << layer->output_blob;
    key.List(layer->inputs).List(layer->consumers).List(layer->params);
  }
  for (const auto& file : param.model_desc->files) {
    key << file->tag << file->first << file->second;
    key.Stamp(file->first).Stamp(file->second);
  }
  return key.str();
}

// Weights given in memory are not part of the key.
bool HasWeightsInMemory(const ZEMModelEngineParamInner& param) {
  if (!param.model_desc) return false;
  const auto& layers = param.model_desc->layers;
  return std::any_of(layers.begin(), layers.end(),
                     [](const auto& layer) { return !layer->weights.empty(); });
}

}  // namespace

ZEMErrorCode_ ZEMNetPool::LoadNet(ZEMModelEngineImpl* engine, std::shared_ptr<ZEMNet>& net) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const ZEMModelEngineParamInner& param = engine->inner_engine_param();
  const bool can_cache = param.may_share_net && !HasWeightsInMemory(param);
  std::map<std::string, std::string> not_kept;
  const std::string key = ModelKey(param, can_cache ? file_stamps_ : not_kept);
  const auto drop = [&](ZEMNet& net) {
    net.Clear();
    engine->ctx()->rt_resource_mgr()->rtresource()->RemoveTensorMap4Net(&net);
  };
  if (can_cache) {
    std::list<std::shared_ptr<ZEMNet>>& idle = idle_nets_[WithoutStamps(key)];
    // Nobody will ask for the nets of replaced files again. Some hosts unpack a model for every
    // engine.
    std::erase_if(idle, [&](const std::shared_ptr<ZEMNet>& net) {
      const bool replaced = net->net_tag() != key;
      if (replaced) drop(*net);
      return replaced;
    });
    if (!idle.empty()) {
      net = idle.front();
      idle.pop_front();
      net->set_engine_impl(engine);
      ZEM_LOG(kLogInfo, kTag, "rNet:0x%0x", ShortAddress(*net));
      return ZEM_OK;
    }
  }

  const auto made = std::make_shared<ZEMNet>();
  ZEM_LOG(kLogInfo, kTag, "lNet:%s, 0x%0x", key.c_str(), ShortAddress(*made));
  made->set_engine_impl(engine);
  made->set_net_tag(key);
  made->set_can_cache(can_cache);
  made->set_ctx(engine->ctx());
  made->set_training_tool(param.training_tool);
  const LayerCreatorMap creators =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(param.running_mode);
  if (creators.empty()) return ZEM_NOT_SUPPORTED;

  // Nobody gets a net that is only half there.
  try {
    const ZEMErrorCode_ code =
        made->Initialize(param.param_file, param.bin_file, param.inplace, param.input_blobs,
                         param.output_blobs, param.model_desc, creators);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "lNet %s failed", key.c_str());
      drop(*made);
      return code;
    }
  } catch (...) {
    drop(*made);
    // JSON of another shape throws, and the exception's text names no file.
    ZEM_LOG(kLogError, kTag, "load the net of %s failed", param.param_file.c_str());
    throw;
  }
  net = made;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetPool::FreeNet(std::shared_ptr<ZEMNet> net) {
  const std::lock_guard<std::mutex> lock(mutex_);
  ZEM_LOG(kLogInfo, kTag, "fNet:0x%0x", ShortAddress(*net));
  net->set_engine_impl(nullptr);
  if (net->can_cache()) {
    net->ClearCalcCache();
    idle_nets_[WithoutStamps(net->net_tag())].push_back(net);
  } else {
    net->Clear();
    ZEM_LOG(kLogInfo, kTag, "free net not cache:%llu",
            static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(net.get())));
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetPool::Clear() {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const auto& [key, nets] : idle_nets_) {
    for (const std::shared_ptr<ZEMNet>& net : nets) net->Clear();
  }
  idle_nets_.clear();
  return ZEM_OK;
}

}  // namespace zem
