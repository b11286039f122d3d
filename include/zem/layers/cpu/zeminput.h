#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

// Declares a blob that the host fills. It computes nothing.
class ZEM_API ZEMInput : public ZEMLayer {};

}  // namespace zem
