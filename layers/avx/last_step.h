#pragma once

#include <memory>
#include <span>

#include "layers/avx/kernels/last_step.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

class ZEMLayer;
class ZEMRTResource;
struct Merging;

// Adds a layer's formula, with the numbers that it has now, to a step for `channels` channels.
// False, and nothing is changed, where the step has no room for it, the layer isn't a Scale,
// TorchBn, ReLU, PReLU or Clip, or its numbers don't fit: then it runs, or refuses, by itself. The
// caller must know that the layer's class computes that formula.
bool AddToLastStep(const ZEMLayer& layer, int channels, LastStep& step);

// The same for layers in their order, up to the first that isn't one of mode 2's own or can't be
// added. Answers how many were.
int TakeIntoLastStep(std::span<ZEMLayer* const> layers, int channels, LastStep& step);

// The same for what a layer is offered, sums too. Sets `merging.taken`, and where a sum was taken,
// `out` becomes the sum's output.
void TakeIntoLastStep(const std::shared_ptr<ZEMRTResource>& rt, Merging& merging,
                      ZEMBuffFp32Proxy& out, LastStep& step);

// The formula of a layer without numbers for each channel, such as a Clip.
LastStep LastStepOf(const ZEMLayer& layer);

}  // namespace zem
