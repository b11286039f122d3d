/*
 * Gives programs rows of floats from memory of any listed format, and writes them back. A table
 * pairs each format with its load and store functions; Inside cuts a wanted piece to what the view
 * really has, and Read, Place and Store all rest on it. Rows that are floats already are handed
 * out in place, so a program can read, compute and store without a copy. Sample goes its own way
 * and loads single texels.
 */
#include "platform/device_view.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/half.h"

namespace zem {
namespace {

template <typename T, float (*kFormula)(T)>
void Load(const void* memory, float* values, int64_t count) {
  for (int64_t i = 0; i < count; ++i) values[i] = kFormula(static_cast<const T*>(memory)[i]);
}

template <typename T, T (*kFormula)(float)>
void Store(const float* values, void* memory, int64_t count) {
  for (int64_t i = 0; i < count; ++i) static_cast<T*>(memory)[i] = kFormula(values[i]);
}

void LoadFloats(const void* memory, float* values, int64_t count) {
  std::memcpy(values, memory, count * sizeof(float));
}
void StoreFloats(const float* values, void* memory, int64_t count) {
  // The same pointer means that Place handed out the view's own memory and the values are already
  // there.
  if (values != memory) std::memmove(memory, values, count * sizeof(float));
}
void LoadHalves(const void* memory, float* values, int64_t count) {
  WidenHalves(static_cast<const uint16_t*>(memory), values, count);
}
void StoreHalves(const float* values, void* memory, int64_t count) {
  RoundToHalves(values, static_cast<uint16_t*>(memory), count);
}

template <typename T>
float AsItIs(T value) {
  return static_cast<float>(value);
}
float FromUnorm(uint8_t value) { return value / 255.0f; }

// All three make 0 of a NaN.
uint8_t ToByte(float value) { return static_cast<int>(value > 0 ? std::min(value, 255.0f) : 0); }
uint8_t ToUnorm(float value) { return ToByte(value * 255 + 0.5f); }
int32_t ToInt(float value) {
  // The upper bound is the greatest float below 2^31. 2^31 itself would not fit the cast.
  return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(value, -0x1p31f, 0x1.fffffep30f));
}

// Lanes, then bytes per value. holds_floats recognises float formats by LoadFloats, so an entry
// with that function promises that its rows can be used in place.
constexpr FormatInfo kFormats[] = {
    {DXGI_FORMAT_R32G32B32A32_FLOAT, 4, 4, LoadFloats, StoreFloats},
    {DXGI_FORMAT_R16G16B16A16_FLOAT, 4, 2, LoadHalves, StoreHalves},
    {DXGI_FORMAT_R8G8B8A8_UNORM, 4, 1, Load<uint8_t, FromUnorm>, Store<uint8_t, ToUnorm>},
    {DXGI_FORMAT_R32_FLOAT, 1, 4, LoadFloats, StoreFloats},
    {DXGI_FORMAT_R16_FLOAT, 1, 2, LoadHalves, StoreHalves},
    {DXGI_FORMAT_R32_SINT, 1, 4, Load<int32_t, AsItIs>, Store<int32_t, ToInt>},
    {DXGI_FORMAT_R8_UINT, 1, 1, Load<uint8_t, AsItIs>, Store<uint8_t, ToByte>},
    {DXGI_FORMAT_R8_UNORM, 1, 1, Load<uint8_t, FromUnorm>, Store<uint8_t, ToUnorm>},
    {DXGI_FORMAT_R8G8_UNORM, 2, 1, Load<uint8_t, FromUnorm>, Store<uint8_t, ToUnorm>},
};

// The part of a piece of a row that lies in the view.
struct Inside {
  // In a row of 40 floats, 12 wanted from -4 on give skipped 4, count 8 and memory at the row's
  // start. A piece wholly outside leaves all three at 0. Without a format row_floats() is 0, so
  // the return comes before format is followed.
  Inside(const DeviceView& view, int y, int z, int64_t wanted, int64_t first) {
    if (y < 0 || y >= view.height || z < 0 || z >= view.depth) return;
    const int64_t begin = std::max<int64_t>(first, 0);
    const int64_t end = std::min(first + wanted, view.row_floats());
    if (begin >= end) return;
    skipped = begin - first;
    count = end - begin;
    memory = view.row(y, z) + begin * view.format->value_size;
  }

