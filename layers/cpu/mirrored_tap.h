#pragma once

namespace zem {

// Where a filter reads `offset` away from `position`. A tap outside is mirrored about the position,
// not about the edge; in pictures so small that it is still outside, it moves to the edge.
[[gnu::always_inline]] inline int MirroredTap(int position, int offset, int size) {
  if (offset >= -position && offset < size - position) return position + offset;
  if (offset > position) return 0;
  return offset <= position - size ? size - 1 : position - offset;
}

}  // namespace zem
