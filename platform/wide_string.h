#pragma once

#include <string>

namespace zem {

// Half a surrogate pair becomes U+FFFD.
std::string WideStringToUtf8(const std::u16string& wide);
// Empty for what is no UTF-8.
std::u16string Utf8ToWideStringD3d(const std::string& text);

}  // namespace zem
