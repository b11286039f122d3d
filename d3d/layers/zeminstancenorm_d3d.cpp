/*
 * Normalises each channel by the mean and variance of its own plane, then multiplies by gamma and
 * adds beta. SyncParamToDev must have made mean_var_ before Forward, which sizes it for the
 * outputs and has RunPasses do the work: Measure writes the statistics into it, and Normalise
 * reads them back in a second pass. Shaders, constants and the gamma and beta textures belong to a
 * device's state and are made when first needed.
 */
#include "d3d/layers/zeminstancenorm_d3d.h"

#include <cmath>

#include "d3d/texels.h"
#include "d3d/uploads.h"
#include "net/open_buffs.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMInstanceNormD3D";
// In every mode: a half has no room for a variance above 65504, nor digits for a large mean.
constexpr ZEMDataType_ kStatisticsType = ZEM_D3D_FP32;

struct EpsInfoBuffer {
  // Added to the variance before the root is taken.
  float veps;
};

// One walk is enough: distances from the first texel are summed, in double. They are all 0 in a
// flat plane, and small where a mean is large.
void Measure(ProgramPass& pass) {
  using Doubles [[gnu::vector_size(32)]] = double;
  constexpr int kSums = 4;  // which don't wait for each other
  const DeviceView& in = pass.bound.t[0];
  float* spare = pass.Scratch(4 * in.width);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    // A slice holds four channels, so one texel is the origin of four planes. It is copied, as the
    // next Read may reuse spare.
    const float* row = in.Read(0, z, 4, spare);
    const Doubles origin = {row[0], row[1], row[2], row[3]};
    Doubles sums[kSums] = {}, squares[kSums] = {};
    const auto add = [&](int i, const float* texel) {
      const Doubles distance = Doubles{texel[0], texel[1], texel[2], texel[3]} - origin;
      sums[i] += distance;
      squares[i] += distance * distance;
    };
    for (int y = 0; y < in.height; ++y) {
      row = in.Read(y, z, 4 * in.width, spare);
      const float* const end = row + 4 * in.width;
      // A row of 10 texels takes two rounds of four; the last two go to sums[0].
      for (; end - row >= 4 * kSums; row += 4 * kSums) {
#pragma GCC unroll kSums
        for (int i = 0; i < kSums; ++i) add(i, row + 4 * i);
      }
      for (; row < end; row += 4) add(0, row);
    }
    const double count = 1.0 * in.width * in.height;
    const Doubles mean = (sums[0] + sums[1] + sums[2] + sums[3]) / count;
    // The origin drops out of the variance. Values 1000, 1002, 1004 give distances 0, 2, 4, a mean
    // of 2 and a variance of 20 / 3 - 4 = 2.67; the origin is added back to the mean alone.
    const Doubles variance =
        (squares[0] + squares[1] + squares[2] + squares[3]) / count - mean * mean;
    float mean_var[8];
    for (int i = 0; i < 4; ++i) {
      mean_var[i] = origin[i] + mean[i];
      // Rounding can leave a plane's variance just below 0, and its root would be NaN.
      mean_var[4 + i] = variance[i] < 0 ? 0 : variance[i];
    }
    pass.bound.u[1].Store(0, z, 8, mean_var);
  }
}

void Normalise(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const DeviceView& out = bound.u[4];
  const float eps = bound.Constants<EpsInfoBuffer>(0).veps;
  const int count = 4 * pass.x.size();
  // Also serves the 8 statistics, which outnumber the values of a row one texel wide.
  float* spare = pass.Scratch(std::max(count, 8));
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    // Two texels, mean then variance. Both are used up before the rows below overwrite spare.
    const auto* mean_var = reinterpret_cast<const Texel*>(bound.t[1].Read(0, z, 8, spare));
    const Texel mean = mean_var[0], beta = ChannelValues(bound.t[3], z);
    Texel factor = ChannelValues(bound.t[2], z);
    for (int i = 0; i < 4; ++i) {
      const float deviation = std::sqrt(mean_var[1][i] + eps);
      // With eps 0 a flat plane would otherwise multiply 0 by infinity; a factor of 0 turns it
      // into beta. Elsewhere a gamma of 3 and a deviation of 2 give 1.5.
      factor[i] = deviation == 0 ? 0 : factor[i] / deviation;
    }
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      const float* from = bound.t[0].Read(y, z, count, spare);
      // from and to may both be spare; each texel is read before its place is written.
      float* to = out.Place(y, z, count, spare);
#pragma GCC unroll 4
      for (int x = 0; x < count; x += 4) {
        *reinterpret_cast<Texel*>(to + x) =
            (*reinterpret_cast<const Texel*>(from + x) - mean) * factor + beta;
      }
      out.Store(y, z, count, to);
    }
  }
}

