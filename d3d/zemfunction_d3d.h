#pragma once

#include <array>
#include <cstring>
#include <initializer_list>
#include <type_traits>
#include <vector>

#include "core/device_module.h"
#include "platform/device.h"
#include "zem_core.h"

// Making and filling the device's objects. A function that answers false has logged why, and has
// left its results as they were.
namespace zem {

// Elements of writable buffers only.
inline constexpr auto kInt32Elements = static_cast<ZEMDataType_>(5);

// Typed buffers: floats for ZEM_D3D_FP32, halves for ZEM_D3D_FP16, bytes for images and frames.
bool CreateBufferSRV(ID3D11Device* device, const void* data, uint32_t byte_width, ZEMDataType_ type,
                     Ref<ID3D11Buffer>& buffer, Ref<ID3D11ShaderResourceView>& view);
bool CreateBufferUAV(ID3D11Device* device, const void* data, uint32_t byte_width, ZEMDataType_ type,
                     Ref<ID3D11Buffer>& buffer, Ref<ID3D11UnorderedAccessView>& view);
bool CreateConstantBuffer(ID3D11Device* device, const void* data, int32_t size,
                          Ref<ID3D11Buffer>& buffer);

bool CreateRGBATexture(ID3D11Device* device, uint32_t width, uint32_t height, uint32_t depth,
                       ZEMDataType_ type, Ref<ID3D11Texture3D>& texture);
// With one lane.
bool CreateTexture3DSRV(ID3D11Device* device, ID3D11DeviceContext* context, const void* data,
                        uint32_t width, uint32_t height, uint32_t depth, ZEMDataType_ type,
                        Ref<ID3D11Texture3D>& texture, Ref<ID3D11ShaderResourceView>& view);
bool CreateSRV(ID3D11Device* device, ID3D11Texture3D* texture, Ref<ID3D11ShaderResourceView>& view);
bool CreateUAV(ID3D11Device* device, ID3D11Texture3D* texture,
               Ref<ID3D11UnorderedAccessView>& view);
bool ReleaseD3dTexture(Ref<ID3D11Texture3D>& texture);

// Copies as they are, to and from rows without gaps. The first two are for textures of one lane.
bool UpdateD3dTexture(ID3D11Device* device, ID3D11DeviceContext* context, ID3D11Texture3D* texture,
                      const void* data, ZEMDataType_ type);
bool DownloadD3dTexture(ID3D11Device* device, ID3D11DeviceContext* context,
                        ID3D11Texture3D* texture, void* data, ZEMDataType_ type);
bool UpdateD3dRGBATextureWithImageBuff(ID3D11Device* device, ID3D11DeviceContext* context,
                                       ID3D11Texture3D* texture, const void* data,
                                       ZEMDataType_ type);
bool DownloadD3dBuffer(ID3D11Device* device, ID3D11DeviceContext* context, ID3D11Buffer* buffer,
                       void* data, uint64_t bytes);

// ---- running programs

uint32_t CalcSliceGroupCount(uint32_t channels, uint32_t group_depth, bool one_for_each_slice);
uint32_t CalcSliceGroupCountByDepth(uint32_t channels, uint32_t group_depth);
// The groups that cover the texture of a tensor.
Extent3 GroupsFor(const ZEMBlobDimension_& dim, Extent3 group);

struct WriteSlot {
  int slot;
  ID3D11UnorderedAccessView* view;
};

// Binds, dispatches and unbinds. Reads and constants take their registers from 0 on. When anything
// is null it answers 18 and runs nothing.
ZEMErrorCode_ RunPass(ID3D11DeviceContext* context, ID3D11ComputeShader* program,
                      std::initializer_list<ID3D11ShaderResourceView*> reads,
                      std::initializer_list<WriteSlot> writes,
                      std::initializer_list<ID3D11Buffer*> constants, Extent3 groups);

// A constant buffer that follows its words: nets meet other sizes, hosts change settings.
class ConstantBuffer {
 public:
  // Null when it can't be made. `words` is a record without gaps between its fields.
  template <class Words>
  ID3D11Buffer* Holding(ID3D11Device* device, const Words& words) {
    static_assert(std::is_trivially_copyable_v<Words>);
    std::array<uint8_t, (sizeof(Words) + 15) / 16 * 16> padded = {};
    std::memcpy(padded.data(), &words, sizeof(words));
    return HoldingBytes(device, padded);
  }

 private:
  ID3D11Buffer* HoldingBytes(ID3D11Device* device, std::span<const uint8_t> bytes);

  Ref<ID3D11Buffer> buffer_;
  std::vector<uint8_t> bytes_;
};

}  // namespace zem
