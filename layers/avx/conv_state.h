#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "layers/avx/strip_plan.h"
#include "zem/core/large_vector.h"

namespace zem {

class ZEMConvolution;
class ZEMRTResource;

ConvGeometry GeometryOf(const ZEMConvolution& layer);
// Numbers from a file may be anything. Scratch memory grows with strides and dilations, and the
// kernels count columns in 32 bits: other layers take the plain road.
bool IsModest(const ConvGeometry& geometry);

// What a convolution keeps from run to run: its weights in the orders of the kernels, each made
// when a frame first needs it, and arrays that would otherwise be allocated on every run.
struct ConvForms {
  // All that the forms depend on. The arrays are held, since an address can come back.
  struct Source {
    std::shared_ptr<float> weight;
    std::shared_ptr<float> bias;  // null: none
    int inputs = 0;
    int outputs = 0;
    ConvGeometry geometry = {};
    const ConvKernels* kernels = nullptr;

    bool operator==(const Source&) const = default;
  };

  // Moves all weights into another order, and nothing else.
  using Order = std::function<void(const float* weight, float* packed)>;

  // Drops what was made from anything else.
  void MakeFrom(const Source& from);
  // Fills an empty form with what pack(weight, packed) makes of the weights. A form that isn't
  // empty is whole, whatever was thrown.
  template <class Pack>
  void Make(LargeVector<float>& form, int64_t floats, const Pack& pack) {
    const float* const weight = Weight().get();  // first: making it again takes memory for a while
    LargeVector<float> made(floats);
    pack(weight, made.data());
    form = std::move(made);
  }
  // The same for `rows`, `strips` or `narrow`, which then serve in the place of the weights.
  void Fill(LargeVector<float> ConvForms::*form, int64_t floats, Order order);
  // Lets go of the source's weights, which a layer has as `weight`, if a form has all `count` in
  // its own order and nobody but the two knows the array.
  bool DropWeight(std::shared_ptr<float>& weight, int64_t count);
  // The source's, which it makes again if they were dropped.
  const std::shared_ptr<float>& Weight();

  Source source;
  std::vector<float> bias;
  LargeVector<float> rows, strips, narrow, tiles[3];
  std::vector<float> zeros;  // a row outside the picture
  TapPlaces taps;

 private:
  int64_t weight_count() const;

  LargeVector<float> ConvForms::*ordered_ = nullptr;
  Order order_;
};

// One run of a convolution.
struct ConvAVXState : ConvGeometry {
  ConvForms* forms;
  ZEMRTResource* rt;
  int thread_num;
  LastStep last = {};

  const ConvKernels& kernels() const { return *forms->source.kernels; }
  // Not for workers.
  const float* weight() const { return forms->Weight().get(); }
  // Rows [first, first + rows.h) of one picture. The weights are left to the caller.
  ConvJob Job(const ZEMBuffFp32Proxy& in, int picture, int first,
              const ZEMBuffFp32Proxy& rows) const;
  // Vectors of 8 that go through an instruction when every product is made.
  double Work(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const;
};
using ZEMConvAVXParam = ConvAVXState;

// Whether threads share a layer by output channels, in multiples of the step. Small planes have
// more weights than pixels, and too few rows can't be dealt. There each thread reads only its
// weights, and a layer that works channel by channel finds what it reads in its thread's cache.
inline constexpr int kChannelStep = 16;
bool SharedByChannels(const ZEMBuffFp32Proxy& out, int threads);

// The routines. They write the whole output from an input without a border, and throw
// std::bad_alloc when memory can't be had. Each hands shapes that it isn't made for to the one
// before it.
using ConvAVXKernelFunc = void (*)(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                                   const ConvAVXState& state);
// Any shape, over packed strips of rows: dense, or narrow for less than 8 columns.
void ConvInStrips(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                  const ConvAVXState& state);
// 1x1, depthwise, and 3x3 of few input channels, straight from the input's rows.
void ConvInRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const ConvAVXState& state);
// 3x3 and 5x5 by the tile filter, where that is faster.
void ConvInTiles(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                 const ConvAVXState& state);

// Whether the tile filter with tiles of 6 or 8 is worth its transforms for an output of this size.
bool TilesBeatDirect(int tile, int kernel, int height, int width);
// Whether to make its weights anew for a picture instead of keeping them. They are several times as
// many as the kernel's: where few tiles read them once, fetching them from beyond the cache takes
// as long. Up to `most_kept` floats are always kept.
inline bool MakesTileWeights(int pictures, int64_t tiles, double floats, double most_kept) {
  constexpr int kMostTiles = 64;
  return pictures == 1 && tiles <= kMostTiles && floats > most_kept;
}

inline int64_t RoundUp(int64_t value, int64_t multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

}  // namespace zem
