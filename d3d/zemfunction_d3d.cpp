/*
 * Makes Direct3D 11 buffers, textures and views, moves bytes between them and host memory, and
 * runs compute programs. One table turns a ZEM data type into DXGI formats, and that format
 * decides both what is created and whether a texture copy is accepted. Textures and buffers are
 * read back, and textures filled, through a temporary resource that the host can map, because the
 * lasting ones have default usage. Passes go through RunPass, which leaves nothing bound behind
 * it; ConstantBuffer supplies constants for them and makes a new buffer only when their bytes
 * change.
 */
#include "d3d/zemfunction_d3d.h"

#include <algorithm>

#include "zem/core/zemlog.h"

// Whether a call went well; if not, its result is logged.
#define ZEM_SUCCEEDED(call, format)                               \
  [&] {                                                           \
    const HRESULT result = (call);                                \
    if (result != S_OK) ZEM_LOG(kLogError, kTag, format, result); \
    return result == S_OK;                                        \
  }()

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMFunctionD3d";

// A format left unknown means that the type has no resource of that kind.
struct TypeFormats {
  ZEMDataType_ type;
  DXGI_FORMAT element = DXGI_FORMAT_UNKNOWN;  // of buffers
  DXGI_FORMAT rgba = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT one_lane = DXGI_FORMAT_UNKNOWN;
};

// ZEM_D3D_UINT8 exists only with four lanes, so typed buffers can't be made of it. The last three
// rows are the reverse: elements of buffers, and no textures.
constexpr TypeFormats kTypeFormats[] = {
    {ZEM_D3D_FP32, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32G32B32A32_FLOAT, DXGI_FORMAT_R32_FLOAT},
    {ZEM_D3D_FP16, DXGI_FORMAT_R16_FLOAT, DXGI_FORMAT_R16G16B16A16_FLOAT, DXGI_FORMAT_R16_FLOAT},
    {ZEM_D3D_UINT8, DXGI_FORMAT_UNKNOWN, DXGI_FORMAT_R8G8B8A8_UNORM},
    {ZEM_UINT8_IMAGE, DXGI_FORMAT_R8_UINT},
    {ZEM_UINT8_NV12, DXGI_FORMAT_R8_UINT},
    {kInt32Elements, DXGI_FORMAT_R32_SINT},
};

// A type without a row gets a record of unknown formats rather than an error, so callers treat it
// just like a row that lacks the format they want.
TypeFormats FormatsOf(ZEMDataType_ type) {
  const TypeFormats* found = std::ranges::find(kTypeFormats, type, &TypeFormats::type);
  return found == std::end(kTypeFormats) ? TypeFormats{type} : *found;
}

// The two overloads differ in the view they fill, which lets CreateTypedBuffer serve both kinds
// with one body.
bool CreateView(ID3D11Device* device, ID3D11Resource* resource, DXGI_FORMAT format,
                Ref<ID3D11ShaderResourceView>& view) {
  return ZEM_SUCCEEDED(device->CreateShaderResourceView(resource, format, view),
                       "CreateShaderResourceView.failed:%08X");
}

bool CreateView(ID3D11Device* device, ID3D11Resource* resource, DXGI_FORMAT format,
                Ref<ID3D11UnorderedAccessView>& view) {
  return ZEM_SUCCEEDED(device->CreateUnorderedAccessView(resource, format, view),
                       "CreateUnorderedAccessView.failed:%08X");
}

// Callers don't name kBindFlag: it is deduced from the type of `view`. Shader reading is added to
// it, so a buffer that one pass writes can be bound for reading in another.
template <uint32_t kBindFlag>
bool CreateTypedBuffer(ID3D11Device* device, const void* data, uint32_t byte_width,
                       DXGI_FORMAT format, Ref<ID3D11Buffer>& buffer,
                       Ref<ResourceView<kBindFlag>>& view) {
  const D3D11_BUFFER_DESC desc = {byte_width, D3D11_USAGE_DEFAULT,
                                  kBindFlag | D3D11_BIND_SHADER_RESOURCE};
  Ref<ID3D11Buffer> made;
  // An unknown format is refused before the device is asked, since a typed view of a buffer can't
  // do without one. The refusal takes the same path to the log as a failure of the device.
  const HRESULT result =
      format == DXGI_FORMAT_UNKNOWN ? E_INVALIDARG : device->CreateBuffer(desc, data, made);
  if (result != S_OK) {
    ZEM_LOG(kLogError, kTag, "CreateBuffer.%sfailed:%08X", data ? "with.data." : "", result);
    return false;
  }
  if (!CreateView(device, made, format, view)) return false;
  // Handed over only once the view exists, so that a failed view leaves the caller's old buffer in
  // place.
  buffer = made;
  return true;
}

