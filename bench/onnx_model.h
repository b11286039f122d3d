#pragma once

#include <string>

#include "bench/quantised_net.h"

namespace zem::bench {

// A model file of the ONNX format that computes what the net does. Its input and output bear the
// names of the net's first and last blob. With the ranges of all blobs, convolutions and what lies
// between them have 8 bits.
std::string OnnxModel(const NetWriter& net, const ZEMBlobDimension_& input,
                      const std::vector<Range>& ranges = {});

}  // namespace zem::bench
