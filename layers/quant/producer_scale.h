#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

// Gives an int8 conversion node the scale that the producer of its input has for that blob.
ZEMErrorCode_ TakeProducerScale(ZEMLayer& node, LogPlace place);

}  // namespace zem
