/*
 * Computes a softmax over the channels of each pixel in one compute pass. Init finds the program
 * by its name and makes the constant buffer once; every Run then writes the current sizes into
 * that buffer and dispatches. The program reads its channel count back from there, so the buffer
 * has to be filled before the pass starts.
 */
#include "d3d/zd3d/SoftmaxD3D.h"

#include "d3d/pieces.h"
#include "d3d/zd3d/blobs.h"
#include "d3d/zemfunction_d3d.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/softmax.h"
#include "layers/cpu/softmax_channels.h"

namespace zem::zd3d {
namespace {

constexpr char kTag[] = "[D3D]";

// Eight fields of 4 bytes make 32, a multiple of 16 as CreateArgsBuffer demands; the reserved ones
// fill up the second 16.
struct SoftmaxArgsBuffer {
  uint32_t NN, HH, WW, CC, Cx4, Cd4, Reserved1, Reserved2;
};

void Softmax(ProgramPass& pass) {
  DeviceView in = pass.bound.t[0];
  DeviceView out = pass.bound.u[0];
  // Textures have whole slices, so 6 channels lie in 8 lanes. The true count keeps the two spare
  // lanes out of the result.
  in.channels = out.channels = pass.bound.Constants<SoftmaxArgsBuffer>(0).CC;
  const auto kernel = UseAvx2() ? GetKernels<SoftmaxKernels>().approximate : nullptr;
  float* row = pass.Scratch(kMostPixelsOfPiece);
  MapPixels(pass, in, out, [=](const ZEMBuffFp32Proxy& from, const ZEMBuffFp32Proxy& to) {
    // Without AVX2 `kernel` is null, and SoftmaxChannels does the work with `row` as its scratch
    // memory.
    kernel ? kernel(from, to, {0, 1}) : SoftmaxChannels(from, to, row);
  });
}

// Run divides the width and height by this 8 x 8, so the two must change together.
constexpr Program kSoftmax = {.group = {8, 8, 1}, .run = Softmax, .frame = {'u', 0}};
constexpr BlobDesc kDesc = {"Blob_Softmax", 1, 1, 1, false};

const Program* FindSoftmaxBlob(const std::string& name) {
  // These are the names that BlobName builds from kDesc, so a change there needs one here.
  const bool found = name == "Blob_Softmax_RW_FP32_AL_FP32_1x1x1_T0" ||
                     name == "Blob_Softmax_RW_FP16_AL_FP16_1x1x1_T0";
  return found ? &kSoftmax : nullptr;
}

bool CreateSoftmaxShader(const std::string& name, Ref<ID3D11ComputeShader>& shader,
                         ID3D11Device* device) {
  if (!device) return false;
  const Program* program = FindSoftmaxBlob(name);
  if (!program) {
    ZEM_LOG(kLogError, kTag,
            "[D3D] cannot find the byte code, maybe it do not pre-compiled by fxc in cmake.");
    return false;
  }
  return device->CreateComputeShader(program, sizeof(*program), shader) == S_OK;
}

}  // namespace

// Floats and halves differ in their program's name alone.
class SoftmaxBase {
 public:
  SoftmaxBase(ID3D11Device* device, ID3D11DeviceContext* context)
      : device_(device), context_(context) {}

  bool Init(const SoftmaxParams& params, bool halves) {
    if (!CreateSoftmaxShader(BlobName(kDesc, halves, params.Fp32Arith), shader_, device_)) {
      ZEM_LOG(kLogError, kTag, "[D3D] CreateComputeShader failed.");
      return false;
    }
    // The zeros make the buffer a dynamic one: without data CreateArgsBuffer would choose the
    // default usage, and Run could not map it.
    const SoftmaxArgsBuffer zeros = {};
    return CreateArgsBuffer(args_buffer_, device_, sizeof(zeros), &zeros);
  }

  bool Run(ID3D11ShaderResourceView* src, ID3D11UnorderedAccessView* dst, uint32_t n, uint32_t c,
           uint32_t h, uint32_t w) {
    const uint32_t slices = (c + 3) / 4;
    const auto fits = [&](const auto* texture) {
      return texture && texture->view.width == int64_t{w} && texture->view.height == int64_t{h} &&
             texture->view.depth == int64_t{slices};
    };
    if (!fits(src) || !fits(dst)) return false;
    // For c = 6 there are 2 slices, so Cx4 is 8 and Cd4 is 2.
    const SoftmaxArgsBuffer args = {n, h, w, c, 4 * slices, slices, 0, 0};
    D3D11_MAPPED_SUBRESOURCE mapped;
    if (!context_ || context_->Map(args_buffer_, D3D11_MAP_WRITE_DISCARD, mapped) != S_OK) {
      return false;
    }
    // After a discarding map the old contents are undefined, so the whole struct is copied. Unmap
    // has to come before the pass that reads the buffer.
    std::memcpy(mapped.data, &args, sizeof(args));
    context_->Unmap(args_buffer_);
    // Sizes are rounded up to whole groups: a width of 20 needs (20 + 7) / 8 = 3.
    return RunPass(context_, shader_, {src}, {{0, dst}}, {args_buffer_},
                   {(w + 7) / 8, (h + 7) / 8, slices}) == ZEM_OK;
  }

 private:
  ID3D11Device* device_;
  ID3D11DeviceContext* context_;
  Ref<ID3D11ComputeShader> shader_;
  Ref<ID3D11Buffer> args_buffer_;
};

bool SoftmaxD3D::Create(ID3D11Device* device, ID3D11DeviceContext* context, uint32_t mode,
                        const SoftmaxParams* params) {
  kernel_ = nullptr;
  const auto made = std::make_shared<SoftmaxBase>(device, context);
  if (mode > 1 || !params || !made->Init(*params, mode == 0)) return false;
  kernel_ = made;
  ZEM_LOG(kLogDebug, "[D3DSoftmax]", "Create SoftmaxD3D success");
  return true;
}

bool SoftmaxD3D::Execute(ID3D11ShaderResourceView* src, ID3D11UnorderedAccessView* dst, uint32_t n,
                         uint32_t c, uint32_t h, uint32_t w) {
  return kernel_ && kernel_->Run(src, dst, n, c, h, w);
}

}  // namespace zem::zd3d