// Bound for both views, so that the output of one pass can be the input of the next. The contents
// are undefined until something is copied or written.
bool CreateTexture(ID3D11Device* device, Extent3 sides, DXGI_FORMAT format,
                   Ref<ID3D11Texture3D>& texture) {
  const D3D11_TEXTURE3D_DESC desc = {sides.x,       sides.y, sides.z, format, D3D11_USAGE_DEFAULT,
                                     kBindBothViews};
  return ZEM_SUCCEEDED(device->CreateTexture3D(desc, nullptr, texture),
                       "CreateTexture3D.failed:%08X");
}

// A texture like this one that the host can map. `format` is that of the host's data: a copy
// between two formats would do nothing, and nobody would know.
Ref<ID3D11Texture3D> Mappable(ID3D11Device* device, ID3D11Texture3D* texture, DXGI_FORMAT format,
                              D3D11_USAGE usage) {
  // Taking over the description keeps sides and format equal, which CopyResource demands.
  D3D11_TEXTURE3D_DESC desc = texture->GetDesc();
  desc.usage = usage;
  // Direct3D wants a bind flag on a dynamic resource and forbids them on a staging one.
  desc.bind_flags = usage == D3D11_USAGE_DYNAMIC ? D3D11_BIND_SHADER_RESOURCE : 0;
  Ref<ID3D11Texture3D> made;
  // The answer is dropped because a null `made` tells the caller the same. Example: ZEM_D3D_FP16
  // data for a DXGI_FORMAT_R32_FLOAT texture brings DXGI_FORMAT_R16_FLOAT here, the formats
  // differ, and E_INVALIDARG is logged.
  ZEM_SUCCEEDED(format == desc.format ? device->CreateTexture3D(desc, nullptr, made) : E_INVALIDARG,
                "CreateTexture3D.fail.0x%X");
  return made;
}

bool UploadRows(ID3D11Device* device, ID3D11DeviceContext* context, ID3D11Texture3D* texture,
                const void* data, DXGI_FORMAT format) {
  const Ref<ID3D11Texture3D> between = Mappable(device, texture, format, D3D11_USAGE_DYNAMIC);
  D3D11_MAPPED_SUBRESOURCE mapped;
  // Discarding gives up the former contents, so the whole texture has to be written, not a part of
  // it.
  if (!between ||
      !ZEM_SUCCEEDED(context->Map(between, D3D11_MAP_WRITE_DISCARD, mapped), "Map.fail.0x%X")) {
    return false;
  }
  // The destination comes first. The cast only fits the shared struct, as the host's data is the
  // source here.
  CopyRows(mapped, {static_cast<uint8_t*>(const_cast<void*>(data)), 0, 0}, between->view());
  // Must come before the copy: the device can't use a resource while it is mapped.
  context->Unmap(between);
  context->CopyResource(texture, between);
  return true;
}

}  // namespace

bool CreateBufferSRV(ID3D11Device* device, const void* data, uint32_t byte_width, ZEMDataType_ type,
                     Ref<ID3D11Buffer>& buffer, Ref<ID3D11ShaderResourceView>& view) {
  // The table does have a format for kInt32Elements, but those are for writable buffers. Making it
  // unknown here lets CreateTypedBuffer refuse them.
  const DXGI_FORMAT format = type == kInt32Elements ? DXGI_FORMAT_UNKNOWN : FormatsOf(type).element;
  return CreateTypedBuffer(device, data, byte_width, format, buffer, view);
}

bool CreateBufferUAV(ID3D11Device* device, const void* data, uint32_t byte_width, ZEMDataType_ type,
                     Ref<ID3D11Buffer>& buffer, Ref<ID3D11UnorderedAccessView>& view) {
  return CreateTypedBuffer(device, data, byte_width, FormatsOf(type).element, buffer, view);
}

bool CreateConstantBuffer(ID3D11Device* device, const void* data, int32_t size,
                          Ref<ID3D11Buffer>& buffer) {
  // Direct3D takes constant buffers only in multiples of 16 bytes: 32 passes, 20 leaves 4 and
  // fails. ConstantBuffer::Holding pads its words for this reason.
  if (size % 16 != 0) {
    ZEM_LOG(kLogError, kTag, "buffer_size.must.align.with.16");
    return false;
  }
  // A buffer with initial data becomes dynamic, one without gets default usage.
  const D3D11_BUFFER_DESC desc = {static_cast<uint32_t>(size),
                                  data ? D3D11_USAGE_DYNAMIC : D3D11_USAGE_DEFAULT,
                                  D3D11_BIND_CONSTANT_BUFFER};
  return ZEM_SUCCEEDED(device->CreateBuffer(desc, data, buffer), "CreateBuffer.fail.0x%X");
}

