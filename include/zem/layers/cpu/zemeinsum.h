#pragma once

#include <array>
#include <vector>

#include "zem/core/large_vector.h"
#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// The product of two inputs, summed over the axes that the output lacks. Only JSON descriptions
// give the equation, and they give it resolved. Its axes are counted 0 to 3, the output's first.
// Each input is rearranged into a dense copy in which the summed axes come last, so that the terms
// of one sum lie side by side in both copies. An input that is laid out so already needs none.
class ZEM_API ZEMEinsum : public ZEMPlanarLayer {
 public:
  using Axes = std::array<int64_t, 4>;

  // How to go through the operands and the dense result. Axes that the output lacks come first and
  // have a size of 1, so that the innermost one is always the last.
  struct Walk {
    Axes sizes = {1, 1, 1, 1};
    Axes a_steps = {};
    Axes b_steps = {};
    Axes out_steps = {};
    int64_t terms = 1;  // of every sum, and from one element of the innermost axis to the next
  };

  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  // Compute calls one of these; forms for other instruction sets replace them. Along the innermost
  // axis, `a` stays where it is (Z) or moves as `b` does (S); elements are single products or sums
  // of them (M).
  virtual void InnerProcess_ZS(const float* a, const float* b, const Walk& walk, float* out);
  virtual void InnerProcess_SS(const float* a, const float* b, const Walk& walk, float* out);
  virtual void InnerProcess_ZMSM(const float* a, const float* b, const Walk& walk, float* out);
  virtual void InnerProcess_SMSM(const float* a, const float* b, const Walk& walk, float* out);

 protected:
  // Input, axis, input, axis: an axis of the output has the larger one of these two sizes.
  using SizeSource = std::array<int, 4>;
  // The places of axes in an input's copy.
  struct InputRule {
    std::array<int, 4> transpose = {};  // of the input's own; -1: summed while copying
    std::array<int, 4> map = {};        // of the equation's; -1: the input lacks it
  };

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

  int out_axis_num_ = 0;
  std::array<SizeSource, 4> out_sizes_ = {};
  std::array<InputRule, 2> rules_;

 private:
  struct Operand {
    int64_t size = 0;      // of the copy
    Axes fill_steps = {};  // in the copy, along the input's own axes
    Axes steps = {};       // along the output's, as in a Walk
    int64_t terms = 1;
    bool moves = false;  // along the innermost axis
    bool fits = false;
  };

  Axes OutputSizes(const std::array<Axes, 2>& inputs) const;
  std::array<Operand, 2> MakeOperands(const std::array<Axes, 2>& inputs) const;
  // `output` as in a Walk.
  Operand MakeOperand(const InputRule& rule, const Axes& input, const Axes& output) const;

  std::array<LargeVector<float>, 2> copies_;
  LargeVector<float> result_;
};

}  // namespace zem