// Counts the input's values, because the output, two texels a slice, says nothing of the cost.
double WorkOfMeasure(const Bindings& bound) {
  return 4.0 * bound.t[0].width * bound.t[0].height * bound.t[0].depth;
}

// Measure walks whole planes whatever rows the pass has, so the work is dealt out by slices.
constexpr Program kStatistics = {.group = {32, 1, 1},
                                 .run = Twice<Measure>,
                                 .frame = {'u', 1},
                                 .deal = Program::kSlices,
                                 .work = WorkOfMeasure};
constexpr Program kNormalise = {.run = Twice<Normalise>, .frame = {'u', 4}};

bool Load(ZEMRTResourceD3D& rt, const Program& program, Ref<ID3D11ComputeShader>& shader) {
  return shader || CreateComputeShader(rt.device(), &program, sizeof(program), shader);
}

}  // namespace

ZEMErrorCode_ InstanceNormOnDevice::SyncParamToDev() {
  mean_var_ = std::make_shared<ZEMTensor>();
  return ZEM_OK;
}

ZEMErrorCode_ InstanceNormOnDevice::Clear() {
  device_params_.Clear();
  return ZEM_OK;
}

ZEMErrorCode_ InstanceNormOnDevice::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                            Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckAndLog(*inputs[0]);
  if (code != ZEM_OK) return code;
  code = GenerateBlobData(type_, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data failed, ret:%d", code);
    return code;
  }
  if (!mean_var_) {
    ZEM_LOG(kLogError, kTag, "fatal error, no mean_var tensor for rtreousrce!!!");
    return ZEM_NO_DATA;
  }
  // Two texels wide and one high, for the mean and the variance.
  mean_var_->SetDimension(outputs[0]->n(), 2, 1, outputs[0]->c());
  code = mean_var_->GenerateData(rt, kStatisticsType, false, false);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, "zem.ZEMLayer", "generate data failed, layer name: %s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  return device ? RunPasses(*device, *inputs[0], *outputs[0]) : ZEM_FAILED;
}

ZEMErrorCode_ InstanceNormOnDevice::MakeWhatIsMissing(ZEMRTResourceD3D& rt,
                                                      DeviceParamInstanceNorm& state) const {
  if (!Load(rt, kStatistics, state.statistics_shader) ||
      !Load(rt, kNormalise, state.normalise_shader)) {
    ZEM_LOG(kLogError, kTag, "load mean shader failed");
    return ZEM_FAILED;
  }
  // An existing view is kept. A missing array becomes a single value, 1 for gamma and 0 for beta,
  // which leave the normalised values as they are.
  const auto upload = [&](const std::shared_ptr<float>& array, float otherwise,
                          Ref<ID3D11ShaderResourceView>& view) {
    const auto values = array ? Numbers(array, output_channel_cnt_) : std::span(&otherwise, 1);
    return view || UploadPerChannel(rt, values, type_, view) == Upload::kDone;
  };
  if (upload(gamma_, 1, state.gamma_srv) && upload(beta_, 0, state.beta_srv)) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "create texture failed");
  return ZEM_ALLOC_FAILED;
}

ZEMErrorCode_ InstanceNormOnDevice::RunPasses(ZEMRTResourceD3D& rt, ZEMTensor& input,
                                              ZEMTensor& output) {
  DeviceParamInstanceNorm& state = device_params_.On(rt);
  ZEMErrorCode_ code = MakeWhatIsMissing(rt, state);
  if (code != ZEM_OK) return code;
  ID3D11Buffer* eps = state.eps_buffer.Holding(rt.device(), EpsInfoBuffer{eps_});
  if (!eps) return ZEM_FAILED;
  // Held until both passes have been issued, as the views below are raw pointers taken from them.
  std::shared_ptr<ZEMBuff> buffs[3];
  code = OpenBuffs(type_, input, output, buffs[0], buffs[1], kTag);
  if (code == ZEM_OK) code = OpenToWrite(kStatisticsType, *mean_var_, buffs[2], kTag);
  if (code != ZEM_OK) return code;

  auto& in = static_cast<ZEMBuffD3d&>(*buffs[0]);
  auto& out = static_cast<ZEMBuffD3d&>(*buffs[1]);
  auto& mean_var = static_cast<ZEMBuffD3d&>(*buffs[2]);
  code = RunPass(rt.immediate_context(), state.statistics_shader, {in.GetSRV()},
                 {{1, mean_var.GetUAV()}}, {}, GroupsFor(mean_var.dim(), kStatistics.group));
  // The second pass would otherwise read statistics that weren't written.
  if (code != ZEM_OK) return code;
  return RunPass(rt.immediate_context(), state.normalise_shader,
                 {in.GetSRV(), mean_var.GetSRV(), state.gamma_srv, state.beta_srv},
                 {{4, out.GetUAV()}}, {eps}, GroupsFor(out.dim(), kNormalise.group));
}

}  // namespace zem
