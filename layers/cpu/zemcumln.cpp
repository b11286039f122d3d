#include "zem/layers/cpu/zemcumln.h"

#include <algorithm>
#include <cmath>

#include <json/value.h>

#include "layers/cpu/map_row.h"
#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCumLN";

enum Axis { kChannel = 1, kHeight = 2, kWidth = 3 };  // as descriptions count them

}  // namespace

ZEMErrorCode_ ZEMCumLN::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  constexpr char kAxes[] = "ReduceSum_axes";
  const Json::Value& axes = reader.json()[kAxes];
  if (reader.Int("CumSum_axis", cumsum_axis_).code() != ZEM_OK) return reader.code();
  if (!axes.isArray()) return ZEM_PARAM_FAILED;
  if (reader.HasList(kAxes, {kChannel})) {
    step_ = kPosition;
  } else if (reader.HasList(kAxes, {kChannel, kHeight})) {
    step_ = kColumn;
  } else if (reader.HasList(kAxes, {kChannel, kWidth})) {
    step_ = kRow;
  } else {
    if (axes.size() == 1) {
      ZEM_LOG(kLogError, kTag, "ReduceSum with axes=%d, which is not supported currently.",
              axes[0].asInt());
    } else if (axes.size() != 2) {
      ZEM_LOG(kLogError, kTag, "ReduceSum with axes number=%d, which is not supported currently.",
              static_cast<int>(axes.size()));
    }
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

LogPlace ZEMCumLN::log_place() const { return kTag; }

ZEMErrorCode_ ZEMCumLN::ClearCalcCache() {
  sum_ = square_sum_ = 0;
  step_cnt_ = 0;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCumLN::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                                Tensors& outputs) {
  if (inputs[0]->n() != 1) {
    ZEM_LOG(kLogError, kTag, "CumLN is just supported with [n=1] currently.");
    return ZEM_NOT_SUPPORTED;
  }
  return ZEMPlanarLayer::Forward(rt, shape_only, inputs, outputs);
}

ZEMErrorCode_ ZEMCumLN::CheckInputs(const Tensors&) const {
  if ((step_ == kRow && cumsum_axis_ != kHeight) || (step_ == kColumn && cumsum_axis_ != kWidth) ||
      cumsum_axis_ == kChannel) {
    ZEM_LOG(kLogError, kTag,
            "Run inner CumSum error, which must have a different axis from ReduceSum.");
    return ZEM_INVALID_ARGUMENT;
  }
  if (cumsum_axis_ != kHeight && cumsum_axis_ != kWidth) {
    ZEM_LOG(kLogError, kTag, "CumSum is just supported with [Cum_h, Cum_c, Cum_w] currently.");
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

void ZEMCumLN::Compute(const std::vector<ZEMBuffFp32Proxy>& inputs, const ZEMBuffFp32Proxy& out) {
  const ZEMBuffFp32Proxy& in = inputs[0];
  Window step = {.c = in.c, .plane = in.plane_stride};
  WindowGrid steps = {.h = in.h, .w = in.w, .src_row = in.row_stride, .dst_row = in.w};
  if (step_ == kColumn) {
    step.h = in.h;
    step.row = in.row_stride;
    steps.h = 1;
  } else if (step_ == kRow) {
    // Position by position, and the channels of each.
    step = {.h = in.w, .w = in.c, .row = 1, .column = in.plane_stride};
    steps = {.w = in.h, .src_column = in.row_stride};
  }
  mean_.resize(int64_t{steps.h} * steps.w);
  deviation_.resize(mean_.size());
  SumWindows(step, steps, in.data, mean_.data());
  SumSquares(step, steps, in.data, deviation_.data());
  Accumulate(int64_t{step.c} * step.h * step.w);

  for (int ch = 0; ch < out.c; ++ch) {
    for (int y = 0; y < out.h; ++y) {
      const float* from = in.row(0, ch, y);
      float* to = out.row(0, ch, y);
      if (step_ == kRow) {
        MapRow(from, to, out.w, [mean = mean_[y], deviation = deviation_[y]](float x) {
          return (x - mean) / deviation;
        });
      } else {
        const int64_t first = step_ == kPosition ? int64_t{y} * out.w : 0;
        MapRows(
            to, out.w, [](float x, float mean, float deviation) { return (x - mean) / deviation; },
            from, mean_.data() + first, deviation_.data() + first);
      }
    }
  }
}

void ZEMCumLN::Accumulate(int64_t values_per_step) {
  for (size_t i = 0; i < mean_.size(); ++i) {
    sum_ += mean_[i];
    square_sum_ += deviation_[i];
    const double count = static_cast<double>(values_per_step * ++step_cnt_);
    const double mean = sum_ / count;
    // Rounding can make the difference negative where all values are nearly the same.
    const double variance = std::max(square_sum_ / count - mean * mean, 0.0);
    mean_[i] = static_cast<float>(mean);
    deviation_[i] = std::sqrt(static_cast<float>(variance) + 1e-5f);
  }
}

}  // namespace zem
