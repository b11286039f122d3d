#pragma once

#include <algorithm>
#include <vector>

#include "layers/avx/kernels/sampling.h"

namespace zem {

// Where the output's rows and columns lie between those of the input, for the bilinear kernels.
struct BilinearTables {
  // place_of(index, input size, output size) answers a ZEMBilinearUpsample::Place.
  template <typename PlaceOf>
  void Make(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const PlaceOf& place_of) {
    const int last_start = static_cast<int>(std::max<int64_t>(in.row_stride - 16, 0));
    columns.resize((out.w + int64_t{7}) / 8);
    int64_t x = 0;
    for (BilinearColumns& eight : columns) {
      for (int lane = 0; lane < 8; ++lane, ++x) {
        const auto place = place_of(std::min<int64_t>(x, out.w - 1), in.w, out.w);
        if (lane == 0) eight.start = std::min(place.first, last_start);
        eight.first[lane] = place.first - eight.start;
        eight.second[lane] = place.second - eight.start;
        eight.part[lane] = place.part;
      }
    }
    rows.resize(out.h);
    for (int y = 0; y < out.h; ++y) {
      const auto place = place_of(y, in.h, out.h);
      rows[y] = {place.first, place.second, place.part};
    }
  }

  std::vector<BilinearColumns> columns;
  std::vector<BilinearRow> rows;
};

}  // namespace zem
