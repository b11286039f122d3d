// Writes tensors to text files, raw binary files or the log, for looking at and comparing results.
// The dumps of values rest on ReadPlanes, which brings whatever layout the tensor has into plain n
// c h w order, so the writers just walk through one array. Tensors without host floats first go
// through the overload that takes a context, which generates them. The functions return nothing:
// when data can't be had, the dump is left out.
#define ZEM_LOG_FILE "zemutils"

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "core/channel_copy.h"
#include "core/data_types.h"
#include "zem/core/zempath.h"
#include "zem/core/zemtensor.h"
#include "zem/core/zemutils.h"
#include "zem/net/zemlayer.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.Utils";

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

File Open(const std::string& path, const char* mode) {
  // A unique_ptr doesn't call its deleter on null, so a failed open is harmless and callers can
  // test the result.
  return File(OpenFileUtf8(path, mode), std::fclose);
}

// The elements in the order n c h w, without padding. False when the tensor doesn't hold the type.
template <typename From, typename To, typename Convert = std::nullptr_t>
bool ReadPlanes(ZEMTensor& tensor, ZEMDataType_ type, std::vector<To>& planes,
                Convert convert = nullptr) {
  std::shared_ptr<ZEMBuff> buff;
  // Asks for exactly this type and converts nothing between types; a caller that needs floats has
  // to have them generated before.
  if (tensor.GetDataBuff2Read(type, buff) != ZEM_OK) return false;
  const ZEMBlobDimension_ dim = buff->dim();
  // The layout of packed floats serves for every element type, as it is used here for its strides,
  // which count elements and not bytes.
  const ZEMBuffLayout layout = PackedLayout(GetDataTypeInfo(ZEM_FP32), dim);
  planes.resize(dim.n * layout.batch);
  // The cast to ZEMBuffCpu isn't checked, so the type asked for must be one whose buffer is a
  // ZEMBuffCpu.
  CopyChannels(dim, planes.data(), layout, static_cast<const From*>(buff->data()),
               static_cast<const ZEMBuffCpu&>(*buff).layout(), convert);
  return true;
}

template <typename From, typename To, typename Convert = std::nullptr_t>
void DumpPlanes(ZEMTensor& tensor, ZEMDataType_ type, const std::string& path,
                Convert convert = nullptr) {
  std::vector<To> planes;
  // Read before the file is opened, so that a tensor without this type doesn't leave an empty file
  // or wipe an older one.
  if (!ReadPlanes<From>(tensor, type, planes, convert)) return;
  if (const File file = Open(path, "wb")) {
    // No header is written: a 1x3x2x2 tensor of floats gives 12 values, 48 bytes, and the reader
    // has to know type and dimensions.
    std::fwrite(planes.data(), sizeof(To), planes.size(), file.get());
  }
}

}  // namespace

// Needs valid floats in the tensor and returns silently without them. Batches aren't marked in the
// text; the channel numbers just start again at 0.
void DumpTensor2File(std::shared_ptr<ZEMTensor> tensor, const std::string& path) {
  std::vector<float> planes;
  if (!ReadPlanes<float>(*tensor, ZEM_FP32, planes)) return;
  const File file = Open(path, "w");
  if (!file) {
    ZEM_LOG(kLogError, kTag, "cannot open the file [%s]", path.c_str());
    return;
  }
  const ZEMBlobDimension_ dim = tensor->dim();
  std::fprintf(file.get(), "tensor size [%d,%d,%d,%d]\n", dim.n, dim.c, dim.h, dim.w);
  // One running pointer is enough, since the loops below nest in the order of the planes: the
  // value at b, ch, y, x has index ((b * c + ch) * h + y) * w + x.
  const float* value = planes.data();
  for (int b = 0; b < dim.n; ++b) {
    for (int ch = 0; ch < dim.c; ++ch) {
      std::fprintf(file.get(), "channel [%d]:\n", ch);
      for (int y = 0; y < dim.h; ++y) {
        std::fprintf(file.get(), "row [%d]:\n", y);
        for (int x = 0; x < dim.w; ++x) std::fprintf(file.get(), "%.6f ", *value++);
        std::fputc('\n', file.get());
      }
      std::fputc('\n', file.get());
    }
  }
}

