#pragma once

#include <cstdint>
#include <memory>

#include "zem/effects/zemdetectlowlight.h"
#include "zem/effects/zemlowlight.h"

namespace zem {

class ZEMContextInterface;
class ZEMRTResource;

// Brightens the frames of one size. The arrays are those of ZEMLowlightEngineDoProcess.
class ZEM_API ZEMLowLightImpl {
 public:
  virtual ~ZEMLowLightImpl() = default;
  // This form doesn't heed the strength.
  virtual ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, void** inputs,
                                void** outputs, float strength);

  ZEMErrorCode_ Init(std::shared_ptr<ZEMRTResource> resource, const ZEMBlobDimension_* frame);

 protected:
  std::shared_ptr<ZEMLowLight> enhancer_;
  int width_ = 0;
  int height_ = 0;
  // With an interval the detector looks at every so many frames, and only dark video is enhanced.
  // No function of the library sets these.
  int detection_interval_ = 0;
  unsigned threshold_ = 0;

 private:
  bool IsDark(const uint8_t* luma);

  ZEMDetectLowLight detector_;
  bool low_light_ = false;
  int frames_since_detection_ = 0;
  uint64_t last_log_time_ = 0;
};

// Owns the implementation of one back-end. Other back-ends replace CreateImpl.
class ZEM_API ZEMLowLightOper {
 public:
  virtual ~ZEMLowLightOper() = default;
  virtual std::shared_ptr<ZEMLowLightImpl> CreateImpl();

  // 18 on a context without a run-time resource.
  ZEMErrorCode_ Init(ZEMContextInterface* ctx, const ZEMBlobDimension_* frame);
  ZEMErrorCode_ Process(std::shared_ptr<ZEMRTResource> resource, void** inputs, void** outputs,
                        float strength);

 private:
  std::shared_ptr<ZEMLowLightImpl> impl_;
};

}  // namespace zem
