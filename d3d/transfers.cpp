// Moves tensors and images between host memory and textures by running conversion programs over
// buffers. An upload puts the host's data into a buffer at t0, and the program writes the texture
// at u0. A download goes the other way, from the texture at t0 into a buffer at u1, which is then
// copied to the host. The upload functions differ in their checks and constants and share Upload
// for the rest; failures are logged and returned as false.
#define ZEM_LOG_FILE "zemfunction_d3d"

#include "d3d/transfers.h"

#include "d3d/conversion_programs.h"
#include "platform/half.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMFunctionD3d";

bool IsPlanar(ZEMDataType_ type) { return type == ZEM_D3D_FP32 || type == ZEM_D3D_FP16; }

// Of the host's data; 0, which no buffer has, for what fits none.
uint32_t BytesOf(const D3D11_TEXTURE3D_DESC& desc, ZEMDataType_ type, int channels) {
  // Image bytes: a fourth channel adds nothing to the size. NV12 has a full plane of brightness
  // and a half-sized one of colour, so 640 x 480 pixels take 460800 bytes.
  double per_pixel = std::min(channels, 3);
  if (type == ZEM_UINT8_NV12) per_pixel = 1.5;
  if (IsPlanar(type)) per_pixel = channels * (type == ZEM_D3D_FP32 ? 4.0 : 2.0);
  // Computed in double, so that a large texture can't wrap round before the range check.
  const double bytes = per_pixel * desc.width * desc.height;
  return bytes > 0 && bytes < 0x1p32 ? static_cast<uint32_t>(bytes) : 0;
}

// Rounds up, so that a partly filled group still runs: an image 33 wide needs 2 groups across, and
// a planar texture 13 wide needs 3. Images use a single group in depth.
Extent3 GroupsOver(const D3D11_TEXTURE3D_DESC& desc, ZEMDataType_ type) {
  if (!IsPlanar(type)) return {(desc.width - 1) / 32 + 1, (desc.height - 1) / 32 + 1, 1};
  return {(desc.width - 1) / 6 + 1, (desc.height - 1) / 6 + 1, (desc.depth - 1) / 8 + 1};
}

bool UploadFailed() {
  ZEM_LOG(kLogError, kTag, "update d3d rgba texture failed.");
  return false;
}

// The host's data for a program.
struct Source {
  const void* data;
  ZEMDataType_ type;
  int channels;
  bool cut = false;  // it holds floats, while the type is that of halves
};

// `words` become the program's constant buffer. `source.data` must hold as many elements as the
// texture's size and `channels` call for, because nothing here knows its real length.
bool Upload(ID3D11Device* device, ID3D11DeviceContext* context, ID3D11ComputeShader* shader,
            ID3D11Texture3D* texture, const Source& source, const std::array<int32_t, 4>& words) {
  if (!source.data) return UploadFailed();
  const D3D11_TEXTURE3D_DESC desc = texture->GetDesc();
  const uint32_t bytes = BytesOf(desc, source.type, source.channels);
  Ref<ID3D11Buffer> buffer;
  Ref<ID3D11ShaderResourceView> read;
  Ref<ID3D11Buffer> constants;
  Ref<ID3D11UnorderedAccessView> write;
  // Floats that are still to be cut must not be copied as if they were halves, so the buffer then
  // starts without data and is filled below.
  if (!CreateBufferSRV(device, source.cut ? nullptr : source.data, bytes, source.type, buffer,
                       read) ||
      !CreateConstantBuffer(device, words.data(), sizeof(words), constants) ||
      !CreateUAV(device, texture, write)) {
    return UploadFailed();
  }
  // In pieces and straight into the buffer: an array of halves would be fresh memory.
  constexpr int64_t kPiece = 1024;
  // Skipped unless `cut` is set. 2500 elements go in pieces of 1024, 1024 and 452, each stored at
  // its own offset in the buffer's single row.
  for (int64_t first = 0; source.cut && first < read->view.width; first += kPiece) {
    const int64_t count = std::min(kPiece, read->view.width - first);
    float piece[kPiece];
    CutToHalfPrecision(static_cast<const float*>(source.data) + first, piece, count);
    read->view.Store(0, 0, count, piece, first);
  }
  const Extent3 groups = GroupsOver(desc, source.type);
  return RunPass(context, shader, {read}, {{0, write}}, {constants}, groups) == ZEM_OK ||
         UploadFailed();
}

}  // namespace

