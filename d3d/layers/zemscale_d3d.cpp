/*
 * Multiplies each channel of a texture by its own factor and adds its own addend, either into a
 * second texture or in place. UploadNumbers must have filled both number textures before a pass
 * binds them.
 */
#include "d3d/layers/zemscale_d3d.h"

#include "d3d/texels.h"
#include "d3d/uploads.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.zemscale_d3ds";

template <bool kInplace>
void Scale(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  // In place t0 and t1 hold factors and addends; otherwise t0 is the input and they begin at t1.
  const DeviceView* numbers = bound.t + !kInplace;
  MapTexels(
      pass, bound.u[!kInplace],
      [](float x, float factor, float addend) { return factor * x + addend; },
      TexelsOf(pass, kInplace ? bound.u[0] : bound.t[0]), PerChannel(pass, numbers[0]),
      PerChannel(pass, numbers[1]));
}

template <bool kInplace>
constexpr Program kProgram = {.run = Twice<Scale<kInplace>>, .frame = {'u', !kInplace}};

}  // namespace

constinit const ShaderTable scale_rgba_shader_info = {
    {{"forword", kProgram<false>}, {"forword_inplace", kProgram<true>}}};

ZEMErrorCode_ DeviceParamScale::UploadNumbers(ZEMRTResourceD3D& rt, const ZEMScale& layer,
                                              ZEMDataType_ type) {
  constexpr float kNoBias[] = {0};
  const int count = layer.input_channel_cnt();
  // Without a bias a single 0 is uploaded, so the program needs no form of its own for that case.
  const std::span<const float> addends = layer.has_bias() ? Numbers(layer.bias(), count) : kNoBias;
  if (UploadPerChannel(rt, Numbers(layer.scale(), count), type, multiplier_srv) == Upload::kDone &&
      UploadPerChannel(rt, addends, type, bias_srv) == Upload::kDone) {
    return ZEM_OK;
  }
  ZEM_LOG(kLogError, kTag, "create texture failed");
  return ZEM_ALLOC_FAILED;
}

}  // namespace zem
