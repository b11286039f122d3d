#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "core/strided_copy.h"
#include "zem/core/zembuff_cpu.h"

namespace zem {

// Strides over batch, group, row, pixel and lane, for groups of `lanes` channels. Planes are seen
// as groups whose lanes lie a plane apart.
struct GroupStrides {
  int64_t of[5];

  GroupStrides(const ZEMBuffLayout& layout, int64_t lanes)
      : of{layout.batch, layout.group, layout.row, layout.pixel, 1} {
    if (layout.lanes > 1) return;
    of[1] = lanes * layout.group;
    of[4] = layout.group;
  }
};

// Makes every channel from dim.c on 0, in dim.h rows: the spare lanes of the last group, and groups
// behind it.
template <typename T>
void ClearSpareChannels(const ZEMBlobDimension_& dim, T* data, const ZEMBuffLayout& layout) {
  if (layout.group == 0) return;
  const int64_t used_lanes = dim.c % layout.lanes;
  const int64_t used_groups = dim.c / layout.lanes + (used_lanes > 0);
  const T zero{};
  if (used_lanes > 0) {
    StridedCopy({1, dim.n, dim.h, layout.lanes - used_lanes, dim.w},
                data + layout.Offset(0, dim.c, 0, 0),
                {0, layout.batch, layout.row, 1, layout.pixel}, &zero, {0, 0, 0, 0, 0});
  }
  for (int64_t b = 0; b < dim.n; ++b) {
    for (int64_t at = used_groups * layout.group; at < layout.batch; at += layout.group) {
      std::fill_n(data + b * layout.batch + at, dim.h * layout.row, zero);
    }
  }
}

// Copies the first dim.c channels of every pixel from one layout to another; further ones that the
// destination has become 0. One of the two must be planes, or both have groups of one size or
// room for all the channels in one group.
template <typename To, typename From, typename Convert = std::nullptr_t>
void CopyChannels(const ZEMBlobDimension_& dim, To* to, const ZEMBuffLayout& to_layout,
                  const From* from, const ZEMBuffLayout& from_layout, Convert convert = nullptr) {
  const int64_t c = dim.c;
  const int64_t lanes =
      std::max({int64_t{1}, std::min(to_layout.lanes, c), std::min(from_layout.lanes, c)});
  const GroupStrides to_strides(to_layout, lanes);
  const GroupStrides from_strides(from_layout, lanes);

  const auto copy_groups = [&](int64_t first, int64_t count, int64_t used_lanes) {
    int64_t extents[5] = {dim.n, count, dim.h, dim.w, used_lanes};
    GroupStrides out = to_strides;
    GroupStrides in = from_strides;
    // A few channels are too short a run: then the innermost loop goes along the row.
    const bool whole_pixels = used_lanes == to_layout.pixel && used_lanes == from_layout.pixel;
    const bool side_by_side = out.of[4] == 1 && in.of[4] == 1;
    if (used_lanes > 1 && !(side_by_side && (whole_pixels || used_lanes >= 16))) {
      for (int64_t* axes : {extents, out.of, in.of}) {
        std::swap(axes[1], axes[2]);
        std::swap(axes[3], axes[4]);
      }
    }
    StridedCopy(extents, to + first * to_strides.of[1], out.of, from + first * from_strides.of[1],
                in.of, convert);
  };
  copy_groups(0, c / lanes, lanes);
  copy_groups(c / lanes, 1, c % lanes);
  ClearSpareChannels(dim, to, to_layout);
}

}  // namespace zem
