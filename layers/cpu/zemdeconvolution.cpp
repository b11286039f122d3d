/*
 * Computes a transposed convolution by means of an ordinary one. Loading gives the helper
 * convolution the kernels with their elements reversed. A run spreads the input over a zeroed
 * canvas, `stride` apart and inside a border of kernel - 1 elements, convolves that canvas and
 * cuts the padding off the result if there is any. CanvasSize and OutputSize supply the sizes to
 * checks, resource calculation and run alike, so these agree. With caching on, stream_ carries the
 * end of one chunk over to the next.
 */
#include "zem/layers/cpu/zemdeconvolution.h"

#include <algorithm>
#include <climits>

#include "core/strided_copy.h"
#include "layers/cpu/border.h"
#include "layers/cpu/spread_convolution.h"
#include "net/open_buffs.h"
#include "net/param_reader.h"
#include "zem/core/large_vector.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDeconvolution";

// 0 for what no tensor can have.
int ToSize(int64_t size) { return size < 0 || size > INT_MAX ? 0 : static_cast<int>(size); }

}  // namespace

ZEMErrorCode_ ZEMDeconvolution::ReadParams(ParamReader& reader) {
  reader.Int("output_channel", num_output_, 0)
      .IntPair("kernel", "kernel_h", kernel_h_, "kernel_w", kernel_w_, 1)
      .IntPair("stride", "stride_h", stride_h_, "stride_w", stride_w_, 1)
      .IntPair("pad", "pad_y", pad_y_, "pad_x", pad_x_, 0)
      .Flag("has_bias", has_bias_)
      .Int("group", group_, 1)
      .Int("weight_data_size", weight_data_size_, 0);
  if (!reader.is_text()) {
    reader.OptionalFlag("cache_on_w", cache_on_w_).OptionalFlag("cache_on_h", cache_on_h_);
  }
  if (reader.Has("kernel")) kernel_size_ = kernel_w_;
  if (reader.Has("stride")) stride_ = stride_w_;
  if (reader.Has("pad")) pad_ = pad_x_;
  return reader.code();
}

ZEMErrorCode_ ZEMDeconvolution::LoadBin(std::istream& weights) {
  std::shared_ptr<float> word;  // in front of the weights, without a meaning
  ZEMErrorCode_ code = ReadWeights(weights, 1, 0, word, kTag);
  if (code == ZEM_OK) code = ReadWeights(weights, weight_data_size_, 0, weight_, kTag);
  if (code == ZEM_OK && has_bias_) code = ReadWeights(weights, num_output_, 0, bias_, kTag);
  return code == ZEM_OK ? GenerateHelperConv(weight_, bias_) : code;
}