bool CreateRGBATexture(ID3D11Device* device, uint32_t width, uint32_t height, uint32_t depth,
                       ZEMDataType_ type, Ref<ID3D11Texture3D>& texture) {
  return CreateTexture(device, {width, height, depth}, FormatsOf(type).rgba, texture);
}

bool CreateTexture3DSRV(ID3D11Device* device, ID3D11DeviceContext* context, const void* data,
                        uint32_t width, uint32_t height, uint32_t depth, ZEMDataType_ type,
                        Ref<ID3D11Texture3D>& texture, Ref<ID3D11ShaderResourceView>& view) {
  // Creation, upload and view work on this local reference, so a failure at any of them leaves the
  // caller's texture and view untouched. Null data skips the upload.
  Ref<ID3D11Texture3D> made;
  if (!CreateTexture(device, {width, height, depth}, FormatsOf(type).one_lane, made)) return false;
  if (data && !UpdateD3dTexture(device, context, made, data, type)) {
    // UpdateD3dTexture answers only true or false, hence the general code; the precise one has
    // been logged further down.
    ZEM_LOG(kLogError, kTag, "UpdateD3dTexture.failed:%08X", E_FAIL);
    return false;
  }
  if (!CreateSRV(device, made, view)) return false;
  texture = made;
  return true;
}

bool CreateSRV(ID3D11Device* device, ID3D11Texture3D* texture,
               Ref<ID3D11ShaderResourceView>& view) {
  // With an unknown format the view takes that of the texture.
  return CreateView(device, texture, DXGI_FORMAT_UNKNOWN, view);
}

bool CreateUAV(ID3D11Device* device, ID3D11Texture3D* texture,
               Ref<ID3D11UnorderedAccessView>& view) {
  return CreateView(device, texture, DXGI_FORMAT_UNKNOWN, view);
}

// Gives up the caller's reference only; a view made from the texture still keeps it alive.
bool ReleaseD3dTexture(Ref<ID3D11Texture3D>& texture) {
  texture = nullptr;
  return true;
}

bool UpdateD3dTexture(ID3D11Device* device, ID3D11DeviceContext* context, ID3D11Texture3D* texture,
                      const void* data, ZEMDataType_ type) {
  return UploadRows(device, context, texture, data, FormatsOf(type).one_lane);
}

bool UpdateD3dRGBATextureWithImageBuff(ID3D11Device* device, ID3D11DeviceContext* context,
                                       ID3D11Texture3D* texture, const void* data,
                                       ZEMDataType_ type) {
  // Types without a four-lane format, such as ZEM_UINT8_IMAGE, are taken as four bytes per texel.
  // They can thus fill a DXGI_FORMAT_R8G8B8A8_UNORM texture, while Mappable refuses them for one
  // of floats.
  const DXGI_FORMAT format = FormatsOf(type).rgba;
  return UploadRows(device, context, texture, data,
                    format == DXGI_FORMAT_UNKNOWN ? DXGI_FORMAT_R8G8B8A8_UNORM : format);
}

bool DownloadD3dTexture(ID3D11Device* device, ID3D11DeviceContext* context,
                        ID3D11Texture3D* texture, void* data, ZEMDataType_ type) {
  const Ref<ID3D11Texture3D> between =
      Mappable(device, texture, FormatsOf(type).one_lane, D3D11_USAGE_STAGING);
  if (!between) return false;
  // Submits the queued passes now. The Map below still waits until the copy is done.
  context->Flush();
  context->CopyResource(between, texture);
  D3D11_MAPPED_SUBRESOURCE mapped;
  if (context->Map(between, D3D11_MAP_READ, mapped) != S_OK) {
    // Logs why the device was removed, not what Map returned; 0x0 here means that the device is
    // still there.
    ZEM_LOG(kLogError, kTag, "Map.fail.0x%X", device->GetDeviceRemovedReason());
    return false;
  }
  CopyRows({static_cast<uint8_t*>(data), 0, 0}, mapped, between->view());
  context->Unmap(between);
  return true;
}

