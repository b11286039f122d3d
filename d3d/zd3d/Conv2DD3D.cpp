/*
 * Runs a convolution with its activation as one compute pass over RGBA textures. Create checks the
 * parameters, then Conv2DBase derives its arguments, picks one of five kernels by them and forms
 * the name under which the program is looked up. Init turns weights, bias and slopes into textures
 * and the arguments into a constant buffer, so that Run only has to check its two textures and
 * dispatch. A kernel is stored only after Init has succeeded, which is why Execute tests for
 * nothing but null.
 */
#include "d3d/zd3d/Conv2DD3D.h"

#include <cmath>

#include "d3d/conv_program.h"
#include "d3d/texels.h"
#include "d3d/zd3d/blobs.h"
#include "d3d/zemfunction_d3d.h"
#include "platform/half.h"
#include "zem/core/large_vector.h"

namespace zem::zd3d {
namespace {

constexpr char kTag[] = "[D3D]";

using Conv2DArgsBuffer = MatrixBuffer;

// What tells the kernels apart. Each is there for floats and for halves.
struct KernelTraits {
  BlobDesc desc;
  Program program = ConvProgram({4, 8, 4});
};
constexpr KernelTraits kConv2DTex3D1x1g1 = {{"Blob_Conv2D1x1g1", 1, 2, 1, false}};
constexpr KernelTraits kConv2DTex3DDW = {{"Blob_Conv2DDW", 1, 2, 1, false}};
constexpr KernelTraits kConv2DTex3DDWS1D1 = {{"Blob_Conv2DDWS1D1", 1, 4, 1, false}};
constexpr KernelTraits kConv2DTex3DGeneralg1 = {{"Blob_Conv2DGeneralg1", 1, 2, 1, false}};
constexpr KernelTraits kConv2DTex3DGeneralgx = {{"Blob_Conv2DGeneralgx", 1, 2, 1, false},
                                                ConvProgram({4, 8, 2})};

const KernelTraits& ChooseKernel(const Conv2DArgsBuffer& conv) {
  const bool undilated = conv.dilate_y == 1 && conv.dilate_x == 1;
  // This test comes first, because such a kernel could otherwise fall to the general case. A
  // depthwise 3 x 3 kernel with stride 1 and dilation 1 gets kConv2DTex3DDWS1D1; with stride 2 it
  // gets kConv2DTex3DDW.
  if (conv.kernel_h == 1 && conv.kernel_w == 1 && undilated && conv.group == 1)
    return kConv2DTex3D1x1g1;
  if (!conv.depthwise()) return conv.group == 1 ? kConv2DTex3DGeneralg1 : kConv2DTex3DGeneralgx;
  return undilated && conv.stride_h == 1 && conv.stride_w == 1 ? kConv2DTex3DDWS1D1
                                                               : kConv2DTex3DDW;
}

const Program* FindConv2DBlob(const std::string& name) {
  for (const KernelTraits* kernel : {&kConv2DTex3D1x1g1, &kConv2DTex3DDW, &kConv2DTex3DDWS1D1,
                                     &kConv2DTex3DGeneralg1, &kConv2DTex3DGeneralgx}) {
    // The names for floats and for halves lead to the same program. Halves with 32-bit arithmetic
    // have _RW_FP16_AL_FP32_ in their name, which matches neither, so Init fails for them.
    if (name == BlobName(kernel->desc, false, false) || name == BlobName(kernel->desc, true, false))
      return &kernel->program;
  }
  return nullptr;
}

bool AreValid(const Conv2DParams& p) {
  // The test for positive values has to come first, as the remainders divide by Groups. The
  // weights of one output are counted in double, where the product can't overflow: 64 inputs in
  // one group with a 3 x 3 kernel give 576. The limit is that of the int in which CreateTexture
  // takes its count.
  return std::min({p.KernelH, p.KernelW, p.StrideH, p.StrideW, p.DilateH, p.DilateW, p.InC, p.OutC,
                   p.Groups}) > 0 &&
         p.InC % p.Groups == 0 && p.OutC % p.Groups == 0 &&
         1.0 * p.InC / p.Groups * p.KernelH * p.KernelW <= INT32_MAX;
}

Conv2DArgsBuffer ArgsOf(const Conv2DParams& p) {
  Conv2DArgsBuffer conv = {{p.KernelH, p.KernelW, p.StrideH, p.StrideW, std::max(p.PadT, 0),
                            std::max(p.PadL, 0), p.DilateH, p.DilateW, p.Groups},
                           p.InC,
                           p.OutC};
  // ReLU is handled as a clamp from 0 to infinity, so both kinds share one last step.
  const bool clamps = p.ActKind == p.kClamp;
  if (clamps || p.ActKind == p.kReLU) conv.activation = LastStep::kBounds;
  if (p.ActKind == p.kSlopes || p.ActKind == p.kSlopesToo) conv.activation = LastStep::kSlopes;
  conv.low = clamps ? p.ConstA : 0;
  conv.high = clamps ? p.ConstB : INFINITY;
  return conv;
}

}  // namespace

class Conv2DBase {
 public:
  Conv2DBase(ID3D11Device* device, ID3D11DeviceContext* context, bool halves,
             const Conv2DParams& params)
      : device_(device),
        context_(context),
        halves_(halves),
        args_(ArgsOf(params)),
        desc_(ChooseKernel(args_).desc),
        name_(BlobName(desc_, halves, params.Fp32Arith)) {}

