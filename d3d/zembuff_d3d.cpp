/*
 * Keeps one image in an RGBA texture and moves it to and from the host. Initialize makes the
 * texture, and its two views follow when they are first needed. SyncFromCustomBuff and
 * SyncToCustomBuff check the exchange and then run a conversion program on the device, while
 * TakePlanes and GivePlanes reach the texture through its view on the host, in bands of rows. The
 * resource is held weakly, so it is locked anew wherever the device or the threads are needed.
 */
#include "d3d/zembuff_d3d.h"

#include "core/bands.h"
#include "d3d/texels.h"
#include "d3d/transfers.h"
#include "d3d/zemrtresource_d3d.h"
#include "platform/half.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemmultithreadacc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBuffD3D";
constexpr int kLongestSide = 2048;
constexpr ZEMErrorCode_ kTransferFailed = ZEM_RESOURCE_GONE;

void LogNoTexture(ZEMDataType_ type) {
  if (type == ZEM_D3D_FP32) {
    ZEM_LOG(kLogError, kTag, "D3d create rgba texture fail.");
  } else if (type == ZEM_D3D_FP16) {
    ZEM_LOG(kLogError, kTag, "D3d create rgba texture data_size 2 fail.");
  } else {
    ZEM_LOG(kLogError, kTag, "D3d create rgba texture:%d,%d fail.", type, 1);
  }
}

}  // namespace

ZEMErrorCode_ ZEMBuffD3d::Initialize(std::weak_ptr<ZEMRTResource> resource, int n, int w, int h,
                                     int c, std::shared_ptr<ZEMTensor> owner) {
  if (n != 1) {
    ZEM_LOG(kLogError, kTag, "Initialize zembuffd3d failed, n[%d], should be only one", n);
    return ZEM_NOT_SUPPORTED;
  }
  // 8192 channels make 2048 slices, the most that pass; 8193 make one too many.
  const int slices = (c - 1) / 4 + 1;
  if (std::max({w, h, slices}) > kLongestSide) {
    ZEM_LOG(kLogError, kTag,
            "Initialize zembuffd3d failed, texture size w %d, h %d, c %d, each texture dimension "
            "should less than 2048.",
            w, h, slices);
    return ZEM_NOT_SUPPORTED;
  }
  const auto rt = WithDevice(resource.lock());
  if (!rt) return ZEM_NOT_SUPPORTED;
  if (!CreateRGBATexture(rt->device(), w, h, slices, data_type_, texture_)) {
    LogNoTexture(data_type_);
    return ZEM_FAILED;
  }
  // The number of slices can't tell 5 channels from 8, so the texture is told the count.
  texture_->set_channels(c);
  forbid_tensor_mem_cache_ = true;  // that is the host's memory
  const ZEMErrorCode_ code = ZEMBuff::Initialize(resource, n, w, h, c, owner);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "initialize zem buff failed, ret:%d", code);
  return code;
}

ID3D11ShaderResourceView* ZEMBuffD3d::GetSRV() {
  // A view that was made is kept, so later calls don't need the resource.
  if (srv_) return srv_;
  if (const auto rt = WithDevice(resource_.lock())) CreateSRV(rt->device(), texture_, srv_);
  return srv_;
}

ID3D11UnorderedAccessView* ZEMBuffD3d::GetUAV() {
  if (uav_) return uav_;
  if (const auto rt = WithDevice(resource_.lock())) CreateUAV(rt->device(), texture_, uav_);
  return uav_;
}

bool ZEMBuffD3d::IsSupportCustomType(ZEMDataType_ custom_type) {
  // The answer is the same for all three classes. Which exchanges run is decided by CheckExchange
  // from the sets of each class.
  return custom_type == ZEM_FP32 || custom_type == ZEM_UINT8_IMAGE || custom_type == ZEM_UINT8_NV12;
}

