/*
 * Finds the OpenVINO run-time: the directory comes from the host's plug-in table, the library's
 * path from the directory, and the check for reading from that path. Nothing is kept, so each call
 * looks into the table again.
 */
#include "config/openvino_files.h"

#include "platform/platform.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zemutils.h"

namespace zem {

std::string OpenVINODirectory() {
  const std::map<std::string, std::string>& directories = GetGlobalInstance()->plugin_dirs();
  const auto found = directories.find("openvino");
  if (found == directories.end()) return std::string(".") + platform::kPathSeparator;
  return platform::NativePath(found->second);
}

std::string OpenVINOLibraryPath() {
  return OpenVINODirectory() + platform::kPathSeparator + "openvino_c.dll";
}

bool HasOpenVINOLibrary() {
  const std::string path = OpenVINOLibraryPath();
  return IsFileReadable(path) || IsFileReadable(platform::NativeFileName(path));
}

}  // namespace zem
