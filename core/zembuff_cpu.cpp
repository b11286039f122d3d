/*
 * Implements the buffers in host memory: how much they need, where their block comes from, and how
 * values get in and out. Initialize works out layout and size, takes a block from the tensor
 * memory cache or the heap, and aligns the data within it. The Sync methods then exchange values
 * with packed arrays of the caller, choosing a copy by element size and layout, and large float
 * buffers may be split into bands of rows among the context's threads. SetCustomBuff and
 * PlaceInside instead point the buffer at memory that it didn't allocate.
 */
#include "zem/core/zembuff_cpu.h"

#include <algorithm>

#include "core/bands.h"
#include "core/channel_copy.h"
#include "core/data_types.h"
#include "core/packing_kernels.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

// The part of a buffer's dimensions that a packed host array has. An image beside channel groups
// has only the colours of the first one.
ZEMBlobDimension_ HostDim(const ZEMBuff& buff, ZEMDataType_ host_type) {
  ZEMBlobDimension_ dim = buff.dim();
  if (host_type == ZEM_UINT8_IMAGE && buff.data_type() == ZEM_FP32_NC4HW4)
    dim.c = std::min(dim.c, 3);
  return dim;
}

// Between planes and blocks of channels, whose spare lanes become 0.
void TurnChannels(const ZEMBlobDimension_& dim, float* to, const ZEMBuffLayout& to_layout,
                  const float* from, const ZEMBuffLayout& from_layout) {
  // Just one side has blocks, as CopyFloats makes sure, and that side sets the step of the channel
  // loop.
  const bool packs = to_layout.lanes > 1;
  const ZEMBuffLayout& blocks = packs ? to_layout : from_layout;
  for (int b = 0; b < dim.n; ++b) {
    for (int first = 0; first < dim.c; first += blocks.lanes) {
      // The last block may be partly filled: 10 channels in lanes of 4 are turned as 4, 4 and 2.
      const int count = std::min<int>(blocks.lanes, dim.c - first);
      for (int y = 0; y < dim.h; ++y) {
        float* out = to + to_layout.Offset(b, first, y, 0);
        const float* in = from + from_layout.Offset(b, first, y, 0);
        if (packs)
          PackRow(in, from_layout.group, count, out, blocks.lanes, dim.w);
        else
          UnpackRow(in, blocks.lanes, out, to_layout.group, count, dim.w);
      }
    }
  }
}

void CopyFloats(const ZEMBlobDimension_& dim, float* to, const ZEMBuffLayout& to_layout,
                const float* from, const ZEMBuffLayout& from_layout) {
  // Blocks count only if their pixels follow each other without a gap, and planes only if
  // neighbouring values do, since the row kernels are given no step between pixels. Everything
  // else, such as interleaved pixels, goes through CopyChannels.
  const auto is = [](const ZEMBuffLayout& layout, bool blocks) {
    return blocks ? layout.lanes > 1 && layout.lanes == layout.pixel
                  : layout.lanes == 1 && layout.pixel == 1;
  };
  const bool turns = (is(to_layout, true) && is(from_layout, false)) ||
                     (is(to_layout, false) && is(from_layout, true));
  if (turns) return TurnChannels(dim, to, to_layout, from, from_layout);
  CopyChannels(dim, to, to_layout, from, from_layout);
}

// Whether the kernels for pictures of bytes turn them into this layout and back, faster than value
// by value.
bool HasPictureKernels(const ZEMBlobDimension_& dim, const ZEMBuffLayout& layout) {
  // Width and channels stay the same when ShareRows cuts an image into bands, so all bands of one
  // copy get the same answer.
  return dim.c >= 1 && dim.c <= 4 && dim.w >= 8 && layout.lanes == 1;
}

// What they turn in one call: a row, or a whole image where the planes' rows lie back to back, as
// those of the bytes always do.
struct Runs {
  int count;
  int64_t pixels;
};

Runs RunsOf(const ZEMBlobDimension_& dim, const ZEMBuffLayout& planes) {
  // Planes of 640x480 without padding make one run of 307200 pixels; with a row stride of 648 they
  // make 480 runs of 640. The product is taken in 64 bits, so large images don't overflow an int.
  if (planes.row == dim.w) return {1, int64_t{dim.h} * dim.w};
  return {dim.h, dim.w};
}

