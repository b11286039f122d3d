/*
 * Computes a weighted mean and a weighted deviation for each channel, as two outputs. The weights
 * come from the second input, or are one constant for all values when const_w_ is set. Forward
 * finds the buffers and WeightStatistics sums over them, first for the mean and then for the
 * squared distances from it.
 */
#include "zem/layers/cpu/zemweightedstat.h"

#include <algorithm>
#include <cmath>

#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLayer";

// The sum of weight * formula(value) over one channel. In double: a float that holds the sum of a
// large picture has no room for another pixel.
template <typename Formula>
float Sum(const ZEMBuffFp32Proxy& values, const ZEMBuffFp32Proxy& weights, int b, int ch,
          Formula formula) {
  double sum = 0;
  for (int y = 0; y < values.h; ++y) {
    const float* value = values.row(b, ch, y);
    const float* weight = weights.row(b, ch, y);
    for (int x = 0; x < values.w; ++x) sum += weight[x] * formula(value[x]);
  }
  return static_cast<float>(sum);
}

}  // namespace

ZEMErrorCode_ ZEMWeightedStat::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  // Set before the optional key is read, so a keyed net starts from this value, while a text net
  // leaves the member as it was.
  eps_ = 1e-5f;
  return reader.Flag("const_w", const_w_)
      .OptionalFloat("w_value", w_value_)
      .OptionalFloat("eps", eps_)
      .code();
}

ZEMErrorCode_ ZEMWeightedStat::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                      const Tensors& inputs) {
  dim = {inputs[0]->n(), inputs[0]->c(), 1, 1};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMWeightedStat::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                       Tensors& inputs, Tensors& outputs) {
  // Sum walks through values and weights with the same indices, so their extents must agree. The
  // count is tested first, since there may be no second input to look at.
  if (!const_w_ &&
      (inputs.size() < 2 || ExtentsOf(inputs[0]->dim()) != ExtentsOf(inputs[1]->dim()))) {
    ZEM_LOG(kLogError, kTag, "not a weight for each value, layer name: %s", name_.c_str());
    return ZEM_FAILED;
  }
  std::shared_ptr<ZEMBuff> buff;
  std::shared_ptr<ZEMBuff> means;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_FP32, inputs, outputs, buff, means);
  if (code != ZEM_OK || shape_only) return code;

  // The view is taken now because buff is used again below, for the weights and then for the
  // second output.
  const ZEMBuffFp32Proxy values = Fp32View(*buff);
  ZEMBuffFp32Proxy weights;
  if (const_w_) {
    const_row_.assign(values.w, w_value_);
    weights.data = const_row_.data();  // strides of 0 give it to every row
  } else {
    inputs[1]->GetDataBuff(ZEM_FP32, buff);
    weights = Fp32View(*buff);
  }
  outputs[1]->GetDataBuff2Write(ZEM_FP32, buff);
  WeightStatistics(values, weights, Fp32View(*means), Fp32View(*buff));
  return ZEM_OK;
}

void ZEMWeightedStat::WeightStatistics(const ZEMBuffFp32Proxy& values,
                                       const ZEMBuffFp32Proxy& weights,
                                       const ZEMBuffFp32Proxy& means,
                                       const ZEMBuffFp32Proxy& deviations) const {
  for (int b = 0; b < values.n; ++b) {
    for (int ch = 0; ch < values.c; ++ch) {
      // The sums aren't divided by the total weight, so the results are a true mean and variance
      // only if a channel's weights add up to 1. Values 1 and 3 with weights of 0.5 give mean 2,
      // variance 1 and deviation 1. The deviation is kept from falling below eps_.
      const float mean = Sum(values, weights, b, ch, [](float x) { return x; });
      const float variance =
          Sum(values, weights, b, ch, [=](float x) { return (x - mean) * (x - mean); });
      *means.plane(b, ch) = mean;
      *deviations.plane(b, ch) = std::max(std::sqrt(variance), eps_);
    }
  }
}

}  // namespace zem