  int64_t skipped = 0;
  int64_t count = 0;
  uint8_t* memory = nullptr;
};

// Makes all but the first `kept` bytes of every texel 0. Texels have 4, 8 or 16.
void ClearLanes(uint8_t* memory, int64_t bytes, int texel_size, int kept) {
  using Bytes [[gnu::vector_size(16), gnu::aligned(1), gnu::may_alias]] = uint8_t;
  Bytes mask = {};
  // The mask repeats per texel: with 8 bytes to a texel and 4 kept, bytes 0-3 and 8-11 stay. So
  // `memory` has to begin at a texel, and the size has to be a power of two.
  for (int i = 0; i < 16; ++i) mask[i] = (i & (texel_size - 1)) < kept ? 0xFF : 0;
  int64_t i = 0;
  for (; i + 16 <= bytes; i += 16) *reinterpret_cast<Bytes*>(memory + i) &= mask;
  for (; i < bytes; ++i) memory[i] &= mask[i % 16];
}

// The two texels along one axis that a position lies between.
struct Between {
  // Texel centres lie at half steps. With 4 texels, position 0.5 gives centre 1.5, so texels 1 and
  // 2 weigh 0.5 each. Position 1 gives 3.5, which is cut to 3: both indices are 3 and the first
  // has all the weight. A NaN lands on texel 0.
  Between(float position, int size) {
    const float centre = position * size - 0.5f;
    const float at = centre > 0 ? std::min(centre, size - 1.0f) : 0;
    index[0] = static_cast<int>(at);
    index[1] = std::min(index[0] + 1, size - 1);
    weight[1] = at - index[0];
    weight[0] = 1 - weight[1];
  }

  int index[2];
  float weight[2];
};

}  // namespace

const FormatInfo* FindFormat(DXGI_FORMAT format) {
  const FormatInfo* found = std::ranges::find(kFormats, format, &FormatInfo::format);
  return found == std::end(kFormats) ? nullptr : found;
}

bool DeviceView::holds_floats() const { return format && format->load == LoadFloats; }

const float* DeviceView::Read(int y, int z, int64_t count, float* spare, int64_t first) const {
  const Inside inside(*this, y, z, count, first);
  // Only a piece that lies wholly inside can be used in place, since the zeros around a partial
  // one need room in `spare`.
  if (inside.count > 0 && inside.count == count && holds_floats()) {
    return reinterpret_cast<const float*>(inside.memory);
  }
  std::fill_n(spare, inside.skipped, 0.0f);
  if (inside.count > 0) format->load(inside.memory, spare + inside.skipped, inside.count);
  std::fill(spare + inside.skipped + inside.count, spare + count, 0.0f);
  return spare;
}

float* DeviceView::Place(int y, int z, int64_t count, float* spare, int64_t first) const {
  const Inside inside(*this, y, z, count, first);
  // The same test as in Read, so a caller that reads and places the same piece may get one pointer
  // for both.
  const bool own = inside.count > 0 && inside.count == count && holds_floats();
  return own ? reinterpret_cast<float*>(inside.memory) : spare;
}

void DeviceView::Store(int y, int z, int64_t count, const float* values, int64_t first) const {
  const Inside inside(*this, y, z, count, first);
  if (inside.count == 0) return;
  format->store(values + inside.skipped, inside.memory, inside.count);
  // With 6 channels in 4 lanes, slice 0 is full, slice 1 uses 2 lanes and has the other 2 cleared.
  // This also runs when the values were computed in place.
  const int used = std::max(channels - z * format->lanes, 0);
  if (used >= format->lanes) return;
  ClearLanes(inside.memory, inside.count * format->value_size, format->texel_size(),
             used * format->value_size);
}

DeviceView DeviceView::WithAllLanes() const {
  DeviceView all = *this;
  // Leaves at least a full texel of channels for the last slice, so Store never clears lanes.
  if (format) all.channels = depth * format->lanes;
  return all;
}

std::array<float, 4> DeviceView::Sample(float u, float v, float w) const {
  std::array<float, 4> sum = {};
  if (!format) return sum;
  const Between x(u, width);
  const Between y(v, height);
  const Between z(w, depth);
  // The bits of `corner` choose the side on each axis: 5 is the second texel in x, the first in y
  // and the second in z.
  for (int corner = 0; corner < 8; ++corner) {
    const int i = corner & 1;
    const int j = corner >> 1 & 1;
    const int k = corner >> 2;
    const float weight = x.weight[i] * y.weight[j] * z.weight[k];
    // Saves loads, for instance of the second slice when depth is 1, and keeps an infinite texel
    // of weight 0 from making the sum NaN.
    if (weight == 0) continue;
    float texel[4];
    format->load(row(y.index[j], z.index[k]) + int64_t{x.index[i]} * format->texel_size(), texel,
                 format->lanes);
    for (int lane = 0; lane < format->lanes; ++lane) sum[lane] += weight * texel[lane];
  }
  return sum;
}

}  // namespace zem
