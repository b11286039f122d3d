#include "zem/layers/cpu/zemconvolution.h"

#include <algorithm>
#include <climits>

#include "layers/cpu/border.h"
#include "layers/cpu/windows.h"
#include "net/open_buffs.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolution";

constexpr char kPlain[] = "Convolution";
constexpr char kDilated[] = "ConvolutionDilated";
constexpr char kIrregular[] = "ConvolutionIrregularKernel";

}  // namespace

ZEMErrorCode_ ZEMConvolution::ReadParams(ParamReader& reader) {
  const bool irregular = layer_type_ == kIrregular;
  if (!irregular && layer_type_ != kPlain && layer_type_ != kDilated) {
    ZEM_LOG(kLogError, kTag, "error layer type:%s", layer_type_.c_str());
    return ZEM_PARAM_FAILED;
  }
  reader.Int("output_channel", output_channel_, 0);
  if (irregular) {
    reader.Int("kernel_h", kernel_h_, 1).Int("kernel_w", kernel_w_, 1);
  } else {
    reader.IntPair("kernel", "kernel_h", kernel_h_, "kernel_w", kernel_w_, 1);
  }
  reader.IntPair("stride", "stride_h", stride_h_, "stride_w", stride_w_, 1);
  if (irregular && reader.is_text()) {
    reader.Int("pad_y", pad_y_).Int("pad_x", pad_x_);
  } else {
    reader.IntPair("pad", "pad_y", pad_y_, "pad_x", pad_x_);
  }
  reader.Flag("has_bias", has_bias_).Int("group", group_, 1);
  ReadDilation(reader);
  reader.Int("weight_data_size", weight_data_size_, 0);
  if (!reader.is_text()) reader.OptionalText("platform", platform_);
  return reader.code();
}

void ZEMConvolution::ReadDilation(ParamReader& reader) {
  const bool plain = layer_type_ == kPlain;
  if (plain && reader.is_text()) return;
  if (reader.Has("dilate")) {
    reader.Int("dilate", dilate_, 0);
    dilate_x_ = dilate_y_ = dilate_;
  } else if (plain) {
    reader.OptionalInt("dilate_x", dilate_x_, 0).OptionalInt("dilate_y", dilate_y_, 0);
  } else {
    reader.Int("dilate_x", dilate_x_, 0).Int("dilate_y", dilate_y_, 0);
    dilate_ = 0;
  }
  // A single row or column has nothing to spread.
  if (kernel_w_ == 1) dilate_x_ = std::max(dilate_x_, 1);
  if (kernel_h_ == 1) dilate_y_ = std::max(dilate_y_, 1);
  if (std::min(dilate_x_, dilate_y_) < 1) reader.Refuse("dilate");
}

ZEMErrorCode_ ZEMConvolution::LoadBin(std::istream& weights) {
  if (layer_type_ == kPlain) {
    std::shared_ptr<float> word;  // in front of this type's weights, without a meaning
    const ZEMErrorCode_ code = ReadWeights(weights, 1, 0, word, kTag);
    if (code != ZEM_OK) return code;
  }
  const ZEMErrorCode_ code = ReadWeights(weights, weight_data_size_, kSpareWeights, weight_, kTag);
  if (code != ZEM_OK || !has_bias_) return code;
  bias_data_size_ = output_channel_;
  return ReadWeights(weights, bias_data_size_, 0, bias_, kTag);
}

ZEMErrorCode_ ZEMConvolution::SyncParamToDev() {
  pad_tensor_ = std::make_shared<ZEMTensor>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvolution::Clear() {
  pad_tensor_ = nullptr;
  return ZEM_OK;
}

std::string ZEMConvolution::Describe() const {
  return layer_type_ + "_k" + std::to_string(kernel_w_) + "s" + std::to_string(stride_w_) + "g" +
         std::to_string(group_) + "o" + std::to_string(output_channel_);
}

uint64_t ZEMConvolution::WeightsPerOutput(int input_channels) const {
  return static_cast<uint64_t>(input_channels / group_) * kernel_h_ * kernel_w_;
}

double ZEMConvolution::WeightsFor(int input_channels) const {
  return 1.0 * output_channel_ * (input_channels / group_) * kernel_h_ * kernel_w_;
}

std::string ZEMConvolution::LeavesOut(const Tensors& inputs) const {
  const double needed = WeightsFor(inputs[0]->c());
  if (needed >= weight_data_size_) return {};
  return "reads only the first " + std::to_string(static_cast<int>(needed)) + " of its " +
         std::to_string(weight_data_size_) +
         " weights: its group, kernel or output_channel may be wrong";
}

ZEMBlobDimension_ ZEMConvolution::BorderedSize(const ZEMBlobDimension_& input) const {
  const auto grown = [](int64_t size, int pad) {
    return static_cast<int>(std::min<int64_t>(size + 2ll * std::max(pad, 0), INT_MAX));
  };
  return {input.n, input.c, grown(input.h, pad_y_), grown(input.w, pad_x_)};
}

ZEMBlobDimension_ ZEMConvolution::OutputSize(const ZEMBlobDimension_& input) const {
  const ZEMBlobDimension_ source = BorderedSize(input);
  return {input.n, output_channel_, WindowCount(source.h, kernel_h_, stride_h_, dilate_y_),
          WindowCount(source.w, kernel_w_, stride_w_, dilate_x_)};
}

ZEMErrorCode_ ZEMConvolution::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                     const Tensors& inputs) {
  dim = OutputSize(inputs[0]->dim());
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvolution::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors& inputs,
                                              Tensors&, LayerStats& stats) {
  const ZEMBlobDimension_ input = inputs[0]->dim();
  const ZEMBlobDimension_ output = OutputSize(input);
  stats = {.mac_cnt = WeightsPerOutput(input.c) * output.n * output.c * output.h * output.w};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvolution::GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                                         const Tensors& inputs, Tensors& outputs,
                                                         bool inplace,
                                                         ZEMCalcResourceRequirement& requirement) {
  const ZEMErrorCode_ code =
      ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "GetCalcResourceRequirement failed, ret:%d", code);
    return code;
  }
  // Forms for 8-bit codes add the border to the strips that they read.
  return is_int8_layer_ ? ZEM_OK : RequireBorder(inputs, perfer_input_data_type(), requirement);
}

