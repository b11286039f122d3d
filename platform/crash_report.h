#pragma once

#include <string>

namespace zem::platform {

// From now on a fatal signal leaves a file that says where it struck, and then ends the process as
// it always does. The last path holds.
void ReportCrashesTo(const std::string& path);

}  // namespace zem::platform
