#pragma once

#include <vector>

#include <json/value.h>

#include "zem_core.h"

// How a remote engine tells its process which context and which engine to make.
namespace zem {

// 3 for a running mode whose device can't be reached from there.
ZEM_API ZEMErrorCode_ GenerateInitParamJsonObject(void* ctx, ZEMRunningMode_ mode,
                                                  Json::Value& out);
// Also sets the switches and, when asked to, the blocked adapters of this process.
ZEM_API ZEMErrorCode_ JsonToZEMInitParam(const Json::Value& in, bool apply_block_list,
                                         ZEMInitParam_** out);
// Leaves out what only the host's process can use: see ZEMModelEngineParamJsonConverter.
ZEM_API ZEMErrorCode_ GenerateModelEngineParamJsonObject(const ZEMModelEngineParam_* param,
                                                         Json::Value& out);

// Makes the parameter again. model_desc, extra_param and all that concerns remote calculation or
// the net's reuse are null or zero in it.
class ZEM_API ZEMModelEngineParamJsonConverter {
 public:
  ZEMModelEngineParamJsonConverter() = default;
  ZEMModelEngineParamJsonConverter(const ZEMModelEngineParamJsonConverter&) = delete;
  ZEMModelEngineParamJsonConverter& operator=(const ZEMModelEngineParamJsonConverter&) = delete;
  virtual ~ZEMModelEngineParamJsonConverter() = default;

  ZEMErrorCode_ Convert(const Json::Value& in);
  // Lives as long as the converter.
  ZEMModelEngineParam_* param() { return &param_; }

 private:
  Json::Value document_;  // holds the texts
  std::vector<const char*> input_blobs_;
  std::vector<const char*> output_blobs_;
  std::vector<ZEMBlobDimension_> input_dim_;
  ZEMModelEngineParam_ param_{};
};

}  // namespace zem