ZEMErrorCode_ ZEMConvolution::RequireBorder(const Tensors& inputs, ZEMDataType_ type,
                                            ZEMCalcResourceRequirement& requirement) const {
  if (!has_border() || !pad_tensor_) return ZEM_OK;
  const ZEMErrorCode_ code =
      RequireTensor(*pad_tensor_, BorderedSize(inputs[0]->dim()), type, requirement);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "get requirement for padding tensor faild, ret: %d", code);
  }
  return code;
}

ZEMErrorCode_ ZEMConvolution::CheckInput(const ZEMBlobDimension_& dim) const {
  const ZEMBlobDimension_ output = OutputSize(dim);
  const bool groups_fit = dim.c % group_ == 0 && output_channel_ % group_ == 0;
  const bool fits =
      groups_fit && WeightsFor(dim.c) <= weight_data_size_ && output.h > 0 && output.w > 0;
  return fits ? ZEM_OK : ZEM_FAILED;
}

ZEMErrorCode_ ZEMConvolution::CheckWeights(LogPlace place) const {
  if ((weight_ || weight_reordered_) && (bias_ || !has_bias_)) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "no weights, layer name:%s", name_.c_str());
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMConvolution::PrepareConv(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                          ZEMDataType_ type, Tensors& inputs, Tensors& outputs,
                                          std::shared_ptr<ZEMBuff>& in_buff,
                                          std::shared_ptr<ZEMBuff>& out_buff, LogPlace place,
                                          Border border) {
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(inputs[0]->dim());
  if (code != ZEM_OK) {
    const ZEMBlobDimension_ in = inputs[0]->dim();
    ZEM_LOG_AT(kLogError, place,
               "the input does not fit the parameters, layer name:%s, input:[%d,%d,%d,%d], "
               "output_channel:%d, kernel:%dx%d, group:%d, weight_data_size:%d",
               name_.c_str(), in.n, in.c, in.h, in.w, output_channel_, kernel_h_, kernel_w_, group_,
               weight_data_size_);
    return code;
  }
  code = GenerateBlobData(type, type, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "gen data failed, layer name:%s ret:%d", name_.c_str(), code);
    return code;
  }
  if (!pad_tensor_) {
    ZEM_LOG_AT(kLogError, place, "fatal error, no padding tensor for rtreousrce");
    return ZEM_NO_DATA;
  }
  const bool bordered = has_border() && border == Border::kAdded;
  if (bordered) {
    const int x = std::max(pad_x_, 0);
    const int y = std::max(pad_y_, 0);
    code = CreateTensorWithConstValueBorder(rt, shape_only, inputs[0], pad_tensor_, y, x, y, x, 0,
                                            default_thread_cnt_, type);
    if (code != ZEM_OK) {
      ZEM_LOG_AT(kLogError, place, "create padding tensor faild, ret: %d", code);
      return code;
    }
  }
  if (shape_only) return ZEM_OK;
  return OpenBuffs(type, bordered ? *pad_tensor_ : *inputs[0], *outputs[0], in_buff, out_buff,
                   place);
}

ZEMErrorCode_ ZEMConvolution::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  if (!shape_only && CheckWeights(kTag) != ZEM_OK) return ZEM_FAILED;
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code =
      PrepareConv(rt, shape_only, ZEM_FP32, inputs, outputs, in_buff, out_buff, kTag);
  if (code != ZEM_OK || shape_only) return code;

  Compute(Fp32View(*in_buff), Fp32View(*out_buff));
  return ZEM_OK;
}

void ZEMConvolution::Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const {
  const Window window = {.c = in.c / group_,
                         .h = kernel_h_,
                         .w = kernel_w_,
                         .plane = in.plane_stride,
                         .row = dilate_y_ * in.row_stride,
                         .column = dilate_x_};
  const WindowGrid grid = {.h = out.h,
                           .w = out.w,
                           .src_row = stride_h_ * in.row_stride,
                           .src_column = stride_w_,
                           .dst_row = out.row_stride};
  SumProductsByGroup(window, grid, weight_.get(), in, out);
}

void ZEMConvolution::SumProductsByGroup(const Window& window, const WindowGrid& grid,
                                        const float* weights, const ZEMBuffFp32Proxy& in,
                                        const ZEMBuffFp32Proxy& out) const {
  const int outputs_per_group = out.c / group_;
  const int64_t weights_per_output = int64_t{window.c} * window.h * window.w;
  for (int b = 0; b < out.n; ++b) {
    for (int g = 0; g < group_; ++g) {
      const int first = g * outputs_per_group;
      const WindowWeights group = {.channels = outputs_per_group,
                                   .weight = weights + first * weights_per_output,
                                   .weight_stride = weights_per_output,
                                   .start = has_bias_ ? bias_.get() + first : nullptr,
                                   .dst_plane = out.plane_stride};
      SumProducts(window, grid, group, in.plane(b, g * window.c), out.plane(b, first));
    }
  }
}

}  // namespace zem
