/*
 * Fills plain views with a buffer's sizes, data pointer and strides, so that their users can
 * address elements directly. Fill sets what the views share and returns the layout, from which the
 * other functions take the strides that their kind of view has. A view borrows the buffer's memory
 * and doesn't follow later changes; it must be filled again after them.
 */
#include "zem/core/zembuff_proxy.h"

#include "zem/core/zembuff_cpu.h"

namespace zem {
namespace {

// What all views have; gives the buffer's layout for the strides.
template <class View>
const ZEMBuffLayout& Fill(ZEMBuff& buffer, View& view) {
  view.n = buffer.n();
  view.c = buffer.c();
  view.h = buffer.h();
  view.w = buffer.w();
  // The view's own pointer type decides the element type, and nothing compares it with what the
  // buffer holds.
  view.data = static_cast<decltype(view.data)>(buffer.data());
  // An unchecked downcast: the caller must pass a buffer that really is a ZEMBuffCpu.
  const ZEMBuffLayout& layout = static_cast<ZEMBuffCpu&>(buffer).layout();
  view.batch_stride = layout.batch;
  return layout;
}

template <class View>
void FillPlanes(ZEMBuff& buffer, View& view) {
  const ZEMBuffLayout& layout = Fill(buffer, view);
  view.plane_stride = layout.group;
  view.row_stride = layout.row;
}

}  // namespace

void FillBuffFp32Proxy(ZEMBuff& buffer, ZEMBuffFp32Proxy& view) {
  FillPlanes(buffer, view);
  view.vector_width = 8;
}

void FillBuffFp32Nc4hw4Proxy(ZEMBuff& buffer, ZEMBuffFp32Nc4hw4Proxy& view) {
  FillPlanes(buffer, view);
}

void FillBuffInt8Proxy(ZEMBuff& buffer, ZEMBuffInt8Proxy& view) { FillPlanes(buffer, view); }

void FillBuffNhwcFp32Proxy(ZEMBuff& buffer, ZEMBuffNhwcFp32Proxy& view) {
  view.pixel_stride = Fill(buffer, view).pixel;
}

void FillBuffNhwc4UInt8Proxy(ZEMBuff& buffer, ZEMBuffNhwc4UInt8Proxy& view) {
  const ZEMBuffLayout& layout = Fill(buffer, view);
  view.pixel_stride = layout.pixel;
  view.row_stride = layout.row;
}

}  // namespace zem
