/*
 * Keeps a convolution's weights in the orders its kernels read, and describes single runs for
 * them. MakeFrom starts over when the source changes. Fill remembers the form it packed and the
 * order used, so DropWeight can release the original array and Weight can rebuild it later from
 * that form. The rest derives a run's job, its cost and how threads share it.
 */
#include "layers/avx/conv_state.h"

#include <algorithm>
#include <bit>

#include "zem/layers/cpu/zemconvolution.h"

namespace zem {

ConvGeometry GeometryOf(const ZEMConvolution& layer) {
  return {layer.kernel_h(), layer.kernel_w(),           layer.stride_h(),
          layer.stride_w(), std::max(layer.pad_y(), 0), std::max(layer.pad_x(), 0),
          layer.dilate_y(), layer.dilate_x(),           layer.group()};
}

bool IsModest(const ConvGeometry& g) {
  constexpr int kMostStep = 1024, kMostPad = 1 << 20;
  return RowsRead(g) * g.stride_w <= kMostStep && std::max(g.dilate_y, g.dilate_x) <= kMostStep &&
         std::max({g.pad_y, g.pad_x, g.kernel_h, g.kernel_w}) < kMostPad;
}

void ConvForms::MakeFrom(const Source& from) {
  if (source == from) return;
  *this = {};
  bias.resize(size_t{1} * from.outputs + kSpareBiases);
  if (from.bias) std::copy_n(from.bias.get(), from.outputs, bias.begin());
  // Set last: if an allocation above throws, the source stays empty and the next call starts over.
  source = from;
}

int64_t ConvForms::weight_count() const {
  const ConvGeometry& g = source.geometry;
  return int64_t{source.outputs} * (source.inputs / g.group) * g.kernel_h * g.kernel_w;
}

void ConvForms::Fill(LargeVector<float> ConvForms::*form, int64_t floats, Order order) {
  // Make may need the previous order to bring back dropped weights, so the new one is recorded
  // only afterwards.
  Make(this->*form, floats, order);
  ordered_ = form;
  order_ = std::move(order);
}

bool ConvForms::DropWeight(std::shared_ptr<float>& weight, int64_t count) {
  // The two owners are the layer and the source; a third would keep the memory alive anyway.
  if (!ordered_ || count != weight_count() || weight != source.weight || weight.use_count() != 2)
    return false;
  source.weight = weight = nullptr;
  return true;
}

const std::shared_ptr<float>& ConvForms::Weight() {
  if (source.weight || !ordered_) return source.weight;
  const LargeVector<float>& packed = this->*ordered_;
  const int64_t count = weight_count();
  // Numbers from 1 on, sent the same way, tell where each weight went.
  LargeVector<float> numbers(count), places(packed.size());
  for (int64_t i = 0; i < count; ++i)
    numbers[i] = std::bit_cast<float>(static_cast<uint32_t>(i + 1));
  order_(numbers.data(), places.data());
  const auto weight =
      std::allocate_shared<float[]>(LargeAllocator<float>(), count + ZEMConvolution::kSpareWeights);
  for (size_t i = 0; i < packed.size(); ++i) {
    // A 0 marks padding. If the third weight went to place 5, places[5] holds 3 and weight[2]
    // takes packed[5].
    if (const uint32_t number = std::bit_cast<uint32_t>(places[i])) weight[number - 1] = packed[i];
  }
  source.weight = {weight, weight.get()};
  return source.weight;
}

ConvJob ConvAVXState::Job(const ZEMBuffFp32Proxy& in, int picture, int first,
                          const ZEMBuffFp32Proxy& rows) const {
  ConvJob job = {*this, in, rows, first, nullptr, forms->bias.data(), last};
  job.in.data = in.plane(picture, 0);
  return job;
}

bool SharedByChannels(const ZEMBuffFp32Proxy& out, int threads) {
  constexpr int kSmallPlane = 100;
  // With 64 channels and 4 threads each gets 16, so they share channels if there are under 4 rows
  // or at most 100 pixels.
  return threads > 1 && out.c / kChannelStep >= threads &&
         (out.h < threads || int64_t{out.h} * out.w <= kSmallPlane);
}

double ConvAVXState::Work(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const {
  return 1.0 / 8 * in.c / group * kernel_h * kernel_w * out.c * out.plane_stride * out.n;
}

}  // namespace zem
