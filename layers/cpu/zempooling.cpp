/*
 * Takes the maximum or average over sliding windows, or over whole planes in the global form.
 * MeasureAxis works out window counts and bordered sizes, which shape inference, the resource
 * estimate and AddBorders share, so that they agree. PreparePooling checks the input, generates
 * the blobs and opens the buffers, and both PoolingCommon and PoolingGlobal go through it before
 * they call Pool. Inputs that stay in blocks take a separate path. SyncParamToDev must have
 * created the padding tensors before a windowed run.
 */
#include "zem/layers/cpu/zempooling.h"

#include <algorithm>
#include <cfloat>
#include <climits>

#include "layers/cpu/border.h"
#include "layers/cpu/map_row.h"
#include "layers/cpu/windows.h"
#include "net/open_buffs.h"
#include "net/param_reader.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPooling";

// Networks trained with this tool have an output for a last window that is only partly filled.
constexpr ZEMTrainingTool_ kRoundingUpTool = 3;

}  // namespace

ZEMErrorCode_ ZEMPooling::ReadParams(ParamReader& reader) {
  reader.Int("pooling_type", pooling_type_)
      .IntPair("kernel_size", "kernel_w", kernel_w_, "kernel_h", kernel_h_)
      .IntPair("stride", "stride_w", stride_w_, "stride_h", stride_h_);
  // A single pad applies to all four sides and takes precedence over the separate values.
  if (reader.Has("pad")) {
    reader.Int("pad", pad_h_begin_);
    pad_w_begin_ = pad_h_end_ = pad_w_end_ = pad_h_begin_;
  } else {
    reader.Int("pad_h_begin", pad_h_begin_)
        .Int("pad_w_begin", pad_w_begin_)
        .Int("pad_h_end", pad_h_end_)
        .Int("pad_w_end", pad_w_end_);
  }
  // Negative pads count as 0, so the sizes below never shrink and has_border need only look for a
  // value above 0.
  for (int* pad : {&pad_h_begin_, &pad_w_begin_, &pad_h_end_, &pad_w_end_}) {
    *pad = std::max(*pad, 0);
  }
  reader.Flag("global_pooling", global_pooling_);
  // The global form has no use for a window, and its descriptions often say 0.
  if (!global_pooling_ && std::min({kernel_w_, kernel_h_, stride_w_, stride_h_}) < 1) {
    reader.Refuse("kernel_size or stride");
  }
  return reader.code();
}

LogPlace ZEMPooling::log_place() const { return kTag; }

