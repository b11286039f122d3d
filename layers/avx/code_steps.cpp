/*
 * Picks the kAvx512 steps only if the CPU has VBMI and UseAvx512Vnni() agrees, otherwise kAvx2.
 */
#include "layers/avx/kernels/code_steps.h"

#include "config/cpu.h"
#include "zem/config/instruction_sets.h"

namespace zem {

const CodeStepKernels& CodeStepKernels::Get() {
  static const bool has_tables = FeaturesOf(ReadCpuRegisters()).avx512_vbmi;
  return has_tables && UseAvx512Vnni() ? kAvx512 : kAvx2;
}

}  // namespace zem
