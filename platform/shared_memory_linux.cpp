#include "platform/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <limits>
#include <utility>

namespace zem::platform {

SharedMemory::SharedMemory(uint64_t size)
    : handle_(memfd_create("zem", MFD_CLOEXEC | MFD_ALLOW_SEALING)) {
  if (size == 0 || size > static_cast<uint64_t>(std::numeric_limits<off_t>::max())) return;
  if (ftruncate(handle_.value(), static_cast<off_t>(size)) != 0) return;
  constexpr int kFinalSize = F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;
  if (fcntl(handle_.value(), F_ADD_SEALS, kFinalSize) == 0) Map(size);
}

SharedMemory::SharedMemory(Handle handle) : handle_(std::move(handle)) {
  struct stat info {};
  if (fstat(handle_.value(), &info) == 0 && info.st_size > 0) Map(info.st_size);
}

void SharedMemory::Map(uint64_t size) {
  void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, handle_.value(), 0);
  if (data != MAP_FAILED) data_ = {static_cast<uint8_t*>(data), Unmap{size}};
}

void SharedMemory::Unmap::operator()(uint8_t* data) const { munmap(data, size); }

}  // namespace zem::platform
