#define ZEM_LOG_FILE "zemenginecomplex"

#include "zem/engine/zemlowlightenginecomplex.h"

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEngineComplex";

}  // namespace

ZEMLowlightEngineComplex::ZEMLowlightEngineComplex(ZEMContextInterface* ctx, int width, int height,
                                                   int setting_a, int setting_b,
                                                   ZEMRunningMode_ mode)
    : ZEMEngineComplex(ctx, false),
      width_(width),
      height_(height),
      setting_a_(setting_a),
      setting_b_(setting_b),
      mode_(mode) {}

ZEMErrorCode_ ZEMLowlightEngineComplex::CreateEngine(ZEMContextInterface* ctx, bool direct,
                                                     ZEMEngine** out) {
  if (!direct) return ZEM_NO_ENGINE_PARAM;
  if (!ctx) {
    ZEM_LOG(kLogError, kTag, "cannot create with the null ctx");
    return ZEM_FAILED;
  }
  const ZEMErrorCode_ code =
      CreateZEMLowlightEngine(ctx, width_, height_, setting_a_, setting_b_, mode_, out);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "create low light engine failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMLowlightEngineComplex::WarmUpLooperEngine() { return ZEM_OK; }

}  // namespace zem
