#pragma once

#include "core/bands.h"
#include "layers/blocked/kernels/blocked_kernels.h"
#include "zem/core/zembuff.h"

// What layers need to call the blocked kernels.
namespace zem {

template <int kLanes>
BlockedImage<kLanes> ImageOf(ZEMBuff& buff) {
  return {buff.n(), buff.c(), buff.h(), buff.w(), static_cast<float*>(buff.data())};
}

// The rows of every block as rows of floats, for code that knows only planes.
template <int kLanes>
ZEMBuffFp32Proxy AsPlanes(const BlockedImage<kLanes>& image) {
  return {{image.n, image.blocks(), image.h, image.w * kLanes},
          8,
          image.blocks() * image.block_stride(),
          image.block_stride(),
          image.row_stride(),
          image.data};
}

// work<kLanes>() with the lanes of a channel-blocked type.
template <class Work>
void WithLanes(ZEMDataType_ type, const Work& work) {
  if (type == ZEM_FP32_NC4HW4) return work.template operator()<4>();
  if (type == ZEM_FP32_NC8X) return work.template operator()<8>();
  work.template operator()<16>();
}

// For layers whose rows were written by code that knows nothing of channels.
template <int kLanes>
void ClearSpareLanes(const BlockedImage<kLanes>& image, Band rows) {
  BlockedKernels<kLanes>::Get().activate(image, image, rows, {});
}

// For layers that do little with each element.
template <int kLanes>
int LightBands(const BlockedImage<kLanes>& image, int threads) {
  return BandsFor(image.block_stride() / 8.0 * image.blocks() * image.n, threads, kLeastLightWork);
}

// work(rows) for their bands.
template <int kLanes, class Work>
void ForImageRows(ZEMRTResource& rt, int threads, const BlockedImage<kLanes>& out,
                  const Work& work) {
  ForRows(rt, LightBands(out, threads), out.h, [&](Band rows, int) { work(rows); });
}

template <int kLanes>
void ActivateInBands(ZEMRTResource& rt, int threads, const BlockedImage<kLanes>& in,
                     const BlockedImage<kLanes>& out, const Activation& activation) {
  ForImageRows(rt, threads, out, [&](Band rows) {
    BlockedKernels<kLanes>::Get().activate(in, out, rows, activation);
  });
}

}  // namespace zem
