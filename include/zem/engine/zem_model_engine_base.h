#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include <json/value.h>

#include "zem/engine/zemengine.h"
#include "zem_core.h"

namespace zem {

// The engine's own copy of a ZEMModelEngineParam_.
struct ZEMModelEngineParamInner {
  ZEMTrainingTool_ training_tool = 2;
  std::string param_file;
  std::string bin_file;
  std::string table_file;  // empty unless the running mode is quantised
  std::string hyper_param_file;
  std::string config_file;
  bool use_int8bin = false;
  std::vector<std::string> input_blobs;
  std::vector<std::string> output_blobs;
  std::vector<ZEMBlobDimension_> input_dim;
  ZEMRunningMode_ running_mode = ZEMRUNNINGMODE_C;  // never a default selector
  bool inplace = true;
  ZEMDataType_ input_data_type = ZEM_FP32;
  ZEMDataType_ output_data_type = ZEM_FP32;
  std::string data_report_tag;
  std::shared_ptr<ZEMModelDesc> model_desc;
  bool may_share_net = false;
};

// Whether names and dimensions are there for all blobs that a parameter counts.
bool HasBlobLists(const ZEMModelEngineParam_& param);
// Whether a host forgot one of the buffers of a call.
bool HasNullBuffer(void** buffers, size_t count);

// An engine that works through several others takes the host's model_desc and extra_param over like
// any other. Each inner engine gets a copy of the parameter with its own two to take over, and the
// host's are freed.
struct ZEM_API EngineParamDeleter {
  void operator()(ZEMModelEngineParam_* copy) const;
};
using OwnedEngineParam = std::unique_ptr<ZEMModelEngineParam_, EngineParamDeleter>;
OwnedEngineParam CopyForInnerEngine(const ZEMModelEngineParam_* param);  // null for null
// The parameters may be null, be one record or share their blocks.
void FreeHandedOver(std::initializer_list<ZEMModelEngineParam_*> params);

// The base of every engine that runs a model.
class ZEM_API ZEMModelEngine : public ZEMEngine {
 public:
  using ZEMEngine::ZEMEngine;

  ZEMErrorCode_ DoProcessInplace(void** buffers) override;
  // Copies and checks the parameter. model_desc and extra_param are taken over, also on failure,
  // and set to null in `param`.
  virtual ZEMErrorCode_ Initialize(ZEMModelEngineParam_* param);

  const ZEMModelEngineParamInner& inner_engine_param() const { return inner_engine_param_; }
  const Json::Value& inner_engine_extra_param() const { return inner_engine_extra_param_; }

 protected:
  virtual ZEMErrorCode_ ParseExtraParam(void* extra);

  ZEMModelEngineParamInner inner_engine_param_;
  Json::Value inner_engine_extra_param_;
};

}  // namespace zem
