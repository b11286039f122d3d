#pragma once

#include <string>
#include <vector>

#include "bench/nets.h"
#include "tests/blob_range.h"

// Nets for the running modes that compute with 8-bit numbers.
namespace zem::bench {

using test::Range;

// One for each blob, from a run in floats. A layer in front of a ReLU gets the ReLU's, which cuts
// off the rest anyway.
std::vector<Range> Calibrate(const NetWriter& net);

// The file of scales for int8 or uint8 modes.
std::string QuantisationTable(const NetWriter& net, const std::vector<Range>& ranges, bool uint8);
// The file of weights for uint8 modes.
std::string Uint8Weights(const NetWriter& net, const std::vector<Range>& ranges);

}  // namespace zem::bench
