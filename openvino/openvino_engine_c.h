#pragma once

#include <string>
#include <vector>

#include "openvino/entry_table.h"
#include "zem/engine/zemengine.h"

namespace zem {

// Has the OpenVINO run-time run a whole model, and uses nothing of its context. Inputs and outputs
// go by index, and every output arrives as a softmax over its channels.
class ZEMEngineOpenVINOC : public ZEMEngine {
 public:
  using ZEMEngine::ZEMEngine;

  // Once. After a failure the engine keeps what it had made by then, and answers accordingly.
  ZEMErrorCode_ Initialize(ZEMModelEngineParam_* param);

  ZEMErrorCode_ DoProcessInplace(void**) override { return ZEM_NOT_SUPPORTED; }
  ZEMErrorCode_ DoProcess(void** inputs, void** outputs) override;
  ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) override;
  ZEMErrorCode_ ClearCalcCache() override { return ZEM_OK; }
  ZEMErrorCode_ GetCalcResourceRequirement(ZEMCalcResourceRequirement&) override {
    return ZEM_NOT_SUPPORTED;
  }

 private:
  bool IsRunningModeSupport(ZEMRunningMode_ mode) const;
  bool SetCacheDirectory(const char* device);
  bool WrapWeights(ov::OwnedTensor& tensor);
  ZEMErrorCode_ Compile(const ZEMModelEngineParam_& param, const char* device,
                        double& milliseconds);
  bool HasCounts() const;
  ZEMErrorCode_ CheckInputShapes(const ZEMBlobDimension_* dimensions) const;
  bool CopyInput(size_t index, const void* buffer);
  bool WriteOutput(size_t index, void* buffer);

  // Released from the last to the first. The run-time doesn't copy the weights, and the compiled
  // model may read them for as long as it lives.
  std::string weights_;
  ov::OwnedCore core_;
  ov::OwnedCompiledModel compiled_model_;
  ov::OwnedRequest request_;

  int32_t input_count_ = 0;
  int32_t output_count_ = 0;
  std::vector<float> softmax_row_;
};

}  // namespace zem
