#pragma once

#include <initializer_list>

#include "zem/engine/zemcontext.h"
#include "zem_core.h"

namespace zem {

// What a running mode needs of the machine. config/default_modes.cpp knows how to ask for each.
enum class Needs {
  kTheImpossible,  // the mode is known by name only
  kNothing,
  kAvx2,
  kFma,
  kAvx512,
  kAvx512F,
  kNeon,
  kNeonFp16,
  kNeonFp16Nc8x,
  kCuda,
  kOpenCL,
  kMetal,
  kOpenGL,
  kD3D,
  kD3D12,
  kOpenVino,
  kAppleNpu,
  kMtkNpu,
  kQualcommNpu,
};

enum ModeClass : unsigned {
  kModeGpu = 1,
  kModeInt8 = 2,
  kModeUint8 = 4,
  kModeWtsInt8 = 8,
  kModeNpu = 16,
  kModeArmInt8Qat = 32,
  kModeArmInt7Qat = 64,
  kModeNeverInplace = 128,
  kModeUnprobed = 256,  // its built-in support code is 0 on every machine
  kModeNoReason = 512,  // a refusal is always "missing", whatever a configuration file says
};

// Among the modes that lend their layers: mode 2, on machines with AVX2.
inline constexpr int kAvxIfSupported = -1;

// All that the library knows of a running mode. A new mode is one row of core/running_modes.cpp.
struct ModeRow {
  int mode;
  const char* name;        // null: can't be asked for by name
  const char* identifier;  // names folders of perf dumps
  Needs needs;
  unsigned classes = 0;
  // For a layer type that the mode has no class of its own for, the first of these that has one.
  std::initializer_list<int> layers_from = {};
  InitType context = kInitCpu;  // kInitCpu: any context will do

  // Whether its layers deal their rows to the context's threads: mode 2 and all that build on it.
  bool SharesRows() const;
};

// A number that names no mode gets a row that needs the impossible.
const ModeRow& GetModeRow(int mode);

}  // namespace zem
