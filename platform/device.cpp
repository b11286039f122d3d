#include "platform/device.h"

#include <cstring>
#include <limits>
#include <new>

#include "platform/wide_string.h"

namespace zem {
namespace {

std::atomic<const char*> g_failing_call{nullptr};
std::atomic<int> g_spared_calls{0};

constexpr double kMostBytes = 0x1p40;  // beyond any memory, yet pitches fit 64 bits

template <uint32_t kBindFlag>
HRESULT CreateView(ID3D11Resource* resource, DXGI_FORMAT format,
                   Ref<ResourceView<kBindFlag>>& made) {
  if (!resource || !(resource->bind_flags() & kBindFlag)) return E_INVALIDARG;
  DeviceView view = resource->view();
  if (dynamic_cast<ID3D11Buffer*>(resource)) {
    view.format = FindFormat(format);
    if (!view.format || view.format->lanes != 1) return E_INVALIDARG;
    view.width /= view.format->value_size;
  } else if (format != DXGI_FORMAT_UNKNOWN && format != view.format->format) {
    return E_INVALIDARG;
  }
  made = new ResourceView<kBindFlag>(resource, view);
  return S_OK;
}

}  // namespace

void FailDeviceCallForTest(const char* call, int spared) {
  g_spared_calls = spared;
  g_failing_call = call;
}

bool IsFailingDeviceCall(const char* call) {
  const char* failing = g_failing_call;
  return failing && std::strcmp(failing, call) == 0 && g_spared_calls-- <= 0;
}

// ---- adapters

DXGI_ADAPTER_DESC IDXGIAdapter1::GetDesc() const {
  return {Utf8ToWideStringD3d(facts.description), facts.vendor_id, facts.device_id,
          facts.video_memory, facts.luid};
}

HRESULT IDXGIAdapter1::CheckInterfaceSupport(uint64_t& driver_version) const {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  driver_version = facts.driver_version;
  return S_OK;
}

HRESULT IDXGIFactory1::EnumAdapters1(uint32_t index, Ref<IDXGIAdapter1>& adapter) const {
  if (index >= adapters_.size()) return DXGI_ERROR_NOT_FOUND;
  if (!adapters_[index].answers) return E_FAIL;
  adapter = new IDXGIAdapter1(adapters_[index]);
  return S_OK;
}

HRESULT CreateDXGIFactory1(Ref<IDXGIFactory1>& factory) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  factory = new IDXGIFactory1;
  return S_OK;
}

HRESULT D3D11CreateDevice(const platform::Adapter* adapter,
                          std::initializer_list<D3D_FEATURE_LEVEL> levels,
                          Ref<ID3D11Device>& device, Ref<ID3D11DeviceContext>* context) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  if (!adapter) return E_INVALIDARG;
  for (const D3D_FEATURE_LEVEL level : levels) {
    if (level > adapter->feature_level) continue;
    device = new ID3D11Device(level, adapter->compute_shaders);
    if (context) *context = new ID3D11DeviceContext(adapter->timestamp_frequency);
    return S_OK;
  }
  return E_FAIL;
}

// ---- buffers and textures

void CopyRows(D3D11_MAPPED_SUBRESOURCE to, D3D11_MAPPED_SUBRESOURCE from, const DeviceView& sides) {
  const int64_t row_bytes = int64_t{sides.width} * sides.format->texel_size();
  for (D3D11_MAPPED_SUBRESOURCE* side : {&to, &from}) {
    if (side->row_pitch == 0) *side = {side->data, row_bytes, row_bytes * sides.height};
  }
  for (int z = 0; z < sides.depth; ++z) {
    for (int y = 0; y < sides.height; ++y) {
      std::memcpy(to.data + z * to.depth_pitch + y * to.row_pitch,
                  from.data + z * from.depth_pitch + y * from.row_pitch, row_bytes);
    }
  }
}

ID3D11Resource::ID3D11Resource(std::shared_ptr<DeviceMemory> memory,
                               const D3D11_TEXTURE3D_DESC& desc, const void* data)
    : memory_(std::move(memory)), usage_(desc.usage), bind_flags_(desc.bind_flags) {
  view_.format = FindFormat(desc.format);
  view_.width = desc.width;
  view_.height = desc.height;
  view_.depth = desc.depth;
  view_ = view_.WithAllLanes();
  view_.row_pitch = int64_t{view_.width} * view_.format->texel_size();
  if (usage_ == D3D11_USAGE_DYNAMIC || usage_ == D3D11_USAGE_STAGING) {
    // Always wider than the row, so that nobody gets away with ignoring it.
    view_.row_pitch = (view_.row_pitch / 64 + 1) * 64;
  }
  view_.depth_pitch = view_.row_pitch * view_.height;
  block_ = memory_->Take(view_.depth_pitch * view_.depth, !data);
  view_.data = block_.data();
  if (!data) return;
  CopyRows({view_.data, view_.row_pitch, view_.depth_pitch},
           {static_cast<uint8_t*>(const_cast<void*>(data)), 0, 0}, view_);
}

