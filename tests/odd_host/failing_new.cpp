/*
 * Sends all forms of operator new through one allocator that can refuse a single request on
 * demand. Each request is reduced to a hash of its place, and an armed flag makes the first place
 * not yet in a shared table fail, which also disarms the flag. So a caller arms, runs its work,
 * then asks whether the flag was used up, and repeats until it wasn't.
 */
#include "tests/odd_host/failing_new.h"

#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>

namespace zem::test {
namespace {

constexpr size_t kSlots = 1 << 16;  // a hash set; 0 is a free slot

std::mutex g_mutex;
std::atomic<bool> g_armed{false};
std::atomic<size_t> g_largest{0};

uint64_t* FailedPlaces() {
  // A shared mapping lets a parent see what its children record, provided it was made before the
  // fork. Its pages start as zeros, so all slots are free.
  static void* const slots = mmap(nullptr, kSlots * sizeof(uint64_t), PROT_READ | PROT_WRITE,
                                  MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  return static_cast<uint64_t*>(slots);
}

uint64_t Mix(uint64_t a, uint64_t b) {
  const uint64_t product = (a * 0x9E3779B97F4A7C15 + b) * 0xD6E8FEB86659FD93;
  return product ^ product >> 32;
}

bool Fails(const void* caller, size_t size) {
  thread_local uint64_t before = 0;  // lies at a fixed distance from its thread's stack
  const uint64_t depth = reinterpret_cast<uintptr_t>(&before) -
                         reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
  const uint64_t here = Mix(Mix(reinterpret_cast<uintptr_t>(caller), depth), size);
  // The set bit keeps a place from being 0, which marks a free slot.
  const uint64_t place = Mix(before, here) | 1;
  // Keeps `here`, not `place`: the history is one step long, so a loop around one allocation gives
  // two places, its first pass and all later ones.
  before = here;
  if (!g_armed) return false;

  const std::lock_guard lock(g_mutex);
  uint64_t* const slots = FailedPlaces();
  // Drops the bit that is always set, or only odd slots would be starting points: place 7 starts
  // at slot 3.
  size_t slot = (place >> 1) % kSlots;
  while (slots[slot] != 0 && slots[slot] != place) slot = (slot + 1) % kSlots;
  // A known place leaves the flag armed. The exchange lets one thread alone take the failure.
  if (slots[slot] == place || !g_armed.exchange(false)) return false;
  slots[slot] = place;
  return true;
}

void* Allocate(const void* caller, size_t size, std::align_val_t alignment = {}) {
  if (Fails(caller, size)) return nullptr;
  if (size > g_largest) g_largest = size;
  void* block = nullptr;
  const size_t boundary = std::max(static_cast<size_t>(alignment), alignof(std::max_align_t));
  // Zero bytes still need a block of their own, as null means failure here.
  return posix_memalign(&block, boundary, std::max<size_t>(size, 1)) == 0 ? block : nullptr;
}

void* OrThrow(void* block) { return block ? block : throw std::bad_alloc(); }

}  // namespace

void FailNextNewPlace() { g_armed = true; }

// A flag still set means that nothing failed.
bool StopFailing() { return !g_armed.exchange(false); }

size_t TakeLargestNew() { return g_largest.exchange(0); }

void ForgetPlaces() { std::memset(FailedPlaces(), 0, kSlots * sizeof(uint64_t)); }

}  // namespace zem::test

// Every form, since those of the sanitizers don't lead to one another.
using std::align_val_t;
using std::nothrow_t;
using zem::test::Allocate;
using zem::test::OrThrow;

// A macro, so that it gives the return address of the operator itself, which lies in the code that
// allocates.
#define CALLER __builtin_return_address(0)
#define REPLACE(NEW, DELETE)                                                                      \
  void* operator NEW(size_t size) { return OrThrow(Allocate(CALLER, size)); }                     \
  void* operator NEW(size_t size, align_val_t to) { return OrThrow(Allocate(CALLER, size, to)); } \
  void* operator NEW(size_t size, const nothrow_t&) noexcept { return Allocate(CALLER, size); }   \
  void* operator NEW(size_t size, align_val_t to, const nothrow_t&) noexcept {                    \
    return Allocate(CALLER, size, to);                                                            \
  }                                                                                               \
  void operator DELETE(void* block) noexcept { std::free(block); }                                \
  void operator DELETE(void* block, size_t) noexcept { std::free(block); }                        \
  void operator DELETE(void* block, align_val_t) noexcept { std::free(block); }                   \
  void operator DELETE(void* block, size_t, align_val_t) noexcept { std::free(block); }

REPLACE(new, delete)
REPLACE(new[], delete[])
