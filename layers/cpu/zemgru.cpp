/*
 * Runs a gated recurrent unit over sequences whose steps are the channels, one sequence per batch
 * item. Each item has its own stretch of state_, a member that outlives the call, and KeepHidden
 * follows once the steps of an item are done.
 */
#include "zem/layers/cpu/zemgru.h"

#include "layers/cpu/plain_gates.h"
#include "layers/cpu/recurrent.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMGRU";

}  // namespace

ZEMErrorCode_ ZEMGRU::ReadParams(ParamReader& reader) {
  std::string candidate;
  reader.ExpectJson(kTag)
      .Int("num_output", num_output_, 1)
      .Int("num_input", num_input_, 1)
      .OptionalText("activation_fuc", candidate)
      .OptionalFlag("is_keras_version", reset_first_);
  // Another text, or none, gives false.
  sigmoid_candidate_ = candidate == "sigmoid";
  return reader.code();
}

LogPlace ZEMGRU::log_place() const { return kTag; }

ZEMErrorCode_ ZEMGRU::LoadBin(std::istream& weights) {
  const ZEMErrorCode_ code = ReadDirection(weights, kGruGates, weights_);
  if (code != ZEM_OK) return code;
  // Folds the recurrent bias into the input bias for the first two blocks of padded units, once at
  // load instead of at each step. What lies beyond them stays separate.
  for (int i = 0; i < 2 * PaddedUnits(num_output_); ++i) {
    weights_.input_bias[i] += weights_.recurrent_bias[i];
  }
  return ZEM_OK;
}

void ZEMGRU::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  const int64_t state_size = kHiddenRows * PaddedUnits(num_output_);
  state_.resize(out.n * state_size);
  for (int b = 0; b < out.n; ++b) {
    // Item 2 starts at 2 * state_size, so items don't touch each other's state.
    float* state = &state_[b * state_size];
    RunSteps({out.c, in[0].plane(b, 0), in[0].plane_stride, out.plane(b, 0), out.plane_stride},
             state);
    KeepHidden(out.c, state);
  }
}

void ZEMGRU::RunSteps(const RecurrentSteps& steps, float* state) {
  const FloatPanels<4> input = {weights_.input.data(), num_input_};
  const FloatPanels<4> recurrent = {weights_.recurrent.data(), num_output_};
  RunGru(CellOf(weights_), input, recurrent, GruGates(), {reset_first_, sigmoid_candidate_}, steps,
         state);
}

}  // namespace zem