ZEMErrorCode_ ZEMDeconvolution::CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
  conv = std::make_shared<SpreadConvolution>(stride_h_, stride_w_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMDeconvolution::GenerateHelperConv(std::shared_ptr<float> weight,
                                                   std::shared_ptr<float> bias) {
  // Dropped first, so that a failure below leaves no helper at all and CheckInput refuses to run.
  conv_ = nullptr;
  const ZEMErrorCode_ code = CreateHelperConv(conv_);
  if (!conv_) {
    ZEM_LOG(kLogError, kTag, "create helper convolution failed");
    return code == ZEM_OK ? ZEM_FAILED : code;
  }
  conv_->set_name(name_ + "convolution");
  conv_->set_output_channel(num_output_);
  conv_->set_kernel_w(kernel_w_);
  conv_->set_kernel_h(kernel_h_);
  conv_->set_group(group_);
  conv_->set_has_bias(has_bias_);
  conv_->set_weight_data_size(weight_data_size_);
  conv_->set_bias(bias);

  const int64_t kernel = static_cast<int64_t>(kernel_w_) * kernel_h_;
  const int64_t count = int64_t{weight_data_size_} + ZEMConvolution::kSpareWeights;
  const auto turned = std::allocate_shared<float[]>(LargeAllocator<float>(), count);
  // Reversing the elements turns a kernel by 180 degrees, which makes convolving the canvas the
  // same as spreading every input element through the kernel. A 2x2 kernel 1 2 3 4 becomes 4 3 2
  // 1, while the kernels keep their order among each other.
  for (int64_t end = kernel; end <= weight_data_size_; end += kernel) {
    std::reverse_copy(weight.get() + end - kernel, weight.get() + end, &turned[end - kernel]);
  }
  conv_->set_weight({turned, turned.get()});
  return ZEM_OK;
}

// Has to run before the resource calculation and Forward, and again after Clear: both use these
// tensors, and CheckInput returns ZEM_NO_DATA for a loaded layer without them.
ZEMErrorCode_ ZEMDeconvolution::SyncParamToDev() {
  canvas_ = {std::make_shared<ZEMTensor>()};
  uncut_ = {std::make_shared<ZEMTensor>()};
  if (!conv_) return ZEM_OK;
  conv_->set_net(net());
  return conv_->SyncParamToDev();
}

ZEMErrorCode_ ZEMDeconvolution::Clear() {
  canvas_.clear();
  uncut_.clear();
  return conv_ ? conv_->Clear() : ZEM_OK;
}

ZEMErrorCode_ ZEMDeconvolution::ClearCalcCache() {
  stream_.clear();
  // No real canvas has the zero shape, so the next ContinueStream finds a difference and starts
  // from zeros.
  stream_shape_ = {};
  return ZEM_OK;
}

// The elements with their gaps, plus kernel - 1 on both sides, so that even the first and last
// element meet every place of the kernel. Three elements with stride 2 and kernel 4 give 2 * 2 + 1
// + 2 * 3 = 11. A size beyond the range of int becomes 0.
ZEMBlobDimension_ ZEMDeconvolution::CanvasSize(const ZEMBlobDimension_& input) const {
  const auto size = [](int64_t count, int stride, int kernel) {
    return ToSize((count - 1) * stride + 1 + 2 * (kernel - 1ll));
  };
  return {input.n, input.c, size(input.h, stride_h_, kernel_h_),
          size(input.w, stride_w_, kernel_w_)};
}

// What the kernel leaves of the canvas, less the pad on both sides. In the example of CanvasSize
// that is 11 - 4 + 1 = 8, and 6 with a pad of 1.
ZEMBlobDimension_ ZEMDeconvolution::OutputSize(const ZEMBlobDimension_& input) const {
  const auto size = [](int64_t count, int stride, int kernel, int pad) {
    return ToSize((count - 1) * stride + kernel - 2ll * pad);
  };
  return {input.n, num_output_, size(input.h, stride_h_, kernel_h_, pad_y_),
          size(input.w, stride_w_, kernel_w_, pad_x_)};
}

ZEMErrorCode_ ZEMDeconvolution::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                       const Tensors& inputs) {
  dim = OutputSize(inputs[0]->dim());
  return ZEM_OK;
}

