/*
 * Reads slopes stored as int8 codes and divides them by the single weight scale, so that 32 at
 * scale 64 becomes 0.5. If use_int8bin_ is unset, ZEMPReLU reads them.
 */
#include "zem/layers/quant/zemprelu_int8.h"

#include "layers/quant/codes.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPReLUINT8";

}  // namespace

LogPlace ZEMPReLUINT8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMPReLUINT8::LoadBin(std::istream& weights) {
  if (!use_int8bin_) return ZEMPReLU::LoadBin(weights);
  LargeVector<int8_t> codes;
  ZEMErrorCode_ code = RequireTable(HasScales(weight_scale_, 1), *this, kTag);
  if (code == ZEM_OK) code = ReadWeights(weights, num_slope_, 0, codes, kTag);
  if (code == ZEM_OK) slope_data_ = DividedBy(codes, weight_scale_[0]);
  return code;
}

}  // namespace zem
