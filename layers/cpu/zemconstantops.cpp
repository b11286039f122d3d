#include "zem/layers/cpu/zemconstantops.h"

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConstantOps";

}  // namespace

ZEMErrorCode_ ZEMConstantOps::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  int operation = 0;  // all of them add
  return reader.Int("op_type", operation).Int("data_length", data_length_, 0).code();
}

ZEMErrorCode_ ZEMConstantOps::LoadBin(std::istream& weights) {
  return ReadWeights(weights, data_length_, 0, data_, kTag);
}

LogPlace ZEMConstantOps::log_place() const { return kTag; }

ZEMErrorCode_ ZEMConstantOps::CheckInput(const ZEMBlobDimension_& dim) const {
  return data_ && int64_t(dim.c) * dim.h * dim.w <= data_length_ ? ZEM_OK : ZEM_FAILED;
}

void ZEMConstantOps::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  for (int b = 0; b < out.n; ++b) {
    const float* constant = data_.get();
    for (int ch = 0; ch < out.c; ++ch) {
      for (int y = 0; y < out.h; ++y, constant += out.w) {
        MapRows(
            out.row(b, ch, y), out.w, [](float c, float x) { return c + x; }, constant,
            in.row(b, ch, y));
      }
    }
  }
}

}  // namespace zem
