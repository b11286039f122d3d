#include <dlfcn.h>

#include "platform/pin_library.h"

namespace zem::platform {

void PinLibrary() {
  Dl_info info{};
  if (dladdr(reinterpret_cast<void*>(&PinLibrary), &info) == 0) return;
  // The mark outlives the handle. A program that this code is linked into needs none, and has none.
  void* library = dlopen(info.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
  if (library) dlclose(library);
}

}  // namespace zem::platform
