#pragma once

#include <memory>

#include "zem/engine/zemengine.h"

namespace zem {

class ZEMDataReport;
class ZEMLowLightOper;

// Brightens the luma of dark frames in place.
class ZEM_API ZEMLowLightEngine : public ZEMEngine {
 public:
  // `frame` is {1, 1, height, width}. The settings change nothing.
  ZEMLowLightEngine(ZEMContextInterface* ctx, const ZEMBlobDimension_* frame, int setting_a,
                    int setting_b, ZEMRunningMode_ running_mode);
  ZEMLowLightEngine(const ZEMLowLightEngine&) = delete;
  ZEMLowLightEngine& operator=(const ZEMLowLightEngine&) = delete;

  ~ZEMLowLightEngine() override;
  ZEMErrorCode_ DoProcessInplace(void** frames) override;  // does nothing
  ZEMErrorCode_ DoProcess(void** inputs, void** outputs) override;
  ZEMErrorCode_ GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ Config(const char* layer_name, const char* content) override;

  ZEMErrorCode_ Init();

  int width() const { return frame_.w; }
  int height() const { return frame_.h; }
  ZEMRunningMode_ running_mode() const { return running_mode_; }  // as the host gave it

 private:
  ZEMErrorCode_ InitOperator();

  ZEMBlobDimension_ frame_;
  ZEMRunningMode_ running_mode_;
  std::shared_ptr<ZEMLowLightOper> oper_;
  std::shared_ptr<ZEMDataReport> report_;
};

}  // namespace zem
