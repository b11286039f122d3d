/*
 * Mixes recent frames into one output, with weights from the second input. The layer keeps state:
 * each Compute adds its frame to a ring before mixing, so the order of the calls matters, and
 * ClearCalcCache empties the ring.
 */
#include "zem/layers/cpu/zemframesmooth.h"

#include "layers/cpu/effect_planes.h"
#include "net/param_reader.h"

namespace zem {

LogPlace ZEMFrameSmooth::log_place() const { return "zem.ZEMFrameSmooth"; }

ZEMErrorCode_ ZEMFrameSmooth::ReadParams(ParamReader& reader) {
  if (!reader.is_text()) return reader.Int("frame_len", frame_len_, 1).code();
  float length = 0;
  reader.ExpectTokens(2).Float("frame_len", length);
  // Written so that NaN fails too. The upper bound of 2^31 keeps the cast to int defined; 4.7
  // becomes 4.
  if (reader.code() != ZEM_OK || !(length >= 1 && length < 0x1p31f)) return ZEM_PARAM_FAILED;
  frame_len_ = static_cast<int>(length);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMFrameSmooth::ClearCalcCache() {
  ring_.Clear();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMFrameSmooth::CheckInputs(const Tensors& inputs) const {
  if (frame_len_ < 1) return ZEM_FAILED;  // never loaded
  const ZEMErrorCode_ code = CheckChannels(*inputs[0], 1);
  if (code != ZEM_OK) return code;
  if (const int batch = inputs[0]->dim().n; batch != 1) {
    ZEM_LOG_AT(kLogError, log_place(), "input batch must be 1 get %d", batch);
    return ZEM_NOT_SUPPORTED;
  }
  const ZEMBlobDimension_ weights = inputs[1]->dim();
  // An empty blob counts as 0 weights, whatever its width. More weights than frame_len_ are
  // accepted.
  const int found = weights.n > 0 && weights.c > 0 && weights.h > 0 ? weights.w : 0;
  if (found < frame_len_) {
    ZEM_LOG_AT(kLogError, log_place(), "input[1] must has %d weights get %d", frame_len_, found);
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

const FrameRing& ZEMFrameSmooth::Remember(const ZEMBuffFp32Proxy& frame) {
  // Fit comes first, so that the ring suits this length and frame size before the frame goes in.
  ring_.Fit(frame_len_, frame.h, frame.w);
  ring_.Add(frame);
  return ring_;
}

void ZEMFrameSmooth::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  MixFrames(Remember(in[0]), in[1].data, out, {0, out.h});
}

}  // namespace zem
