/*
 * Combines two or more inputs element by element into their product, weighted sum or maximum.
 * CheckOperation and CheckSizes refuse unknown operations, missing coefficients and sizes that
 * don't go together; Compute then folds the inputs into the output from first to last. Two inputs
 * may differ along an axis where one of them has size 1, which is repeated, whereas three or more
 * must be equal in size.
 */
#include "zem/layers/cpu/zemeltwise.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include <json/value.h>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEltwise";

// Where the work of each operation counts.
constexpr uint64_t LayerStats::*kCounters[] = {&LayerStats::mul_cnt, &LayerStats::add_cnt,
                                               &LayerStats::cmp_cnt};

// The size of the table limits the operation numbers, which also index it. The entries therefore
// have to keep the order of the numbers, and a new operation needs an entry of its own.
constexpr bool IsKnown(int operation) {
  return operation >= 0 && operation < static_cast<int>(std::size(kCounters));
}

// out = formula(a, b), where one of the rows may be a single element.
template <typename Formula>
void CombineRows(const float* a, int a_width, const float* b, int b_width, float* out, int width,
                 Formula formula) {
  if (a_width == b_width) {
    MapRows(out, width, formula, a, b);
  } else if (a_width == 1) {
    MapRow(b, out, width, [=, a = *a](float b) { return formula(a, b); });
  } else {
    // Here b is the single element, as CheckSizes lets widths differ only if one of them is 1. It
    // remains the second argument, because the formula may weight a and b differently.
    MapRow(a, out, width, [=, b = *b](float a) { return formula(a, b); });
  }
}

// result = step(k)(result, input k) for one input after another, beginning with `start`.
template <typename Step>
void Combine(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out, float start,
             Step step) {
  // The first two inputs are folded in one pass that overwrites the result, so the output needs no
  // clearing, but `in` must hold at least two views.
  const auto first_two = [=, first = step(0), second = step(1)](float a, float b) {
    return second(first(start, a), b);
  };
  const auto row = [&](const ZEMBuffFp32Proxy& view, int b, int ch, int y) {
    return view.row(b, view.c == 1 ? 0 : ch, view.h == 1 ? 0 : y);
  };
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      for (int y = 0; y < out.h; ++y) {
        float* result = out.row(b, ch, y);
        CombineRows(row(in[0], b, ch, y), in[0].w, row(in[1], b, ch, y), in[1].w, result, out.w,
                    first_two);
        // Nothing is repeated from here on, since CheckSizes demands equal sizes once there is a
        // third input.
        for (size_t k = 2; k < in.size(); ++k) {
          MapRows(result, out.w, step(k), result, in[k].row(b, ch, y));
        }
      }
    }
  }
}

}  // namespace

ZEMErrorCode_ ZEMEltwise::ReadParams(ParamReader& reader) {
  int type = oper_type_;
  reader.Int("op_type", type).OptionalInt("num_coeffs", num_coeffs_, 0);
  oper_type_ = static_cast<ZEMEltWiseOperType>(type);
  if (reader.code() != ZEM_OK || num_coeffs_ == 0) return reader.code();

  constexpr char kList[] = "num_coeffs_param";
  if (!reader.Has(kList)) return ZEM_PARAM_FAILED;
  const size_t found = reader.is_text() ? reader.tokens_left() : reader.json()[kList].size();
  // The count has to match exactly. A negative num_coeffs_ turns into a huge size here and is
  // refused as well.
  if (found != static_cast<size_t>(num_coeffs_)) {
    ZEM_LOG(kLogError, kTag, "the param cnt is error, _num_coeffs:%d, param_tokens.size();%d",
            num_coeffs_, static_cast<int>(found));
    return ZEM_PARAM_FAILED;
  }
  coeffs_.reset(new float[found], std::default_delete<float[]>());
  for (int i = 0; i < num_coeffs_; ++i) {
    float& coefficient = coeffs_.get()[i];
    if (reader.is_text()) {
      reader.Float("", coefficient);
    } else {
      coefficient = reader.json()[kList][i].asFloat();
    }
  }
  return ZEM_OK;
}

bool ZEMEltwise::AddsAsTheyAre() const {
  // Looks at the first two coefficients, the ones that a sum of two inputs uses.
  return oper_type_ == kSum &&
         (num_coeffs_ == 0 || (num_coeffs_ >= 2 && CoefficientOf(0) == 1 && CoefficientOf(1) == 1));
}

LogPlace ZEMEltwise::log_place() const { return kTag; }

