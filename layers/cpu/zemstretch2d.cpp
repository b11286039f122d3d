/*
 * Takes the magnification of a keyed net as stride_w_, and reports failure for a text net once its
 * two tokens are read.
 */
#include "zem/layers/cpu/zemstretch2d.h"

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMStretch2d";

}  // namespace

ZEMErrorCode_ ZEMStretch2d::ReadParams(ParamReader& reader) {
  if (reader.is_text()) {
    reader.ExpectTokens(2, kTag).Fail();  // whatever they say
    return reader.code();
  }
  return reader.Int("magnification", stride_w_, 1).code();
}

LogPlace ZEMStretch2d::log_place() const { return kTag; }

}  // namespace zem
