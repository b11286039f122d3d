#pragma once

#include "zem/layers/cpu/zemsplit.h"

namespace zem {

// Its outputs share the input's texture.
template <ZEMDataType_ kDataType>
class ZEMSplitD3D : public ZEMSplit {
 public:
  ZEMDataType_ perfer_input_data_type() override { return kDataType; }
};

}  // namespace zem
