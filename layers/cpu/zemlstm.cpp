/*
 * Runs a long short-term memory over a sequence whose steps are the channels, forwards and, with
 * two directions, backwards as well. Each direction has its own weights and its own stretch of
 * state_, and both write into the same output rows, side by side. Forward accepts a single batch
 * item only.
 */
#include "zem/layers/cpu/zemlstm.h"

#include "layers/cpu/plain_gates.h"
#include "layers/cpu/recurrent.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLstm";

constexpr int kStateRows = kHiddenRows + 1;  // and the cells'

}  // namespace

ZEMErrorCode_ ZEMLstm::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(3)
      .Int("num_output", num_output_, 1)
      .Int("num_input", num_input_, 1)
      .Int("direction", directions_);
  // Leaves early for a failed read as well as for a good direction; the message is for a number
  // that was read but is neither 1 nor 2.
  if (reader.code() != ZEM_OK || directions_ == 1 || directions_ == 2) return reader.code();
  ZEM_LOG(kLogError, kTag, "error direction:%d", directions_);
  return ZEM_PARAM_FAILED;
}

LogPlace ZEMLstm::log_place() const { return kTag; }

ZEMErrorCode_ ZEMLstm::LoadBin(std::istream& weights) {
  weights_.resize(directions_);
  // The stream holds the weights of the forward direction first.
  for (RecurrentWeights<float>& direction : weights_) {
    const ZEMErrorCode_ code = ReadDirection(weights, kLstmGates, direction);
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLstm::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                               Tensors& outputs) {
  if (inputs[0]->n() == 1) return ZEMRecurrentLayer::Forward(rt, shape_only, inputs, outputs);
  ZEM_LOG_AT(kLogError, log_place(), "does not support, n:%d", inputs[0]->n());
  return ZEM_NOT_SUPPORTED;
}

void ZEMLstm::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  const int state_size = kStateRows * PaddedUnits(num_output_);
  state_.resize(directions_ * state_size);
  const int last = out.c - 1;
  // The second entry starts at the last plane and has negative strides, so 5 steps run 4, 3, 2, 1,
  // 0. Its results land num_output_ values further along the row, beside the forward ones of the
  // same step.
  const RecurrentSteps steps[] = {
      {out.c, in[0].data, in[0].plane_stride, out.data, out.plane_stride},
      {out.c, in[0].plane(0, last), -in[0].plane_stride, out.plane(0, last) + num_output_,
       -out.plane_stride},
  };
  for (int d = 0; d < directions_; ++d) {
    float* state = &state_[d * state_size];
    RunSteps(d, steps[d], state);
    KeepHidden(out.c, state);
  }
}

void ZEMLstm::RunSteps(int direction, const RecurrentSteps& steps, float* state) {
  const RecurrentWeights<float>& weights = weights_[direction];
  const FloatPanels<4> input = {weights.input.data(), num_input_};
  const FloatPanels<4> recurrent = {weights.recurrent.data(), num_output_};
  RunLstm(CellOf(weights), input, recurrent, LstmGates(), steps, state);
}

}  // namespace zem
