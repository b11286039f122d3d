/*
 * Multiplies each input row of num_input_ values by a weight matrix and adds an optional bias,
 * giving num_output_ values. Forward checks the weights and the row width, has the buffers
 * prepared and hands them to Compute; a shape-only pass skips both the checks and the arithmetic.
 * The arithmetic is in the free function MultiplyRows, which needs nothing from the layer but
 * pointers.
 */
#include "zem/layers/cpu/zemlinear.h"

#include <algorithm>

#include "layers/cpu/multiply_rows.h"
#include "layers/cpu/windows.h"
#include "net/param_reader.h"
#include "platform/memory.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLinear";

}  // namespace

ZEMErrorCode_ ZEMLinear::ReadParams(ParamReader& reader) {
  reader.ExpectTokens(2, kTag).Int("num_input", num_input_, 0).Int("num_output", num_output_, 0);
  // The text form isn't asked about a bias, so has_bias_ keeps its value there.
  if (!reader.is_text()) reader.OptionalFlag("has_bias", has_bias_);
  return reader.code();
}

ZEMErrorCode_ ZEMLinear::LoadBin(std::istream& weights) {
  const int64_t count = int64_t{num_input_} * num_output_;
  // Fills the count up to a multiple of 8 and adds 8 more: 10 weights get 6 + 8 = 14 spare, 16 get
  // 8.
  const int spare = static_cast<int>(-count & 7) + 8;
  const ZEMErrorCode_ code = ReadWeights(weights, count, spare, weight_, kTag);
  if (code != ZEM_OK || !has_bias_) return code;
  return ReadWeights(weights, num_output_, 0, bias_, kTag);
}

// Hosts know the type of weight(), which is why it isn't a LargeVector.
void ZEMLinear::DropWeights() {
  // This has to come before the assignment, while the vector still owns the memory. Afterwards
  // CheckWeights fails until LoadBin has run again.
  platform::EmptyPages(weight_.data(), weight_.size() * sizeof(float));
  weight_ = std::vector<float>();
}

ZEMErrorCode_ ZEMLinear::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                const Tensors& inputs) {
  dim = inputs[0]->dim();
  dim.w = num_output_;
  return ZEM_OK;
}

// Hosts know their models' figures, and these count every product twice and the channels never.
ZEMErrorCode_ ZEMLinear::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors& inputs, Tensors&,
                                         LayerStats& stats) {
  const ZEMBlobDimension_ input = inputs[0]->dim();
  // The leading 2ull makes each step of the product 64 bits wide, where ints could overflow.
  stats = {.mac_cnt = 2ull * input.n * input.w * input.h * num_input_ * num_output_};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLinear::CheckWeights() const {
  if (!weight_.empty() && (!bias_.empty() || !has_bias_)) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "no weights, layer name:%s", name_.c_str());
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMLinear::CheckInput(const ZEMTensor& input, LogPlace place) const {
  if (input.w() == num_input_) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "rows of %d values, not %d, layer_name:%s", input.w(), num_input_,
             name_.c_str());
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMLinear::PrepareLinear(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                       ZEMDataType_ type, Tensors& inputs, Tensors& outputs,
                                       std::shared_ptr<ZEMBuff>& in_buff,
                                       std::shared_ptr<ZEMBuff>& out_buff, LogPlace place) {
  // A row of the wrong width is refused before the buffers are prepared.
  if (!shape_only && CheckInput(*inputs[0], place) != ZEM_OK) return ZEM_FAILED;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShape(rt, shape_only, type, inputs, outputs, in_buff, out_buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "generate data failed, layer_name:%s", name_.c_str());
  }
  return code;
}

ZEMErrorCode_ ZEMLinear::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                 Tensors& inputs, Tensors& outputs) {
  // Shapes don't depend on the weights, so a shape-only pass works before LoadBin and after
  // DropWeights.
  if (!shape_only && CheckWeights() != ZEM_OK) return ZEM_FAILED;
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code =
      PrepareLinear(rt, shape_only, ZEM_FP32, inputs, outputs, in_buff, out_buff, log_place());
  if (code != ZEM_OK || shape_only) return code;
  Compute(Fp32View(*in_buff), Fp32View(*out_buff));
  return ZEM_OK;
}

LogPlace ZEMLinear::log_place() const { return kTag; }

void ZEMLinear::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
  MultiplyRows(in, out, weight_.data(), has_bias_ ? bias_.data() : nullptr);
}

void MultiplyRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const float* weights,
                  const float* bias) {
  // Batch items, channels and rows are taken as one run of rows, so the rows have to lie
  // row_stride apart across channels and batch items too.
  const int64_t rows = int64_t{out.n} * out.c * out.h;
  for (int64_t y = 0; y < rows; ++y) {
    float* row = out.data + y * out.row_stride;
    // SumProducts adds to what the output holds, so each row starts as the bias or as 0. Without
    // this, old buffer contents would end up in the sums.
    if (bias) {
      std::copy_n(bias, out.w, row);
    } else {
      std::fill_n(row, out.w, 0.0f);
    }
  }
  // A product doesn't mind which side is called the weight. With the matrix as the picture, eight
  // outputs are computed side by side even when there is a single row.
  const Window window = {.w = in.w};
  // The matrix is stored output by output, and src_column steps from one to the next: with in.w 3,
  // output 2 uses weights 6 to 8.
  const WindowGrid grid = {.w = out.w, .src_column = in.w};
  // Each input row stands in for the weights of one channel, so the channels are as many as the
  // rows, and dst_plane is the distance between output rows.
  const WindowWeights input_rows = {.channels = rows,
                                    .weight = in.data,
                                    .weight_stride = in.row_stride,
                                    .adds = true,
                                    .dst_plane = out.row_stride};
  SumProducts(window, grid, input_rows, weights, out.data);
}

}  // namespace zem
