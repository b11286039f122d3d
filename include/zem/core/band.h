#pragma once

namespace zem {

// Rows, tiles or channels from `first` to the one before `end`.
struct Band {
  int first;
  int end;

  [[gnu::always_inline]] int size() const { return end - first; }
};

}  // namespace zem
