#pragma once

#include "zem/core/zemperfcounter.h"
#include "zem/engine/zem_model_engine_base.h"

namespace zem {

// Writes the times of a series of runs into the perf-dump directory, or to the log without one.
void WritePerfDump(const ZEMModelEngine& engine, ZEMPerfCounter& perf);

}  // namespace zem