  // A null `bias` is all 0.
  bool Init(const float* weights, const float* bias, const float* act_weights, uint32_t act_count) {
    if (!weights || (args_.activation == LastStep::kSlopes && !act_weights)) return false;
    if (!CreateConv2DShader()) {
      ZEM_LOG(kLogError, kTag, "[D3D] CreateComputeShader failed.");
      return false;
    }
    if (args_.group > 1 && !args_.depthwise() && !args_.in_whole_slices()) return false;
    // Slopes that are given must number one, or one for each output, even if the activation
    // doesn't use them.
    if (act_weights && act_count != 1 && act_count != int64_t{args_.outputs}) return false;
    const std::vector<float> zeros(args_.outputs);
    // A single slope is repeated for every output, and without slopes the texture holds 0. The
    // pass thus gets a texture for all of its inputs, whatever the activation.
    const std::vector<float> shared(args_.outputs, act_weights ? *act_weights : 0);
    return CreateTexture(weights, static_cast<int>(args_.products()), weight_srv_) &&
           CreateTexture(bias ? bias : zeros.data(), 1, bias_srv_) &&
           CreateTexture(act_weights && act_count > 1 ? act_weights : shared.data(), 1, act_srv_) &&
           CreateArgsBuffer(args_buffer_, device_, sizeof(args_), &args_);
  }

  bool Run(ID3D11ShaderResourceView* src, ID3D11UnorderedAccessView* dst, uint32_t out_h,
           uint32_t out_w) const {
    // A texture needs four lanes and exactly the slices that its channels fill: 6 channels need (6
    // - 1) / 4 + 1 = 2.
    const auto holds = [](const auto* texture, int channels) {
      return texture && texture->view.format->lanes == 4 &&
             texture->view.depth == (channels - 1) / 4 + 1;
    };
    if (!holds(src, args_.inputs) || !holds(dst, args_.outputs)) return false;
    const Extent3 threads = shader_->program.group;
    // A group covers its threads times the texels that each thread computes. With 4 x 8 x 4
    // threads and a 1x2x1 kernel, that is 8 columns, 8 rows and 4 slices.
    const Extent3 tile = {threads.x * desc_.t2, threads.y * desc_.t1, threads.z * desc_.t3};
    const ZEMBlobDimension_ dim = {1, args_.outputs, static_cast<int>(out_h),
                                   static_cast<int>(out_w)};
    return RunPass(context_, shader_, {src, weight_srv_, bias_srv_, act_srv_}, {{0, dst}},
                   {args_buffer_}, GroupsFor(dim, tile)) == ZEM_OK;
  }

