#pragma once

namespace zem::platform {

// Keeps this library in memory until the process ends, whatever the host closes: for threads that
// nobody waits for.
void PinLibrary();

}  // namespace zem::platform
