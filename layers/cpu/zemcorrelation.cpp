#include "zem/layers/cpu/zemcorrelation.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "layers/cpu/border.h"
#include "layers/cpu/map_row.h"
#include "layers/cpu/planes.h"
#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolution";

constexpr int kMostReach = 16384;  // more displacements than that have no room in a tensor

// sum[i] += compare(a[i * step], b[i * step])
template <typename Compare>
void AddRow(const float* a, const float* b, int step, float* sum, int width, Compare compare) {
  if (step == 1) {
    MapRows(
        sum, width, [=](float sum, float a, float b) { return sum + compare(a, b); }, sum, a, b);
  } else {
    for (int64_t i = 0; i < width; ++i) sum[i] += compare(a[i * step], b[i * step]);
  }
}

}  // namespace

ZEMErrorCode_ ZEMCorrelation::ReadParams(ParamReader& reader) {
  reader.Int("corr_multiply", corr_multiply_)
      .Int("kernel_size", kernel_size_, 1)
      .Int("max_displacement", max_displacement_, 0)
      .Int("pad_size", pad_size_)
      .Int("stride1", stride1_, 1)
      .Int("stride2", stride2_, 1);
  if (reader.code() == ZEM_OK && reach() > kMostReach) reader.Refuse("max_displacement");
  return reader.code();
}

ZEMErrorCode_ ZEMCorrelation::SyncParamToDev() {
  for (std::shared_ptr<ZEMTensor>& tensor : pad_tensors_) tensor = std::make_shared<ZEMTensor>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCorrelation::Clear() {
  pad_tensors_ = {};
  return ZEM_OK;
}

ZEMCorrelation::Border ZEMCorrelation::border() const {
  // Room for the one more below; no tensor can have either border.
  const int pad = std::clamp(pad_size_, 0, INT_MAX - 1);
  // The last patches of an even size reach one row and column further than the others.
  return {pad, pad + (kernel_size_ % 2 == 0)};
}

ZEMBlobDimension_ ZEMCorrelation::OutputSize(const ZEMBlobDimension_& input) const {
  // What the furthest patches reach beyond the others on every side must lie on the picture.
  const int64_t margin = int64_t{max_displacement_} + (kernel_size_ - 1) / 2 - pad_size_;
  const int across = 2 * reach() + 1;
  return {input.n, across * across, WindowCount(input.h - 2 * margin, 1, stride1_),
          WindowCount(input.w - 2 * margin, 1, stride1_)};
}

ZEMErrorCode_ ZEMCorrelation::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                     const Tensors& inputs) {
  dim = OutputSize(inputs[0]->dim());
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCorrelation::GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                                         const Tensors& inputs, Tensors& outputs,
                                                         bool inplace,
                                                         ZEMCalcResourceRequirement& requirement) {
  ZEMErrorCode_ code =
      ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ZEMLayer::GetCalcResourceRequirement failed, ret:%d", code);
    return code;
  }
  if (border().behind == 0) return ZEM_OK;
  const int64_t both = int64_t{border().before} + border().behind;
  for (size_t i = 0; i < pad_tensors_.size() && pad_tensors_[i]; ++i) {
    const ZEMBlobDimension_ input = inputs[i]->dim();
    ZEMBlobDimension_ bordered;
    code = ToDimension({input.n, input.c, input.h + both, input.w + both}, bordered);
    if (code == ZEM_OK) {
      code = RequireTensor(*pad_tensors_[i], bordered, perfer_input_data_type(), requirement);
    }
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "calc final bot%d failed, ret:%d", static_cast<int>(i + 1), code);
      return code;
    }
  }
  return ZEM_OK;
}

LogPlace ZEMCorrelation::log_place() const { return kTag; }

ZEMErrorCode_ ZEMCorrelation::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ a = inputs[0]->dim();
  const ZEMBlobDimension_ b = inputs[1]->dim();
  if (a.c != b.c) {
    ZEM_LOG(kLogError, kTag, "the bot[0]->c:%d, bot[1]->c:%d", a.c, b.c);
    return ZEM_FAILED;
  }
  const ZEMBlobDimension_ output = OutputSize(a);
  if (a.n == b.n && a.h == b.h && a.w == b.w && output.h > 0 && output.w > 0) return ZEM_OK;
  ZEM_LOG(kLogError, kTag,
          "the inputs do not fit the parameters, layer_name:%s, "
          "inputs:[%d,%d,%d,%d] and [%d,%d,%d,%d]",
          name_.c_str(), a.n, a.c, a.h, a.w, b.n, b.c, b.h, b.w);
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMCorrelation::PrepareInput(const std::shared_ptr<ZEMRTResource>& rt, size_t index,
                                           std::shared_ptr<ZEMTensor>& input) {
  if (index >= pad_tensors_.size()) return ZEM_OK;  // not compared
  const std::shared_ptr<ZEMTensor>& bordered = pad_tensors_[index];
  if (!bordered) {
    ZEM_LOG(kLogError, kTag, "fatal error, no padding tensor for rtreousrce");
    return ZEM_NO_DATA;
  }
  const auto [before, behind] = border();
  if (behind == 0) return ZEM_OK;
  const ZEMErrorCode_ code = CreateTensorWithConstValueBorder(
      rt, false, input, bordered, before, before, behind, behind, 0, default_thread_cnt_, ZEM_FP32);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "create padding tensor faild, ret: %d", code);
  input = bordered;
  return code;
}

void ZEMCorrelation::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  const auto product = [](float a, float b) { return a * b; };
  const auto difference = [](float a, float b) { return std::fabs(a - b); };
  const int across = 2 * reach() + 1;
  const float count = static_cast<float>(int64_t{kernel_size_} * kernel_size_ * in[0].c);
  for (int b = 0; b < out.n; ++b) {
    for (int y = 0; y < out.h; ++y) {
      for (int ch = 0; ch < out.c; ++ch) {
        const int top = y * stride1_ + max_displacement_;
        const int64_t down = int64_t{ch / across - reach()} * stride2_;
        const int64_t right = int64_t{ch % across - reach()} * stride2_;
        float* sum = out.row(b, ch, y);
        std::fill_n(sum, out.w, 0.0f);
        for (int row = top; row < top + kernel_size_; ++row) {
          for (int column = 0; column < kernel_size_; ++column) {
            for (int from = 0; from < in[0].c; ++from) {
              const float* first = in[0].row(b, from, row) + max_displacement_ + column;
              const float* second =
                  in[1].row(b, from, row + down) + max_displacement_ + column + right;
              if (corr_multiply_ == 1) {
                AddRow(first, second, stride1_, sum, out.w, product);
              } else {
                AddRow(first, second, stride1_, sum, out.w, difference);
              }
            }
          }
        }
        MapRow(sum, sum, out.w, [=](float x) { return x / count; });
      }
    }
  }
}

}  // namespace zem
