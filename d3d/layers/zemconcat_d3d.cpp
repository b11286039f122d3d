/*
 * Joins two to four tensors along their channels. There is one program per input count, named "c2"
 * to "c4", and its output register follows the inputs' numbers. Run passes the channel counts that
 * Join adds up into offsets.
 */
#include "d3d/layers/zemconcat_d3d.h"

namespace zem {
namespace {

using Channels = std::array<int32_t, 4>;  // of each input

template <int kInputs>
void Join(ProgramPass& pass) {
  const auto channels = pass.bound.Constants<Channels>(0);
  // The step adds the count of the input just moved. Counts of 3, 1 and 4 put the inputs at output
  // channels 0, 3 and 4.
  for (int i = 0, first = 0; i < kInputs; first += channels[i++]) {
    MoveTexelChannels(pass.y, pass.bound.t[i], 0, pass.bound.u[kInputs], first, channels[i]);
  }
}

template <int kInputs>
constexpr Program kJoin = {.run = Join<kInputs>, .frame = {'u', kInputs}};

}  // namespace

constinit const ShaderTable kConcatRGBAShader = {
    {{"c2", kJoin<2>}, {"c3", kJoin<3>}, {"c4", kJoin<4>}}};

ZEMErrorCode_ DeviceParamConcat::Run(const LayerPass& pass) {
  const int count = static_cast<int>(pass.inputs.size());
  if (count != pass.shader->program.frame.slot)
    return ZEM_FAILED;  // the first pass had other inputs
  Channels channels = {};
  ID3D11ShaderResourceView* in[4];
  for (int i = 0; i < 4; ++i) {
    if (i < count) channels[i] = pass.inputs[i]->c();
    in[i] = i < count ? pass.InputSRV(i) : in[0];  // no register may be null
  }
  return pass.Run({in[0], in[1], in[2], in[3]}, {{count, pass.out.GetUAV()}},
                  {channel_buffer.Holding(pass.device(), channels)});
}

}  // namespace zem
