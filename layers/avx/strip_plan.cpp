/*
 * Decides how many output rows a convolution computes at a time and where each tap finds its
 * input. Without borders and strides the input is read where it lies; otherwise it is packed into
 * scratch memory, with a separate run for each remainder of row and column by the strides.
 * ReadInPlace or PackStrips must come before FindPlaces, which builds the offsets from their run,
 * pitch and plane.
 */
#include "layers/avx/strip_plan.h"

#include <algorithm>

#include "layers/avx/conv_state.h"

namespace zem {
namespace {

constexpr int64_t kStripFloats = 128 * 1024;  // half of a 1 MB cache

}  // namespace

StripPlan::StripPlan(const ConvJob& job, bool narrow, int most, TapPlaces& taps) {
  layout.taps = job.in.c / job.group * job.kernel_h * job.kernel_w;
  const bool bordered = job.pad_x > 0 || job.pad_y > 0 ||
                        job.out.w + (job.kernel_w - 1) * job.dilate_x > job.in.w ||
                        job.out.h + (job.kernel_h - 1) * job.dilate_y > job.in.h;
  layout.in_place = !bordered && job.stride_w == 1 && job.stride_h == 1;
  if (layout.in_place)
    ReadInPlace(job, narrow, most);
  else
    PackStrips(job, narrow, most);
  // The offsets depend on nothing but these values, so they are kept while all are equal. New
  // TapPlaces hold no offsets and fail the comparison of sizes.
  if (taps.geometry != job || taps.run != layout.run || taps.pitch != layout.pitch ||
      taps.plane != layout.plane || std::ssize(taps.places) != layout.taps) {
    taps = {job, layout.run, layout.pitch, layout.plane, std::vector<int64_t>(layout.taps)};
    FindPlaces(job, taps.places.data());
  }
  layout.places = taps.places.data();
}

StripPlan::StripPlan(const ConvJob& job, int most, int64_t* places) {
  layout.taps = job.in.c / job.group * job.kernel_h * job.kernel_w;
  PackStrips(job, false, most);
  FindPlaces(job, places);
}

void StripPlan::ReadInPlace(const ConvJob& job, bool narrow, int most) {
  const int64_t row = job.in.c / job.group * job.in.row_stride;
  // With 64 channels and a row stride of 128 a row takes 8192 floats, and a quarter of
  // kStripFloats holds 4 of them.
  rows = static_cast<int>(std::clamp<int64_t>(kStripFloats / 4 / row, 1, most));
  scratch = 0;
  layout.flat = !narrow && job.in.row_stride == job.out.row_stride;
  layout.pitch = job.in.row_stride;
  layout.plane = job.in.plane_stride;
  layout.run = 0;
}

void StripPlan::PackStrips(const ConvJob& job, bool narrow, int most) {
  const int64_t inputs = job.in.c / job.group, phases = job.stride_w * RowsRead(job);
  const int64_t width = job.out.w + (job.kernel_w - 1) * job.dilate_x / job.stride_w;
  const int64_t extra = (job.kernel_h - 1) * job.dilate_y / job.stride_h + 1;
  layout.flat = !narrow && width <= job.out.row_stride;
  layout.pitch = layout.flat ? job.out.row_stride : RoundUp(width, 8);
  // 64 inputs, a pitch of 104 and 1 phase take 6656 floats a row: 19 rows fit, and less 3 extra
  // ones 16 are left. With many inputs this falls below 0, and the clamp still gives one row.
  const int64_t fitting = kStripFloats / (inputs * layout.pitch * phases) - extra;
  rows = static_cast<int>(std::clamp<int64_t>(fitting, 1, most));
  layout.run = (rows + extra) * layout.pitch + 32;  // kernels write and read past the last row
  layout.plane = RoundUp(layout.run * phases, 16) + 16;
  scratch = inputs * layout.plane + 256;
}

void StripPlan::FindPlaces(const ConvJob& job, int64_t* place) {
  layout.places = place;
  for (int y = 0; y < job.kernel_h; ++y) {
    for (int x = 0; x < job.kernel_w; ++x) {
      const int64_t dy = y * job.dilate_y, dx = x * job.dilate_x;
      // With strides of 2 and no dilation, the tap at y = 1, x = 2 lies in run 1 * 2 + 0 = 2, at
      // row 0, column 1. Strides of 1 leave only run 0.
      const int64_t run = dy % job.stride_h * job.stride_w + dx % job.stride_w;
      *place++ = run * layout.run + dy / job.stride_h * layout.pitch + dx / job.stride_w;
    }
  }
  // Dividing for each channel would take its time.
  const int elements = job.kernel_h * job.kernel_w;
  for (int64_t c = 1; c < job.in.c / job.group; ++c) {
    for (int i = 0; i < elements; ++i) *place++ = layout.places[i] + c * layout.plane;
  }
}

}  // namespace zem