ZEMErrorCode_ ZEMEltwise::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                  Tensors& inputs, Tensors& outputs) {
  // Inputs that don't go together have no shape to ask for either.
  const ZEMErrorCode_ code = shape_only ? CheckSizes(inputs) : ZEM_OK;
  return code != ZEM_OK ? code : ZEMPlanarLayer::Forward(rt, shape_only, inputs, outputs);
}

ZEMErrorCode_ ZEMEltwise::CheckInputs(const Tensors& inputs) const {
  const ZEMErrorCode_ code = CheckOperation(inputs);
  return code != ZEM_OK ? code : CheckSizes(inputs);
}

ZEMErrorCode_ ZEMEltwise::CheckOperation(const Tensors& inputs) const {
  if (!IsKnown(oper_type_)) {
    ZEM_LOG_AT(kLogError, log_place(), "unknown operation:%d", oper_type_);
    return ZEM_FAILED;
  }
  // Spare coefficients are accepted, but too few are not, as Compute asks for one per input.
  if (oper_type_ == kSum && num_coeffs_ > 0 && inputs.size() > static_cast<size_t>(num_coeffs_)) {
    ZEM_LOG_AT(kLogError, log_place(), "%d inputs, but only %d coefficients",
               static_cast<int>(inputs.size()), num_coeffs_);
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMEltwise::CheckSizes(const Tensors& inputs) const {
  const ZEMBlobDimension_ first = inputs[0]->dim();
  for (size_t i = 1; i < inputs.size(); ++i) {
    const ZEMBlobDimension_ dim = inputs[i]->dim();
    // Each axis is judged by itself, so the two inputs [8,1,32] and [1,16,32] go together and give
    // [8,16,32].
    const auto fits = [&](int size, int other) {
      return size == other || (inputs.size() == 2 && std::min(size, other) == 1);
    };
    if (dim.n != first.n) {
      ZEM_LOG_AT(kLogError, log_place(), "unequal batches, %d != %d, layer_name:%s", dim.n, first.n,
                 name_.c_str());
      return ZEM_NOT_SUPPORTED;
    }
    if (fits(dim.c, first.c) && fits(dim.h, first.h) && fits(dim.w, first.w)) continue;
    LogUnequalSize(inputs, i);
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

void ZEMEltwise::LogUnequalSize(const Tensors& inputs, size_t index) const {
  const ZEMBlobDimension_ first = inputs[0]->dim();
  const ZEMBlobDimension_ dim = inputs[index]->dim();
  ZEM_LOG_AT(kLogError, log_place(),
             "eltwise not support different tensor_size more than two tenser, "
             "[%d,%d,%d] != [%d,%d,%d]",
             dim.c, dim.h, dim.w, first.c, first.h, first.w);
}

ZEMErrorCode_ ZEMEltwise::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                 const Tensors& inputs) {
  dim = inputs[0]->dim();
  for (const std::shared_ptr<ZEMTensor>& input : inputs) {
    dim = {dim.n, std::max(dim.c, input->c()), std::max(dim.h, input->h()),
           std::max(dim.w, input->w())};
  }
  return ZEM_OK;
}

void ZEMEltwise::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  // The start values are neutral: 1 * x, 0 + x and the larger of -INFINITY and x leave the first
  // input as it is, apart from its coefficient in a sum.
  if (oper_type_ == kProduct) {
    Combine(in, out, 1, [](size_t) { return [](float y, float x) { return y * x; }; });
  } else if (oper_type_ == kSum) {
    Combine(in, out, 0, [this](size_t k) {
      return [factor = CoefficientOf(k)](float y, float x) { return factor * x + y; };
    });
  } else {
    Combine(in, out, -INFINITY,
            [](size_t) { return [](float y, float x) { return y > x ? y : x; }; });
  }
}

ZEMErrorCode_ ZEMEltwise::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors& inputs,
                                          Tensors& outputs, LayerStats& stats) {
  stats = {};
  if (!IsKnown(oper_type_)) return ZEM_FAILED;
  const ZEMTensor& output = *outputs[0];
  // Folding n inputs takes n - 1 operations per output element: 3 inputs with an output of
  // 1x8x16x16 give 2 * 2048 = 4096. Multiplying by the coefficients is not counted.
  const uint64_t count =
      (inputs.size() - 1) * uint64_t(output.n()) * output.c() * output.h() * output.w();
  stats.*kCounters[oper_type_] = count;
  return ZEM_OK;
}

}  // namespace zem
