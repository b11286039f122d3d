#pragma once

#include "zem_core.h"

// Whether code for an instruction set may run: the processor has it, and no configuration file
// rules its running mode out. A file may claim a mode for any processor, so both count. Asked on
// every call, from any thread, also while a file is being loaded.
namespace zem {

ZEM_API bool UseAvx2();    // mode 2
ZEM_API bool UseAvx512();  // mode 46, besides AVX2 and fused multiply-add
// Dot products of bytes, besides the one or the other.
ZEM_API bool UseAvxVnni();
ZEM_API bool UseAvx512Vnni();
// The kernels for a channel-blocked type: those of modes 26, 45 and 46.
ZEM_API bool UseBlocks(ZEMDataType_ type);

}  // namespace zem
