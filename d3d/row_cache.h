#pragma once

#include "platform/device_program.h"

namespace zem {

// Rows that a program has prepared for its windows: fill(y, row) is asked once for each while the
// window moves down. Rows less than `rows` apart never push each other out.
template <typename Fill>
class RowCache {
 public:
  RowCache(ProgramPass& pass, int rows, int64_t floats, Fill fill)
      : rows_(rows),
        pitch_((floats + 15) / 16 * 16),
        memory_(pass.Scratch(rows * pitch_)),
        held_(pass.Scratch<int>(rows)),
        fill_(fill) {
    std::fill_n(held_, rows, -1);
  }

  // y is not negative.
  const float* operator[](int y) {
    const int slot = y % rows_;
    float* row = memory_ + slot * pitch_;
    if (held_[slot] != y) fill_(y, row);
    held_[slot] = y;
    return row;
  }

 private:
  int rows_;
  int64_t pitch_;
  float* memory_;
  int* held_;
  Fill fill_;
};

}  // namespace zem
