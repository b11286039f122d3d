/*
 * Runs an LSTM on int8 inputs, weights and outputs, with exact integer sums inside float steps.
 * LoadBin settles how the weight scales are laid out, gets the codes of each direction and derives
 * the factors. Forward passes the input codes on as floats of the same value, computes, and
 * quantizes the result. RunSteps gives RunLstm two CodePanels for one direction; both write their
 * operand into operand_, so their sums can't run at the same time.
 */
#include "zem/layers/quant/zemlstm_int8.h"

#include <algorithm>
#include <cstring>

#include "layers/cpu/plain_gates.h"
#include "layers/quant/codes.h"
#include "layers/quant/plain_panels.h"
#include "layers/quant/sse2_pairs.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLstmINT8INT8";

// A matrix for recurrent.h that turns its operand into codes and sums exactly.
struct CodePanels {
  const int8_t* codes;
  const float* factors;
  int columns;
  float scale;       // of the operand's codes; 0: the one that fits it
  bool given_codes;  // the operand's floats are codes already
  // Scratch space for the operand's codes, with room for at least columns of them. Each Sum
  // overwrites it.
  int16_t* operand;

  void Sum(int first, int count, const float* x, const float* start, float* sums) const {
    float x_scale = scale;
    // A scale of 0 is replaced on each call by one taken from the operand itself, so it can differ
    // from step to step.
    if (x_scale == 0) StatisticsRange(x, columns, x_scale);
    // Given codes aren't scaled again, but x_scale still divides the sums below, since they stand
    // for values times that scale.
    const float multiplier = given_codes ? 1 : x_scale;
    for (int i = 0; i < columns; ++i) operand[i] = SaturateRoundToInt8(multiplier * x[i]);
    // Whole panels are written, so start, factors and sums need room for count rounded up. If
    // kPanel were 8, a count of 10 would touch 16 entries.
    for (int unit = 0; unit < count; unit += kPanel) {
      int32_t whole[kPanel];
      SumPanel(codes + PanelIndex(first + unit, 0, columns), whole);
      for (int i = 0; i < kPanel; ++i) {
        // The factor is 1 / weight scale. A sum of 600 with weight scale 100 and operand scale 20
        // adds 600 / 2000 = 0.3.
        sums[unit + i] = start[unit + i] + whole[i] * (factors[first + unit + i] / x_scale);
      }
    }
  }

  // Two columns at a time, as pairs.
  void SumPanel(const int8_t* panel, int32_t* whole) const {
    using Sums = Sse2Pairs::Sums;
    Sums low = {};
    Sums high = {};
    const auto column_at = [&](int64_t i) {
      return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(panel + i * kPanel));
    };
    // Here pair holds two 16-bit operand codes. Interleaving a and b puts the two weights of a
    // unit side by side, so each 32-bit lane gets a * x[i] + b * x[i + 1] for one unit. The first
    // half of the units goes to low, the rest to high.
    const auto add = [&](__m128i a, __m128i b, int32_t pair) {
      // Doubling each byte and shifting right by 8 extends its sign: -2 is FE, then FEFE, then
      // FFFE.
      const __m128i both = _mm_unpacklo_epi8(a, b);
      low = Sse2Pairs::Add(
          low,
          Sse2Pairs::Dot(Sums(_mm_srai_epi16(_mm_unpacklo_epi8(both, both), 8)), Sums{} + pair));
      high = Sse2Pairs::Add(
          high,
          Sse2Pairs::Dot(Sums(_mm_srai_epi16(_mm_unpackhi_epi8(both, both), 8)), Sums{} + pair));
    };
    int i = 0;
    for (; i + 2 <= columns; i += 2) {
      int32_t pair;
      std::memcpy(&pair, operand + i, sizeof(pair));
      add(column_at(i), column_at(i + 1), pair);
    }
    // An odd last column is paired with zero weights. A negative operand fills the upper half of
    // pair with ones, which these zeros cancel.
    if (i < columns) add(column_at(i), __m128i{}, operand[i]);
    std::memcpy(whole, &low, sizeof(low));
    std::memcpy(whole + Sse2Pairs::kLanes, &high, sizeof(high));
  }
};

}  // namespace

LogPlace ZEMLstmINT8::log_place() const { return kTag; }

float ZEMLstmINT8::WeightScale(size_t unit, bool recurrent) const {
  // With one scale per unit, the input and recurrent matrices share it.
  if (method_ == Method::kPerUnit) return weight_scale_[unit];
  // Scales come in pairs, input before recurrent: one pair for the whole tensor or one per unit.
  // The recurrent scale of unit 3 is then entry 2 * 3 + 1 = 7.
  return weight_scale_[(method_ == Method::kPerChannel ? 2 * unit : 0) + recurrent];
}

float ZEMLstmINT8::StateScale() const {
  // The state that is fed back is also the output, so with fixed scales it uses the output's. In
  // dynamic mode the result may be 0, which makes Sum fit a scale to each state.
  if (!dynamic_quantization_) return output_scale_[0];
  return method_ == Method::kPerUnit ? input_scale_[0] : 0;
}