// The tensors are made here without data. GetCalcResourceRequirement and AddBorders give them
// their shapes. After Clear, a windowed run stops with ZEM_NO_DATA until this is called again.
ZEMErrorCode_ ZEMPooling::SyncParamToDev() {
  pad_tensor_ = std::make_shared<ZEMTensor>();
  ceil_pad_tensor_ = std::make_shared<ZEMTensor>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPooling::Clear() {
  pad_tensor_ = nullptr;
  ceil_pad_tensor_ = nullptr;
  return ZEM_OK;
}

// bordered is the size with the explicit pads, and extended also has room for a partly filled last
// window. With size 6, no pads, kernel 3 and stride 2, windows start at 0 and 2 and the rest is 1.
// Under kRoundingUpTool a third window starts at 4, and extended becomes 6 + 3 - 1 = 8.
ZEMPooling::Axis ZEMPooling::MeasureAxis(int size, int pad_begin, int pad_end, int kernel,
                                         int stride) const {
  // Sums are made in 64 bits and cut to INT_MAX, because large pads could overflow an int.
  const auto limited = [](int64_t n) { return static_cast<int>(std::min<int64_t>(n, INT_MAX)); };
  Axis axis;
  axis.bordered = axis.extended = limited(static_cast<int64_t>(size) + pad_begin + pad_end);
  axis.count = WindowCount(axis.bordered, kernel, stride);
  // Without a full window the rest is 0, so rounding up can't create an output for an input
  // smaller than the kernel.
  const int rest = axis.count > 0 ? (axis.bordered - kernel) % stride : 0;
  const std::shared_ptr<ZEMNet> owner = net();
  // A layer without a net rounds down, just as under the other training tools.
  if (rest > 0 && owner && owner->training_tool() == kRoundingUpTool) {
    ++axis.count;
    axis.extended = limited(static_cast<int64_t>(axis.bordered) + std::max(kernel, stride) - rest);
  }
  return axis;
}

ZEMPooling::Axis ZEMPooling::Rows(const ZEMBlobDimension_& input) const {
  return MeasureAxis(input.h, pad_h_begin_, pad_h_end_, kernel_h_, stride_h_);
}

ZEMPooling::Axis ZEMPooling::Columns(const ZEMBlobDimension_& input) const {
  return MeasureAxis(input.w, pad_w_begin_, pad_w_end_, kernel_w_, stride_w_);
}

bool ZEMPooling::has_border() const {
  return std::max({pad_h_begin_, pad_w_begin_, pad_h_end_, pad_w_end_}) > 0;
}

ZEMErrorCode_ ZEMPooling::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                 const Tensors& inputs) {
  dim = inputs[0]->dim();
  const bool global = global_pooling_;
  // The global form must not call Rows or Columns: its stride may be 0, and they would divide by
  // it.
  dim = {dim.n, dim.c, global ? 1 : Rows(dim).count, global ? 1 : Columns(dim).count};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPooling::GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                                     const Tensors& inputs, Tensors& outputs,
                                                     bool inplace,
                                                     ZEMCalcResourceRequirement& requirement) {
  ZEMErrorCode_ code =
      ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ZEMLayer::GetCalcResourceRequirement failed, ret:%d", code);
    return code;
  }
  // Only the windowed float path copies its input into padding tensors, so other cases need no
  // more than the base class has counted.
  if (global_pooling_ || !pad_tensor_ || followed_type_ != ZEM_FP32) return ZEM_OK;

  const ZEMBlobDimension_ input = inputs[0]->dim();
  const Axis rows = Rows(input);
  const Axis columns = Columns(input);
  if (has_border()) {
    // The shapes required here must match what AddBorders creates: bordered for the first tensor,
    // extended for the second.
    code = RequireTensor(*pad_tensor_, {input.n, input.c, rows.bordered, columns.bordered},
                         perfer_input_data_type(), requirement);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "calc final bot1 failed, ret:%d", code);
      return code;
    }
  }
  if (rows.extended == rows.bordered && columns.extended == columns.bordered) return ZEM_OK;
  code = RequireTensor(*ceil_pad_tensor_, {input.n, input.c, rows.extended, columns.extended},
                       perfer_input_data_type(), requirement);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "calc final bot2 failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMPooling::CheckInput(const ZEMBlobDimension_& dim) const {
  if (pooling_type_ != kMax && pooling_type_ != kAverage) {
    ZEM_LOG_AT(kLogError, log_place(), " unsupported pooling type:%d", pooling_type_);
    return ZEM_FAILED;
  }
  // A window that fits nowhere on either axis is an error here, although shape inference reports a
  // count of 0 as a success.
  return global_pooling_ || (Rows(dim).count > 0 && Columns(dim).count > 0) ? ZEM_OK : ZEM_FAILED;
}

// Works in up to two steps, and the order matters: the constant border comes first, and the
// replicated one then repeats the edge of that result. source is redirected to the last tensor
// made, so the caller reads from there, while inputs[0] stays as it was.
ZEMErrorCode_ ZEMPooling::AddBorders(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                                     std::shared_ptr<ZEMTensor>& source) {
  const Axis rows = Rows(source->dim());
  const Axis columns = Columns(source->dim());
  const int repeated_rows = rows.extended - rows.bordered;
  const int repeated_columns = columns.extended - columns.bordered;
  if (has_border()) {
    // For a maximum the border is the lowest finite float, so it can't exceed a finite value of
    // the picture. For an average it is 0 and adds nothing to the sum.
    const ZEMErrorCode_ code = CreateTensorWithConstValueBorder(
        rt, shape_only, source, pad_tensor_, pad_h_begin_, pad_w_begin_, pad_h_end_, pad_w_end_,
        pooling_type_ == kMax ? -FLT_MAX : 0.0f, default_thread_cnt_, ZEM_FP32);
    if (code != ZEM_OK) return code;
    source = pad_tensor_;
  }
  if (repeated_rows == 0 && repeated_columns == 0) return ZEM_OK;
  const ZEMErrorCode_ code = CreateTensorWithReplicateBorder(
      rt, shape_only, source, ceil_pad_tensor_, 0, 0, repeated_rows, repeated_columns, ZEM_FP32);
  // Set even if the call failed, so source may be used only when the code is ZEM_OK.
  source = ceil_pad_tensor_;
  return code;
}

