#pragma once

#include "zem_core.h"

namespace zem {

// Loads the OpenVINO run-time from the plug-in directory "openvino" (ZEMSetPluginDir), for the rest
// of the process. True when it is loaded, by this call or an earlier one; after false it may be
// tried again. Call it from one thread, before any engine of running modes 50 to 52 is made.
ZEM_API bool LoadOpenVINOLib();

}  // namespace zem
