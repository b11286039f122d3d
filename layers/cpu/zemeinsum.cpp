/*
 * Computes an einsum of two inputs, each output element being a sum of `terms` products. The
 * parameters tell where an output axis gets its size and where each input axis goes. MakeOperand
 * turns them into the layout of a copy and the steps for walking it, with the summed axes last and
 * adjacent. CheckInputs refuses what such steps cannot express, and Compute relies on that: it
 * copies the inputs that lie differently, then picks one of four inner loops.
 */
#include "zem/layers/cpu/zemeinsum.h"

#include <algorithm>
#include <functional>
#include <span>

#include <json/value.h>

#include "core/strided_copy.h"
#include "layers/cpu/einsum_runs.h"
#include "layers/cpu/map_row.h"
#include "layers/cpu/planes.h"
#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEinsum";

using Axes = ZEMEinsum::Axes;
using Walk = ZEMEinsum::Walk;

// False unless it is a list of just so many numbers, none of them out of range.
bool ReadNumbers(const Json::Value& list, int least, int most, std::span<int> numbers) {
  if (!list.isArray() || list.size() != numbers.size()) return false;
  for (Json::ArrayIndex i = 0; i < list.size(); ++i) {
    numbers[i] = list[i].asInt();
    if (numbers[i] < least || numbers[i] > most) return false;
  }
  return true;
}

// The distance between neighbours along each axis if nothing is padded: sizes 2, 3, 4, 5 give 60,
// 20, 5, 1.
Axes DenseSteps(const Axes& sizes) {
  return {sizes[1] * sizes[2] * sizes[3], sizes[2] * sizes[3], sizes[3], 1};
}

// The axes that an output lacks follow the others in its tensor, but come first in a walk.
Axes Aligned(Axes sizes, int axis_num) {
  // Two axes turn from 5, 7, 1, 1 into 1, 1, 5, 7, so the innermost loop of a walk follows the
  // last output axis.
  std::rotate(sizes.begin(), sizes.begin() + axis_num, sizes.end());
  return sizes;
}

// How far the last element that a walk reaches lies behind the first one.
int64_t Reach(const Axes& sizes, const Axes& steps) {
  int64_t reach = 0;
  for (int i = 0; i < 4; ++i) reach += (sizes[i] - 1) * steps[i];
  return reach;
}

// Whether a tensor's rows have no padding and its elements lie where the steps lead.
bool LiesAt(const ZEMBuffFp32Proxy& view, const Axes& steps) {
  const Axes sizes = {view.n, view.c, view.h, view.w};
  const Axes own = DenseSteps(sizes);
  for (int i = 0; i < 4; ++i) {
    if (sizes[i] > 1 && steps[i] != own[i]) return false;
  }
  return view.row_stride == view.w;
}

// Adds every element to the one that the steps lead to.
void AddElements(const ZEMBuffFp32Proxy& in, const Axes& steps, float* to) {
  // An axis with step 0 stays on the same target, which sums it away, so the target has to be
  // zeroed beforehand.
  for (int b = 0; b < in.n; ++b) {
    for (int ch = 0; ch < in.c; ++ch) {
      for (int y = 0; y < in.h; ++y) {
        const float* from = in.row(b, ch, y);
        float* row = to + b * steps[0] + ch * steps[1] + y * steps[2];
        if (steps[3] == 1) {
          MapRows(row, in.w, std::plus(), row, from);
        } else {
          for (int x = 0; x < in.w; ++x) row[x * steps[3]] += from[x];
        }
      }
    }
  }
}

}  // namespace

ZEMErrorCode_ ZEMEinsum::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  if (reader.Int("out_axis_num", out_axis_num_, 1).code() != ZEM_OK) return reader.code();
  const Json::Value& json = reader.json();
  const Json::Value& two_sizes = json["out_size_need_compare"];
  const Json::Value& sizes = json["out_size_info"];
  const auto has_all = [this](const Json::Value& list) {
    return list.isArray() && list.size() == static_cast<unsigned>(out_axis_num_);
  };
  if (out_axis_num_ > 4 || !has_all(two_sizes) || !has_all(sizes)) return ZEM_PARAM_FAILED;
  for (int i = 0; i < out_axis_num_; ++i) {
    SizeSource& source = out_sizes_[i];
    const bool two = two_sizes[i].asBool();
    // One or two pairs of input number and axis. A single pair is doubled below, so that
    // OutputSizes can take the larger of two sizes in either case. The range 0 to 3 suits the
    // axes; the input numbers are held to 0 and 1 separately.
    if (!ReadNumbers(sizes[i], 0, 3, std::span(source).first(two ? 4 : 2))) return ZEM_PARAM_FAILED;
    if (!two) std::copy_n(source.begin(), 2, source.begin() + 2);
    if (source[0] > 1 || source[2] > 1) return ZEM_PARAM_FAILED;
  }
  const bool complete = ReadNumbers(json["transpose_ipt0"], -1, 3, rules_[0].transpose) &&
                        ReadNumbers(json["transpose_ipt1"], -1, 3, rules_[1].transpose) &&
                        ReadNumbers(json["ipt0_map"], -1, 3, rules_[0].map) &&
                        ReadNumbers(json["ipt1_map"], -1, 3, rules_[1].map);
  return complete ? ZEM_OK : ZEM_PARAM_FAILED;
}

