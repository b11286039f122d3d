/*
 * Runs an LSTM with int8 weights on float values. LoadBin checks the scales, reads the codes of
 * each direction and derives the factors; RunSteps, which needs all of these, wraps one
 * direction's codes as plain panels for RunLstm.
 */
#include "zem/layers/quant/zemlstm_wts_int8_act_fp32.h"

#include "layers/cpu/plain_gates.h"
#include "layers/quant/codes.h"
#include "layers/quant/plain_panels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLstmWtsInt8";

}  // namespace

LogPlace ZEMLstmWtsInt8ActFp32::log_place() const { return kTag; }

ZEMErrorCode_ ZEMLstmWtsInt8ActFp32::LoadBin(std::istream& weights) {
  ZEMErrorCode_ code = RequireTable(weight_scale_.size() >= 2 * size_t(num_output_), *this, kTag);
  codes_.resize(directions_);
  for (int d = 0; d < directions_ && code == ZEM_OK; ++d)
    code = ReadDirection(weights, kLstmGates, codes_[d]);
  // All directions share these factors, so two scales per unit are enough: 64 units take 128,
  // whatever the number of directions.
  if (code == ZEM_OK) factors_ = PairedFactors(kLstmGates, num_output_, weight_scale_);
  if (code != ZEM_OK) work_.clear();
  return code;
}

void ZEMLstmWtsInt8ActFp32::RunSteps(int direction, const RecurrentSteps& steps, float* state) {
  const RecurrentWeights<int8_t>& codes = codes_[direction];
  const PlainInt8Panels input = {codes.input.data(), factors_.input.data(), num_input_};
  const PlainInt8Panels recurrent = {codes.recurrent.data(), factors_.recurrent.data(),
                                     num_output_};
  RunLstm(CellOf(codes), input, recurrent, LstmGates(), steps, state);
}

}  // namespace zem