void BytesToFloats(const ZEMBlobDimension_& dim, float* to, const ZEMBuffLayout& to_layout,
                   const uint8_t* from, const ZEMBuffLayout& from_layout) {
  if (!HasPictureKernels(dim, to_layout)) {
    return CopyChannels(dim, to, to_layout, from, from_layout,
                        [](uint8_t value) { return static_cast<float>(value); });
  }
  const Runs runs = RunsOf(dim, to_layout);
  for (int b = 0; b < dim.n; ++b) {
    for (int y = 0; y < runs.count; ++y) {
      const uint8_t* pixels = from + from_layout.Offset(b, 0, y, 0);
      float* planes = to + to_layout.Offset(b, 0, y, 0);
      if (dim.c == 1) {  // the compiler does it better
        // copy_n converts each byte to float on assignment; with one channel there is nothing to
        // separate.
        std::copy_n(pixels, runs.pixels, planes);
      } else {
        BytesToPlanes(pixels, dim.c, planes, to_layout.group, runs.pixels);
      }
    }
  }
}

void FloatsToBytes(const ZEMBlobDimension_& dim, uint8_t* to, const ZEMBuffLayout& to_layout,
                   const float* from, const ZEMBuffLayout& from_layout) {
  // ToByte does the conversion for shapes without kernels. Unlike the way in, a single channel has
  // no special case and uses the kernel too.
  if (!HasPictureKernels(dim, from_layout)) {
    return CopyChannels(dim, to, to_layout, from, from_layout, ToByte);
  }
  const Runs runs = RunsOf(dim, from_layout);
  for (int b = 0; b < dim.n; ++b) {
    for (int y = 0; y < runs.count; ++y) {
      PlanesToBytes(from + from_layout.Offset(b, 0, y, 0), from_layout.group, dim.c,
                    to + to_layout.Offset(b, 0, y, 0), runs.pixels);
    }
  }
}

// Calls one of the above for all rows: those of large arrays in the bands in which the layers share
// them.
template <typename To, typename From, typename Copy>
void ShareRows(const std::shared_ptr<ZEMRTResource>& rt, const ZEMBlobDimension_& dim, To* to,
               const ZEMBuffLayout& to_layout, const From* from, const ZEMBuffLayout& from_layout,
               const Copy& copy) {
  constexpr double kLeast = 16 * 1024;  // less is copied before anybody is awake
  const auto copy_rows = [&](Band rows, int) {
    // A band looks to the copy like a smaller image: both pointers move down by whole rows and the
    // height shrinks, while the strides stay those of the full buffer, so the other channels and
    // batches are still found.
    copy({dim.n, dim.c, rows.size(), dim.w}, to + rows.first * to_layout.row, to_layout,
         from + rows.first * from_layout.row, from_layout);
  };
  // Without a context, or with one that doesn't share rows, the caller's thread copies everything
  // as a single band.
  if (!rt || !rt->shares_rows()) return copy_rows({0, dim.h}, 0);
  // Counts vectors of 8 values. Starting with a division in double keeps small batches from
  // becoming 0 and large products from overflowing: 1x3x480x640 gives 115200, above kLeast, and
  // 1x3x200x200 gives 15000, below it.
  const double vectors = dim.n / 8.0 * dim.c * dim.h * dim.w;
  ForRows(*rt, BandsFor(vectors, rt->acc_threads()->acc_thread_cnt(), kLeast), dim.h, copy_rows);
}

}  // namespace

ZEMBuffCpu::ZEMBuffCpu(ZEMDataType_ type, const char* name, LogPlace place)
    : ZEMBuff(type), name_(name), place_(place) {}

