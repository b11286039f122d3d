#include "zem/core/large_vector.h"

#include "platform/memory.h"

namespace zem {

void* TakeArray(size_t bytes) {
  void* const array = platform::TakeBlock(bytes, false);
  return array ? array : throw ArrayTooLarge(bytes);
}

void FreeArray(void* array, size_t bytes) noexcept { platform::FreeBlock(array, bytes); }

}  // namespace zem
