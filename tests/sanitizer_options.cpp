#include "zem_core.h"

// Some tests ask for more memory than there is: the address sanitizer would end the process.
extern "C" ZEM_API const char* __asan_default_options() { return "allocator_may_return_null=1"; }

// setlocale forgets the list that it makes of LOCPATH.
extern "C" ZEM_API const char* __lsan_default_suppressions() { return "leak:__argz_add_sep"; }
