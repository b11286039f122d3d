#pragma once

#include <string>

#include "bench/nets.h"

namespace zem::bench {

// A model file of the ONNX format that computes what the net does. Its input and output bear the
// names of the net's first and last blob.
std::string OnnxModel(const NetWriter& net, const ZEMBlobDimension_& input);

}  // namespace zem::bench
