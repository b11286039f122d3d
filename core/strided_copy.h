#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

namespace zem {

// The innermost loop of a copy. Inlined into the loops around it, its pointers would end up on the
// stack.
template <typename To, typename From, typename Convert>
[[gnu::noinline]] void CopyRun(int64_t count, To* to, int64_t to_step, const From* from,
                               int64_t from_step, Convert convert) {
  if constexpr (!std::is_same_v<Convert, std::nullptr_t>) {
    for (; count > 0; --count, to += to_step, from += from_step) *to = convert(*from);
  } else if (to_step == 1 && from_step == 1) {
    std::memmove(to, from, count * sizeof(To));
  } else {
    for (; count > 0; --count, to += to_step, from += from_step) *to = *from;
  }
}

// Copies a box of elements between two layouts, each described by one stride for each of the five
// extents, outermost first. Strides count elements. The two sides may be the same memory, element
// for element, but may not overlap in any other way.
//
// Neighbouring extents that lie back to back on both sides are joined first, so that whatever is
// contiguous, up to the whole box, is copied in one piece.
template <typename To, typename From, typename Convert>
void StridedCopy(const int64_t (&extents)[5], To* to, const int64_t (&to_strides)[5],
                 const From* from, const int64_t (&from_strides)[5], Convert convert) {
  int64_t extent[5] = {1, 1, 1, 1, 1};
  int64_t to_step[5] = {0, 0, 0, 0, 0};
  int64_t from_step[5] = {0, 0, 0, 0, 0};
  int outer = 5;  // the joined extents fill the arrays from the back
  for (int i = 4; i >= 0; --i) {
    if (extents[i] <= 0) return;
    if (extents[i] == 1) continue;
    if (outer < 5 && to_strides[i] == extent[outer] * to_step[outer] &&
        from_strides[i] == extent[outer] * from_step[outer]) {
      extent[outer] *= extents[i];
      continue;
    }
    --outer;
    extent[outer] = extents[i];
    to_step[outer] = to_strides[i];
    from_step[outer] = from_strides[i];
  }

  for (int64_t a = 0; a < extent[0]; ++a) {
    for (int64_t b = 0; b < extent[1]; ++b) {
      for (int64_t c = 0; c < extent[2]; ++c) {
        for (int64_t d = 0; d < extent[3]; ++d) {
          To* out = to + a * to_step[0] + b * to_step[1] + c * to_step[2] + d * to_step[3];
          const From* in =
              from + a * from_step[0] + b * from_step[1] + c * from_step[2] + d * from_step[3];
          CopyRun(extent[4], out, to_step[4], in, from_step[4], convert);
        }
      }
    }
  }
}

template <typename T>
void StridedCopy(const int64_t (&extents)[5], T* to, const int64_t (&to_strides)[5], const T* from,
                 const int64_t (&from_strides)[5]) {
  StridedCopy(extents, to, to_strides, from, from_strides, nullptr);
}

}  // namespace zem
