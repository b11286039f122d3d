/*
 * Passes the wish to the kernel and ignores the answer, since ordinary pages work too.
 */
#include <sys/mman.h>

#include "platform/large_pages.h"

namespace zem::platform {

void PreferLargePages(void* start, size_t bytes) { madvise(start, bytes, MADV_HUGEPAGE); }

}  // namespace zem::platform
