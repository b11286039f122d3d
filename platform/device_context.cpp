/*
 * Carries out Direct3D 11 context calls on the processor. Binding calls fill the slot arrays;
 * Dispatch gathers them into one Bindings, works out the box of positions, cuts it into bands and
 * runs the shader's C++ function on each through a ProgramPass. Bands may run at the same time, so
 * each has its own list of scratch blocks. A dispatch is finished when the call returns, so End
 * can simply read the clock.
 */
#include <chrono>

#include "platform/device.h"

namespace zem {
namespace {

// A slot outside the array is ignored. A null object empties the slot, which Bound then skips.
template <class T>
void Bind(Ref<T> (&slots)[kDeviceSlots], int slot, T* object) {
  if (slot >= 0 && slot < kDeviceSlots) slots[slot] = object;
}

D3D11_MAPPED_SUBRESOURCE MemoryOf(const ID3D11Resource& resource) {
  const DeviceView& view = resource.view();
  return {view.data, view.row_pitch, view.depth_pitch};
}

// All positions of a dispatch.
struct Box {
  int width;
  int height;
  int depth;
};

// With 6 positions to a group, 17 groups make 102, and a frame 100 wide cuts that to 100. A frame
// register with nothing bound has width 0, which empties the box and makes Dispatch return.
Box BoxOf(const Program& program, const Bindings& bound, Extent3 groups) {
  const Box box = {static_cast<int>(groups.x * program.group.x),
                   static_cast<int>(groups.y * program.group.y),
                   static_cast<int>(groups.z * program.group.z)};
  if (!program.frame.kind) return box;
  const DeviceView& frame = (program.frame.kind == 't' ? bound.t : bound.u)[program.frame.slot];
  return {std::min(box.width, frame.width), std::min(box.height, frame.height),
          std::min(box.depth, frame.depth)};
}

// The same bands as the processor's layers have, so that rows stay in a worker's cache.
Band Share(int size, int band, int bands) {
  // Multiplying first, in 64 bits, makes neighbouring bands meet exactly: 10 rows in 4 bands give
  // 0-2, 2-5, 5-7 and 7-10. With more bands than rows some are empty.
  return {static_cast<int>(int64_t{size} * band / bands),
          static_cast<int>(int64_t{size} * (band + 1) / bands)};
}

}  // namespace

// The n-th request of a pass gets the n-th block of its worker's list, so blocks that are large
// enough serve again. Earlier pieces stay valid when the list grows: the blocks move, but their
// memory doesn't.
uint8_t* ProgramPass::NextPiece(size_t bytes) {
  if (pieces_ == scratch_.size()) scratch_.emplace_back();
  DeviceBlock& piece = scratch_[pieces_++];
  // data() is asked too, because a request for 0 bytes would otherwise accept an empty block.
  if (!piece.data() || piece.size() < bytes) {
    piece = {};  // first, so that both never take memory at once
    piece = DeviceBlock(bytes);
  }
  return piece.data();
}

void ID3D11DeviceContext::CSSetShaderResources(int slot, ID3D11ShaderResourceView* view) {
  Bind(reads_, slot, view);
}

void ID3D11DeviceContext::CSSetUnorderedAccessViews(int slot, ID3D11UnorderedAccessView* view) {
  Bind(writes_, slot, view);
}

void ID3D11DeviceContext::CSSetConstantBuffers(int slot, ID3D11Buffer* buffer) {
  Bind(constants_, slot, buffer);
}

void ID3D11DeviceContext::ClearState() {
  shader_ = nullptr;
  for (int slot = 0; slot < kDeviceSlots; ++slot) {
    reads_[slot] = nullptr;
    writes_[slot] = nullptr;
    constants_[slot] = nullptr;
  }
}

Bindings ID3D11DeviceContext::Bound() const {
  // Slots that stay empty keep the default view and span, which read as 0.
  Bindings bound;
  for (int slot = 0; slot < kDeviceSlots; ++slot) {
    if (reads_[slot]) bound.t[slot] = reads_[slot]->view;
    if (writes_[slot]) bound.u[slot] = writes_[slot]->view;
    if (!constants_[slot]) continue;
    const DeviceView& bytes = constants_[slot]->view();
    bound.b[slot] = {bytes.data, static_cast<size_t>(bytes.width)};
  }
  return bound;
}

void ID3D11DeviceContext::Dispatch(uint32_t x, uint32_t y, uint32_t z) {
  // The limit is tested before BoxOf multiplies the counts and casts them to int.
  if (!shader_ || std::max({x, y, z}) > kMostGroups) return;
  const Program& program = shader_->program;
  const Bindings bound = Bound();
  const Box box = BoxOf(program, bound, {x, y, z});
  if (std::min({box.width, box.height, box.depth}) < 1) return;

  int bands = 1;
  if (workers_ && program.deal != Program::kWhole) {
    // Two positions count as one vector: 1920 x 1080 x 1 gives 1,036,800.
    const double vectors = box.width / 2.0 * box.height * box.depth;
    bands = workers_->BandsFor(program.work ? program.work(bound) : vectors, !program.work);
  }
  // Resized before the bands start, as each holds a reference into the list while it runs.
  if (scratch_.size() < static_cast<size_t>(bands)) scratch_.resize(bands);
  const auto run = [&](int band) {
    const bool by_rows = program.deal == Program::kRows;
    const Band share = Share(by_rows ? box.height : box.depth, band, bands);
    if (share.size() == 0) return;
    ProgramPass pass(bound, {0, box.width}, by_rows ? share : Band{0, box.height},
                     by_rows ? Band{0, box.depth} : share, scratch_[band]);
    program.run(pass);
  };
  if (bands == 1) return run(0);
  // run lives in this stack frame and goes by address, which works because RunBands returns only
  // when all bands are done.
  workers_->RunBands(bands, &run, [](const void* work, int band) {
    (*static_cast<const decltype(run)*>(work))(band);
  });
}

void ID3D11DeviceContext::CopyResource(ID3D11Resource* to, ID3D11Resource* from) {
  if (!to || !from || to == from || to->usage() == D3D11_USAGE_IMMUTABLE) return;
  const DeviceView& a = to->view();
  const DeviceView& b = from->view();
  if (a.format != b.format || a.width != b.width || a.height != b.height || a.depth != b.depth) {
    return;
  }
  CopyRows(MemoryOf(*to), MemoryOf(*from), a);
}

void ID3D11DeviceContext::ClearUnorderedAccessView(ID3D11UnorderedAccessView* view) {
  if (view) std::fill_n(view->view.data, view->view.depth * view->view.depth_pitch, 0);
}

void ID3D11DeviceContext::UpdateSubresource(ID3D11Resource* to, const void* data) {
  if (!to || !data || to->usage() == D3D11_USAGE_IMMUTABLE) return;
  CopyRows(MemoryOf(*to), {static_cast<uint8_t*>(const_cast<void*>(data)), 0, 0}, to->view());
}

HRESULT ID3D11DeviceContext::Map(ID3D11Resource* resource, D3D11_MAP kind,
                                 D3D11_MAPPED_SUBRESOURCE& mapped) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  // Reading takes a staging resource, every other kind a dynamic one. The caller gets the
  // resource's own memory, not a copy.
  const D3D11_USAGE needed = kind == D3D11_MAP_READ ? D3D11_USAGE_STAGING : D3D11_USAGE_DYNAMIC;
  if (!resource || resource->usage() != needed) return E_INVALIDARG;
  mapped = MemoryOf(*resource);
  return S_OK;
}

