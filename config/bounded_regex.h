#pragma once

// <regex> for the whole library: the linker keeps one copy of its code, so the limit must be the
// same everywhere. Matching may call itself for each state, and "(|){10000}" has more of them than
// a stack of 512 KB bears. Files that include this belong to zem_regex, see CMakeLists.txt.
#define _GLIBCXX_REGEX_STATE_LIMIT 16384

#include <locale>
#include <regex>
#include <string>

namespace zem {

// With the letters of the plain locale: to a Turkish host, "Intel" isn't "intel".
inline std::regex MakeRegex(const std::string& pattern, std::regex::flag_type flags) {
  std::regex regex;
  regex.imbue(std::locale::classic());
  regex.assign(pattern, flags);
  return regex;
}

}  // namespace zem