bool DownloadD3dBuffer(ID3D11Device* device, ID3D11DeviceContext* context, ID3D11Buffer* buffer,
                       void* data, uint64_t bytes) {
  // As large as the source even when fewer bytes are wanted, because CopyResource needs equal
  // sizes.
  const D3D11_BUFFER_DESC desc = {buffer->GetDesc().byte_width, D3D11_USAGE_STAGING};
  Ref<ID3D11Buffer> between;
  // Keeps memcpy within the mapped memory: 64 bytes of a 48-byte buffer are refused, 16 bytes copy
  // its beginning.
  if (!ZEM_SUCCEEDED(
          bytes <= desc.byte_width ? device->CreateBuffer(desc, nullptr, between) : E_INVALIDARG,
          "CreateBuffer.fail.0x%X")) {
    return false;
  }
  context->Flush();
  context->CopyResource(between, buffer);
  D3D11_MAPPED_SUBRESOURCE mapped;
  if (!ZEM_SUCCEEDED(context->Map(between, D3D11_MAP_READ, mapped), "Map.fail.0x%X")) return false;
  std::memcpy(data, mapped.data, bytes);
  context->Unmap(between);
  return true;
}

// Four channels share a slice. With one group for each slice, 5 channels give (5 + 3) >> 2 = 2
// groups.
uint32_t CalcSliceGroupCount(uint32_t channels, uint32_t group_depth, bool one_for_each_slice) {
  return one_for_each_slice ? (channels + 3) >> 2
                            : CalcSliceGroupCountByDepth(channels, group_depth);
}

// Rounds up twice, to slices and then to groups: 17 channels fill 5 slices, and with a group depth
// of 4 that is 16 / 4 / 4 + 1 = 2 groups. Needs at least one channel, as 0 - 1 wraps around to a
// huge count, and a depth other than 0.
uint32_t CalcSliceGroupCountByDepth(uint32_t channels, uint32_t group_depth) {
  return ((channels - 1) >> 2) / group_depth + 1;
}

// Rounds up so that the edges are covered too: a width of 10 with groups of 4 gives 13 / 4 = 3.
Extent3 GroupsFor(const ZEMBlobDimension_& dim, Extent3 group) {
  return {(dim.w + group.x - 1) / group.x, (dim.h + group.y - 1) / group.y,
          CalcSliceGroupCountByDepth(dim.c, group.z)};
}

// ZEM_OK means that the pass was handed to the device, not that it has finished; a later Map for
// reading waits for it.
ZEMErrorCode_ RunPass(ID3D11DeviceContext* context, ID3D11ComputeShader* program,
                      std::initializer_list<ID3D11ShaderResourceView*> reads,
                      std::initializer_list<WriteSlot> writes,
                      std::initializer_list<ID3D11Buffer*> constants, Extent3 groups) {
  if (!context || !program || std::ranges::count(reads, nullptr) > 0 ||
      std::ranges::count(writes, nullptr, &WriteSlot::view) > 0 ||
      std::ranges::count(constants, nullptr) > 0) {
    return ZEM_FAILED;
  }
  // Also when a program runs out of memory: what stays bound stays alive.
  const auto unbind = [](ID3D11DeviceContext* context) { context->ClearState(); };
  // Used as a guard, not as an owner: its deleter clears the state on return and on an exception.
  // Without that, a texture still bound for writing couldn't be bound for reading in the next
  // pass.
  const std::unique_ptr<ID3D11DeviceContext, decltype(unbind)> bound(context);
  context->CSSetShader(program);
  for (int slot = 0; auto* view : reads) context->CSSetShaderResources(slot++, view);
  // Writes carry their own slot, unlike the reads and constants, which are numbered by their place
  // in the list.
  for (const WriteSlot& write : writes) context->CSSetUnorderedAccessViews(write.slot, write.view);
  for (int slot = 0; auto* buffer : constants) context->CSSetConstantBuffers(slot++, buffer);
  context->Dispatch(groups.x, groups.y, groups.z);
  return ZEM_OK;
}

// The pointer belongs to this object and holds until a call with other bytes replaces the buffer.
ID3D11Buffer* ConstantBuffer::HoldingBytes(ID3D11Device* device, std::span<const uint8_t> bytes) {
  if (buffer_ && std::ranges::equal(bytes, bytes_)) return buffer_;
  // Dropped before the new one is made, so a failure returns null instead of a buffer with old
  // words, and the next call tries again even with equal bytes.
  buffer_ = nullptr;
  bytes_.assign(bytes.begin(), bytes.end());
  CreateConstantBuffer(device, bytes.data(), static_cast<int32_t>(bytes.size()), buffer_);
  return buffer_;
}

}  // namespace zem
