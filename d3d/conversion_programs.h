#pragma once

#include "platform/device_program.h"

// Between textures and the layouts of hosts, which lie in typed buffers. Uploads read t0 and write
// u0, downloads read t0 and write u1. Views convert, so the same programs serve halves.
namespace zem {

// Planes, with the number of channels in b0.
extern const Program g_update_rgba_texture;
extern const Program g_download_rgba_texture;
// Full-range BT.601 in the frame, red, green and blue from 0 to 1 in slice 0.
extern const Program g_update_rgba_texture_from_nv12;
extern const Program g_download_rgba_texture_to_nv12;
// Pixels of three bytes, or of as many as the buffer has room for; from 0 to 255 in slice 0.
extern const Program g_update_rgba_texture_from_rgb;
extern const Program g_download_rgba_texture_to_rgb;

// Weights in the order output, input, row, column: texel (x, o * kernel_h + y, z) gets those of the
// inputs from 4z on.
struct ConvWeightSizes {
  int32_t kernel_w;
  int32_t height;
  int32_t input_channel;
  int32_t kernel_h;
};
extern const Program g_update_rgba_conv_weight;

}  // namespace zem