// Uses the same BuffLayout and BuffBytes as Initialize, so the size announced here is the size
// taken later. Change them together.
ZEMErrorCode_ ZEMBuffCpu::RequirementOf(ZEMDataType_ type, const ZEMBlobDimension_& dim,
                                        MemRequirementInfo& info) {
  if (!IsUsable(dim)) return ZEM_FAILED;
  const DataTypeInfo& row = GetDataTypeInfo(type);
  const ZEMBuffLayout layout = BuffLayout(row, dim);
  const bool in_pixels = row.channels == Channels::kInPixels;
  info.batch_elements = layout.batch;
  info.first_stride = in_pixels ? layout.pixel : layout.group;
  // Float pixels leave it at 0, as their view does: rows follow each other.
  info.second_stride = type == ZEM_FP32_NHWC ? 0 : layout.row;
  info.total_bytes = BuffBytes(row, dim);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBuffCpu::Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h,
                                     int c, std::shared_ptr<ZEMTensor> owner) {
  // Has to come first: it checks and stores the dimensions that dim() returns below, and sets the
  // cache flag that is then narrowed by type.
  const ZEMErrorCode_ code = ZEMBuff::Initialize(resource, n, w, h, c, owner);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place_, "Initialize:%d", code);
    return code;
  }
  const DataTypeInfo& info = GetDataTypeInfo(data_type_);
  use_tensor_mem_cache_ = use_tensor_mem_cache_ && info.in_cache;
  layout_ = BuffLayout(info, dim());
  byte_size_ = BuffBytes(info, dim());
  data_bytes_ = n * layout_.batch * info.element_size;
  // TakeBlock reads byte_size_ and the cache flag, so both must be final by now.
  const uintptr_t block = reinterpret_cast<uintptr_t>(TakeBlock(owner));
  if (!block) {
    ZEM_LOG_AT(kLogError, place_, "Initialize %s failed, nXwXhXc:%dx%dx%dx%d", name_, n, w, h, c);
    return ZEM_ALLOC_FAILED;
  }
  // Rounds up to the next multiple of the alignment: a block at 1000 with alignment 64 puts the
  // data at 1063 / 64 * 64 = 1024.
  data_ = reinterpret_cast<void*>((block + info.alignment - 1) / info.alignment * info.alignment);
  const uintptr_t end = reinterpret_cast<uintptr_t>(data_) + data_bytes_;
  // What remains of the block behind the data becomes the guard: a block at 1000 with 1200 bytes
  // ends at 2200, and data from 1024 with 1100 bytes ends at 2124, which leaves 76. The maximum is
  // taken before subtracting, because an unsigned difference would wrap around.
  guard_bytes_ = std::max(block + byte_size_, end) - end;  // an empty batch has no spare bytes
  return ZEM_OK;
}

// Tries the memory planned for the current net, then the cache, then the heap. Returns the
// unaligned start of the block, or null if the heap fails as well.
void* ZEMBuffCpu::TakeBlock(const std::shared_ptr<ZEMTensor>& owner) {
  // Gives up this buffer's hold on an earlier block before asking for a new one, so that both
  // needn't exist at once.
  memory_.reset();
  if (use_tensor_mem_cache_) {
    const std::shared_ptr<ZEMRTResource> rt = resource_.lock();
    void* place = nullptr;
    // The planned memory is handed out per tensor and net, so it takes both an owner and a net
    // being calculated.
    if (owner && rt->cur_calculate_net()) {
      rt->AllocTensorMemInPingPongMemBlock(owner, data_type_, &place);
    }
    if (!place) place = rt->tensor_mem_cache().Alloc(byte_size_);
    // memory_ stays empty here, as the block belongs to the cache and not to this buffer.
    if (place) return place;
    // Layers make copies in other types that no memory requirement counts.
    use_tensor_mem_cache_ = false;
  }
  // An empty buffer has a block too.
  const auto block = std::make_shared<ZeroedBlock>(byte_size_);
  if (!block->data()) {
    ZEM_LOG(kLogError, "zem.ZEMMem", "malloc failed:%llu",
            static_cast<unsigned long long>(byte_size_));
  }
  // Points at the bytes but shares ownership of the ZeroedBlock, which therefore lives as long as
  // any copy of memory_.
  memory_ = {block, block->data()};
  return block->data();
}

// Takes only buffers of four-byte elements that aren't stored pixel by pixel. The caller keeps
// ownership, must keep the memory alive, and must arrange it in this buffer's layout, since
// layout_ doesn't change.
ZEMErrorCode_ ZEMBuffCpu::SetCustomBuff(void* data) {
  const DataTypeInfo& info = GetDataTypeInfo(data_type_);
  if (info.element_size != sizeof(float) || info.channels == Channels::kInPixels) {
    return ZEM_NOT_SUPPORTED;
  }
  memory_.reset();
  data_ = data;
  // The size of the caller's memory is unknown, so nothing behind the data may be filled as a
  // guard.
  guard_bytes_ = 0;
  return ZEM_OK;
}

