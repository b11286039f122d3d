#pragma once

#include <cstddef>

// Replaces operator new in the whole process.
//
// Allocations are told apart by their place: who calls, how deep in its stack, for how many bytes,
// and the same of the thread's allocation before. So a loop counts a few times, however many layers
// the library knows, and threads may take turns as they like. What has failed is remembered across
// fork().
namespace zem::test {

// The next allocation at a place where none has failed yet fails, on whatever thread.
void FailNextNewPlace();
// Ends that, and tells whether one has failed.
bool StopFailing();
// From now on all places count as new again.
void ForgetPlaces();

// The bytes of the largest block that has been asked for since the last call.
size_t TakeLargestNew();

}  // namespace zem::test