// `data` is floats for either type; for ZEM_D3D_FP16 they are cut to half precision on the way.
bool UpdateD3dRGBATexture(ID3D11Device* device, ID3D11DeviceContext* context,
                          ID3D11ComputeShader* shader, ID3D11Texture3D* texture, const float* data,
                          ZEMDataType_ type, int channels) {
  if (!IsPlanar(type)) return UploadFailed();
  return Upload(device, context, shader, texture, {data, type, channels, type == ZEM_D3D_FP16},
                {channels, 0, 0, 0});
}

// Here `data` already has the precision of `type` and is copied without cutting.
bool UpdateD3dRGBATextureAsItIs(ID3D11Device* device, ID3D11DeviceContext* context,
                                ID3D11ComputeShader* shader, ID3D11Texture3D* texture,
                                const void* data, ZEMDataType_ type, int channels) {
  if (!IsPlanar(type)) return UploadFailed();
  return Upload(device, context, shader, texture, {data, type, channels}, {channels, 0, 0, 0});
}

bool UpdateD3dRGBAConvWeight(ID3D11Device* device, ID3D11DeviceContext* context,
                             ID3D11Texture3D* texture, std::span<const float> weights,
                             ZEMDataType_ type, int input_channels, int kernel_h) {
  const DeviceView& sides = texture->view();
  // The same product that sizes the buffer in Upload, so a shorter span is refused before it is
  // read past its end. A 16 x 9 texture with 3 input channels needs 432 floats. The leading 1.0
  // makes the product a double, which can't overflow as an int would.
  const double needed = 1.0 * sides.width * sides.height * input_channels;
  Ref<ID3D11ComputeShader> shader;
  if (!IsPlanar(type) || kernel_h < 1 || weights.size() < needed ||
      !CreateComputeShader(device, &g_update_rgba_conv_weight, sizeof(Program), shader)) {
    return UploadFailed();
  }
  return Upload(device, context, shader, texture,
                {weights.data(), type, input_channels, type == ZEM_D3D_FP16},
                {sides.width, sides.height, input_channels, kernel_h});
}

bool UpdateD3dRGBATextureFromNV12(ID3D11Device* device, ID3D11DeviceContext* context,
                                  ID3D11ComputeShader* shader, ID3D11Texture3D* texture,
                                  const void* frame) {
  // The channel count plays no part in the size of an NV12 frame, and the constants are all 0.
  return Upload(device, context, shader, texture, {frame, ZEM_UINT8_NV12, 3}, {});
}

bool UpdateD3dRGBATextureFromRGB(ID3D11Device* device, ID3D11DeviceContext* context,
                                 ID3D11ComputeShader* shader, ID3D11Texture3D* texture,
                                 const void* image, int channels) {
  return Upload(device, context, shader, texture, {image, ZEM_UINT8_IMAGE, channels}, {});
}

// `data` needs room for the bytes that BytesOf finds for `type` and `channels`; the caller must
// see to that.
bool DownloadD3dRGBATexture(ID3D11Device* device, ID3D11DeviceContext* context,
                            ID3D11ComputeShader* shader, const D3D11_TEXTURE3D_DESC& desc,
                            ID3D11ShaderResourceView* view, void* data, ZEMDataType_ type,
                            int channels) {
  const uint32_t bytes = BytesOf(desc, type, channels);
  const int32_t words[4] = {channels};
  Ref<ID3D11Buffer> buffer;
  Ref<ID3D11UnorderedAccessView> write;
  Ref<ID3D11Buffer> constants;
  // The order matters: the buffer starts without data, the program fills it, and only then is it
  // copied to the host. The first step that fails stops the rest.
  if (CreateBufferUAV(device, nullptr, bytes, type, buffer, write) &&
      CreateConstantBuffer(device, words, sizeof(words), constants) &&
      RunPass(context, shader, {view}, {{1, write}}, {constants}, GroupsOver(desc, type)) ==
          ZEM_OK &&
      DownloadD3dBuffer(device, context, buffer, data, bytes)) {
    return true;
  }
  ZEM_LOG(kLogError, kTag, "download d3d rgba texture failed.");
  return false;
}

}  // namespace zem
