/*
 * Computes a fully connected layer from int8 inputs and int8 weights. LoadBin reads the weights as
 * codes or quantizes floats, and with fixed scales also turns the biases into integers.
 * ComputeCodes sums the products exactly; it then scales each sum straight to an output code or,
 * in dynamic mode, keeps all results as floats until their range has given the output scale.
 */
#include "zem/layers/quant/zemlinear_int8.h"

#include <algorithm>

#include "layers/quant/codes.h"
#include "zem/core/zemrtresource.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLinearINT8";

// With 16-bit inputs and a signed sum, the compiler multiplies pairs. That sum can't overflow
// within a piece.
uint32_t SumOfProducts(const int16_t* x, const int8_t* weights, int64_t count) {
  // With inputs that were int8 codes, a product is at most 128 * 128 = 2^14 in size, so 2^16 of
  // them stay within 2^30.
  constexpr int64_t kPiece = 1 << 16;
  // The pieces are added unsigned, so a large total wraps around, where signed overflow would be
  // undefined.
  uint32_t total = 0;
  for (int64_t first = 0; first < count; first += kPiece) {
    int32_t sum = 0;
    for (int64_t i = first; i < std::min(first + kPiece, count); ++i)
      sum += x[i] * int16_t{weights[i]};
    total += sum;
  }
  return total;
}

}  // namespace

LogPlace ZEMLinearINT8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMLinearINT8::LoadBin(std::istream& weights) {
  ZEMErrorCode_ code = RequireTable(HasScales(weight_scale_, num_output_), *this, log_place());
  if (code == ZEM_OK && !dynamic_quantization_) code = RequireInt8Scales(*this, 1, 1, log_place());
  if (code == ZEM_OK) code = ReadCodes(weights);
  // Forward takes empty codes as a sign that loading failed, so codes already read must go if a
  // later step fails.
  if (code != ZEM_OK) weight_int8_.clear();
  // Dynamic mode needs no integer biases, since ComputeCodes adds the float ones after dividing.
  if (code != ZEM_OK || dynamic_quantization_) return code;
  const size_t row = num_input_;
  bias_int32_.resize(num_output_);
  for (int o = 0; o < num_output_; ++o) {
    // The bias is added to the integer sum and so needs the same scale. A bias of 0.5 with weight
    // scale 100 and input scale 20 becomes 1000.
    const int32_t bias = SaturateRoundToInt32(bias_[o] * weight_scale_[o] * input_scale_[0]);
    bias_int32_[o] = LimitBias(bias, {&weight_int8_[o * row], row}, 128);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLinearINT8::ReadCodes(std::istream& weights) {
  const int64_t count = int64_t{num_input_} * num_output_;
  if (use_int8bin_) {
    const ZEMErrorCode_ code = ReadWeights(weights, count, kSpareCodes, weight_int8_, log_place());
    // Such a file has biases whatever has_bias says.
    return code == ZEM_OK ? ReadWeights(weights, num_output_, 0, bias_, log_place()) : code;
  }
  const ZEMErrorCode_ code = ZEMLinear::LoadBin(weights);
  if (code != ZEM_OK) return code;
  weight_int8_.assign(count + kSpareCodes, 0);
  QuantizeRows(weight_.data(), num_output_, num_input_, weight_scale_.data(), weight_int8_.data());
  // This must come after QuantizeRows, which still reads the float weights.
  DropWeights();
  // Later code reads a bias for each output, whatever the float loader left here.
  bias_.resize(num_output_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLinearINT8::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                    const Tensors& inputs) {
  dim = {inputs[0]->n(), inputs[0]->c(), 1, num_output_};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLinearINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                     Tensors& inputs, Tensors& outputs) {
  if (!shape_only && weight_int8_.empty()) {
    ZEM_LOG_AT(kLogError, log_place(), "no weights, layer name:%s", name_.c_str());
    return ZEM_FAILED;
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  ZEMErrorCode_ code = shape_only ? ZEM_OK : UpdateScales(*this, log_place());
  if (code == ZEM_OK)
    code = PrepareLinear(rt, shape_only, ZEM_INT8, inputs, outputs, in, out, log_place());
  if (code == ZEM_OK && !shape_only) ComputeCodes(*rt, Int8View(*in), Int8View(*out));
  return code;
}

void ZEMLinearINT8::ComputeCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                 const ZEMBuffInt8Proxy& out) {
  const int64_t rows = int64_t{out.n} * out.c;
  // The workspace holds the float results, if there are any, and then one widened input row. In
  // dynamic mode 10 rows of 4 outputs put x behind 40 floats.
  const int64_t floats = dynamic_quantization_ ? rows * out.w : 0;
  float* values =
      static_cast<float*>(rt.GetSharedWorkSpace(floats * sizeof(float) + in.w * sizeof(int16_t)));
  int16_t* x = reinterpret_cast<int16_t*>(values + floats);
  for (int64_t y = 0; y < rows; ++y) {
    // Each row is widened to 16 bits once and then used for all outputs.
    std::copy_n(in.data + y * in.plane_stride, in.w, x);
    for (int64_t o = 0; o < out.w; ++o) {
      const uint32_t sum = SumOfProducts(x, &weight_int8_[o * in.w], in.w);
      const float divisor = weight_scale_[o] * input_scale_[0];
      if (dynamic_quantization_) {
        values[y * out.w + o] = static_cast<int32_t>(sum) / divisor + bias_[o];
      } else {
        // The sum carries the product of weight and input scale, which the division takes out
        // again. A sum of 1000 with divisor 2000 and output scale 50 gives code 25.
        out.data[y * out.plane_stride + o] = SaturateRoundToInt8(
            static_cast<int32_t>(sum + bias_int32_[o]) * (output_scale_[0] / divisor));
      }
    }
  }
  if (!dynamic_quantization_) return;
  const ZEMBuffFp32Proxy result = {out, 8, int64_t{out.c} * out.w, out.w, out.w, values};
  // The range spans all rows, so no value can be quantized before the last one is computed.
  StatisticsRange(result, output_scale_[0]);
  Quantize(result, out, output_scale_[0]);
}

}  // namespace zem
