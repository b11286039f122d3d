#include <cstdlib>
#include <cstring>

#include "zem/core/zemutils.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

constexpr size_t kExtraParamSize = 3 * sizeof(int32_t);

using Param = ZEMModelEngineParam_;
constexpr const char* Param::*kTexts[] = {
    &Param::param_file,  &Param::bin_file,        &Param::table_file,      &Param::hyper_param_file,
    &Param::config_file, &Param::data_report_tag, &Param::remote_calc_tag,
};

const char* CopyText(const char* text) {
  if (!text) return nullptr;
  const size_t size = std::strlen(text) + 1;
  return static_cast<char*>(std::memcpy(new char[size], text, size));
}

// `copy` holds what there is so far, also when an allocation fails.
void CopyNames(const char** names, int32_t count, const char**& copy) {
  if (!names || count < 1) return;
  copy = new const char*[count]();
  for (int32_t i = 0; i < count; ++i) copy[i] = CopyText(names[i]);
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
  for (const auto text : kTexts) copy.*text = nullptr;
  copy.input_blobs = copy.output_blobs = nullptr;
  copy.input_dim = nullptr;
  copy.model_desc = nullptr;
  copy.extra_param = CopyExtraParam(*source);
  try {
    for (const auto text : kTexts) copy.*text = CopyText(source->*text);
    CopyNames(source->input_blobs, source->input_count, copy.input_blobs);
    CopyNames(source->output_blobs, source->output_count, copy.output_blobs);
    copy.input_dim = CopyDimensions(source->input_dim, source->input_count);
    if (source->model_desc) copy.model_desc = new ZEMModelDesc(*source->model_desc);
  } catch (...) {
    DestroyModelEngineParam(&copy);
    throw;
  }
  *destination = copy;
  return ZEM_OK;
}

ZEMErrorCode_ DestroyModelEngineParam(ZEMModelEngineParam_* copy) {
  for (const auto text : kTexts) delete[](copy->*text);
  FreeNames(copy->input_blobs, copy->input_count);
  FreeNames(copy->output_blobs, copy->output_count);
  delete[] copy->input_dim;
  delete copy->model_desc;
  std::free(copy->extra_param);
  *copy = {};
  return ZEM_OK;
}

}  // namespace zem
