/*
 * Folds the layers that follow another into one LastStep, so that their formulas are computed with
 * its output. AddToLastStep finds a layer's class and hands it to the matching Add, which copies
 * single numbers and keeps bare pointers to arrays, so those arrays must outlive the step. The
 * version for a span stops at the first layer that can't join; the one for a Merging can go on
 * across a sum. What the step already holds decides what may still join: nothing follows an
 * activation but a sum.
 */
#include "layers/avx/last_step.h"

#include <cmath>
#include <typeinfo>

#include "zem/core/zemtensor.h"
#include "zem/layers/avx/zemclip_avx.h"
#include "zem/layers/avx/zemeltwise_avx.h"
#include "zem/layers/avx/zemprelu_avx.h"
#include "zem/layers/avx/zemrelu_avx.h"
#include "zem/layers/avx/zemscale_avx.h"
#include "zem/layers/avx/zemtorchbn_avx.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {
namespace {

bool AddBounds(float low, float high, LastStep& step) {
  step.activation = LastStep::kBounds;
  step.low = low;
  step.high = high;
  return true;
}

bool AddSlope(float slope, LastStep& step) {
  step.activation = LastStep::kSlope;
  step.slope = slope;
  return true;
}

// All checks come before the step is changed. A layer that has a bias but not yet its numbers is
// refused, and so is a scale behind a sum, when `summands` is already set.
bool Add(const ZEMScale& scale, int channels, LastStep& step) {
  const float* addends = scale.has_bias() ? scale.bias().get() : nullptr;
  const bool loaded = scale.scale() && (addends || !scale.has_bias());
  if (!loaded || scale.input_channel_cnt() < channels || step.summands ||
      step.scale_count == LastStep::kMostScales) {
    return false;
  }
  step.scales[step.scale_count++] = {scale.scale().get(), addends};
  return true;
}

bool Add(const ZEMTorchBn& norm, int channels, LastStep& step) {
  return norm.scale() && Add(*norm.scale(), channels, step);
}

bool Add(const ZEMReLU& relu, int, LastStep& step) {
  // In a bounded layer slope() is the upper limit: 6 gives the bounds 0 and 6. In a plain one, 0
  // gives 0 to infinity and 0.1 gives a slope.
  if (relu.is_bounded()) return AddBounds(0, relu.slope(), step);
  if (relu.layer_type() != "ReLU") return false;
  return relu.slope() == 0 ? AddBounds(0, INFINITY, step) : AddSlope(relu.slope(), step);
}

bool Add(const ZEMPReLU& prelu, int channels, LastStep& step) {
  const float* slopes = prelu.slope_data().get();
  if (slopes && prelu.num_slope() == 1) return AddSlope(*slopes, step);
  if (!slopes || prelu.num_slope() < channels) return false;
  step.activation = LastStep::kSlopes;
  step.slopes = slopes;
  return true;
}

bool Add(const ZEMClip& clip, int, LastStep& step) {
  return AddBounds(clip.min(), clip.max(), step);
}

template <class... Plain>
bool AddAsOneOf(const ZEMLayer& layer, int channels, LastStep& step) {
  const auto add = [&](const auto* known) { return known && Add(*known, channels, step); };
  return (add(dynamic_cast<const Plain*>(&layer)) || ...);
}

// A class that derives from one of them may compute anything.
template <class... Class>
bool IsOneOf(const ZEMLayer& layer) {
  // typeid names the object's own class, while the dynamic_cast above also accepts classes derived
  // from it.
  return ((typeid(layer) == typeid(Class)) || ...);
}

// Whether elements of both lie equally far behind the first.
bool LieAlike(const ZEMBuffFp32Proxy& a, const ZEMBuffFp32Proxy& b) {
  return a.n == b.n && a.c == b.c && a.h == b.h && a.w == b.w && a.row_stride == b.row_stride &&
         a.plane_stride == b.plane_stride && (a.n == 1 || a.batch_stride == b.batch_stride);
}

// Whatever fails here is left to the layer, which reports it.
bool AddSum(const std::shared_ptr<ZEMRTResource>& rt, MergeableSum& sum, ZEMBuffFp32Proxy& out,
            LastStep& step) {
  if (!IsOneOf<ZEMEltwiseAVX>(*sum.layer) || !sum.layer->AddsAsTheyAre()) return false;
  ZEMTensor* const other = sum.inputs[1].get();
  std::shared_ptr<ZEMBuff> buff;
  if (!other || !other->valid() || other->GenerateData(rt, ZEM_FP32, true, false) != ZEM_OK ||
      other->GetDataBuff2Read(ZEM_FP32, buff) != ZEM_OK) {
    return false;
  }
  const ZEMBuffFp32Proxy summands = Fp32View(*buff);
  if (!LieAlike(summands, out) ||
      sum.layer->GenerateBlobData(ZEM_FP32, rt, false, sum.inputs, sum.outputs) != ZEM_OK ||
      sum.outputs[0]->GetDataBuff2Write(ZEM_FP32, buff) != ZEM_OK) {
    return false;
  }
  const ZEMBuffFp32Proxy to = Fp32View(*buff);
  if (!LieAlike(to, out)) return false;
  // Whatever can fail lies above, so a refused sum leaves `out` and `step` as they were.
  out = to;
  step.summands = summands.data;
  step.output = to.data;
  // An activation that is in the step by now came before the sum, so it must not be applied to the
  // summands.
  step.adds_last = step.activation != LastStep::kNone;
  return true;
}

}  // namespace

bool AddToLastStep(const ZEMLayer& layer, int channels, LastStep& step) {
  return step.activation == LastStep::kNone &&
         AddAsOneOf<ZEMReLU, ZEMPReLU, ZEMScale, ZEMTorchBn, ZEMClip>(layer, channels, step);
}

int TakeIntoLastStep(std::span<ZEMLayer* const> layers, int channels, LastStep& step) {
  int taken = 0;
  for (const ZEMLayer* layer : layers) {
    if (!IsOneOf<ZEMReLUAVX, ZEMPReLUAVX, ZEMScaleAVX, ZEMTorchBnAVX, ZEMClipAVX>(*layer) ||
        !AddToLastStep(*layer, channels, step)) {
      break;
    }
    ++taken;
  }
  return taken;
}

void TakeIntoLastStep(const std::shared_ptr<ZEMRTResource>& rt, Merging& merging,
                      ZEMBuffFp32Proxy& out, LastStep& step) {
  merging.taken = TakeIntoLastStep(merging.behind, out.c, step);
  const auto rest = merging.behind.subspan(merging.taken);
  // The sum has to come right behind the layers taken so far. Scale, sum, ReLU makes 1 + 1 + 1 =
  // 3; ReLU, sum, ReLU makes only 2, since the step then has its activation.
  if (!merging.sum || rest.empty() || rest[0] != merging.sum->layer ||
      !AddSum(rt, *merging.sum, out, step)) {
    return;
  }
  merging.taken += 1 + TakeIntoLastStep(rest.subspan(1), out.c, step);
}

LastStep LastStepOf(const ZEMLayer& layer) {
  LastStep step;
  // With 0 channels no array counts as too short. A layer that can't be added leaves the step
  // empty.
  AddToLastStep(layer, 0, step);
  return step;
}

}  // namespace zem
