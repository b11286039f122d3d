#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "platform/compute_device.h"
#include "platform/counted.h"
#include "platform/device_program.h"

// The software device: as much of Direct3D 11 as the library uses, computed on the processor.
// Work is done when the call returns. What a failed call was to make stays as it was.
namespace zem {

using HRESULT = int32_t;
inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;  // not ready
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);
inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = static_cast<HRESULT>(0x887A0002);

// ---- adapters

struct DXGI_ADAPTER_DESC {
  std::u16string name;
  uint32_t vendor_id;
  uint32_t device_id;
  uint64_t video_memory;
  uint64_t luid;  // the high part in the upper half
};

class IDXGIAdapter1 : public Counted {
 public:
  explicit IDXGIAdapter1(platform::Adapter facts) : facts(std::move(facts)) {}

  DXGI_ADAPTER_DESC GetDesc() const;
  HRESULT CheckInterfaceSupport(uint64_t& driver_version) const;

  const platform::Adapter facts;
};

class IDXGIFactory1 : public Counted {
 public:
  // DXGI_ERROR_NOT_FOUND behind the last one.
  HRESULT EnumAdapters1(uint32_t index, Ref<IDXGIAdapter1>& adapter) const;

 private:
  const std::vector<platform::Adapter> adapters_ = platform::EnumerateAdapters();
};

HRESULT CreateDXGIFactory1(Ref<IDXGIFactory1>& factory);

// ---- buffers, textures and their views

enum D3D11_USAGE {
  D3D11_USAGE_DEFAULT,
  D3D11_USAGE_IMMUTABLE,  // filled when it is made
  D3D11_USAGE_DYNAMIC,    // the host may map it to write
  D3D11_USAGE_STAGING,    // the host may map it to read
};
inline constexpr uint32_t D3D11_BIND_CONSTANT_BUFFER = 0x4;
inline constexpr uint32_t D3D11_BIND_SHADER_RESOURCE = 0x8;
inline constexpr uint32_t D3D11_BIND_UNORDERED_ACCESS = 0x80;
inline constexpr uint32_t kBindBothViews = D3D11_BIND_SHADER_RESOURCE | D3D11_BIND_UNORDERED_ACCESS;

struct D3D11_BUFFER_DESC {
  uint32_t byte_width = 0;
  D3D11_USAGE usage = D3D11_USAGE_DEFAULT;
  uint32_t bind_flags = 0;
};

// Textures of fewer dimensions leave the further sides at 1.
struct D3D11_TEXTURE3D_DESC {
  uint32_t width = 0;
  uint32_t height = 1;
  uint32_t depth = 1;
  DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
  D3D11_USAGE usage = D3D11_USAGE_DEFAULT;
  uint32_t bind_flags = 0;
};
using D3D11_TEXTURE1D_DESC = D3D11_TEXTURE3D_DESC;
using D3D11_TEXTURE2D_DESC = D3D11_TEXTURE3D_DESC;

// Its memory begins as 0. Rows follow each other without gaps, but in textures that can be mapped.
class ID3D11Resource : public Counted {
 public:
  // A buffer is one row of bytes.
  const DeviceView& view() const { return view_; }
  D3D11_USAGE usage() const { return usage_; }
  uint32_t bind_flags() const { return bind_flags_; }

 protected:
  // `data` has no gaps, or is null. Throws std::bad_alloc.
  ID3D11Resource(std::shared_ptr<DeviceMemory> memory, const D3D11_TEXTURE3D_DESC& desc,
                 const void* data);
  ~ID3D11Resource() override;

  DeviceView view_;

 private:
  std::shared_ptr<DeviceMemory> memory_;
  DeviceBlock block_;
  D3D11_USAGE usage_;
  uint32_t bind_flags_;
};

class ID3D11Buffer : public ID3D11Resource {
 public:
  D3D11_BUFFER_DESC GetDesc() const;

 private:
  friend class ID3D11Device;
  using ID3D11Resource::ID3D11Resource;
};

class ID3D11Texture3D : public ID3D11Resource {
 public:
  D3D11_TEXTURE3D_DESC GetDesc() const;
  // It holds a tensor: views that are made from now on store 0 in the lanes behind its channels.
  void set_channels(int channels) { view_.channels = channels; }

 private:
  friend class ID3D11Device;
  using ID3D11Resource::ID3D11Resource;
};
using ID3D11Texture1D = ID3D11Texture3D;
using ID3D11Texture2D = ID3D11Texture3D;

// All of a resource, which it holds.
template <uint32_t kBindFlag>
class ResourceView : public Counted {
 public:
  ResourceView(ID3D11Resource* resource, const DeviceView& view) : view(view), held_(resource) {}

  const DeviceView view;

 private:
  Ref<ID3D11Resource> held_;
};
using ID3D11ShaderResourceView = ResourceView<D3D11_BIND_SHADER_RESOURCE>;
using ID3D11UnorderedAccessView = ResourceView<D3D11_BIND_UNORDERED_ACCESS>;

class ID3D11ComputeShader : public Counted {
 public:
  explicit ID3D11ComputeShader(const Program& program) : program(program) {}

  const Program program;
};

// ---- time stamps

enum D3D11_QUERY { D3D11_QUERY_TIMESTAMP = 2, D3D11_QUERY_TIMESTAMP_DISJOINT = 3 };

struct D3D11_QUERY_DATA_TIMESTAMP_DISJOINT {
  uint64_t frequency;  // ticks in a second
  int32_t disjoint;    // the stamps between Begin and End are of no use
};

class ID3D11Query : public Counted {
 public:
  explicit ID3D11Query(D3D11_QUERY type) : type_(type) {}

 private:
  friend class ID3D11DeviceContext;