LogPlace ZEMEinsum::log_place() const { return kTag; }

Axes ZEMEinsum::OutputSizes(const std::array<Axes, 2>& inputs) const {
  Axes sizes = {1, 1, 1, 1};
  for (int i = 0; i < out_axis_num_; ++i) {
    const auto [input, axis, other_input, other_axis] = out_sizes_[i];
    sizes[i] = std::max(inputs[input][axis], inputs[other_input][other_axis]);
  }
  return sizes;
}

ZEMErrorCode_ ZEMEinsum::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                const Tensors& inputs) {
  return ToDimension(OutputSizes({ExtentsOf(inputs[0]->dim()), ExtentsOf(inputs[1]->dim())}), dim);
}

std::array<ZEMEinsum::Operand, 2> ZEMEinsum::MakeOperands(const std::array<Axes, 2>& inputs) const {
  const Axes output = Aligned(OutputSizes(inputs), out_axis_num_);
  return {MakeOperand(rules_[0], inputs[0], output), MakeOperand(rules_[1], inputs[1], output)};
}

ZEMEinsum::Operand ZEMEinsum::MakeOperand(const InputRule& rule, const Axes& input,
                                          const Axes& output) const {
  // An input of 2, 3, 4, 5 with the transpose 1, -1, 0, 2 makes a copy of 4, 2, 5, 1 with steps
  // 10, 5, 1, 1. Its axis 0 is then filled with step 5, axis 2 with 10 and axis 3 with 1, while
  // axis 1 is summed away.
  Axes copy = {1, 1, 1, 1};
  for (int axis = 0; axis < 4; ++axis) {
    if (rule.transpose[axis] >= 0) copy[rule.transpose[axis]] = input[axis];
  }
  const Axes steps = DenseSteps(copy);
  Operand made = {.size = copy[0] * steps[0]};
  for (int axis = 0; axis < 4; ++axis) {
    if (rule.transpose[axis] >= 0) made.fill_steps[axis] = steps[rule.transpose[axis]];
  }

  Axes summed = copy;
  for (int i = 4 - out_axis_num_; i < 4; ++i) {
    const int place = rule.map[i - 4 + out_axis_num_];
    // Overwritten for each axis, so in the end it tells whether the operand advances along the
    // last output axis, the one that a run follows.
    made.moves = place >= 0 && copy[place] == output[i];
    if (place < 0) continue;
    summed[place] = 1;
    if (copy[place] == 1) continue;  // repeated when the output is larger
    if (copy[place] != output[i]) return made;
    made.steps[i] = steps[place];
  }
  // Axes that went to the output count as 1 by now. If places 0 and 1 of the copy 4, 2, 5, 1 did,
  // 5 terms remain.
  made.terms = summed[0] * DenseSteps(summed)[0];

  // The inner loops expect the terms of one element side by side and those of the next right
  // behind them, hence a last step of exactly `terms`, or 0 for an operand that stands still. The
  // two Reach tests keep filling and reading inside the copy.
  const auto behind_terms = [&](int64_t step) { return step == 0 || step >= made.terms; };
  made.fits = std::all_of(made.steps.begin(), made.steps.end(), behind_terms) &&
              (made.steps[3] == 0 || made.steps[3] == made.terms) &&
              Reach(input, made.fill_steps) < made.size &&
              Reach(output, made.steps) + made.terms - 1 < made.size;
  return made;
}

ZEMErrorCode_ ZEMEinsum::CheckInputs(const Tensors& inputs) const {
  const std::array<Axes, 2> sizes = {ExtentsOf(inputs[0]->dim()), ExtentsOf(inputs[1]->dim())};
  const auto [first, second] = MakeOperands(sizes);
  if (out_axis_num_ < 1 || !first.fits || !second.fits || first.terms != second.terms) {
    ZEM_LOG_AT(kLogError, log_place(), "the inputs do not fit the equation, layer_name:%s",
               name_.c_str());
    return ZEM_FAILED;
  }
  // Compute lets one operand stand still but needs the other to advance along the last output
  // axis.
  if (first.moves || second.moves) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "Don't Support This Case: %d", first.terms > 1 ? 4 : 0);
  return ZEM_INVALID_ARGUMENT;
}

