/*
 * Builds a chain of a convolution, an activation and a second convolution. The activation's name
 * in the parameters decides which helper is created, so ReadParams has to know it before it adds
 * layers.
 */
#include "zem/layers/cpu/zemseparableconv.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSeparableConv";

}  // namespace

LogPlace ZEMSeparableConv::log_place() const { return kTag; }

ZEMErrorCode_ ZEMSeparableConv::ReadParams(ParamReader& reader) {
  reader.ExpectJson(kTag).Text("activation_type", activation_type_);
  if (reader.code() != ZEM_OK) return reader.code();
  CreateHelperConv(dwconv_);
  Add({dwconv_, "_dwconv", "load dwconv param failed", "Convolution", "forward conv failed"});
  if (activation_type_ == "PReLU") {
    CreateHelperPReLU(prelu_);
    Add({prelu_, "_prelu", "load relu param failed", "PReLU", "forward prelu failed"});
  } else if (activation_type_ == "Clip") {
    CreateHelperClip(clip_);
    Add({clip_, "_clip", "load clip param failed", "Clip", "forward clip failed"});
  } else {
    // A chain without its activation would compute something else, so other names end the reading
    // here, before the second convolution is added.
    ZEM_LOG(kLogError, kTag, "Do not support %s activation for now", activation_type_.c_str());
    return ZEM_NOT_SUPPORTED;
  }
  CreateHelperConv(ptconv_);
  // Both convolutions have the same type; params tells the second one's parameters from the first
  // one's.
  Add({.layer = ptconv_,
       .suffix = "_ptconv",
       .load_failed = "load ptconv param failed",
       .type = "Convolution",
       .forward_failed = "forward conv failed",
       .params = InnerParams::SecondConvolution()});
  return ZEM_OK;
}

}  // namespace zem
