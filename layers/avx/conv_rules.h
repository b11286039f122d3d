#pragma once

#include <span>
#include <string>

#include "layers/avx/conv_state.h"

namespace zem {

// A kind of convolution, and the routine that computes it.
struct ConvRule {
  static constexpr int kAny = 0;
  static constexpr int kUpTo4 = -4;  // a stride, which the name then bears
  enum Groups { kOne, kDepthwise, kAnyGroups };
  enum Ending { kByFusing, kByThreadsAndFusing, kNone };

  int kernel_h, kernel_w;
  int stride_h, stride_w;
  bool dilated;
  Groups groups;
  int width;  // of an input that has no border at its sides
  const char* stem;
  ConvAVXKernelFunc routine;
  Ending ending = kByFusing;

  // The kernel's name in tests and benchmarks, such as "ConvAVXKx3SW2FMA"; empty for the last rule.
  std::string Name(const ConvGeometry& geometry, bool multi_thread, bool fused) const;
};

std::span<const ConvRule> ConvRules();
// The first rule that fits; the last one fits everything.
const ConvRule& SelectConvAVXKernel(const ConvGeometry& geometry, int inputs, int outputs,
                                    int width);

}  // namespace zem
