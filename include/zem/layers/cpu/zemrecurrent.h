#pragma once

#include <istream>
#include <vector>

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemplanar.h"

namespace zem {

struct RecurrentCell;

// A padded row for each gate.
struct RecurrentBiases {
  std::vector<float> input_bias;
  std::vector<float> recurrent_bias;
};

// The weights of one direction, of type float or int8: a matrix for each gate, with a row for each
// unit, laid out by PanelIndex.
template <typename T>
struct RecurrentWeights : RecurrentBiases {
  LargeVector<T> input;
  LargeVector<T> recurrent;
};

// The base of layers that carry a state from one time step to the next, and from one request to
// the next until ClearCalcCache. Each channel is a step: the first num_input floats of its plane
// give one row.
class ZEM_API ZEMRecurrentLayer : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;
  std::string LeavesOut(const Tensors& inputs) const override;

 protected:
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  // Reads the matrices of all gates for the input, then those for the hidden state, then the biases
  // of both.
  template <typename T>
  ZEMErrorCode_ ReadDirection(std::istream& stream, int gates, RecurrentWeights<T>& weights);
  RecurrentCell CellOf(const RecurrentBiases& biases);
  // Leaves the hidden state of the last of `steps` steps where the next request finds it.
  void KeepHidden(int steps, float* state) const;

  int num_input_ = 0;
  int num_output_ = 0;  // units of one direction
  int directions_ = 1;
  std::vector<float> state_;  // padded rows; empty when a stream begins
  std::vector<float> work_;   // of the running step

 private:
  template <typename T>
  ZEMErrorCode_ ReadMatrices(std::istream& stream, int gates, int columns, LargeVector<T>& panels);
  ZEMErrorCode_ ReadBiases(std::istream& stream, int gates, std::vector<float>& rows);
};

}  // namespace zem
