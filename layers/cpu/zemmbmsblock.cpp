/*
 * Builds a composite layer out of five inner layers: two branches of convolution and PReLU, and a
 * Concat that joins them. ReadParams creates the helpers first and then adds them in the order in
 * which the others refer to them.
 */
#include "zem/layers/cpu/zemmbmsblock.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMMBMSBlock";

}  // namespace

LogPlace ZEMMBMSBlock::log_place() const { return kTag; }

ZEMErrorCode_ ZEMMBMSBlock::ReadParams(ParamReader& reader) {
  if (reader.ExpectJson(kTag).code() != ZEM_OK) return reader.code();
  CreateHelperConv(dwconv3_3_);
  CreateHelperPReLU(prelu3_3_);
  CreateHelperConv(dwconv5_5_);
  CreateHelperPReLU(prelu5_5_);
  CreateHelperConcat(concat_);
  Add({dwconv3_3_, "_dwconv3_3", "load _dwconv3_3 param failed", "Convolution"});
  Add({prelu3_3_, "_prelu3_3", "load _prelu3_3 param failed", "PReLU"});
  // Without this from, the layer would not start at the composite's own input, and the branches
  // would not be parallel.
  Add({.layer = dwconv5_5_,
       .suffix = "_dwconv5_5",
       .load_failed = "load _dwconv5_5 param failed",
       .type = "Convolution",
       .params = InnerParams::SecondConvolution(),
       .from = {InnerLayer::CompositeInput(0)}});
  Add({.layer = prelu5_5_,
       .suffix = "_prelu5_5",
       .load_failed = "load _prelu5_5 param failed",
       .type = "PReLU",
       .params = InnerParams{"M_", {"num_slope"}}});
  // The numbers in from count the Add calls from 0, so 1 and 3 are the two PReLU layers. An Add
  // put in between shifts them.
  Add({.layer = concat_,
       .suffix = "_concat",
       .load_failed = "load _concat param failed",
       .type = "Concat",
       .params = InnerParams{"concat_"},
       .from = {1, 3}});
  return ZEM_OK;
}

}  // namespace zem
