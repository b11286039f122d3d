// Video denoising on a complex engine, which has a looper and a direct side. The constructor keeps
// the frame size, the level and one running mode per side. CreateEngine builds the side it is
// asked for from these, and WarmUpLooperEngine sends a blank frame through the looper engine,
// which must exist by then.
#define ZEM_LOG_FILE "zemenginecomplex"

#include "zem/engine/zemvideodenoiseenginecomplex.h"

#include <new>

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEngineComplex";

}  // namespace

ZEMVideoDenoiseEngineComplex::ZEMVideoDenoiseEngineComplex(ZEMContextInterface* ctx, int width,
                                                           int height, int level,
                                                           ZEMRunningMode_ looper_mode,
                                                           ZEMRunningMode_ direct_mode, bool use_v2,
                                                           bool synchronous, int sides)
    : ZEMEngineComplex(ctx, synchronous),
      width_(width),
      height_(height),
      level_(level),
      looper_mode_(looper_mode),
      direct_mode_(direct_mode),
      use_v2_(use_v2),
      sides_(sides) {}

ZEMErrorCode_ ZEMVideoDenoiseEngineComplex::CreateEngine(ZEMContextInterface* ctx, bool direct,
                                                         ZEMEngine** out) {
  if (!ctx) {
    ZEM_LOG(kLogError, kTag, "cannot create with the null ctx");
    return ZEM_FAILED;
  }
  // With kLooperOnly a request for the direct side fails here and one for the looper side goes on;
  // kDirectOnly is the reverse.
  if (sides_ != kBoth && sides_ != (direct ? kDirectOnly : kLooperOnly)) return ZEM_FAILED;
  return CreateZEMVideoDenoiseEngine(ctx, width_, height_, level_,
                                     direct ? direct_mode_ : looper_mode_, out, use_v2_);
}

ZEMErrorCode_ ZEMVideoDenoiseEngineComplex::WarmUpLooperEngine() {
  // The 64-bit 3 comes first so that the product can't overflow int: 30000 x 30000 needs
  // 2,700,000,000 bytes.
  const uint64_t bytes = uint64_t{3} * width_ * height_;
  // The empty parentheses zero the frame, and nothrow turns a failed allocation into the null
  // tested below.
  const std::unique_ptr<char[]> frame(new (std::nothrow) char[bytes]());
  if (!frame) {
    ZEM_LOG(kLogError, kTag, "try to alloc %llu bytes failed",
            static_cast<unsigned long long>(bytes));
    return ZEM_ALLOC_FAILED;
  }
  void* buffers[] = {frame.get()};
  return looper_engine().DoProcessInplace(buffers);
}

}  // namespace zem
