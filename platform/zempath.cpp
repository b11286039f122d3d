#include "zem/core/zempath.h"

#include "platform/platform.h"

namespace zem {

std::FILE* OpenFileUtf8(const std::string& path, const std::string& mode) {
  if (platform::IsDirectory(path)) return nullptr;
  return std::fopen(platform::NativePath(path).c_str(), mode.c_str());
}

std::wstring Utf8ToWideString(const std::string& text) {
  constexpr wchar_t kReplacement = 0xFFFD;
  std::wstring wide;
  for (size_t i = 0; i < text.size() && text[i] != '\0';) {
    const auto lead = static_cast<unsigned char>(text[i++]);
    const int extra = lead < 0x80 ? 0 : lead < 0xC2 ? -1 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    if (extra < 0 || lead > 0xF4) {
      wide += kReplacement;
      continue;
    }
    uint32_t code = extra == 0 ? lead : lead & (0x3F >> extra);
    int taken = 0;
    for (; taken < extra && i < text.size() && (text[i] & 0xC0) == 0x80; ++taken) {
      code = code << 6 | (text[i++] & 0x3F);
    }
    constexpr uint32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
    const bool valid = taken == extra && code >= kLeast[extra] && code <= 0x10FFFF &&
                       (code < 0xD800 || code > 0xDFFF);
    wide += valid ? static_cast<wchar_t>(code) : kReplacement;
  }
  return wide;
}

}  // namespace zem