ZEMErrorCode_ ZEMBuffD3d::CheckExchange(const DataTypeSet& handled,
                                        ZEMDataType_ custom_type) const {
  // A missing texture or device is reported ahead of a type that isn't handled.
  if (!texture_ || !WithDevice(resource_.lock())) return ZEM_FAILED;
  // Such a frame has no colour for its edge.
  const bool odd_frame = custom_type == ZEM_UINT8_NV12 && (w_ % 2 != 0 || h_ % 2 != 0);
  return handled.has(custom_type) && !odd_frame ? ZEM_OK : ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMBuffD3d::SyncFromCustomBuff(ZEMDataType_ custom_type, const void* data) {
  const ZEMErrorCode_ code = CheckExchange(uploads_, custom_type);
  if (code != ZEM_OK) return code;
  const auto rt = WithDevice(resource_.lock());
  ID3D11Device* device = rt->device();
  ID3D11DeviceContext* context = rt->immediate_context();
  bool done = false;
  // For frames and images the shader depends on the texture's type. For planes it depends on the
  // host's, and the texture's type goes along as an argument.
  if (custom_type == ZEM_UINT8_NV12) {
    done = UpdateD3dRGBATextureFromNV12(device, context, rt->GetUpdateFromNV12Shader(data_type_),
                                        texture_, data);
  } else if (custom_type == ZEM_UINT8_IMAGE) {
    done = UpdateD3dRGBATextureFromRGB(device, context, rt->GetUpdateFromRGBShader(data_type_),
                                       texture_, data, c_);
  } else if (custom_type == kHostFp16) {
    // Only ZEMBuffD3dFp16 lists this type, so host and texture both hold halves and the elements
    // need no conversion.
    done = UpdateD3dRGBATextureAsItIs(device, context, rt->GetUpdateRGBATextureShader(custom_type),
                                      texture_, data, data_type_, c_);
  } else {
    done = UpdateD3dRGBATexture(device, context, rt->GetUpdateRGBATextureShader(custom_type),
                                texture_, static_cast<const float*>(data), data_type_, c_);
  }
  return done ? ZEM_OK : kTransferFailed;
}

ZEMErrorCode_ ZEMBuffD3d::SyncToCustomBuff(ZEMDataType_ custom_type, void* data) {
  const ZEMErrorCode_ code = CheckExchange(downloads_, custom_type);
  if (code != ZEM_OK) return code;
  const auto rt = WithDevice(resource_.lock());
  ID3D11ComputeShader* shader = nullptr;
  // Frames and images go on under their own type; only planes are translated, into the type of
  // their elements.
  ZEMDataType_ elements = custom_type;
  if (custom_type == ZEM_UINT8_NV12) {
    shader = rt->GetDownloadNV12Shader(data_type_);
  } else if (custom_type == ZEM_UINT8_IMAGE) {
    shader = rt->GetDownloadRGBShader(data_type_);
  } else {
    // The view makes floats of whatever the texture holds.
    shader = rt->GetDownloadRGBATextureShader(custom_type);
    elements = custom_type == kHostFp16 ? ZEM_D3D_FP16 : ZEM_D3D_FP32;
  }
  const bool done = DownloadD3dRGBATexture(rt->device(), rt->immediate_context(), shader,
                                           texture_->GetDesc(), GetSRV(), data, elements, c_);
  return done ? ZEM_OK : kTransferFailed;
}

ZEMErrorCode_ ZEMBuffD3d::FillWithZeros(uint8_t) {
  const auto rt = WithDevice(resource_.lock());
  // GetUAV has to run before uav_ is used below, since it makes the view. The zero point plays no
  // part, as the texture's 0 stands for 0 in each of the formats.
  if (!rt || !GetUAV()) return ZEM_FAILED;
  rt->immediate_context()->ClearUnorderedAccessView(uav_);
  return ZEM_OK;
}

// work(rows, spare), in the bands in which layers share the rows. `spare` holds a row of texels.
template <typename Work>
ZEMErrorCode_ ZEMBuffD3d::ForBandsOfRows(Work work) {
  const std::shared_ptr<ZEMRTResource> rt = resource_.lock();
  if (!texture_ || !rt) return ZEM_FAILED;
  // The estimate is a double, which keeps large sizes from overflowing: 64 channels of 100 x 100
  // count as 80000.
  const int bands =
      BandsFor(c_ / 8.0 * h_ * w_, rt->acc_threads()->acc_thread_cnt(), kLeastLightWork);
  ForRows(*rt, bands, h_, [&](Band rows, int) {
    // Declared inside the lambda, so that bands running at the same time don't share it. Its 8192
    // floats take 32 KiB of stack and are enough for a row, because Initialize refuses widths
    // above 2048.
    alignas(64) float spare[4 * kLongestSide];
    work(rows, spare);
  });
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBuffD3d::TakePlanes(const ZEMBuffFp32Proxy& planes) {
  return ForBandsOfRows([&](Band rows, float* spare) {
    const DeviceView& view = texture_->view();
    if (data_type_ != ZEM_D3D_FP16) return WritePlanes(planes, rows, view, 0, spare);
    // With 6 channels, the round for ch = 4 fills slice 1 from the 2 planes that are left.
    for (int ch = 0; ch < c_; ch += 4) {
      for (int y = rows.first; y < rows.end; ++y) {
        RowsToTexels(planes.row(0, ch, y), planes.plane_stride, c_ - ch, w_, spare);
        // Storing rounds to the nearest half, so the values are cut beforehand, to agree with what
        // an upload of floats gives: 0.3 becomes 0.2998047 and not 0.3000488. What has been cut is
        // a half already, and storing it changes nothing.
        CutToHalfPrecision(spare, spare, 4 * w_);
        view.Store(y, ch / 4, 4 * w_, spare);
      }
    }
  });
}

// Halves need no case of their own here, since the view turns what the texture holds into floats.
ZEMErrorCode_ ZEMBuffD3d::GivePlanes(const ZEMBuffFp32Proxy& planes) {
  return ForBandsOfRows(
      [&](Band rows, float* spare) { ReadPlanes(texture_->view(), 0, rows, planes, spare); });
}

std::shared_ptr<ZEMBuff> MakeBuffD3dFp32() { return std::make_shared<ZEMBuffD3dFp32>(); }
std::shared_ptr<ZEMBuff> MakeBuffD3dFp16() { return std::make_shared<ZEMBuffD3dFp16>(); }
std::shared_ptr<ZEMBuff> MakeBuffD3dU8() { return std::make_shared<ZEMBuffD3dU8>(); }

}  // namespace zem