ZEMErrorCode_ ZEMDeconvolution::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors& inputs,
                                                Tensors&, LayerStats& stats) {
  if (stride_h_ > kernel_h_ || stride_w_ > kernel_w_) {
    ZEM_LOG(kLogError, kTag,
            "training tools behave differently when stride > kernelSize in transposed convolution");
  }
  const ZEMBlobDimension_ input = inputs[0]->dim();
  const ZEMBlobDimension_ output = OutputSize(input);
  // An output element takes one multiply-add per kernel place and input channel of its group: 64
  // channels in 2 groups with a 3x3 kernel give 32 * 9 = 288. Elements that the cut removes are
  // not counted.
  const uint64_t per_element = static_cast<uint64_t>(input.c / group_) * kernel_w_ * kernel_h_;
  stats = {.mac_cnt = per_element * output.n * output.c * output.h * output.w};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMDeconvolution::CheckInput(const ZEMBlobDimension_& dim) const {
  if (conv_ && canvas_.empty()) {
    ZEM_LOG(kLogError, kTag, "fatal error, no canvas, layer name:%s", name_.c_str());
    return ZEM_NO_DATA;
  }
  // A pad can eat up the entire output: one element with kernel 3 and pad 2 gives 0 + 3 - 4 = -1,
  // which ToSize turns into 0 and the test below refuses.
  const ZEMBlobDimension_ output = OutputSize(dim);
  const bool fits = conv_ && conv_->CheckInput(CanvasSize(dim)) == ZEM_OK;
  if (fits && output.h > 0 && output.w > 0) return ZEM_OK;
  ZEM_LOG(kLogError, kTag,
          "the input does not fit the parameters, layer name:%s, input:[%d,%d,%d,%d], "
          "output_channel:%d, kernel:%dx%d, group:%d, weight_data_size:%d",
          name_.c_str(), dim.n, dim.c, dim.h, dim.w, num_output_, kernel_h_, kernel_w_, group_,
          weight_data_size_);
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMDeconvolution::GetCalcResourceRequirement(
    std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs, Tensors& outputs, bool inplace,
    ZEMCalcResourceRequirement& requirement) {
  if (only_lacks_weights())
    return ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  const ZEMBlobDimension_ input = inputs[0]->dim();
  ZEMErrorCode_ code = CheckInput(input);
  if (code != ZEM_OK) return code;
  requirement.calculated = true;
  // With a cut the helper writes to uncut_, so outputs[0] has to be required separately
  // afterwards; without one the helper gets the outputs directly.
  code = RequireTensor(*canvas_[0], CanvasSize(input), perfer_input_data_type(), requirement);
  if (code == ZEM_OK) {
    code = conv_->AddRequirement(rt, canvas_, has_cut() ? uncut_ : outputs, inplace, requirement);
  }
  if (code == ZEM_OK && has_cut()) {
    code = RequireTensor(*outputs[0], OutputSize(input), perfer_input_data_type(), requirement);
  }
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "calc requirement failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMDeconvolution::GenPreConvolutionInputData(ZEMDataType_ type,
                                                           std::shared_ptr<ZEMRTResource> rt,
                                                           Tensors& inputs,
                                                           std::shared_ptr<ZEMTensor>& canvas) {
  ZEMErrorCode_ code = inputs[0]->GenerateData(rt, type, true, false);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "generate bot data failed, layer_name:%s", name_.c_str());
    return code;
  }
  canvas = canvas_[0];
  const ZEMBlobDimension_ size = CanvasSize(inputs[0]->dim());
  // SetDimension takes the width before the channels, unlike the order n, c, h, w in
  // ZEMBlobDimension_.
  canvas->SetDimension(size.n, size.w, size.h, size.c);
  code = canvas->GenerateData(rt, type, false, false);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "Gen data failed");
  return code;
}

ZEMErrorCode_ ZEMDeconvolution::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                        Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = shape_only && only_lacks_weights() ? ZEM_OK : CheckInput(inputs[0]->dim());
  if (code != ZEM_OK) return code;
  if (shape_only) return GenerateBlobData(calc_data_type(), rt, true, inputs, outputs);

  std::shared_ptr<ZEMTensor> canvas;
  code = GenPreConvolutionInputData(calc_data_type(), rt, inputs, canvas);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "preforward failed, ret:%d", code);
    return code;
  }
  code = PreConvImpl(rt, inputs[0], canvas);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "pre conv impl failed, ret:%d", code);
    return code;
  }
  conv_->set_default_thread_cnt(default_thread_cnt_);  // hyper-parameters come after the load
  code = DoConvImpl(rt, false, canvas_, has_cut() ? uncut_ : outputs);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "do convolution forward failed");
    return code;
  }
  if (!has_cut()) return ZEM_OK;
  code = CutConvolutionOutput(rt, uncut_[0], outputs[0]);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "cut output failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMDeconvolution::PreConvImpl(std::shared_ptr<ZEMRTResource>,
                                            std::shared_ptr<ZEMTensor> source,
                                            std::shared_ptr<ZEMTensor> canvas) {
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code = OpenBuffs(calc_data_type(), *source, *canvas, in_buff, out_buff, kTag);
  if (code != ZEM_OK) return code;
  const ZEMBuffFp32Proxy in = Fp32View(*in_buff);
  const ZEMBuffFp32Proxy out = Fp32View(*out_buff);
  // The copy below writes one element per stride only, so gaps and border must be zero before it,
  // or leftovers would be convolved as if they were input.
  std::fill_n(out.data, out.n * out.batch_stride, 0.0f);
  // The first element sits just inside the border, and element (y, x) lies y * stride_h_ rows and
  // x * stride_w_ columns from it. With strides of 2, element (1, 2) is 2 rows down and 4 columns
  // to the right.
  StridedCopy({in.n, in.c, in.h, in.w, 1}, out.row(0, 0, deconv_pad_h()) + deconv_pad_w(),
              {out.batch_stride, out.plane_stride, stride_h_ * out.row_stride, stride_w_, 1},
              in.data, {in.batch_stride, in.plane_stride, in.row_stride, 1, 1});
  // Has to follow the clearing, which would wipe the border that this fills.
  ContinueStream(source->dim(), out);
  return ZEM_OK;
}

