/*
 * Multiplies the rows of a tensor by a weight matrix, with an optional bias, as a compute program
 * that runs on the processor's kernels. The uploads put the numbers into float views, Run checks
 * their sizes and sets the number of shares, and Multiply turns its shares back into rows. Texels
 * interleave up to four channels, so rows are split into planes, multiplied in blocks and joined
 * again. Run and Multiply must both count with SharesOf, or rows would be lost.
 */
#include "d3d/layers/zemlinear_d3d.h"

#include "d3d/texels.h"
#include "d3d/uploads.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/linear.h"
#include "layers/cpu/multiply_rows.h"
#include "platform/half.h"

namespace zem {
namespace {

// Tensors have many rows or many slices, seldom both. So the rows of all slices are counted
// through, and each position along y stands for a share of them.
constexpr int kMostShares = 4096;

int SharesOf(int height, int depth) { return std::min(height * depth, kMostShares); }

void Multiply(ProgramPass& pass) {
  constexpr int kBlock = 48;  // rows of planes, for which the kernel reads the matrix once
  const DeviceView& in = pass.bound.u[0];
  const DeviceView& out = pass.bound.u[1];
  const auto* weights = reinterpret_cast<const float*>(pass.bound.t[0].data);
  const auto* bias = reinterpret_cast<const float*>(pass.bound.t[1].data);
  const auto multiply = UseAvx2() ? GetKernels<LinearKernels>().floats : MultiplyRows;
  // The first row of a share. With 6000 rows and 4096 shares, share 3 begins at row 4 (18000 /
  // 4096), which is also where share 2 ends, so no row is skipped or done twice.
  const auto row_at = [&](int64_t share) {
    return static_cast<int>(share * in.height * in.depth / SharesOf(in.height, in.depth));
  };
  // The last slice may be partly used: with 6 channels, the rows of slice 1 have 2 lanes.
  const auto lanes = [&](int row) { return std::min(in.channels - row / in.height * 4, 4); };

  const int end = row_at(pass.y.end);
  const int most = std::min(kBlock, 4 * (end - row_at(pass.y.first)));
  ZEMBuffFp32Proxy from = ScratchPlanes(pass, 1, most, in.width);
  ZEMBuffFp32Proxy to = ScratchPlanes(pass, 1, most, out.width);
  float* spare = pass.Scratch(4 * std::max(in.width, out.width));
  for (int read = row_at(pass.y.first), written = read; read < end;) {
    // A row of texels joins the block only if all its lanes fit. With rows left, most is at least
    // 4, so each round takes one or more.
    for (from.h = 0; read < end && from.h + lanes(read) <= most; from.h += lanes(read++)) {
      TexelsToRows(in.Read(read % in.height, read / in.height, 4 * in.width, spare), in.width,
                   lanes(read), from.row(0, 0, from.h), from.row_stride);
    }
    to.h = from.h;
    multiply(from, to, weights, bias);
    for (int row = 0; written < read; row += lanes(written++)) {
      const int y = written % in.height;
      const int z = written / in.height;
      float* texels = out.Place(y, z, 4 * out.width, spare);
      RowsToTexels(to.row(0, 0, row), to.row_stride, lanes(written), out.width, texels);
      out.Store(y, z, 4 * out.width, texels);
    }
  }
}

double Products(const Bindings& bound) {
  const DeviceView& in = bound.u[0];
  return in.width / 8.0 * in.height * in.channels * bound.u[1].width;
}

constexpr Program kMultiply = {.group = {32, 1, 1}, .run = Multiply, .work = Products};

void UploadAs(ZEMRTResourceD3D& rt, std::span<const float> values, ZEMDataType_ type,
              Ref<ID3D11ShaderResourceView>& view) {
  view = nullptr;
  if (values.empty()) return;
  // Half precision gets a rounded copy, still made of floats because the kernel reads floats.
  // Otherwise the copy stays empty and the values go up as they are.
  LargeVector<float> cut(type == ZEM_D3D_FP16 ? values.size() : 0);
  CutToHalfPrecision(values.data(), cut.data(), cut.size());
  UploadFloats(rt, cut.empty() ? values : cut, view);
}

}  // namespace

constinit const ShaderTable kLinearShaderMapRGBA = {{{"forword", kMultiply}}};

void DeviceParamLinear::UploadNumbers(ZEMRTResourceD3D& rt, ZEMLinear& layer, ZEMDataType_ type) {
  UploadAs(rt, layer.weight(), type, weight_srv);
  UploadAs(rt, layer.bias(), type, bias_srv);
}

ZEMErrorCode_ DeviceParamLinear::Run(const LayerPass& pass, bool has_bias) const {
  // Weights that were loaded again since the push may have other sizes.
  const auto holds = [](ID3D11ShaderResourceView* srv, int64_t count) {
    return srv && srv->view.row_floats() >= count;
  };
  const int64_t outputs = pass.out.w();
  if (!holds(weight_srv, pass.in.w() * outputs) || (has_bias && !holds(bias_srv, outputs))) {
    return ZEM_FAILED;
  }
  const std::initializer_list<WriteSlot> views = {{0, pass.in.GetUAV()}, {1, pass.out.GetUAV()}};
  // One group along y for each share: 3 rows and 6 channels make 2 slices and so 6 shares.
  const Extent3 groups = {1, static_cast<uint32_t>(SharesOf(pass.in.h(), (pass.in.c() + 3) / 4))};
  return has_bias ? pass.Run({weight_srv, bias_srv}, views, {}, groups)
                  : pass.Run({weight_srv}, views, {}, groups);
}

}  // namespace zem