ZEMErrorCode_ ZEMPooling::PreparePooling(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs,
                                         std::shared_ptr<ZEMBuff>& in_buff,
                                         std::shared_ptr<ZEMBuff>& out_buff, LogPlace place,
                                         Borders borders) {
  // The global form is exempt because it never uses a border.
  if (!global_pooling_ && !pad_tensor_) {
    ZEM_LOG_AT(kLogError, place, "fatal error, no padding tensor for rtreousrce");
    return ZEM_NO_DATA;
  }
  std::shared_ptr<ZEMTensor> source = inputs[0];
  // The type and window checks apply to the real pass alone. They look at the input without its
  // border, since Rows and Columns add the pads themselves.
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(source->dim());
  if (code == ZEM_OK) code = GenerateBlobData(ZEM_FP32, rt, shape_only, inputs, outputs);
  if (code == ZEM_OK && !global_pooling_ && borders == Borders::kCopied)
    code = AddBorders(rt, shape_only, source);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "generate data failed, ret:%d", code);
    return code;
  }
  // In a shape pass in_buff and out_buff stay empty, which is why both callers return before they
  // dereference them.
  if (shape_only) return ZEM_OK;
  return OpenBuffs(ZEM_FP32, *source, *outputs[0], in_buff, out_buff, place);
}

ZEMErrorCode_ ZEMPooling::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                  Tensors& inputs, Tensors& outputs) {
  // This test comes before the choice between global and windowed pooling, so PoolInBlocks
  // receives both forms.
  if (StaysInBlocks(*inputs[0])) {
    return PoolInBlocks(followed_type_, rt, shape_only, inputs, outputs, log_place());
  }
  return global_pooling_ ? PoolingGlobal(rt, shape_only, inputs, outputs)
                         : PoolingCommon(rt, shape_only, inputs, outputs);
}

ZEMErrorCode_ ZEMPooling::PoolingCommon(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                        Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code =
      PreparePooling(rt, shape_only, inputs, outputs, in_buff, out_buff, log_place());
  if (code != ZEM_OK || shape_only) return code;

  const ZEMBuffFp32Proxy in = Fp32View(*in_buff);
  const ZEMBuffFp32Proxy out = Fp32View(*out_buff);
  // Neither the window nor the grid mentions pads: the opened source must already contain them.
  const Window window = {.h = kernel_h_, .w = kernel_w_, .row = in.row_stride};
  const WindowGrid grid = {.h = out.h,
                           .w = out.w,
                           .src_row = stride_h_ * in.row_stride,
                           .src_column = stride_w_,
                           .dst_row = out.row_stride};
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) Pool(window, grid, in.plane(b, ch), out.plane(b, ch));
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPooling::PoolingGlobal(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                        Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code =
      PreparePooling(rt, shape_only, inputs, outputs, in_buff, out_buff, log_place());
  if (code != ZEM_OK || shape_only) return code;

  // Every plane is a window, and all of them together one grid.
  const ZEMBuffFp32Proxy in = Fp32View(*in_buff);
  const ZEMBuffFp32Proxy out = Fp32View(*out_buff);
  const Window window = {.h = in.h, .w = in.w, .row = in.row_stride};
  // An input of 2x3x7x7 makes a grid of 2 rows and 3 columns with windows of 7x7. Stepping a
  // column moves to the next plane and stepping a row to the next batch, in the source as in the
  // output.
  const WindowGrid grid = {.h = out.n,
                           .w = out.c,
                           .src_row = in.batch_stride,
                           .src_column = in.plane_stride,
                           .dst_row = out.batch_stride,
                           .dst_column = out.plane_stride};
  Pool(window, grid, in.data, out.data);
  return ZEM_OK;
}

// Anything but kMax is averaged here. CheckInput has refused unknown types before this point.
void ZEMPooling::Pool(const Window& window, const WindowGrid& grid, const float* src,
                      float* dst) const {
  (pooling_type_ == kMax ? MaxWindows : AverageWindows)(window, grid, src, dst);
}

}  // namespace zem
