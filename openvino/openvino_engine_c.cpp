/*
 * Runs a neural network on the CPU, GPU or NPU through the C interface of OpenVINO, whose
 * functions are reached by the pointers in g_entries; a null one counts as a failed call.
 * Initialize goes from the core to the device check, the cache directory, the compiled model and
 * one inference request, each step building on earlier ones. DoProcess copies the inputs into that
 * request's tensors, runs it and writes the softmax over the channels to the host's buffers. Its
 * calls share the request and softmax_row_, so they must not overlap on one engine.
 */
#include "openvino/openvino_engine_c.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <span>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "config/openvino_files.h"
#include "engine/engine_factories.h"
#include "layers/avx/kernels/softmax.h"
#include "layers/cpu/softmax_channels.h"
#include "zem/config/instruction_sets.h"
#include "zem/config/tea.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zem_model_engine_base.h"

namespace zem {
namespace {

using ov::Call;
using ov::g_entries;

constexpr char kTag[] = "zem.ZEMEngineOpenVINOC";

class Stopwatch {
 public:
  double Milliseconds() const { return (GetTickCountUS() - start_) / 1000.0; }

 private:
  uint64_t start_ = GetTickCountUS();
};

// Null for the modes of other engines.
const char* DeviceOf(ZEMRunningMode_ mode) {
  // The modes from CPU to NPU have to be consecutive and in the order of this table: the one after
  // ZEMRUNNINGMODE_OPENVINO_CPU gives "GPU".
  constexpr const char* kDevices[] = {"CPU", "GPU", "NPU"};
  const bool known = mode >= ZEMRUNNINGMODE_OPENVINO_CPU && mode <= ZEMRUNNINGMODE_OPENVINO_NPU;
  return known ? kDevices[mode - ZEMRUNNINGMODE_OPENVINO_CPU] : nullptr;
}

bool IsEmpty(const char* text) { return !text || !*text; }

// What the entry says of a handle; 0 when it fails.
template <class Entry, class Handle>
size_t SizeOrZero(Entry entry, Handle handle) {
  size_t size = 0;
  return Call(entry, handle, &size) ? size : 0;
}

// Of the port that the entry finds by an index or a name.
template <class Entry, class Key>
bool GetPortShape(Entry find, const ov::CompiledModel* model, Key key, ov::OwnedShape& shape) {
  ov::OwnedPort port;
  return port.Make(find, model, key) && shape.Make(g_entries.ov_const_port_get_shape, port.get());
}

bool FitsInt32(int64_t size) { return size >= 0 && size <= INT32_MAX; }

}  // namespace

ZEMErrorCode_ MakeOpenVINOEngine(ZEMContextInterface* ctx, ZEMModelEngineParam_* param,
                                 std::unique_ptr<ZEMEngine>& engine) {
  auto made = std::make_unique<ZEMEngineOpenVINOC>(ctx);
  const ZEMErrorCode_ code = made->Initialize(param);
  // The engine is handed over even when Initialize has failed, so the caller has to go by the
  // code.
  engine = std::move(made);
  return code;
}

ZEMErrorCode_ ZEMEngineOpenVINOC::Initialize(ZEMModelEngineParam_* param) {
  FreeHandedOver({param});
  const Stopwatch total;
  if (!param || IsEmpty(param->param_file) || IsEmpty(param->bin_file)) return ZEM_INVALID_ARGUMENT;
  input_count_ = param->input_count;
  output_count_ = param->output_count;

  if (!core_.Make(g_entries.ov_core_create)) {
    ZEM_LOG(kLogError, kTag, "[ERROR] core create failed");
    return ZEM_FAILED;
  }
  const auto mode = static_cast<ZEMRunningMode_>(param->running_mode);
  // This needs the core, which is asked for its devices, and has to come before SetCacheDirectory,
  // which compares the device's name and can't take null.
  if (!IsRunningModeSupport(mode)) {
    ZEM_LOG(kLogError, kTag, "[ERROR] running mode(%d) is not support", mode);
    return ZEM_INVALID_ARGUMENT;
  }
  if (!SetCacheDirectory(DeviceOf(mode))) {
    ZEM_LOG(kLogError, kTag, "[ERROR] SetProperty(model cache) failed");
    return ZEM_FAILED;
  }
  double compile_time = 0;
  if (const ZEMErrorCode_ code = Compile(*param, DeviceOf(mode), compile_time); code != ZEM_OK) {
    // The swap frees the buffer at once, where clear() would keep its capacity. The tensor that
    // pointed into it was local to Compile and is gone.
    std::string().swap(weights_);
    return code;
  }
  // Later loops use the host's counts to index the model's inputs and outputs, so the two have to
  // agree.
  if (!HasCounts()) {
    ZEM_LOG(kLogInfo, kTag, "[ERROR] inputs/output counts of this model is not right");
    return ZEM_INVALID_ARGUMENT;
  }
  if (!request_.Make(g_entries.ov_compiled_model_create_infer_request, compiled_model_.get())) {
    ZEM_LOG(kLogInfo, kTag, "[ERROR] CreateInferRequest() failed");
    return ZEM_FAILED;
  }
  if (const ZEMErrorCode_ code = CheckInputShapes(param->input_dim); code != ZEM_OK) return code;
  ZEM_LOG(kLogInfo, kTag,
          "Init OpenVINO engine success, CompileModel time: %.2lf ms, Total init time: %.2lf ms",
          compile_time, total.Milliseconds());
  return ZEM_OK;
}

bool ZEMEngineOpenVINOC::IsRunningModeSupport(ZEMRunningMode_ mode) const {
  const char* const device = DeviceOf(mode);
  ov::OwnedDevices devices;
  if (!device || !core_.get() ||
      !devices.Make(g_entries.ov_core_get_available_devices, core_.get())) {
    return false;
  }
  // The whole name has to match: a device listed as "GPU.0" doesn't make "GPU" supported.
  return std::ranges::any_of(std::span(devices.get().names, devices.get().count),
                             [&](const char* name) { return std::strcmp(name, device) == 0; });
}

// Where the directory doesn't exist, models are compiled anew every time. So are those for the CPU,
// which takes hardly longer than reading them from the cache. With one, releases of the run-time
// mix up models that differ in their weights only, fail where they may not write, or crash when
// several engines start at once.
bool ZEMEngineOpenVINOC::SetCacheDirectory(const char* device) {
  if (std::strcmp(device, "CPU") == 0) return true;
  const std::string directory = OpenVINODirectory();
  std::error_code ignored;
  // With an error code, exists() doesn't throw but gives false. A directory that can't be examined
  // is thus treated like a missing one, and loading goes on without a cache.
  return !std::filesystem::exists(directory, ignored) ||
         Call(g_entries.ov_core_set_property, core_.get(), device, "CACHE_DIR", directory.c_str());
}

bool ZEMEngineOpenVINOC::WrapWeights(ov::OwnedTensor& tensor) {
  const int64_t bytes = weights_.size();
  ov::OwnedShape shape;
  if (!shape.Make(g_entries.ov_shape_create, 1, &bytes)) {
    throw std::runtime_error("GetSizeInBytes() failed");
  }
  // The shape has one dimension, the number of bytes, so the sizes agree only if an element takes
  // one byte. For 1000 bytes, a code that means four-byte elements gives 4000, and the next code
  // is tried. Empty weights give false, whereas a failure to make the shape throws.
  return bytes > 0 && std::ranges::any_of(ov::kUnsigned8, [&](int type) {
           return tensor.Make(g_entries.ov_tensor_create_from_host_ptr, type, shape.get(),
                              weights_.data()) &&
                  SizeOrZero(g_entries.ov_tensor_get_byte_size, tensor.get()) == weights_.size();
         });
}

ZEMErrorCode_ ZEMEngineOpenVINOC::Compile(const ZEMModelEngineParam_& param, const char* device,
                                          double& milliseconds) {
  if (!ReadFile(param.bin_file, weights_)) {
    ZEM_LOG(kLogError, kTag, "[ERROR] ReadFile(model bin) failed");
    return ZEM_MODEL_FILE_FAILED;
  }
  // This has to come before the wrapping, since shrinking may move the bytes that the tensor
  // points to. They live in a member and so outlast this method.
  weights_.shrink_to_fit();
  ov::OwnedTensor weights;
  if (!WrapWeights(weights)) {
    ZEM_LOG(kLogError, kTag, "[ERROR] CreateFromHostPtr() failed");
    return ZEM_FAILED;
  }
  // From here on hosts know the failures at the level of information.
  std::stringstream stream;
  if (!decryptFileByExeNameToStream(param.param_file, stream)) {
    ZEM_LOG(kLogInfo, kTag, "[ERROR] decrypt file(%s) failed", param.param_file);
    return ZEM_PARAM_FAILED;
  }
  const std::string text = std::move(stream).str();

  const Stopwatch stopwatch;
  ov::OwnedModel model;
  if (text.empty() || !model.Make(g_entries.ov_core_read_model_from_memory_buffer, core_.get(),
                                  text.c_str(), text.size(), weights.get())) {
    ZEM_LOG(kLogInfo, kTag, "[ERROR] ReadModel() failed");
    return ZEM_FAILED;
  }
  // Make would pass the result as the last argument, but this entry takes it before the texts,
  // hence Fill. The 2 counts the texts that follow: one key and its value.
  const auto compile = [&](ov::CompiledModel** out) {
    return Call(g_entries.ov_core_compile_model, core_.get(), model.get(), device, 2, out,
                "PERFORMANCE_HINT", "LATENCY");
  };
  if (!compiled_model_.Fill(compile)) {
    ZEM_LOG(kLogInfo, kTag, "[ERROR] CompileModel() failed");
    return ZEM_FAILED;
  }
  // Covers reading the model from memory and compiling it, but not the file access and decryption
  // before.
  milliseconds = stopwatch.Milliseconds();
  return ZEM_OK;
}

bool ZEMEngineOpenVINOC::HasCounts() const {
  const size_t inputs = SizeOrZero(g_entries.ov_compiled_model_inputs_size, compiled_model_.get());
  const size_t outputs =
      SizeOrZero(g_entries.ov_compiled_model_outputs_size, compiled_model_.get());
  // cmp_equal compares by value across signedness, so a count of -1 from the host matches no size.
  // An entry that fails gives 0, which matches only a count of 0.
  return std::cmp_equal(inputs, input_count_) && std::cmp_equal(outputs, output_count_);
}

ZEMErrorCode_ ZEMEngineOpenVINOC::CheckInputShapes(const ZEMBlobDimension_* dimensions) const {
  for (int i = 0; i < input_count_; ++i) {
    ov::OwnedShape shape;
    if (!GetPortShape(g_entries.ov_compiled_model_input_by_index, compiled_model_.get(), i,
                      shape)) {
      ZEM_LOG(kLogInfo, kTag, "[ERROR] GetModelInputShape() failed");
      return ZEM_FAILED;
    }
    // Only inputs with four dimensions are compared; others pass unchecked. A model input of
    // 1x3x224x224 is refused if the host gives a width of 320, or no dimensions at all.
    if (shape.get().rank != 4) continue;
    const int64_t* const dims = shape.get().dims;
    if (!dimensions || dims[0] != dimensions[i].n || dims[1] != dimensions[i].c ||
        dims[2] != dimensions[i].h || dims[3] != dimensions[i].w) {
      ZEM_LOG(kLogInfo, kTag, "[ERROR] input shape error");
      return ZEM_INVALID_ARGUMENT;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMEngineOpenVINOC::DoProcess(void** inputs, void** outputs) {
  if (!request_.get() || HasNullBuffer(inputs, input_count_)) return ZEM_FAILED;
  for (int i = 0; i < input_count_; ++i) {
    if (!CopyInput(i, inputs[i])) return ZEM_FAILED;
  }
  if (!Call(g_entries.ov_infer_request_infer, request_.get())) return ZEM_FAILED;
  // A null output is noticed only here, after the inference. When a later output fails, the
  // earlier ones have already been written.
  for (int i = 0; i < output_count_; ++i) {
    if (!outputs || !outputs[i] || !WriteOutput(i, outputs[i])) return ZEM_FAILED;
  }
  return ZEM_OK;
}

bool ZEMEngineOpenVINOC::CopyInput(size_t index, const void* buffer) {
  ov::OwnedTensor tensor;
  size_t bytes = 0;
  void* memory = nullptr;
  if (!tensor.Make(g_entries.ov_infer_request_get_input_tensor_by_index, request_.get(), index) ||
      !Call(g_entries.ov_tensor_get_byte_size, tensor.get(), &bytes) ||
      !Call(g_entries.ov_tensor_data, tensor.get(), &memory)) {
    return false;
  }
  // The tensor decides how much is read, so the host's buffer has to hold that many bytes: 602112
  // for 1x3x224x224 floats. memcpy may not get a null pointer even for 0 bytes, and null memory
  // passes only for an empty tensor.
  if (memory) std::memcpy(memory, buffer, bytes);
  return memory || bytes == 0;
}

bool ZEMEngineOpenVINOC::WriteOutput(size_t index, void* buffer) {
  ov::OwnedTensor tensor;
  ov::OwnedShape shape;
  if (!tensor.Make(g_entries.ov_infer_request_get_output_tensor_by_index, request_.get(), index) ||
      !shape.Make(g_entries.ov_tensor_get_shape, tensor.get()) || shape.get().rank < 4) {
    return false;
  }
  const int64_t* const dims = shape.get().dims;
  // The sides are checked before they are multiplied, which keeps each product below 2^62 and so
  // within int64_t. The plane has to fit as well: 65536 x 32768 is 2^31 and is refused.
  if (!std::all_of(dims, dims + 4, FitsInt32) || !FitsInt32(dims[2] * dims[3])) return false;
  const int64_t plane = dims[2] * dims[3];
  const uint64_t planes = dims[0] * dims[1];
  // An empty output is a success with nothing to write. The division below also needs a plane
  // above 0.
  if (planes == 0 || plane == 0) return true;

  // The memory is read as floats, whatever its elements are. Dividing can't overflow.
  const size_t floats = SizeOrZero(g_entries.ov_tensor_get_byte_size, tensor.get()) / sizeof(float);
  void* memory = nullptr;
  // For 1x21x4x4, 1344 bytes are 336 floats, and 336 / 16 = 21 planes are just enough; 1340 bytes
  // give 20 and fail. If the size can't be had, floats is 0 and the test fails too.
  if (floats / plane < planes || !Call(g_entries.ov_tensor_data, tensor.get(), &memory) ||
      !memory) {
    return false;
  }
  const ZEMBuffFp32Proxy in = PackedPlanes(static_cast<float*>(memory), dims[0], dims[1], plane);
  const ZEMBuffFp32Proxy out = PackedPlanes(static_cast<float*>(buffer), dims[0], dims[1], plane);
  if (UseAvx2()) {
    SoftmaxChannelsAVX2(in, out);
  } else {
    // Scratch space of one plane, needed only without AVX2. As a member it keeps its memory
    // between calls.
    softmax_row_.resize(plane);
    SoftmaxChannels(in, out, softmax_row_.data());
  }
  return true;
}

ZEMErrorCode_ ZEMEngineOpenVINOC::GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) {
  if (!name) return ZEM_INVALID_ARGUMENT;
  const ov::CompiledModel* const model = compiled_model_.get();
  ov::OwnedShape shape;
  // Inputs are searched before outputs, so a name that both have gives the input's shape. Without
  // a compiled model nothing is found.
  const bool found =
      model && (GetPortShape(g_entries.ov_compiled_model_input_by_name, model, name, shape) ||
                GetPortShape(g_entries.ov_compiled_model_output_by_name, model, name, shape));
  if (!found || shape.get().rank != 4) return ZEM_INVALID_ARGUMENT;
  const auto at = [&](int i) { return static_cast<int32_t>(shape.get().dims[i]); };
  dimension = {at(0), at(1), at(2), at(3)};
  return ZEM_OK;
}

}  // namespace zem