void ID3D11DeviceContext::Begin(ID3D11Query* query) {
  query->begun_ = true;
  query->ended_ = false;
}

void ID3D11DeviceContext::End(ID3D11Query* query) {
  constexpr uint64_t kSecond = 1'000'000'000;
  const uint64_t now =
      std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
  // Whole seconds and the rest are scaled apart, since now * frequency_ could overflow 64 bits. At
  // a frequency_ of 10'000'000, 2.5 s give 20'000'000 + 5'000'000 ticks.
  query->ticks_ = now / kSecond * frequency_ + now % kSecond * frequency_ / kSecond;
  query->ended_ = true;
}

HRESULT ID3D11DeviceContext::GetData(ID3D11Query* query, void* data, size_t size) {
  if (IsFailingDeviceCall(__func__)) return E_FAIL;
  if (!query || !query->ended_) return E_INVALIDARG;
  if (!data) return S_OK;
  // A timestamp query needs no Begin; for the other kind, a missing one is reported as a disjoint
  // clock.
  const D3D11_QUERY_DATA_TIMESTAMP_DISJOINT clock = {frequency_, !query->begun_};
  const bool stamp = query->type_ == D3D11_QUERY_TIMESTAMP;
  if (size != (stamp ? sizeof(query->ticks_) : sizeof(clock))) return E_INVALIDARG;
  std::memcpy(data, stamp ? static_cast<const void*>(&query->ticks_) : &clock, size);
  return S_OK;
}

}  // namespace zem
