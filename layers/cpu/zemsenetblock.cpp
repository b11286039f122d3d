/*
 * Builds a chain of inner layers that pools the input, sends the result through two linear layers
 * with a ReLU between, and combines the HSigmoid of that with the original input. The order of the
 * Add calls is the order of the chain.
 */
#include "zem/layers/cpu/zemsenetblock.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSENetBlock";

}  // namespace

LogPlace ZEMSENetBlock::log_place() const { return kTag; }

ZEMErrorCode_ ZEMSENetBlock::ReadParams(ParamReader& reader) {
  if (reader.ExpectJson(kTag).code() != ZEM_OK) return reader.code();
  CreateHelperPooling(global_pool_);
  CreateHelperPermute(permute_);
  CreateHelperLinear(in_linear_);
  CreateHelperReLU(relu_);
  CreateHelperLinear(out_linear_);
  CreateHelperHSigmoid(hsigmoid_);
  CreateHelperEltwise(eltwise_);
  // One permute layer serves twice, before the first linear layer and after the second.
  const InnerLayer permute = {permute_, "_permute", "load permute param failed", "Permute"};
  Add({global_pool_, "_gbpooling", "load gbpooling param failed", "Pooling",
       "forward gbpooling failed"});
  Add(permute);
  Add({in_linear_, "_in_linear", "load in_linear param failed", "Linear"});
  Add({relu_, "_relu", "load relu param failed", "ReLU"});
  Add({.layer = out_linear_,
       .suffix = "_out_linear",
       .load_failed = "load out_linear param failed",
       .type = "Linear",
       .params = InnerParams::Sizes("M_")});
  Add(permute);
  Add({hsigmoid_, "_hsigmoid", "load hsigmoid param failed", "HSigmoid"});
  // Counting from 0, entry 6 is the HSigmoid layer. Adding or removing a layer ahead of it means
  // changing this number.
  Add({.layer = eltwise_,
       .suffix = "_eltwise",
       .load_failed = "load eltwise param failed",
       .type = "Eltwise",
       .from = {InnerLayer::CompositeInput(0), 6}});
  return ZEM_OK;
}

}  // namespace zem
