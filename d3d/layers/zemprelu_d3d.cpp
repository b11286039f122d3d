/*
 * Scales negative values by their channel's slope and keeps the others. UploadSlopes has to fill
 * slope_srv before Run can bind it. Run and Rectify agree on the slots: the slopes are at t1
 * behind the input, or at t0 when the pass rewrites u0 in place.
 */
#include "d3d/layers/zemprelu_d3d.h"

#include "d3d/texels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPreLUD3D";

template <bool kInplace>
void Rectify(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  MapTexels(
      pass, bound.u[0], [](float x, float slope) { return x < 0 ? x * slope : x; },
      TexelsOf(pass, kInplace ? bound.u[0] : bound.t[0]), PerChannel(pass, bound.t[!kInplace]));
}

template <bool kInplace>
constexpr Program kProgram = {.run = Twice<Rectify<kInplace>>, .frame = {'u', 0}};

}  // namespace

constinit const ShaderTable kPReLUShaderMap = {
    {{"forword", kProgram<false>}, {"forword_inplace", kProgram<true>}}};

ZEMErrorCode_ DeviceParamPReLU::UploadSlopes(ZEMRTResourceD3D& rt, std::span<const float> slopes,
                                             ZEMDataType_ type) {
  // Indexed by the Upload value, so the names have to keep that enum's order.
  constexpr const char* kSteps[] = {"", "CreateRGBATexture", "UpdateD3dRGBATexture", "CreateSRV"};
  const Upload upload = UploadPerChannel(rt, slopes, type, slope_srv);
  if (upload == Upload::kDone) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "%s.fail", kSteps[static_cast<int>(upload)]);
  return ZEM_FAILED;
}

ZEMErrorCode_ DeviceParamPReLU::Run(const LayerPass& pass, bool inplace) const {
  // Without slopes a run ends here with an error instead of passing values on unchanged.
  if (!slope_srv) {
    ZEM_LOG(kLogError, kTag, "device_param->_slope_srv = null");
    return ZEM_INVALID_ARGUMENT;
  }
  if (inplace) return pass.Run({slope_srv}, {{0, pass.out.GetUAV()}});
  return pass.Run({pass.in.GetSRV(), slope_srv}, {{0, pass.out.GetUAV()}});
}

}  // namespace zem