ZEMErrorCode_ ZEMLstmINT8::LoadBin(std::istream& weights) {
  size_t scales = num_output_;
  // Any method name other than the two below leaves one scale per unit.
  method_ = Method::kPerUnit;
  if (quantize_methods_ == "per_channel") {
    method_ = Method::kPerChannel;
    scales *= 2;
  } else if (quantize_methods_ == "per_tensor") {
    method_ = Method::kPerTensor;
    scales = 2;
  }
  ZEMErrorCode_ code = RequireTable(HasScales(weight_scale_, scales), *this, kTag);
  if (code == ZEM_OK && !dynamic_quantization_) code = RequireInt8Scales(*this, 1, 1, kTag);
  codes_.resize(directions_);
  for (int d = 0; d < directions_ && code == ZEM_OK; ++d) code = ReadCodes(weights, codes_[d]);
  if (code != ZEM_OK) {
    work_.clear();
    return code;
  }
  const auto factors = [this](bool recurrent) {
    // The weight scales don't depend on the direction, so one set of factors serves them all.
    return UnitFactors(kLstmGates, num_output_,
                       [&](int unit) { return 1 / WeightScale(unit, recurrent); });
  };
  factors_ = {factors(false), factors(true)};
  // Both matrices use this buffer, so it must fit the one with more columns.
  operand_.resize(std::max(num_input_, num_output_));
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLstmINT8::ReadCodes(std::istream& weights, RecurrentWeights<int8_t>& codes) {
  if (use_int8bin_) return ReadDirection(weights, kLstmGates, codes);
  RecurrentWeights<float> floats;
  const ZEMErrorCode_ code = ReadDirection(weights, kLstmGates, floats);
  if (code != ZEM_OK) return code;
  codes = {floats, QuantizePanels(floats.input, num_input_, false),
           QuantizePanels(floats.recurrent, num_output_, true)};
  return ZEM_OK;
}

LargeVector<int8_t> ZEMLstmINT8::QuantizePanels(const LargeVector<float>& panels, int columns,
                                                bool recurrent) const {
  // The codes keep the panel order of the floats, so PanelIndex finds the same weight in both.
  LargeVector<int8_t> codes(panels.size());
  for (int64_t gate = 0; gate < kLstmGates; ++gate) {
    for (int unit = 0; unit < num_output_; ++unit) {
      const float scale = WeightScale(unit, recurrent);
      for (int column = 0; column < columns; ++column) {
        // Each gate starts at a padded row. If 10 units are padded to 16, unit 2 of gate 1 is row
        // 18.
        const int64_t i = PanelIndex(gate * PaddedUnits(num_output_) + unit, column, columns);
        codes[i] = SaturateRoundToInt8(panels[i] * scale);
      }
    }
  }
  return codes;
}

ZEMErrorCode_ ZEMLstmINT8::CheckInputs(const Tensors& inputs) const {
  const ZEMErrorCode_ code = ZEMLstm::CheckInputs(inputs);
  // CodePanels reads num_input_ values from each row, so a narrower row would be read past its
  // end. A wider one passes, and its further values go unused.
  if (code != ZEM_OK || inputs[0]->w() >= num_input_) return code;
  ZEM_LOG(kLogError, kTag, "rows of %d values, not %d, layer_name:%s", inputs[0]->w(), num_input_,
          name_.c_str());
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMLstmINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                   Tensors& inputs, Tensors& outputs) {
  if (inputs[0]->n() != 1) {
    ZEM_LOG(kLogError, kTag, "does not support, n:%d", inputs[0]->n());
    return ZEM_NOT_SUPPORTED;
  }
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInputs(inputs);
  if (code == ZEM_OK && !shape_only) code = UpdateScales(*this, kTag);
  if (code != ZEM_OK) return code;
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  code = GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_INT8, inputs, outputs, in, out);
  if (code != ZEM_OK)
    ZEM_LOG(kLogError, kTag, "generate bot data failed, layer_name:%s", name_.c_str());
  if (code != ZEM_OK || shape_only) return code;

  GenerateFp32Data(*rt, inputs, outputs);
  // A scale of 1 keeps the numbers, so code 57 becomes 57.0. The input panels rely on this, since
  // they are told that they get codes.
  Dequantize(Int8View(*in), fp32_inputs_[0], 1);
  ZEMLstm::Compute(fp32_inputs_, fp32_output_);
  // The range of the output is known only after Compute, and it has to set the scale before
  // Quantize reads it.
  if (dynamic_quantization_) StatisticsRange(fp32_output_, output_scale_[0]);
  return Quantize(fp32_output_, Int8View(*out), output_scale_[0]);
}

void ZEMLstmINT8::RunSteps(int direction, const RecurrentSteps& steps, float* state) {
  const RecurrentWeights<int8_t>& codes = codes_[direction];
  const CodePanels input = {
      codes.input.data(), factors_.input.data(), num_input_, input_scale_[0], true,
      operand_.data()};
  const CodePanels recurrent = {
      codes.recurrent.data(), factors_.recurrent.data(), num_output_, StateScale(), false,
      operand_.data()};
  RunLstm(CellOf(codes), input, recurrent, LstmGates(), steps, state);
}

}  // namespace zem