void ZEMEinsum::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  std::array<Axes, 2> sizes;
  for (int i = 0; i < 2; ++i) sizes[i] = {in[i].n, in[i].c, in[i].h, in[i].w};
  const std::array<Operand, 2> operands = MakeOperands(sizes);
  // Copying takes longer than most products do.
  const float* values[2] = {in[0].data, in[1].data};
  for (int i = 0; i < 2; ++i) {
    // An input is read in place if its steps match and its total size shows no padding. Otherwise,
    // as when an axis is summed or moved, its elements are added into a zeroed copy.
    if (LiesAt(in[i], operands[i].fill_steps) && operands[i].size == in[i].n * in[i].batch_stride)
      continue;
    copies_[i].assign(operands[i].size, 0);
    AddElements(in[i], operands[i].fill_steps, copies_[i].data());
    values[i] = copies_[i].data();
  }

  // Makes b the operand that advances, since CheckInputs demands at least one. The order doesn't
  // matter to a product, and a.moves and the number of terms are then enough to choose the loop.
  const int still = operands[1].moves ? 0 : 1;  // if any of them is
  const Operand& a = operands[still];
  const Operand& b = operands[1 - still];
  const Axes output = Aligned(OutputSizes(sizes), out_axis_num_);
  const Walk walk = {output, a.steps, b.steps, DenseSteps(output), a.terms};
  const bool dense = out.row_stride == out.w;
  // The inner loops write rows without gaps, so an output with padded rows is computed in result_
  // and spread out at the end.
  if (!dense) result_.resize(output[0] * walk.out_steps[0]);
  constexpr decltype(&ZEMEinsum::InnerProcess_ZS) kProcesses[2][2] = {
      {&ZEMEinsum::InnerProcess_ZS, &ZEMEinsum::InnerProcess_ZMSM},
      {&ZEMEinsum::InnerProcess_SS, &ZEMEinsum::InnerProcess_SMSM}};
  (this->*kProcesses[a.moves][a.terms != 1])(values[still], values[1 - still], walk,
                                             dense ? out.data : result_.data());
  if (dense) return;

  const auto [batch, plane, row, one] = DenseSteps({out.n, out.c, out.h, out.w});
  StridedCopy({1, out.n, out.c, out.h, out.w}, out.data,
              {0, out.batch_stride, out.plane_stride, out.row_stride, 1},
              static_cast<const float*>(result_.data()), {0, batch, plane, row, one});
}

void ZEMEinsum::InnerProcess_ZS(const float* a, const float* b, const Walk& walk, float* out) {
  ForEachRun(a, b, walk, out, [&](const float* a, const float* b, float* out) {
    MapRow(b, out, walk.sizes[3], [a = *a](float b) { return b * a; });
  });
}

void ZEMEinsum::InnerProcess_SS(const float* a, const float* b, const Walk& walk, float* out) {
  ForEachRun(a, b, walk, out, [&](const float* a, const float* b, float* out) {
    MapRows(
        out, walk.sizes[3], [](float a, float b) { return b * a; }, a, b);
  });
}

void ZEMEinsum::InnerProcess_ZMSM(const float* a, const float* b, const Walk& walk, float* out) {
  const int terms = static_cast<int>(walk.terms);
  // Done as a convolution: a row of a holds the weights of a window that is `terms` wide and moves
  // on by `terms` columns over b. With 3 terms, output 1 sums a[0..2] times b[3..5]. The rows of a
  // matrix all read the same b.
  const Window window = {.w = terms};
  const WindowGrid grid = {.w = static_cast<int>(walk.sizes[3]), .src_column = terms};
  ForEachMatrix(a, b, walk, out, [&](const float* a, const float* b, float* out, int64_t rows) {
    const WindowWeights weights = {.channels = rows,
                                   .weight = a,
                                   .weight_stride = walk.a_steps[2],
                                   .dst_plane = walk.out_steps[2]};
    SumProducts(window, grid, weights, b, out);
  });
}

void ZEMEinsum::InnerProcess_SMSM(const float* a, const float* b, const Walk& walk, float* out) {
  ForEachRun(a, b, walk, out, [&](const float* a, const float* b, float* out) {
    // Both pointers run on from one output element to the next without a jump, which is right only
    // because MakeOperand insists on a last step of `terms`.
    for (int64_t i = 0; i < walk.sizes[3]; ++i) {
      float sum = 0;
      for (int64_t k = 0; k < walk.terms; ++k) sum += *b++ * *a++;
      out[i] = sum;
    }
  });
}

}  // namespace zem
