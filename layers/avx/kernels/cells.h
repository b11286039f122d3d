#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

struct GruForm;
struct RecurrentCell;
struct RecurrentSteps;

// RunGru and RunLstm with float panels, of `inputs` columns and of one for each unit.
struct CellKernels {
  void (*gru)(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
              const GruForm& form, const RecurrentSteps& steps, float* state);
  void (*lstm)(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
               const RecurrentSteps& steps, float* state);

  static const CellKernels kAvx, kFma;
};

}  // namespace zem
