#pragma once

#include <vector>

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

struct RealFftPlan;

// The spectra of a signal, which is the first row of each batch item: one channel for each frame,
// whose first row has the level of every frequency. Loud ones are compressed.
class ZEM_API ZEMSpectrogram : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  // Compute, with this way from a frame's spectrum of `count` floats to its padded row of levels.
  using LevelsOf = void (*)(const float* spectrum, int count, float* levels);
  void ComputeFrames(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, LevelsOf levels_of);

  int nperseg_ = 0;   // samples of a frame
  int noverlap_ = 0;  // from one frame's first sample to the next one's
  std::vector<float> window_;
  // A plan has room for one transform at a time, so a copy of the layer has none until its own
  // SyncParamToDev.
  struct OwnPlan : std::shared_ptr<RealFftPlan> {
    OwnPlan() = default;
    OwnPlan(const OwnPlan&) : OwnPlan() {}
    OwnPlan& operator=(const OwnPlan&) {
      reset();
      return *this;
    }
  };
  OwnPlan plan_;
  std::vector<float> frame_;  // under the window
  std::vector<float> spectrum_;
};

}  // namespace zem