ID3D11Resource::~ID3D11Resource() { memory_->GiveBack(std::move(block_)); }

D3D11_BUFFER_DESC ID3D11Buffer::GetDesc() const {
  return {static_cast<uint32_t>(view_.width), usage(), bind_flags()};
}

D3D11_TEXTURE3D_DESC ID3D11Texture3D::GetDesc() const {
  return {static_cast<uint32_t>(view_.width),
          static_cast<uint32_t>(view_.height),
          static_cast<uint32_t>(view_.depth),
          view_.format->format,
          usage(),
          bind_flags()};
}

// ---- the device

template <class Resource>
HRESULT ID3D11Device::Create(const D3D11_TEXTURE3D_DESC& desc, const void* data,
                             Ref<Resource>& made) try {
  constexpr uint32_t kLongest = std::numeric_limits<int>::max();
  const FormatInfo* format = FindFormat(desc.format);
  if (!format || (desc.usage == D3D11_USAGE_IMMUTABLE && !data)) return E_INVALIDARG;
  if (desc.usage != D3D11_USAGE_DEFAULT && desc.bind_flags & D3D11_BIND_UNORDERED_ACCESS) {
    return E_INVALIDARG;
  }
  double bytes = format->texel_size();
  for (const uint32_t side : {desc.width, desc.height, desc.depth}) {
    if (side < 1 || side > kLongest) return E_INVALIDARG;
    bytes *= side;
  }
  if (bytes > kMostBytes || desc.depth > kLongest / 4) return E_OUTOFMEMORY;
  made = new Resource(memory_, desc, data);
  return S_OK;
} catch (const std::bad_alloc&) {
  return E_OUTOFMEMORY;
}

HRESULT ID3D11Device::CreateBuffer(const D3D11_BUFFER_DESC& desc, const void* data,
                                   Ref<ID3D11Buffer>& buffer) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  return Create({desc.byte_width, 1, 1, DXGI_FORMAT_R8_UINT, desc.usage, desc.bind_flags}, data,
                buffer);
}

HRESULT ID3D11Device::CreateTexture1D(const D3D11_TEXTURE1D_DESC& desc, const void* data,
                                      Ref<ID3D11Texture1D>& texture) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  return desc.height == 1 && desc.depth == 1 ? Create(desc, data, texture) : E_INVALIDARG;
}

HRESULT ID3D11Device::CreateTexture2D(const D3D11_TEXTURE2D_DESC& desc, const void* data,
                                      Ref<ID3D11Texture2D>& texture) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  return desc.depth == 1 ? Create(desc, data, texture) : E_INVALIDARG;
}

HRESULT ID3D11Device::CreateTexture3D(const D3D11_TEXTURE3D_DESC& desc, const void* data,
                                      Ref<ID3D11Texture3D>& texture) {
  return IsFailingDeviceCall(__func__) ? E_FAIL : Create(desc, data, texture);
}

HRESULT ID3D11Device::CreateShaderResourceView(ID3D11Resource* resource, DXGI_FORMAT format,
                                               Ref<ID3D11ShaderResourceView>& view) {
  return IsFailingDeviceCall(__func__) ? E_FAIL : CreateView(resource, format, view);
}

HRESULT ID3D11Device::CreateUnorderedAccessView(ID3D11Resource* resource, DXGI_FORMAT format,
                                                Ref<ID3D11UnorderedAccessView>& view) {
  return IsFailingDeviceCall(__func__) ? E_FAIL : CreateView(resource, format, view);
}

HRESULT ID3D11Device::CreateComputeShader(const void* bytecode, size_t size,
                                          Ref<ID3D11ComputeShader>& shader) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  Program program;
  if (!bytecode || size != sizeof(program)) return E_INVALIDARG;
  std::memcpy(static_cast<void*>(&program), bytecode, size);
  if (program.mark != Program::kMark || !program.run) return E_INVALIDARG;
  shader = new ID3D11ComputeShader(program);
  return S_OK;
}

HRESULT ID3D11Device::CreateQuery(D3D11_QUERY type, Ref<ID3D11Query>& query) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  query = new ID3D11Query(type);
  return S_OK;
}

}  // namespace zem