// Generates floats only if the tensor has no valid ones, so a tensor that is up to date is dumped
// as it is.
void DumpTensor2File(std::shared_ptr<ZEMRTResource> rt, std::shared_ptr<ZEMTensor> tensor,
                     const std::string& path) {
  if (!tensor->IsDataTypeValid(ZEM_FP32) &&
      tensor->GenerateData(rt, ZEM_FP32, true, true) != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "GenerateData failed");
    return;
  }
  DumpTensor2File(tensor, path);
}

// Wraps the device memory in a temporary tensor, so that the overload above can do the conversion
// and the writing. If the sync fails, no file is written.
void DumpCudaBuff2File(std::shared_ptr<ZEMRTResource> rt, void* device_buffer,
                       const ZEMBlobDimension_& dimension, const std::string& path) {
  constexpr ZEMDataType_ kDeviceFp32 = static_cast<ZEMDataType_>(6);
  const auto tensor = std::make_shared<ZEMTensor>();
  // SetDimension takes width before height and channels last, unlike the n c h w order of the
  // dimension's fields.
  tensor->SetDimension(dimension.n, dimension.w, dimension.h, dimension.c);
  if (tensor->SyncFromCustomBuff(rt, kDeviceFp32, kDeviceFp32, device_buffer) == ZEM_OK) {
    DumpTensor2File(rt, tensor, path);
  }
}

void DumpFp32Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, const std::string& path) {
  DumpPlanes<float, float>(*tensor, ZEM_FP32, path);
}

void DumpInt8Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, const std::string& path) {
  DumpPlanes<int8_t, int8_t>(*tensor, ZEM_INT8, path);
}

// Divides by the scale, where the ARM variant below multiplies: with a scale of 4, a stored 10
// becomes 2.5.
void DumpDeQuantFp32Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, float scale,
                               const std::string& path) {
  DumpPlanes<int8_t, float>(*tensor, ZEM_INT8, path,
                            [scale](int8_t value) { return value / scale; });
}

// The stored type has its channels last, yet the file is in n c h w order like the others, because
// ReadPlanes reorders.
void DumpARMInt8Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, const std::string& path) {
  DumpPlanes<int8_t, int8_t>(*tensor, ZEM_NHWC_INT8, path);
}

void DumpDeQuantArmFp32Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, float scale,
                                  signed char zero_point, const std::string& path) {
  DumpPlanes<int8_t, float>(*tensor, ZEM_NHWC_INT8, path, [scale, zero_point](int8_t value) {
    // The subtraction is done in int, so it can't overflow: 127 - (-128) is 255. With zero point 2
    // and scale 0.5, a stored 10 becomes 4.
    return static_cast<float>(value - zero_point) * scale;
  });
}

// Writes one log line per value, with the row before the column, so it suits small tensors only.
// Without valid floats it logs nothing.
void DumpTensor(ZEMTensor* tensor) {
  std::vector<float> planes;
  if (!ReadPlanes<float>(*tensor, ZEM_FP32, planes)) return;
  const ZEMBlobDimension_ dim = tensor->dim();
  ZEM_LOG(kLogInfo, kTag, "the tensor size:nxcxwxh:%dx%dx%dx%d", dim.n, dim.c, dim.w, dim.h);
  const float* value = planes.data();
  for (int b = 0; b < dim.n; ++b) {
    for (int ch = 0; ch < dim.c; ++ch) {
      ZEM_LOG(kLogInfo, kTag, "channel:%d", ch);
      for (int y = 0; y < dim.h; ++y) {
        for (int x = 0; x < dim.w; ++x) {
          ZEM_LOG(kLogError, kTag, "(%d, %d):%.4f", y, x, *value++);
        }
      }
    }
  }
}

// The nesting is group, sequence, layer. Each layer pointer is dereferenced, so none may be null.
void DumpTraceOrder(const std::vector<std::vector<std::vector<std::shared_ptr<ZEMLayer>>>>& trace) {
  for (size_t group = 0; group < trace.size(); ++group) {
    ZEM_LOG(kLogInfo, kTag, "grp_idx:%d", static_cast<int>(group));
    for (size_t sequence = 0; sequence < trace[group].size(); ++sequence) {
      ZEM_LOG(kLogInfo, kTag, "  seq_idx:%d", static_cast<int>(sequence));
      for (const std::shared_ptr<ZEMLayer>& layer : trace[group][sequence]) {
        ZEM_LOG(kLogInfo, kTag, "    layer:%s", layer->name().c_str());
      }
    }
  }
}

}  // namespace zem
