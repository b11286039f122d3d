/*
 * Runs an int8 LSTM with a kernel that reads weights in groups of four columns. LoadBin regroups
 * the input and recurrent weights of each direction into Packed and sizes the scratch; RunStepsAvx
 * joins them with their scale factors for the kernel. Every direction uses the same scratch_, so
 * two can't run at once.
 */
#include "zem/layers/avx/zemlstm_avx2_int8.h"

#include <algorithm>

#include "layers/avx/kernels/byte_layers.h"
#include "layers/avx/kernels/cells.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/plain_gates.h"
#include "layers/cpu/recurrent.h"

namespace zem {

LogPlace ZEMLstmAVX2INT8::log_place() const { return "zem.ZEMLstmAVX2INT8"; }

ZEMLstmAVX2INT8::Packed::Packed(const LargeVector<int8_t>& panels, int64_t units, int columns)
    : compensations(units) {
  // Columns are rounded up to whole groups: 10 columns make 3 groups, or 12 codes a unit.
  const int64_t fours = (columns + int64_t{3}) / 4;
  codes.resize(units * fours * 4);
  for (int64_t unit = 0; unit < units; ++unit) {
    int64_t sum = 0;
    for (int column = 0; column < columns; ++column) {
      const int8_t code = panels[PanelIndex(unit, column, columns)];
      // Four neighbouring columns of a unit lie side by side: column 6 is byte 2 of group 1.
      codes[PanelIndex(unit, column / 4, fours) * 4 + column % 4] = code;
      sum += code;
    }
    // Makes up for inputs raised by 128 to be unsigned: codes that sum to 5 need -640.
    compensations[unit] = static_cast<int32_t>(-128 * sum);
  }
}

ZEMErrorCode_ ZEMLstmAVX2INT8::LoadBin(std::istream& weights) {
  // Emptied first, as the loop below appends and a failed load must leave no old weights.
  input_.clear();
  recurrent_.clear();
  const ZEMErrorCode_ code = ZEMLstmINT8::LoadBin(weights);
  if (code != ZEM_OK) return code;
  const int64_t units = int64_t{kLstmGates} * PaddedUnits(num_output_);
  for (const RecurrentWeights<int8_t>& codes : codes_) {
    input_.emplace_back(codes.input, units, num_input_);
    recurrent_.emplace_back(codes.recurrent, units, num_output_);
  }
  // Sized for the wider matrix, because both use it.
  scratch_.resize(3 * SplitSize(std::max(num_input_, num_output_)));
  return ZEM_OK;
}

void ZEMLstmAVX2INT8::RunStepsAvx(int direction, const RecurrentSteps& steps, float* state) {
  // False only for dynamic quantization that reduces the range or isn't per channel.
  const bool exact = !dynamic_quantization_ || (method_ == Method::kPerChannel && !reduce_range_);
  const auto matrix = [&](const Packed& packed, const std::vector<float>& factors, int columns,
                          float scale, bool given_codes) {
    return CodeMatrix{packed.codes.data(),
                      packed.compensations.data(),
                      factors.data(),
                      columns,
                      scale,
                      given_codes,
                      exact,
                      scratch_.data()};
  };
  // The input arrives as codes, while the state is float and comes with StateScale() instead.
  GetKernels<CodeCellKernels>().lstm(
      CellOf(codes_[direction]),
      matrix(input_[direction], factors_.input, num_input_, input_scale_[0], true),
      matrix(recurrent_[direction], factors_.recurrent, num_output_, StateScale(), false), steps,
      state);
}

}  // namespace zem
