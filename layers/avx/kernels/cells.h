#pragma once

#include "zem/core/zembuff_proxy.h"

namespace zem {

struct GruForm;
struct RecurrentCell;
struct RecurrentSteps;

// Panels of int8 codes that multiply floats. Each unit's sum is multiplied by its factor
// afterwards.
struct Int8Matrix {
  const int8_t* codes;
  const float* factors;
  int columns;
};

// Panels that multiply codes: four columns of one unit after another, padded with zeros. A unit's
// sum is multiplied by its factor and divided by the operand's scale.
struct CodeMatrix {
  const int8_t* codes;
  const int32_t* compensations;  // -128 x the sum of each unit's codes
  const float* factors;
  int columns;
  float scale;       // of the operand's codes; 0: the one that fits it
  bool given_codes;  // the operand's floats are codes already
  bool exact;        // else an odd code counts as the next even one, which is faster
  uint8_t* scratch;  // 3 x SplitSize(columns)
};

// RunGru and RunLstm. Float panels have `inputs` columns, and one for each unit.
struct CellKernels {
  void (*gru)(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
              const GruForm& form, const RecurrentSteps& steps, float* state);
  void (*lstm)(const RecurrentCell& cell, const float* input, int inputs, const float* recurrent,
               const RecurrentSteps& steps, float* state);
  void (*gru_int8_weights)(const RecurrentCell& cell, const Int8Matrix& input,
                           const Int8Matrix& recurrent, const RecurrentSteps& steps, float* state);
  void (*lstm_int8_weights)(const RecurrentCell& cell, const Int8Matrix& input,
                            const Int8Matrix& recurrent, const RecurrentSteps& steps, float* state);

  static const CellKernels kAvx, kFma, kAvx512;
};

// RunLstm with codes, for all units at a time: every sum turns its whole operand into codes.
struct CodeCellKernels {
  void (*lstm)(const RecurrentCell& cell, const CodeMatrix& input, const CodeMatrix& recurrent,
               const RecurrentSteps& steps, float* state);

  static const CodeCellKernels kAvx, kFma;
};

}  // namespace zem