// For one-byte types the value that means zero is the zero point, so 128 fills the buffer with
// 128. Float buffers ignore the argument and get 0.
ZEMErrorCode_ ZEMBuffCpu::FillWithZeros(uint8_t zero_point) {
  constexpr ZEMBuffLayout kSame = {};  // its strides of 0 repeat one value
  if (GetDataTypeInfo(data_type_).element_size == 1) {
    CopyChannels(dim(), static_cast<uint8_t*>(data_), layout_, &zero_point, kSame);
  } else {
    const float zero = 0;
    CopyChannels(dim(), static_cast<float*>(data_), layout_, &zero, kSame);
  }
  return ZEM_OK;
}

// Takes the extents from this buffer and reads both sides as floats, so the source needs at least
// the same dimensions and elements of four bytes.
void ZEMBuffCpu::CopyFrom(const ZEMBuffCpu& source) {
  ShareRows(resource_.lock(), dim(), static_cast<float*>(data_), layout_,
            static_cast<const float*>(source.data_), source.layout_, CopyFloats);
}

// The data must lie within the host's block. Sharing memory_ keeps a heap block alive even if the
// host goes first, and the guard is 0 because the bytes behind the data may be the host's. Layout
// and dimensions aren't set here.
void ZEMBuffCpu::PlaceInside(std::shared_ptr<ZEMBuffCpu> host, void* data) {
  use_tensor_mem_cache_ = host->use_tensor_mem_cache_;
  memory_ = host->memory_;
  data_ = data;
  guard_bytes_ = 0;
}

// Reads the supports set, whereas the Sync methods go by exchanges, so this answer doesn't decide
// whether they accept a type.
bool ZEMBuffCpu::IsSupportCustomType(ZEMDataType_ custom_type) {
  return GetDataTypeInfo(data_type_).supports.has(custom_type);
}

ZEMErrorCode_ ZEMBuffCpu::SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) {
  if (!data_ || !data) return ZEM_NO_DATA;
  const DataTypeInfo& info = GetDataTypeInfo(data_type_);
  if (!info.exchanges.has(custom_type)) return ZEM_NOT_SUPPORTED;
  const DataTypeInfo& host = GetDataTypeInfo(custom_type);
  const ZEMBlobDimension_ host_dim = HostDim(*this, custom_type);
  // Built from the reduced dimensions: for a picture beside 8 channels in groups, the caller's
  // array has 3 values per pixel, not 8.
  const ZEMBuffLayout host_layout = PackedLayout(host, host_dim);
  // One-byte values are copied bit for bit, signed or not. The host array is then read as bytes
  // too, so a one-byte type may list only one-byte types in exchanges.
  if (info.element_size == 1) {
    CopyChannels(host_dim, static_cast<uint8_t*>(data_), layout_, static_cast<const uint8_t*>(data),
                 host_layout);
  } else if (host.element_size == 1) {
    ShareRows(resource_.lock(), host_dim, static_cast<float*>(data_), layout_,
              static_cast<const uint8_t*>(data), host_layout, BytesToFloats);
  } else {
    ShareRows(resource_.lock(), host_dim, static_cast<float*>(data_), layout_,
              static_cast<const float*>(data), host_layout, CopyFloats);
  }
  return ZEM_OK;
}

// Mirrors SyncFromCustomBuff with the same checks and the same choice of copy, so a change to one
// usually belongs in the other. The caller's array must have room for the packed host dimensions.
ZEMErrorCode_ ZEMBuffCpu::SyncToCustomBuff(ZEMDataType_ custom_type, void* data) {
  if (!data_ || !data) return ZEM_NO_DATA;
  const DataTypeInfo& info = GetDataTypeInfo(data_type_);
  if (!info.exchanges.has(custom_type)) return ZEM_NOT_SUPPORTED;
  const DataTypeInfo& host = GetDataTypeInfo(custom_type);
  const ZEMBlobDimension_ host_dim = HostDim(*this, custom_type);
  const ZEMBuffLayout host_layout = PackedLayout(host, host_dim);
  if (info.element_size == 1) {
    CopyChannels(host_dim, static_cast<uint8_t*>(data), host_layout, static_cast<uint8_t*>(data_),
                 layout_);
  } else if (host.element_size == 1) {
    // Floats become bytes here, so fractions are lost and a round trip through a byte image
    // needn't restore the values.
    ShareRows(resource_.lock(), host_dim, static_cast<uint8_t*>(data), host_layout,
              static_cast<const float*>(data_), layout_, FloatsToBytes);
  } else {
    ShareRows(resource_.lock(), host_dim, static_cast<float*>(data), host_layout,
              static_cast<const float*>(data_), layout_, CopyFloats);
  }
  return ZEM_OK;
}

}  // namespace zem
