#include <stdio.h>

#include "all_functions.h"
#include "zem_core.h"

/* Every function of the header must be exported under its plain name: a missing one fails at the
 * link, or is null where the linker lets that pass. */
static void quiet(int level, const char* line) {
  if (level >= 3) fputs(line, stderr);
}

int main(void) {
  int missing = 0;
  for (size_t i = 0; i < sizeof(kFunctions) / sizeof(kFunctions[0]); ++i) {
    if (kFunctions[i].address) continue;
    fprintf(stderr, "%s is missing\n", kFunctions[i].name);
    ++missing;
  }
  if (missing) return 1;

  ZEMSetLogFuncSimple(quiet);
  ZEMInitParam_* param = NULL;
  void* ctx = NULL;
  if (ZEMGetInitParam4CPU(2, &param) != ZEM_OK || ZEMInitialize(param, &ctx) != ZEM_OK) return 2;
  return ZEMUninitialize(ctx) == ZEM_OK ? 0 : 3;
}
