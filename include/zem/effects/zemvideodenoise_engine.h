/*
 * Ties one video's size, level and running mode to a denoising operator and a usage report, both
 * held for the engine's life.
 */
#pragma once

#include <memory>

#include "zem/engine/zemengine.h"

namespace zem {

class ZEMDataReport;
class ZEMVideoDenoiseOper;

// Takes noise out of the luma of one video, frame by frame and in place.
class ZEM_API ZEMVideoDenoiseEngine : public ZEMEngine {
 public:
  ZEMVideoDenoiseEngine(ZEMContextInterface* ctx, int width, int height, int level,
                        ZEMRunningMode_ running_mode, bool use_v2);
  // A copy would share oper_, whose pixel estimates follow a single video, and report_, which
  // points back at one engine.
  ZEMVideoDenoiseEngine(const ZEMVideoDenoiseEngine&) = delete;
  ZEMVideoDenoiseEngine& operator=(const ZEMVideoDenoiseEngine&) = delete;

  ~ZEMVideoDenoiseEngine() override;
  ZEMErrorCode_ DoProcessInplace(void** frames) override;
  ZEMErrorCode_ DoProcess(void** inputs, void** outputs) override;
  ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) override;
  // Estimates carry over from frame to frame, so call this before feeding another video of the
  // same size.
  ZEMErrorCode_ ClearCalcCache() override;

  ZEMErrorCode_ Init();

  int width() const { return width_; }
  int height() const { return height_; }
  ZEMRunningMode_ running_mode() const { return running_mode_; }  // as the host gave it

 private:
  ZEMErrorCode_ InitOperator();
  // The mode is an argument because running_mode_ stays as the host gave it, so the two may
  // differ.
  std::shared_ptr<ZEMVideoDenoiseOper> ChooseOperator(ZEMRunningMode_ mode) const;

  int width_;
  int height_;
  int level_;
  ZEMRunningMode_ running_mode_;
  bool use_v2_;
  std::shared_ptr<ZEMVideoDenoiseOper> oper_;
  std::shared_ptr<ZEMDataReport> report_;
};

}  // namespace zem
