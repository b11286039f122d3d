#include "platform/memory.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstring>
#include <new>

namespace zem::platform {
namespace {

constexpr size_t kSmallPage = 4096;
constexpr std::align_val_t kLine{64};

uintptr_t RoundUp(uintptr_t value, size_t page) { return (value + page - 1) / page * page; }

// The address sanitizer sees where blocks of the allocator end.
bool IsLarge(size_t bytes) {
#ifdef __SANITIZE_ADDRESS__
  return bytes > PTRDIFF_MAX;
#else
  return bytes >= 1 << 20;
#endif
}

// Only whole large pages at their own multiples can be had as such. The first touch of small ones
// is most of a light net's first frame.
void* TakePages(size_t bytes, bool lazily) {
  if (bytes > PTRDIFF_MAX) return nullptr;
  const size_t size = RoundUp(bytes, kSmallPage), all = size + kLargePage;
  void* const taken =
      mmap(nullptr, all, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (taken == MAP_FAILED) return nullptr;
  const auto first = reinterpret_cast<uintptr_t>(taken), start = RoundUp(first, kLargePage);
  char* const block = static_cast<char*>(taken) + (start - first);
  if (start > first) munmap(taken, start - first);
  if (first + all > start + size) munmap(block + size, first + all - start - size);
  madvise(block, size, MADV_HUGEPAGE);
  // The rest comes in small ones, which cost a fraction when they are taken at once.
  if (!lazily) madvise(block, size, MADV_POPULATE_WRITE);
  return block;
}

}  // namespace

void* TakeBlock(size_t bytes, bool zeroed) {
  if (IsLarge(bytes)) return TakePages(bytes, zeroed);
  void* const block = ::operator new(bytes, kLine, std::nothrow);
  return block && zeroed ? std::memset(block, 0, bytes) : block;
}

void FreeBlock(void* block, size_t bytes) {
  if (IsLarge(bytes))
    munmap(block, RoundUp(bytes, kSmallPage));
  else
    ::operator delete(block, kLine);
}

void EmptyPages(void* array, size_t bytes) {
  if (!IsLarge(bytes)) return;
  const auto first = reinterpret_cast<uintptr_t>(array), start = RoundUp(first, kSmallPage);
  const uintptr_t end = (first + bytes) / kSmallPage * kSmallPage;
  madvise(static_cast<char*>(array) + (start - first), end - start, MADV_DONTNEED);
}

}  // namespace zem::platform
