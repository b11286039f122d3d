#include <cstdlib>
#include <cstring>

#include "zem/core/zemutils.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

constexpr size_t kExtraParamSize = 3 * sizeof(int32_t);

const char* CopyText(const char* text) {
  if (!text) return nullptr;
  const size_t size = std::strlen(text) + 1;
  return static_cast<char*>(std::memcpy(new char[size], text, size));
}

const char** CopyNames(const char** names, int32_t count) {
  if (!names || count < 1) return nullptr;
  const char** copy = new const char*[count];
  for (int32_t i = 0; i < count; ++i) copy[i] = CopyText(names[i]);
  return copy;
}

void FreeNames(const char** names, int32_t count) {
  for (int32_t i = 0; names && i < count; ++i) delete[] names[i];
  delete[] names;
}

ZEMBlobDimension_* CopyDimensions(const ZEMBlobDimension_* dimensions, int32_t count) {
  if (!dimensions || count < 1) return nullptr;
  const size_t size = sizeof(ZEMBlobDimension_) * count;
  return static_cast<ZEMBlobDimension_*>(
      std::memcpy(new ZEMBlobDimension_[count], dimensions, size));
}

// From malloc, since the engine that takes it over frees it like a host's block.
void* CopyExtraParam(const ZEMModelEngineParam_& source) {
  const bool is_cuda = source.running_mode == ZEMRUNNINGMODE_CUDA_FP32 ||
                       source.running_mode == ZEMRUNNINGMODE_CUDA_FP16;
  if (!is_cuda || !source.extra_param) return nullptr;
  void* copy = std::malloc(kExtraParamSize);
  return copy ? std::memcpy(copy, source.extra_param, kExtraParamSize) : nullptr;
}

}  // namespace

ZEMErrorCode_ CopyModelEngineParam(ZEMModelEngineParam_* destination,
                                   const ZEMModelEngineParam_* source) {
  ZEMModelEngineParam_ copy = *source;
  copy.param_file = CopyText(source->param_file);
  copy.bin_file = CopyText(source->bin_file);
  copy.table_file = CopyText(source->table_file);
  copy.hyper_param_file = CopyText(source->hyper_param_file);
  copy.config_file = CopyText(source->config_file);
  copy.input_blobs = CopyNames(source->input_blobs, source->input_count);
  copy.output_blobs = CopyNames(source->output_blobs, source->output_count);
  copy.input_dim = CopyDimensions(source->input_dim, source->input_count);
  copy.model_desc = source->model_desc ? new ZEMModelDesc(*source->model_desc) : nullptr;
  copy.data_report_tag = CopyText(source->data_report_tag);
  copy.extra_param = CopyExtraParam(*source);
  copy.remote_calc_tag = CopyText(source->remote_calc_tag);
  *destination = copy;
  return ZEM_OK;
}

ZEMErrorCode_ DestroyModelEngineParam(ZEMModelEngineParam_* copy) {
  for (const char* text :
       {copy->param_file, copy->bin_file, copy->table_file, copy->hyper_param_file,
        copy->config_file, copy->data_report_tag, copy->remote_calc_tag}) {
    delete[] text;
  }
  FreeNames(copy->input_blobs, copy->input_count);
  FreeNames(copy->output_blobs, copy->output_count);
  delete[] copy->input_dim;
  delete copy->model_desc;
  std::free(copy->extra_param);
  *copy = {};
  return ZEM_OK;
}

}  // namespace zem
