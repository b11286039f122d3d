#include "platform/wide_string.h"

#include <bit>
#include <cstdint>

namespace zem {
namespace {

// The first code point that takes so many further bytes.
constexpr char32_t kFirstOf[] = {0, 0x80, 0x800, 0x10000};

bool IsSurrogate(char32_t point) { return point >= 0xD800 && point < 0xE000; }

}  // namespace

std::string WideStringToUtf8(const std::u16string& wide) {
  std::string text;
  for (size_t i = 0; i < wide.size(); ++i) {
    char32_t point = wide[i];
    if ((point & 0xFC00) == 0xD800 && (wide[i + 1] & 0xFC00) == 0xDC00) {
      point = 0x10000 + ((point & 0x3FF) << 10 | (wide[++i] & 0x3FF));
    }
    if (IsSurrogate(point)) point = 0xFFFD;
    int further = (point >= kFirstOf[1]) + (point >= kFirstOf[2]) + (point >= kFirstOf[3]);
    text += static_cast<char>((further ? 0xFF80 >> further : 0) | point >> 6 * further);
    while (further-- > 0) text += static_cast<char>(0x80 | (point >> 6 * further & 0x3F));
  }
  return text;
}

std::u16string Utf8ToWideStringD3d(const std::string& text) {
  std::u16string wide;
  for (size_t i = 0; i < text.size(); ++i) {
    const int ones = std::countl_one(static_cast<uint8_t>(text[i]));
    if (ones == 1 || ones > 4) return {};
    const int further = ones > 0 ? ones - 1 : 0;
    char32_t point = text[i] & 0x7F >> ones;
    for (int k = 0; k < further; ++k) {
      if ((text[++i] & 0xC0) != 0x80) return {};  // the 0 behind the end is none either
      point = point << 6 | (text[i] & 0x3F);
    }
    if (point < kFirstOf[further] || point > 0x10FFFF || IsSurrogate(point)) return {};
    if (point >= 0x10000) {
      wide += static_cast<char16_t>(0xD800 | (point - 0x10000) >> 10);
      point = 0xDC00 | (point & 0x3FF);
    }
    wide += static_cast<char16_t>(point);
  }
  return wide;
}

}  // namespace zem
