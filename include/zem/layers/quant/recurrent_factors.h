#pragma once

#include <vector>

namespace zem {

// What turns a recurrent layer's int8 codes into weights, the same in both directions: a padded row
// for each gate, as the biases have.
struct RecurrentFactors {
  std::vector<float> input;
  std::vector<float> recurrent;
};

}  // namespace zem
