#include "zem_core.h"

// Some tests ask for more memory than there is: the address sanitizer would end the process. And
// newer compilers look for uses of ended functions' variables, but misplace AVX-512's vectors then.
extern "C" ZEM_API const char* __asan_default_options() {
  return "allocator_may_return_null=1:detect_stack_use_after_return=0";
}

// setlocale forgets the list that it makes of LOCPATH.
extern "C" ZEM_API const char* __lsan_default_suppressions() { return "leak:__argz_add_sep"; }
