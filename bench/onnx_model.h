#pragma once

#include <string>

#include "bench/quantised_net.h"

namespace zem::bench {

// A model file of the ONNX format that computes what the net does, on blobs of the same names. With
// the ranges of all blobs it does so in 8 bits.
std::string OnnxModel(const NetWriter& net, const std::vector<Range>& ranges = {});

}  // namespace zem::bench