  D3D11_QUERY type_;
  bool begun_ = false;
  bool ended_ = false;
  uint64_t ticks_ = 0;
};

// ---- the device and its context

using D3D_FEATURE_LEVEL = uint32_t;
inline constexpr D3D_FEATURE_LEVEL D3D_FEATURE_LEVEL_11_0 = 0xB000;

class ID3D11Device : public Counted {
 public:
  ID3D11Device(D3D_FEATURE_LEVEL level, bool compute_shaders)
      : level_(level), compute_shaders_(compute_shaders) {}

  // Sizes are at least 1. `data` has no gaps, or is null.
  HRESULT CreateBuffer(const D3D11_BUFFER_DESC& desc, const void* data, Ref<ID3D11Buffer>& buffer);
  HRESULT CreateTexture1D(const D3D11_TEXTURE1D_DESC& desc, const void* data,
                          Ref<ID3D11Texture1D>& texture);
  HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC& desc, const void* data,
                          Ref<ID3D11Texture2D>& texture);
  HRESULT CreateTexture3D(const D3D11_TEXTURE3D_DESC& desc, const void* data,
                          Ref<ID3D11Texture3D>& texture);
  // A texture is seen in its own format, which "unknown" stands for; a buffer in any of one lane.
  HRESULT CreateShaderResourceView(ID3D11Resource* resource, DXGI_FORMAT format,
                                   Ref<ID3D11ShaderResourceView>& view);
  HRESULT CreateUnorderedAccessView(ID3D11Resource* resource, DXGI_FORMAT format,
                                    Ref<ID3D11UnorderedAccessView>& view);
  // Takes a Program and its size, and nothing else.
  HRESULT CreateComputeShader(const void* bytecode, size_t size, Ref<ID3D11ComputeShader>& shader);
  HRESULT CreateQuery(D3D11_QUERY type, Ref<ID3D11Query>& query);

  // The one feature that is asked for: compute shaders with raw and structured buffers.
  bool CheckFeatureSupport() const { return compute_shaders_; }
  D3D_FEATURE_LEVEL GetFeatureLevel() const { return level_; }
  HRESULT GetDeviceRemovedReason() const { return S_OK; }

 private:
  template <class Resource>
  HRESULT Create(const D3D11_TEXTURE3D_DESC& desc, const void* data, Ref<Resource>& made);

  D3D_FEATURE_LEVEL level_;
  bool compute_shaders_;
  std::shared_ptr<DeviceMemory> memory_ = std::make_shared<DeviceMemory>();
};

inline constexpr uint32_t kMostGroups = 65535;  // of a dispatch along one axis

enum D3D11_MAP { D3D11_MAP_READ, D3D11_MAP_WRITE_DISCARD };

struct D3D11_MAPPED_SUBRESOURCE {
  uint8_t* data;
  int64_t row_pitch;
  int64_t depth_pitch;
};

// For one thread at a time. It holds whatever is bound; null unbinds.
class ID3D11DeviceContext : public Counted {
 public:
  explicit ID3D11DeviceContext(uint64_t timestamp_frequency) : frequency_(timestamp_frequency) {}

  // Without workers the calling thread computes everything.
  void SetWorkers(DeviceWorkers* workers) { workers_ = workers; }

  void CSSetShader(ID3D11ComputeShader* shader) { shader_ = shader; }
  void CSSetShaderResources(int slot, ID3D11ShaderResourceView* view);
  void CSSetUnorderedAccessViews(int slot, ID3D11UnorderedAccessView* view);
  void CSSetConstantBuffers(int slot, ID3D11Buffer* buffer);
  // Unbinds all of these.
  void ClearState();
  // More than kMostGroups on one axis run nothing.
  void Dispatch(uint32_t x, uint32_t y, uint32_t z);
  void Flush() {}

  // Does nothing unless sides and formats are the same.
  void CopyResource(ID3D11Resource* to, ID3D11Resource* from);
  // Every lane of every texel becomes 0.
  void ClearUnorderedAccessView(ID3D11UnorderedAccessView* view);
  // All of it, from `data` without gaps.
  void UpdateSubresource(ID3D11Resource* to, const void* data);
  HRESULT Map(ID3D11Resource* resource, D3D11_MAP kind, D3D11_MAPPED_SUBRESOURCE& mapped);
  void Unmap(ID3D11Resource*) {}

  void Begin(ID3D11Query* query);
  void End(ID3D11Query* query);
  // Without `data` it only says whether there is any.
  HRESULT GetData(ID3D11Query* query, void* data, size_t size);

 private:
  Bindings Bound() const;

  uint64_t frequency_;
  DeviceWorkers* workers_ = nullptr;
  Ref<ID3D11ComputeShader> shader_;
  Ref<ID3D11ShaderResourceView> reads_[kDeviceSlots];
  Ref<ID3D11UnorderedAccessView> writes_[kDeviceSlots];
  Ref<ID3D11Buffer> constants_[kDeviceSlots];
  std::vector<std::vector<DeviceBlock>> scratch_;  // of each band
};

// With the first of the levels that the adapter has. `context` may be null.
HRESULT D3D11CreateDevice(const platform::Adapter* adapter,
                          std::initializer_list<D3D_FEATURE_LEVEL> levels,
                          Ref<ID3D11Device>& device, Ref<ID3D11DeviceContext>* context);

// Copies the rows of a resource between two memories; pitches of 0 stand for rows without gaps.
void CopyRows(D3D11_MAPPED_SUBRESOURCE to, D3D11_MAPPED_SUBRESOURCE from, const DeviceView& sides);

// Every call of that name answers E_FAIL, once `spared` of them have gone through. Null: none does.
void FailDeviceCallForTest(const char* call, int spared = 0);
bool IsFailingDeviceCall(const char* call);

}  // namespace zem
