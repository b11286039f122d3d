/*
 * Reads the softmax options and leaves the computation to SoftmaxChannels, lending it a scratch
 * row.
 */
#include "zem/layers/cpu/zemsoftmax.h"

#include <json/value.h>

#include "layers/cpu/softmax_channels.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSoftmax";

}  // namespace

ZEMErrorCode_ ZEMSoftmax::ReadParams(ParamReader& reader) {
  // A text line has three numbers that say nothing here.
  if (reader.is_text()) return reader.ExpectTokens(3).code();
  // A missing key reads as null, which asBool turns into false.
  approximate_ = reader.json()["approximate"].asBool();
  return reader.OptionalText("platform", platform_).code();
}

LogPlace ZEMSoftmax::log_place() const { return kTag; }

void ZEMSoftmax::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  // The width can change between calls, so the scratch row is fitted each time.
  row_.resize(out.w);
  SoftmaxChannels(in, out, row_.data());
}

}  // namespace zem
