#define ZEM_LOG_FILE "zemenginecomplex"

#include "zem/engine/zemmodelenginecomplex.h"

#include <new>
#include <vector>

#include "core/data_types.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEngineComplex";

// What a packed host array takes. Types of which no layout is known hold 4 bytes for each element.
uint64_t HostBytes(ZEMDataType_ type, const ZEMBlobDimension_& dim) {
  if (type == ZEM_UINT8_NV12) return uint64_t{3} * dim.n * dim.h * dim.w / 2;
  const DataTypeInfo& info = GetDataTypeInfo(type);
  const uint64_t element_size = info.element_size ? info.element_size : 4;
  return dim.n * PackedLayout(info, dim).batch * element_size;
}

// Host buffers full of zeroes.
class Buffers {
 public:
  bool Add(int32_t type, const ZEMBlobDimension_& dim, const char* model) {
    if (!IsUsable(dim)) return false;
    const uint64_t bytes = HostBytes(static_cast<ZEMDataType_>(type), dim);
    std::unique_ptr<char[]> buffer(new (std::nothrow) char[bytes]());
    if (!buffer) {
      ZEM_LOG(kLogError, kTag, "try to alloc %llu bytes failed, the model is %s",
              static_cast<unsigned long long>(bytes), model ? model : "");
      return false;
    }
    addresses_.push_back(buffer.get());
    buffers_.push_back(std::move(buffer));
    return true;
  }
  void** data() { return addresses_.data(); }

 private:
  std::vector<std::unique_ptr<char[]>> buffers_;
  std::vector<void*> addresses_;
};

}  // namespace

ZEMModelEngineComplex::ZEMModelEngineComplex(ZEMContextInterface* ctx,
                                             ZEMModelEngineParam_* looper_param,
                                             ZEMModelEngineParam_* direct_param, bool synchronous)
    : ZEMEngineComplex(ctx, synchronous),
      looper_param_(CopyForInnerEngine(looper_param)),
      direct_param_(CopyForInnerEngine(direct_param)) {
  FreeHandedOver({looper_param, direct_param});
}

ZEMErrorCode_ ZEMModelEngineComplex::CreateEngine(ZEMContextInterface* ctx, bool direct,
                                                  ZEMEngine** out) {
  const OwnedEngineParam& param = direct ? direct_param_ : looper_param_;
  if (!param) return ZEM_NO_ENGINE_PARAM;
  if (!ctx) {
    ZEM_LOG(kLogError, kTag, "cannot create with the null ctx");
    return ZEM_FAILED;
  }
  const ZEMErrorCode_ code = CreateZEMModelEngine(ctx, param.get(), out);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "CreateEngine failed, ret:%d", code);
  return code;
}

// One inference, so that the first request doesn't wait for what a device prepares at its first
// run. When it fails that request will tell. OpenVINO's models ignore the parameter's names, types
// and most sizes, so no buffers can be made for them here.
ZEMErrorCode_ ZEMModelEngineComplex::WarmUpLooperEngine() {
  const ZEMModelEngineParam_& param = *looper_param_;
  const auto mode = static_cast<ZEMRunningMode_>(param.running_mode);
  if (mode == ZEMRUNNINGMODE_OPENGL_FP32 || mode == ZEMRUNNINGMODE_OPENGL_FP16 ||
      IsOpenVINORunningMode(mode)) {
    return ZEM_OK;
  }
  Buffers inputs;
  for (int i = 0; i < param.input_count; ++i) {
    if (!inputs.Add(param.input_data_type, param.input_dim[i], param.param_file)) return ZEM_OK;
  }
  Buffers outputs;
  for (int i = 0; i < param.output_count; ++i) {
    ZEMBlobDimension_ dim{};
    const ZEMErrorCode_ code = looper_engine().GetBlobDimension(param.output_blobs[i], dim);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "get blob %s failed, ret:%d", param.output_blobs[i], code);
      return ZEM_OK;
    }
    if (!outputs.Add(param.output_data_type, dim, param.param_file)) return ZEM_OK;
  }
  const ZEMErrorCode_ code = looper_engine().DoProcess(inputs.data(), outputs.data());
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "do process failed, ret:%d", code);
  return ZEM_OK;
}

}  // namespace zem
