/*
 * Blends a foreground over a background with a one-channel mask of 0 to 255, giving three
 * channels. CheckInputs makes sure of what Compute relies on: single batch items, enough channels,
 * and a background and mask at least as large as the foreground.
 */
#include "zem/layers/cpu/zemimgfusion.h"

#include "layers/cpu/map_row.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMImgFusion";
constexpr int kColours = 3;

}  // namespace

LogPlace ZEMImgFusion::log_place() const { return kTag; }

int ZEMImgFusion::OutputChannels(int) const { return kColours; }

ZEMErrorCode_ ZEMImgFusion::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ front = inputs[0]->dim();
  const ZEMBlobDimension_ back = inputs[1]->dim();
  const ZEMBlobDimension_ alpha = inputs[2]->dim();
  // The exact count fits, a larger one only where takes_more_channels() permits it.
  const auto has = [this](int found, int wanted) {
    return found == wanted || (found > wanted && takes_more_channels());
  };
  // Each refusal has a single %d, which found fills. The loop stops at the first check that fails,
  // so inputs with several misfits yield one message.
  const struct {
    bool fits;
    const char* refusal;
    int found;
  } checks[] = {
      {front.c >= kColours, "input 0(Foreground) must more than 3 channel get %d", front.c},
      {has(back.c, kColours), "input 1(Background) must has 3 channel get %d", back.c},
      {has(alpha.c, 1), "input 2(Alpha) must has 1 channel get %d", alpha.c},
      {front.n == 1, "input 0(Foreground) batch must be 1 get %d", front.n},
      {back.n == 1, "input 1(Background) batch must be 1 get %d", back.n},
      {alpha.n == 1, "input 2(Alpha) batch must be 1 get %d", alpha.n},
      {back.h >= front.h, "input 1(Background) is too low, height:%d", back.h},
      {back.w >= front.w, "input 1(Background) is too narrow, width:%d", back.w},
      {alpha.h >= front.h, "input 2(Alpha) is too low, height:%d", alpha.h},
      {alpha.w >= front.w, "input 2(Alpha) is too narrow, width:%d", alpha.w},
  };
  for (const auto& check : checks) {
    if (check.fits) continue;
    ZEM_LOG_AT(kLogError, log_place(), check.refusal, check.found);
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

void ZEMImgFusion::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  for (int ch = 0; ch < out.c; ++ch) {
    // A larger background or mask isn't scaled; its top left part is used.
    for (int y = 0; y < out.h; ++y) {
      // Alpha 255 gives the foreground and 0 the background. With alpha 51, part is 0.2, and front
      // 200 over back 100 gives 120.
      MapRows(
          out.row(0, ch, y), out.w,
          [](float front, float back, float alpha) {
            const float part = alpha / 255;
            return (1 - part) * back + front * part;
          },
          in[0].row(0, ch, y), in[1].row(0, ch, y), in[2].row(0, 0, y));
    }
  }
}

}  // namespace zem
