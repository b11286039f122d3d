/*
 * Normalizes over groups of channels. It builds on ZEMInstanceNorm and differs in how many rows
 * form one set.
 */
#include "zem/layers/cpu/zemgroupnorm.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMGroupNorm";

}  // namespace

ZEMErrorCode_ ZEMGroupNorm::ReadParams(ParamReader& reader) {
  if (!reader.is_text()) {
    // Set, not read: outside the text form, gamma and beta are both required.
    has_gamma_ = has_beta_ = true;
    reader.Int("output_channel_cnt", output_channel_cnt_, 0).Int("group", group_, 1);
  }
  return ZEMNormLayer::ReadParams(reader);
}

LogPlace ZEMGroupNorm::log_place() const { return kTag; }

ZEMErrorCode_ ZEMGroupNorm::CheckInput(const ZEMBlobDimension_& dim) const {
  const int channels = channels_per_group(dim.c);
  // The test for less than 1 comes first, as a remainder by 0 is undefined.
  if (channels < 1 || dim.c % channels != 0) return ZEM_FAILED;
  return ZEMInstanceNorm::CheckInput(dim);
}

int64_t ZEMGroupNorm::RowsPerSet(const ZEMBlobDimension_& dim) const {
  return int64_t{channels_per_group(dim.c)} * dim.h;
}

}  // namespace zem
