#pragma once

#include <cstdio>
#include <string>

#include "zem_core.h"

namespace zem {

// Every file that may carry a non-ASCII path is opened through this. Null on failure, and for a
// folder, which would open like a file here.
ZEM_API std::FILE* OpenFileUtf8(const std::string& path, const std::string& mode);
ZEM_API std::wstring Utf8ToWideString(const std::string& text);

}  // namespace zem
