#pragma once

#include <memory>

#include "zem/net/zemlayer.h"

namespace zem {

// The layers that stand where two number formats meet. Only a net's reader makes them, so they have
// no rows in the registry; layers/quant holds their classes.
enum class Conversion {
  kFp32ToInt8,
  kInt8ToFp32,
  kFp32ToUint8,
  kUint8ToFp32,
  kFp32NhwcToUint8,
  kUint8ToFp32Nhwc,
};

const char* ConversionTypeName(Conversion conversion);  // the layer_type() of such a node
std::shared_ptr<ZEMLayer> MakeConversionNode(Conversion conversion);

// What a plain layer that only moves elements becomes where all its neighbours compute in uint8:
// the same on codes, without these nodes. Null for other layers.
std::shared_ptr<ZEMLayer> MakeUint8MoveLayer(const ZEMLayer& plain);

}  // namespace zem
