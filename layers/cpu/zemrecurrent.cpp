/*
 * Holds what recurrent layers share: reading weights into padded panels, checking inputs, sizing
 * outputs and carrying the hidden state over. ReadDirection has to succeed before CheckInputs
 * accepts anything, because it gives work_ its size. CellOf then bundles biases and scratch memory
 * for the computation, and KeepHidden moves the last hidden row to where the next run begins.
 */
#include "zem/layers/cpu/zemrecurrent.h"

#include <algorithm>

#include "layers/cpu/planes.h"
#include "layers/cpu/recurrent.h"

namespace zem {
namespace {

// Rows of planes are padded to 8 floats. The first `count` floats must not take in padding.
bool HasInFront(const ZEMBlobDimension_& dim, int count) {
  // Without padding, rows follow each other directly: two rows of 8 have 16 values in front. Two
  // rows of 6 don't have 12, since 2 floats of padding come after the first 6.
  return dim.w >= count || (dim.w % 8 == 0 && int64_t{dim.w} * dim.h >= count);
}

}  // namespace

ZEMErrorCode_ ZEMRecurrentLayer::ClearCalcCache() {
  // The weights and work_ stay, so CheckInputs still passes after this.
  state_.clear();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRecurrentLayer::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                        const Tensors& inputs) {
  const ZEMBlobDimension_ input = inputs[0]->dim();
  // Steps stay in c and the directions share w: 64 units in 2 directions give a width of 128. The
  // product is made in 64 bits, so it can't overflow before ToDimension gets it.
  return ToDimension({input.n, input.c, 1, int64_t{num_output_} * directions_}, dim);
}

std::string ZEMRecurrentLayer::LeavesOut(const Tensors& inputs) const {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  // An empty text means that the last row is needed at least in part. For 16 inputs and rows of 8,
  // two rows give 8 < 16 and no message; three give 16, so a whole row would go unread.
  if ((dim.h - int64_t{1}) * dim.w < num_input_) return {};
  return "reads only the first " + std::to_string(num_input_) + " values of each channel, not " +
         std::to_string(dim.h) + " rows: steps belong in c, {1, steps, 1, values}";
}

ZEMErrorCode_ ZEMRecurrentLayer::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  if (!work_.empty() && HasInFront(dim, num_input_)) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "no weights, or %dx%d inputs instead of %d, layer_name:%s",
             dim.h, dim.w, num_input_, name_.c_str());
  return ZEM_FAILED;
}

template <typename T>
ZEMErrorCode_ ZEMRecurrentLayer::ReadDirection(std::istream& stream, int gates,
                                               RecurrentWeights<T>& weights) {
  ZEMErrorCode_ code = ReadMatrices(stream, gates, num_input_, weights.input);
  if (code == ZEM_OK) code = ReadMatrices(stream, gates, num_output_, weights.recurrent);
  if (code == ZEM_OK) code = ReadBiases(stream, gates, weights.input_bias);
  if (code == ZEM_OK) code = ReadBiases(stream, gates, weights.recurrent_bias);
  // This comes last, after all four parts are read, because CheckInputs takes an empty work_ to
  // mean that there are no weights.
  if (code == ZEM_OK) work_.resize(kWorkRows * PaddedUnits(num_output_));
  return code;
}

template <typename T>
ZEMErrorCode_ ZEMRecurrentLayer::ReadMatrices(std::istream& stream, int gates, int columns,
                                              LargeVector<T>& panels) {
  panels.clear();
  for (int gate = 0; gate < gates; ++gate) {
    LargeVector<T> rows;
    const ZEMErrorCode_ code =
        ReadWeights(stream, int64_t{num_output_} * columns, 0, rows, log_place());
    if (code != ZEM_OK) return code;
    // Each gate's panels start where those of the gate before end, so the offset has to be taken
    // before the resize.
    const size_t begin = panels.size();
    panels.resize(begin + int64_t{PaddedUnits(num_output_)} * columns);
    auto weight = rows.begin();
    for (int unit = 0; unit < num_output_; ++unit) {
      for (int column = 0; column < columns; ++column) {
        // The stream holds one row of weights per unit, while PanelIndex decides where each
        // belongs in the panels. The loops must keep the stream's order, as weight only moves
        // forward.
        panels[begin + PanelIndex(unit, column, columns)] = *weight++;
      }
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRecurrentLayer::ReadBiases(std::istream& stream, int gates,
                                            std::vector<float>& rows) {
  rows.clear();
  for (int gate = 0; gate < gates; ++gate) {
    std::vector<float> row;
    // Each gate's biases take PaddedUnits floats, so that the row of a gate starts at gate *
    // PaddedUnits(num_output_).
    const int padding = PaddedUnits(num_output_) - num_output_;
    const ZEMErrorCode_ code = ReadWeights(stream, num_output_, padding, row, log_place());
    if (code != ZEM_OK) return code;
    rows.insert(rows.end(), row.begin(), row.end());
  }
  return ZEM_OK;
}

RecurrentCell ZEMRecurrentLayer::CellOf(const RecurrentBiases& biases) {
  // The pointers go into biases and work_: resizing either one while the cell is in use would
  // leave them dangling.
  return {num_output_, PaddedUnits(num_output_), biases.input_bias.data(),
          biases.recurrent_bias.data(), work_.data(), {0, PaddedUnits(num_output_)}};
}

void ZEMRecurrentLayer::KeepHidden(int steps, float* state) const {
  const int row = PaddedUnits(num_output_);
  // The row after step -1 is the one that the first step starts from. HiddenAfter may give the
  // same place for both, and then there is nothing to copy.
  const float* last = HiddenAfter(steps - 1, row, state);
  float* first = HiddenAfter(-1, row, state);
  if (last != first) std::copy_n(last, row, first);
}

// The template's body is in this source file only, so other sources can link to just these two
// weight types.
template ZEMErrorCode_ ZEMRecurrentLayer::ReadDirection(std::istream&, int,
                                                        RecurrentWeights<float>&);
template ZEMErrorCode_ ZEMRecurrentLayer::ReadDirection(std::istream&, int,
                                                        RecurrentWeights<int8_t>&);

}  // namespace zem
