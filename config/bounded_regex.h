#pragma once

// <regex> for the whole library: the linker keeps one copy of its code, so the limit must be the
// same everywhere. Matching may call itself for each state, and "(|){10000}" has more of them than
// a stack of 512 KB bears.
#define _GLIBCXX_REGEX_STATE_LIMIT 16384

#include <regex>
