/*
 * Keeps one typed buffer and its view while the element count stays the same, and otherwise
 * releases both before making new ones.
 */
#include "d3d/writable_buffer.h"

#include <climits>

namespace zem {

bool WritableBuffer::Fit(ID3D11Device* device, int64_t count, ZEMDataType_ type,
                         const LogPlace& place, const void* data) {
  // A buffer that is kept retains its contents, and `data` is not read.
  if (view_ && view_->view.width == count) return true;
  Release();
  const int size = type == ZEM_UINT8_IMAGE ? 1 : type == ZEM_D3D_FP16 ? 2 : 4;
  // With 4 bytes each, up to 536870911 elements pass, so the product fits an int.
  if (count <= INT_MAX / size &&
      CreateBufferUAV(device, data, static_cast<uint32_t>(count * size), type, buffer_, view_)) {
    return true;
  }
  ZEM_LOG_AT(kLogError, place, "create CreateBufferUAV failed:%lldx%dx%d",
             static_cast<long long>(count), 1, 1);
  return false;
}

}  // namespace zem
