/*
 * Constructs the raw uint8 buffer, which logs under the int8 buffers' tag.
 */
#include "zem/core/zembuff_int8.h"

namespace zem {

ZEMBuffUin8Raw::ZEMBuffUin8Raw() : ZEMBuffCpu(ZEM_UINT8_RAW, "ZEMBuffUin8Raw", "zem.ZEMBuffInt8") {}

}  // namespace zem
