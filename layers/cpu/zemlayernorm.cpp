/*
 * Normalizes over a row, a plane or the whole picture, as norm_axis_ says, with an optional
 * learned weight and bias. These tables need an entry for each element of a set, where
 * ZEMInstanceNorm counts by channel.
 */
#include "zem/layers/cpu/zemlayernorm.h"

#include <json/value.h>

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLayerNorm";

}  // namespace

ZEMErrorCode_ ZEMLayerNorm::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  // The key has no default, as it decides whether LoadBin reads anything.
  if (!reader.Has("elementwise_affine")) return ZEM_PARAM_FAILED;
  elementwise_affine_ = reader.json()["elementwise_affine"].asBool();
  reader.Int("param_length", param_length_, 0).Int("norm_axis", norm_axis_);
  return ZEMNormLayer::ReadParams(reader);
}

ZEMErrorCode_ ZEMLayerNorm::LoadBin(std::istream& weights) {
  if (!elementwise_affine_) return ZEM_OK;
  const ZEMErrorCode_ code = ReadWeights(weights, param_length_, 0, weight_, log_place());
  return code != ZEM_OK ? code : ReadWeights(weights, param_length_, 0, bias_, log_place());
}

LogPlace ZEMLayerNorm::log_place() const { return kTag; }

ZEMErrorCode_ ZEMLayerNorm::CheckInput(const ZEMBlobDimension_& dim) const {
  if (norm_axis_ < kPicture || norm_axis_ > kRow) return ZEM_NOT_SUPPORTED;
  if (!elementwise_affine_) return ZEM_OK;
  const bool loaded = weight_ && bias_;
  // With 4 channels of 8 rows by 16 values, the whole picture needs 512 entries, a plane 128 and a
  // row 16.
  return loaded && RowsPerSet(dim) * dim.w <= param_length_ ? ZEM_OK : ZEM_FAILED;
}

int64_t ZEMLayerNorm::RowsPerSet(const ZEMBlobDimension_& dim) const {
  if (norm_axis_ == kRow) return 1;
  // What is neither a row nor a plane counts as the whole picture; CheckInput refuses axes out of
  // range before it asks.
  return norm_axis_ == kPlane ? dim.h : int64_t{dim.c} * dim.h;
}

ZEMNormLayer::Learned ZEMLayerNorm::learned() const {
  return elementwise_affine_ ? Learned{weight_.get(), bias_.get(), true} : Learned{};
}

}  // namespace zem
