#pragma once

#include "bench/layer_race.h"
#include "bench/onednn.h"

// A convolution of one shape as a layer of any mode, and as the name of a row.
namespace zem::bench {

inline std::string ParamsOf(const ConvShape& s, int pad) {
  std::string params;
  for (const int value : {s.outputs, s.kernel, s.stride, pad, 1, s.group,
                          s.outputs * s.inputs / s.group * s.kernel * s.kernel}) {
    params += std::to_string(value) + " ";
  }
  return params;
}

inline Layer::Setup SetupOf(const char* type, const ConvShape& s, int pad,
                            const std::string& more = "") {
  const int weights = s.outputs * (s.inputs * s.kernel * s.kernel + 5) + 1;
  return {type, ParamsOf(s, pad) + more, {{1, s.inputs, s.height, s.width}}, weights};
}

inline std::string NameOf(const ConvShape& s) {
  const auto text = [](int value) { return std::to_string(value); };
  return text(s.kernel) + "x" + text(s.kernel) + (s.group > 1 ? "dw" : "") + "_s" + text(s.stride) +
         "/" + text(s.inputs) + "to" + text(s.outputs) + "/" + text(s.width) + "x" + text(s.height);
}

}  // namespace zem::bench
