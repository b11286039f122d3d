#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zem/core/zemremotecalc.h"
#include "zem/engine/zem_model_engine_base.h"

namespace zem {

// Blobs of these sizes lie back to back, the inputs first. At most eight of each fit.
_ZEMRCMemInfo PlaceBlobs(const std::vector<uint64_t>& inputs, const std::vector<uint64_t>& outputs);

// Runs a model in a process of its own: a model that crashes takes no host down. Each call copies
// the host's buffers into memory that both processes see, and the outputs back.
class ZEM_API ZEMRemoteModelEngine : public ZEMModelEngine {
 public:
  using ZEMModelEngine::ZEMModelEngine;

  ZEMErrorCode_ Initialize(ZEMModelEngineParam_* param) override;
  ZEMErrorCode_ DoProcess(void** inputs, void** outputs) override;
  // 18 for any name that is no output's.
  ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ Config(const char* layer_name, const char* content) override;

 private:
  struct Output {
    std::string name;
    ZEMBlobDimension_ dimension;
  };
  struct Area {
    uint8_t* data;
    uint64_t size;
  };

  ZEMErrorCode_ Start(const ZEMModelEngineParam_& param, RemoteCalcHandle& handle);
  ZEMErrorCode_ FindOutputs(const ZEMModelEngineParam_& param);
  ZEMErrorCode_ ShareMemory(const std::vector<uint64_t>& input_sizes, void* handle);
  ZEMErrorCode_ Request(int32_t custom_param);

  RemoteCalcHandle handle_;  // none unless the engine is ready
  std::vector<Output> output_blobs_;
  std::vector<Area> inputs_;
  std::vector<Area> outputs_;
};

}  // namespace zem