  const std::string& name() const { return name_; }

 private:
  bool CreateConv2DShader() {
    if (!device_) return false;
    const Program* program = FindConv2DBlob(name_);
    if (!program) {
      ZEM_LOG(kLogError, kTag,
              "[D3D] cannot find the byte code, maybe it do not pre-compiled by fxc in cmake.");
      return false;
    }
    // The device takes the Program itself where byte code would otherwise be passed.
    return device_->CreateComputeShader(program, sizeof(*program), shader_) == S_OK;
  }

  // `count` values of every output, in a row of texels for each four outputs.
  bool CreateTexture(const float* values, int count, Ref<ID3D11ShaderResourceView>& view) const {
    const uint32_t slices = (args_.outputs + 3u) / 4;
    LargeVector<float> texels(size_t{4} * slices * count);
    // With 6 outputs of 9 values, o = 4 reads from value 36 and writes from float 36, where the
    // second row of 9 texels begins, and 2 outputs are left to pack. The 64-bit `o` keeps the
    // offsets of large weights from overflowing.
    for (int64_t o = 0; o < args_.outputs; o += 4)
      RowsToTexels(values + o * count, count, args_.outputs - o, count, &texels[o * count]);
    if (halves_) {
      // The texture stays one of 32-bit floats, but its numbers get the precision of halves: 0.1
      // becomes 0.09997559.
      for (float& value : texels) value = HalfToFloat(FloatToHalf(value));
    }
    const D3D11_TEXTURE2D_DESC desc = {static_cast<uint32_t>(count),
                                       slices,
                                       1,
                                       DXGI_FORMAT_R32G32B32A32_FLOAT,
                                       D3D11_USAGE_IMMUTABLE,
                                       D3D11_BIND_SHADER_RESOURCE};
    Ref<ID3D11Texture2D> texture;
    return device_->CreateTexture2D(desc, texels.data(), texture) == S_OK &&
           device_->CreateShaderResourceView(texture, DXGI_FORMAT_UNKNOWN, view) == S_OK;
  }

  ID3D11Device* device_;
  ID3D11DeviceContext* context_;
  bool halves_;
  // args_, desc_ and name_ must stay declared in this order: members are initialised in the order
  // of their declaration, and desc_ is computed from args_, name_ from desc_.
  Conv2DArgsBuffer args_;
  BlobDesc desc_;
  std::string name_;
  Ref<ID3D11ComputeShader> shader_;
  Ref<ID3D11ShaderResourceView> weight_srv_;
  Ref<ID3D11ShaderResourceView> bias_srv_;
  Ref<ID3D11ShaderResourceView> act_srv_;
  Ref<ID3D11Buffer> args_buffer_;
};

bool Conv2DD3D::Create(ID3D11Device* device, ID3D11DeviceContext* context, uint32_t mode,
                       const Conv2DParams* params, const float* weights, const float* bias,
                       const float* act_weights, uint32_t act_count) {
  kernel_ = nullptr;
  // HasBias without an array is refused, while an array without HasBias is ignored. The null test
  // has to stand before AreValid, which reads the parameters.
  if (mode > 1 || !params || !AreValid(*params) || (params->HasBias && !bias)) return false;
  const auto made = std::make_shared<Conv2DBase>(device, context, mode == 0, *params);
  if (!made->Init(weights, params->HasBias ? bias : nullptr, act_weights, act_count)) return false;
  kernel_ = made;
  ZEM_LOG(kLogDebug, "[D3DConv2D]", "Create Conv2DD3D success");
  return true;
}

bool Conv2DD3D::Execute(ID3D11ShaderResourceView* src, ID3D11UnorderedAccessView* dst, uint32_t,
                        uint32_t, uint32_t, uint32_t out_h, uint32_t out_w) {
  return kernel_ && kernel_->Run(src, dst, out_h, out_w);
}

std::string Conv2DD3D::program_name() const { return kernel_ ? kernel_->name() : ""; }

}  // namespace zem::zd3d
