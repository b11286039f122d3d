#pragma once

#include <array>
#include <cstdint>

// The device's formats, and its memory as programs see it.
namespace zem {

enum DXGI_FORMAT {
  DXGI_FORMAT_UNKNOWN,
  DXGI_FORMAT_R32G32B32A32_FLOAT,
  DXGI_FORMAT_R16G16B16A16_FLOAT,
  DXGI_FORMAT_R8G8B8A8_UNORM,
  DXGI_FORMAT_R32_FLOAT,
  DXGI_FORMAT_R16_FLOAT,
  DXGI_FORMAT_R32_SINT,
  DXGI_FORMAT_R8_UINT,
  DXGI_FORMAT_R8_UNORM,
  DXGI_FORMAT_R8G8_UNORM,
};

struct FormatInfo {
  DXGI_FORMAT format;
  int lanes;       // values in a texel
  int value_size;  // bytes
  void (*load)(const void* memory, float* values, int64_t count);
  void (*store)(const float* values, void* memory, int64_t count);

  int texel_size() const { return lanes * value_size; }
};

// Null for a format that the device hasn't.
const FormatInfo* FindFormat(DXGI_FORMAT format);

// A texture, a typed buffer (which is one row), or nothing. It hands out pieces of rows as floats,
// whatever the format: `count` of them from the `first` on, so four for a texel of a tensor. What
// lies outside reads as 0 and is not written.
//
// `spare` has room for `count` floats. It is used unless the view's own memory will do.
struct DeviceView {
  const FormatInfo* format = nullptr;
  uint8_t* data = nullptr;
  int width = 0;
  int height = 0;
  int depth = 0;
  int channels = 0;       // of all slices together; stores write 0 in the lanes behind them
  int64_t row_pitch = 0;  // bytes
  int64_t depth_pitch = 0;

  int64_t row_floats() const { return format ? int64_t{width} * format->lanes : 0; }
  // Whether rows are floats in memory: row(y, z) then begins on 16 bytes, and 128 bytes behind the
  // last one may be read.
  bool holds_floats() const;
  uint8_t* row(int y, int z) const { return data + z * depth_pitch + y * row_pitch; }

  const float* Read(int y, int z, int64_t count, float* spare, int64_t first = 0) const;
  // Where to compute what Store is then given. `first` is that of a texel in both.
  float* Place(int y, int z, int64_t count, float* spare, int64_t first = 0) const;
  void Store(int y, int z, int64_t count, const float* values, int64_t first = 0) const;

  // The same memory for stores that fill every lane.
  DeviceView WithAllLanes() const;

  // What the default sampler gives: linear between the centres of texels, the edge beyond them.
  // The whole view lies between 0 and 1.
  std::array<float, 4> Sample(float u, float v, float w = 0) const;
};

}  // namespace zem
