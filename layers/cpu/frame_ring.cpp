#include "zem/layers/cpu/frame_ring.h"

#include <algorithm>
#include <new>

#include "core/strided_copy.h"
#include "zem/core/zeroed_block.h"

namespace zem {

void FrameRing::Fit(uint32_t new_length, int32_t new_h, int32_t new_w) {
  if (frames && length == new_length && h == new_h && w == new_w) return;
  // The length comes from a file. Such a block only takes memory as frames arrive.
  const auto block = std::make_shared<ZeroedBlock>(sizeof(float) * new_length * new_h * new_w);
  if (!block->data()) throw std::bad_alloc();
  frames = {block, reinterpret_cast<float*>(block->data())};
  *this = {frames, new_length, new_h, new_w};
}

void FrameRing::Add(const ZEMBuffFp32Proxy& frame) {
  // Never below `length` again, so that older positions aren't negative.
  if (++position == 2 * length) position = length;
  count = std::min(count + 1, length);
  StridedCopy({1, 1, 1, h, w}, Frame(0), {0, 0, 0, w, 1}, frame.data,
              {0, 0, 0, frame.row_stride, 1});
}

}  // namespace zem