// Puts the end of the previous chunk into the border in front of this one, so that outputs at the
// seam also get their share of the elements before it, then keeps this chunk's end for the next
// call. If both directions are switched on, the width wins.
void ZEMDeconvolution::ContinueStream(const ZEMBlobDimension_& input,
                                      const ZEMBuffFp32Proxy& canvas) {
  const bool on_w = cache_on_w_ && kernel_w_ > 1;
  const bool on_h = !on_w && cache_on_h_ && kernel_h_ > 1;
  // With a larger stride no output reaches over the end of a chunk.
  const bool continues = (on_w && stride_w_ < kernel_w_) || (on_h && stride_h_ < kernel_h_);
  if (!continues) return;

  // The frame in front of the chunk, and where the next chunk's frame lies on this canvas.
  const int64_t h = on_w ? canvas.h : deconv_pad_h();
  const int64_t w = on_w ? deconv_pad_w() : canvas.w;
  // Four elements with stride 2 and kernel 3 make a canvas 11 wide, and the next frame starts at
  // column 4 * 2 = 8, where the last element lies behind a border of 2. As the stride is smaller
  // than the kernel, the frame ends inside the canvas.
  const int64_t next =
      on_w ? int64_t{input.w} * stride_w_ : int64_t{input.h} * stride_h_ * canvas.row_stride;
  const std::array<int64_t, 3> shape = {canvas.c, h, w};
  if (shape != stream_shape_) {
    stream_.assign(canvas.c * h * w, 0);
    stream_shape_ = shape;
  }
  // The stream has no batch axis, so the images of a batch count as successive chunks. Restoring
  // must come before saving: it uses the old contents of stream_, and with a short chunk both
  // frames overlap, so that older elements pass on to the next chunk.
  for (int b = 0; b < canvas.n; ++b) {
    float* frame = canvas.plane(b, 0);
    StridedCopy({1, canvas.c, h, w, 1}, frame, {0, canvas.plane_stride, canvas.row_stride, 1, 1},
                stream_.data(), {0, h * w, w, 1, 1});
    StridedCopy({1, canvas.c, h, w, 1}, stream_.data(), {0, h * w, w, 1, 1}, frame + next,
                {0, canvas.plane_stride, canvas.row_stride, 1, 1});
  }
}

ZEMErrorCode_ ZEMDeconvolution::DoConvImpl(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                           Tensors& inputs, Tensors& outputs) {
  return conv_->Forward(rt, shape_only, inputs, outputs);
}

ZEMErrorCode_ ZEMDeconvolution::CutConvolutionOutput(std::shared_ptr<ZEMRTResource> rt,
                                                     std::shared_ptr<ZEMTensor> uncut,
                                                     std::shared_ptr<ZEMTensor> output) {
  return CreateTensorByCuttingBorder(rt, uncut, output, pad_y_, pad_x_, pad_y_, pad_x_, ZEM_FP32);
}

// PreConvImpl works through float views, so input and canvas have to be generated in this type.
ZEMDataType_ ZEMDeconvolution::calc_data_type() { return ZEM_FP32; }

}  // namespace zem
