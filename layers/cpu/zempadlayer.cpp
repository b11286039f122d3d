#include "zem/layers/cpu/zempadlayer.h"

#include "layers/cpu/border.h"
#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPadLayer";

}  // namespace

ZEMErrorCode_ ZEMPadLayer::ReadParams(ParamReader& reader) {
  if (reader.is_text()) {
    ZEM_LOG(kLogError, kTag, "this layer only support on json file!");
    return ZEM_PARAM_FAILED;
  }
  int unused = 0;  // descriptions have borders of the other two axes as well
  return reader.Int("PadOnNBegin", unused)
      .Int("PadOnCBegin", unused)
      .Int("PadOnHBegin", top_, 0)
      .Int("PadOnWBegin", left_, 0)
      .Int("PadOnNEnd", unused)
      .Int("PadOnCEnd", unused)
      .Int("PadOnHEnd", bottom_, 0)
      .Int("PadOnWEnd", right_, 0)
      .Float("ConstantValue", constant_)
      .OptionalInt("CacheMode", cache_mode_)
      .OptionalInt("PadMode", pad_mode_)
      .code();
}

ZEMErrorCode_ ZEMPadLayer::GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                                  const Tensors& inputs) {
  if (index != 0) {
    ZEM_LOG(kLogError, kTag, "illegal output_idx:%d", index);
    return ZEM_FAILED;
  }
  const auto [n, c, h, w] = ExtentsOf(inputs[0]->dim());
  return ToDimension({n, c, h + top_ + bottom_, w + left_ + right_}, dim);
}

ZEMErrorCode_ ZEMPadLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                   Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = inputs[0]->GenerateData(rt, ZEM_FP32, !shape_only, false);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "generate data for bot[0] failed, ret:%d", code);
    return code;
  }
  if (continues_stream()) {
    return CreateTensorWithCacheValueBorder(rt, shape_only, inputs[0], outputs[0], top_, left_,
                                            bottom_, right_, cache_, default_thread_cnt_, ZEM_FP32);
  }
  if (pad_mode_ == kConstant) {
    return CreateTensorWithConstValueBorder(rt, shape_only, inputs[0], outputs[0], top_, left_,
                                            bottom_, right_, constant_, default_thread_cnt_,
                                            ZEM_FP32);
  }
  if (pad_mode_ == kReflect) {
    return CreateTensorWithReflectBorder(rt, shape_only, inputs[0], outputs[0], top_, left_,
                                         bottom_, right_, default_thread_cnt_, ZEM_FP32);
  }
  ZEM_LOG(kLogError, kTag, "Unsupport Pad type :%d", pad_mode_);
  return ZEM_NO_KERNEL;
}

ZEMErrorCode_ ZEMPadLayer::ClearCalcCache() {
  cache_.clear();
  return ZEM_OK;
}

}  // namespace zem
