#include <sstream>

#include "platform/platform.h"
#include "zem/core/zempath.h"
#include "zem/core/zemutils.h"

namespace zem {

bool ReadFile(const std::string& path, std::string& content) {
  std::FILE* file = OpenFileUtf8(path, "rb");
  if (!file) return false;
  content.clear();
  constexpr size_t kBlock = 1 << 16;  // too much for the stack of some hosts' threads
  size_t size = 0;
  do {
    content.resize(size + kBlock);
    size += std::fread(content.data() + size, 1, kBlock, file);
  } while (size == content.size());
  content.resize(size);
  const bool read = std::ferror(file) == 0;
  std::fclose(file);
  return read;
}

bool CreateDir(std::string path) {
  path = platform::NativePath(path);
  for (size_t end = 0; end != std::string::npos;) {
    end = path.find(platform::kPathSeparator, end + 1);
    const std::string folder = path.substr(0, end);
    if (platform::IsDirectory(folder) || platform::MakeDirectory(folder)) continue;
    if (!platform::IsDirectory(folder)) return false;  // nor has another thread made it meanwhile
  }
  return true;
}

std::string FileNameWithoutExt(const std::string& path) {
  const size_t dot = path.rfind('.');
  return dot == 0 ? path : path.substr(0, dot);
}

std::string GetFileCatalog(const std::string& path) {
  const size_t separator = path.find_last_of("/\\");
  return separator == std::string::npos ? "" : path.substr(0, separator);
}

bool IsFileReadable(const std::string& path) {
  std::FILE* file = OpenFileUtf8(path, "rb");
  if (file) std::fclose(file);
  return file != nullptr;
}

bool FindFileInDir(const std::string& directory, const std::string& pattern, std::string& name) {
  return platform::FindFile(directory, pattern, name);
}

std::vector<std::string> SplitToVector(const std::string& text, char delimiter) {
  std::vector<std::string> pieces;
  std::istringstream stream(text);
  for (std::string piece; std::getline(stream, piece, delimiter);) pieces.push_back(piece);
  return pieces;
}

}  // namespace zem
