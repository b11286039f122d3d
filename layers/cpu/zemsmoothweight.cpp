#include "zem/layers/cpu/zemsmoothweight.h"

#include <algorithm>

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSmoothWeight";
constexpr double kWhite = 255;
constexpr double kLeastNews = 1e-12;  // of a frame, for it to get a weight

// An element of a symmetric matrix, of which only the lower half is kept, row after row.
double& At(std::vector<double>& matrix, size_t row, size_t column) {
  return matrix[row * (row + 1) / 2 + column];
}

// Frames of a video hardly differ. In floats, the rounding of these sums would outweigh that.
double Product(const float* a, const float* b, int64_t size) {
  double sums[4] = {};
  int64_t i = 0;
  for (; i + 4 <= size; i += 4) {
    for (int k = 0; k < 4; ++k) sums[k] += double{a[i + k]} * b[i + k];
  }
  for (; i < size; ++i) sums[0] += double{a[i]} * b[i];
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

}  // namespace

ZEMErrorCode_ ZEMSmoothWeight::ReadParams(ParamReader& reader) {
  return reader.ExpectTokens(2, kTag)
      .Float("punish", punish_)
      .Int("frame_len", frame_len_, 1)
      .code();
}

LogPlace ZEMSmoothWeight::log_place() const { return kTag; }

ZEMErrorCode_ ZEMSmoothWeight::ClearCalcCache() {
  ring_.Clear();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSmoothWeight::GetOutputblobDimension(int, ZEMBlobDimension_& dim, const Tensors&) {
  dim = {1, 1, 1, frame_len_};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSmoothWeight::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  if (dim.c != 1) {
    ZEM_LOG(kLogError, kTag, "input must has 1 channel get %d", dim.c);
    return ZEM_NOT_SUPPORTED;
  }
  if (dim.n != 1) {
    ZEM_LOG(kLogError, kTag, "input batch must be 1 get %d", dim.n);
    return ZEM_NOT_SUPPORTED;
  }
  return ZEM_OK;
}

void ZEMSmoothWeight::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                              const ZEMBuffFp32Proxy& out) {
  ring_.Fit(frame_len_, in[0].h, in[0].w);
  const size_t frames = std::min(ring_.count, ring_.length - 1) + 1;
  products_.reserve(frames * (frames + 1) / 2);  // first: a new frame must get all its products
  ring_.Add(in[0]);
  UpdateProducts();
  FindWeights();
  std::fill_n(std::copy(weights_.begin(), weights_.end(), out.data), out.w - weights_.size(), 0.0f);
}

void ZEMSmoothWeight::UpdateProducts() {
  const size_t count = ring_.count;
  if (count == 1) products_.clear();
  if (products_.size() == count * (count + 1) / 2) {  // the oldest frame has made room
    for (size_t row = 1; row < count; ++row) {
      for (size_t column = 1; column <= row; ++column) {
        At(products_, row - 1, column - 1) = At(products_, row, column);
      }
    }
    products_.resize(count * (count - 1) / 2);
  }
  for (size_t age = count; age-- > 0;) {
    products_.push_back(Product(ring_.Frame(age), ring_.Frame(0), ring_.frame_size()));
  }
}

// Solves (products + penalty) * weights = products with the newest frame.
void ZEMSmoothWeight::FindWeights() {
  const size_t count = ring_.count;
  weights_.assign(products_.end() - count, products_.end());
  system_ = products_;
  for (size_t i = 0; i < count; ++i) At(system_, i, i) += punish_ * kWhite * kWhite;

  for (size_t i = 0; i < count; ++i) {
    // A frame that older ones make up without a rest gets no weight.
    double& rest = At(system_, i, i);
    const double scale = rest > kLeastNews * At(products_, i, i) ? 1 / rest : 0;
    for (size_t row = i + 1; row < count; ++row) {
      const double factor = At(system_, row, i) * scale;
      for (size_t column = i + 1; column <= row; ++column) {
        At(system_, row, column) -= factor * At(system_, column, i);
      }
      weights_[row] -= factor * weights_[i];
    }
    rest = scale;
  }
  for (size_t i = count; i-- > 0;) {
    for (size_t row = i + 1; row < count; ++row) weights_[i] -= At(system_, row, i) * weights_[row];
    weights_[i] *= At(system_, i, i);
  }
}

}  // namespace zem
