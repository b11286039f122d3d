/*
 * Runs two depthwise convolutions, of kernel 3 and 5, on the same input and puts their channels
 * one after the other in the output. UploadNumbers prepares weights, slopes and matrix for both
 * branches, Run binds them in the order RunBlock expects, and RunBlock computes the rows of its
 * share. The second branch can be written in place only if it starts on a slice of its own.
 */
#include "d3d/layers/zemmbmsblock_d3d.h"

#include "layers/blocked/kernels/move_channels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMMBMSBlockD3D";

struct Branch {
  const ZEMConvolution* conv;
  const ZEMPReLU* prelu;
  int kernel;
};

// The pointers own nothing, so the block must keep its layers while the branches are in use.
std::array<Branch, 2> BranchesOf(const ZEMMBMSBlock& block) {
  return {{{block.dwconv3_3().get(), block.prelu3_3().get(), 3},
           {block.dwconv5_5().get(), block.prelu5_5().get(), 5}}};
}

// Shifts the second branch to begin at lane `channels` of the output. Elements are moved as they
// are, so halves can pass as uint16_t, and strides count elements instead of bytes.
template <class Element>
void Append(const DeviceView& from, const DeviceView& to, int channels) {
  constexpr int kSize = sizeof(Element);
  MoveChannels<4, Element>({reinterpret_cast<Element*>(from.data), from.depth_pitch / kSize, 0},
                           {reinterpret_cast<Element*>(to.data), to.depth_pitch / kSize, channels},
                           channels, int64_t{to.width} * to.height);
}

// t1 to t3 and b0 are the first branch's, t4 to t6 and b1 the second one's.
void RunBlock(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const DeviceView& in = bound.t[0];
  const DeviceView out = RowsOf(bound.u[0], pass.y);
  Convolve(pass, bound.Constants<MatrixBuffer>(0), bound.t + 1, in, pass.y.first, out);

  const auto conv = bound.Constants<MatrixBuffer>(1);
  // With 8 channels the second branch begins at slice 2. With 6 it begins in the middle of slice
  // 1, so it is computed in scratch memory and moved.
  const bool begins_a_slice = conv.inputs % 4 == 0;
  DeviceView second = out;
  second.depth = in.depth;
  second.channels = conv.inputs;
  if (begins_a_slice) {
    second.data = out.row(0, in.depth);
  } else {
    // Scratch holds only this share's rows, so its slices lie closer together than those of the
    // output.
    second.depth_pitch = second.row_pitch * second.height;
    second.data = pass.Scratch<uint8_t>(second.depth_pitch * second.depth);
  }
  Convolve(pass, conv, bound.t + 4, in, pass.y.first, second);
  if (begins_a_slice) return;
  (out.holds_floats() ? Append<float> : Append<uint16_t>)(second, out, conv.inputs);
}

constexpr Program kProgram = {.run = RunBlock, .frame = {'u', 0}};

}  // namespace

constinit const ShaderTable mbmsblock_shader_map = {{{"forword", kProgram}}};

bool IsUsualMBMSBlock(const ZEMMBMSBlock& block, int channels) {
  return std::ranges::all_of(BranchesOf(block), [=](const Branch& branch) {
    if (!branch.conv) return false;
    const MatrixBuffer conv = MatrixOf(*branch.conv);
    const int k = branch.kernel;
    // Padding of k / 2, 1 for kernel 3 and 2 for kernel 5, keeps the picture's size, so both
    // results fit side by side.
    return conv.depthwise() && ConvGeometry{k, k, 1, 1, k / 2, k / 2, 1, 1, channels} == conv;
  });
}

ZEMErrorCode_ CheckMBMSBlock(const ZEMMBMSBlock& block, const ZEMTensor& input) {
  for (const Branch& branch : BranchesOf(block)) {
    // Both convolutions must be present here; IsUsualMBMSBlock is what tests for that.
    if (CheckConv(*branch.conv, false, input, kTag) != ZEM_OK ||
        CheckLastStep(branch.prelu, input.c(), kTag) != ZEM_OK) {
      return ZEM_FAILED;
    }
  }
  return ZEM_OK;
}

void DeviceParamMBMSBlock::UploadNumbers(ZEMRTResourceD3D& rt, const ZEMMBMSBlock& block,
                                         ZEMDataType_ type) {
  // An unusual block gets no uploads, and nothing is logged.
  if (!block.dwconv3_3() || !IsUsualMBMSBlock(block, block.dwconv3_3()->group())) return;
  ConvViews* views = branches;
  for (const Branch& branch : BranchesOf(block)) {
    ConvNumbers numbers(*branch.conv);
    numbers.SetSlopes(*branch.prelu);
    LogConvUpload(views->UploadWeights(rt, numbers, type), "", kTag);
    LogConvUpload(views->UploadChannels(rt, numbers, type), "", kTag);
    views++->UploadMatrix(rt, numbers);
  }
}

ZEMErrorCode_ DeviceParamMBMSBlock::Run(const LayerPass& pass) const {
  const auto& [a, b] = branches;
  // RunBlock finds the branches by position, at t1 and t4 and in constants 0 and 1, so the order
  // matters.
  return pass.Run({pass.in.GetSRV(), a.weight_srv, a.bias_srv, a.factor_srv, b.weight_srv,
                   b.bias_srv, b.factor_srv},
                  {{0, pass.out.GetUAV()}}, {a.matrix_buffer, b.matrix_buffer});
}

}  // namespace zem
