/*
 * Moves float images between a caller's planar memory and buffers that hold 8 or 16 floats for
 * each pixel. The overrides take a short cut for ZEM_FP32 data with three channels, or on the way
 * out of the 16-wide layout also two, and leave other cases to ZEMBuffCpu. The short cut goes
 * through the batch image by image and lets a packing kernel convert each one.
 */
#include "zem/core/zembuff_fp32.h"

#include "core/packing_kernels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBuffCpu";
constexpr char kName[] = "ZEMBuffCpu";

using PackingKernel = void (*)(const float* from, float* to, int64_t pixel_count);

// Runs a kernel on every image between packed planes and a buffer of one channel group.
void ForEachImage(const ZEMBuff& buff, PackingKernel kernel, const float* from,
                  int64_t from_channels, float* to, int64_t to_channels) {
  // Widened before the multiplication: 50000 x 50000 pixels are 2.5 billion, more than a 32-bit
  // int holds.
  const int64_t pixels = int64_t{buff.h()} * buff.w();
  for (int64_t b = 0; b < buff.n(); ++b) {
    // Offsets count floats, not bytes, and images must lie back to back. With 4 pixels per image,
    // going from 3 to 8 channels, image 1 is read at float 12 and written at float 32.
    kernel(from + b * pixels * from_channels, to + b * pixels * to_channels, pixels);
  }
}

}  // namespace

ZEMBuffFp32::ZEMBuffFp32() : ZEMBuffOf(kName, kTag) {}
ZEMBuffFp32Nc4hw4::ZEMBuffFp32Nc4hw4() : ZEMBuffOf(kName, kTag) {}
ZEMBuffFp32NC8x::ZEMBuffFp32NC8x() : ZEMBuffOf(kName, kTag) {}
ZEMBuffFp32NC16x::ZEMBuffFp32NC16x() : ZEMBuffOf(kName, kTag) {}
ZEMBuffNhwcFp32::ZEMBuffNhwcFp32() : ZEMBuffOf(kName, kTag) {}

ZEMErrorCode_ ZEMBuffFp32NC8x::SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) {
  // Three channels fit into one group of 8, so the buffer has a single group per image, as
  // ForEachImage needs. Null pointers also go to the base class, which decides what to return for
  // them.
  if (custom_type != ZEM_FP32 || c_ != 3 || !data || !this->data()) {
    return ZEMBuffCpu::SyncFromCustomBuff(custom_type, data);
  }
  ForEachImage(*this, PackNCHWC3ToNC8x, static_cast<const float*>(data), 3,
               static_cast<float*>(this->data()), 8);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBuffFp32NC16x::SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) {
  if (custom_type != ZEM_FP32 || c_ != 3 || !data || !this->data()) {
    return ZEMBuffCpu::SyncFromCustomBuff(custom_type, data);
  }
  ForEachImage(*this, PackNCHWC3ToNC16x, static_cast<const float*>(data), 3,
               static_cast<float*>(this->data()), 16);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBuffFp32NC16x::SyncToCustomBuff(ZEMDataType_ custom_type, void* data) {
  if (custom_type != ZEM_FP32 || (c_ != 2 && c_ != 3) || !data || !this->data()) {
    return ZEMBuffCpu::SyncToCustomBuff(custom_type, data);
  }
  // The channel count picks the kernel and is also the stride of the target: with 2 channels and
  // 16 pixels, the next image starts 32 floats on in the caller's memory but 256 floats on in this
  // buffer.
  ForEachImage(*this, c_ == 3 ? UnpackNC16xToNCHWC3 : UnpackNC16xToNCHWC2,
               static_cast<const float*>(this->data()), 16, static_cast<float*>(data), c_);
  return ZEM_OK;
}

}  // namespace zem
