#include "zem/openvino/openvino_import.h"

#include "config/openvino_files.h"
#include "openvino/entry_table.h"
#include "platform/platform.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "[OpenVINO]";

// Never closed: the run-time's threads may outlive its engines, and this library.
void* mLibOpenVINO = nullptr;

template <class Entry>
void Resolve(const char* name, Entry& entry) {
  entry = reinterpret_cast<Entry>(platform::FindSymbol(mLibOpenVINO, name));
  if (!entry) ZEM_LOG(kLogWarning, kTag, "Failed to get proc address of '%s'", name);
}

}  // namespace

constinit ov::EntryTable ov::g_entries = {};

bool LoadOpenVINOLib() {
  if (mLibOpenVINO) return true;
  const std::string path = OpenVINOLibraryPath();
  mLibOpenVINO = platform::OpenLibrary(path);
  if (!mLibOpenVINO) {
    ZEM_LOG(kLogError, kTag, "[ERROR] mLibOpenVINO.Load(libname: %s) failed",
            platform::NativeFileName(path).c_str());
    return false;
  }
#define ZEM_RESOLVE(name) Resolve(#name, ov::g_entries.name);
  ZEM_OPENVINO_ENTRIES(ZEM_RESOLVE, ZEM_RESOLVE)
#undef ZEM_RESOLVE
  ZEM_LOG(kLogInfo, kTag, "dynamic load OpenVINO libraries success");
  return true;
}

}  // namespace zem
