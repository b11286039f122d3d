#include "zem/layers/cpu/zempadlayer.h"

#include <algorithm>

#include "core/bands.h"
#include "layers/cpu/border.h"
#include "layers/cpu/planes.h"
#include "layers/quant/code_rows.h"
#include "net/open_buffs.h"
#include "net/param_reader.h"
#include "zem/layers/cpu/zempointwise.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPadLayer";

class Codes final : public DequantisedRows {
 public:
  Codes() = default;
  Codes(const DequantisedRows& before, const ZEMBlobDimension_& in, int top, int left, int width)
      : before_(&before), in_(in), top_(top), left_(left), width_(width) {}

  int RowStep() const override { return 1; }
  double RowWork() const override { return 2 * before_->RowWork(); }
  int64_t RowScratch(int rows) const override { return before_->RowScratch(rows); }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out,
                float* scratch) const override {
    MakeBorderedRows(in_.h, in_.w, top_, left_, first, out,
                     [&](int row, const ZEMBuffFp32Proxy& inside) {
                       before_->MakeRows(picture, row, inside, scratch);
                     });
  }

  bool QuantiseWith(float scale, bool ends_move) const override {
    return before_->QuantiseWith(scale, ends_move || BorderMovesEnds(left_, in_.w, width_));
  }
  bool FindCodes(BorderedCodes& codes) const override {
    if (!before_->FindCodes(codes)) return false;
    codes.top += top_;
    codes.left += left_;
    return true;
  }
  void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                 uint8_t* scratch) const override {
    MakeBorderedRows(in_.h, in_.w, top_, left_, first, out,
                     [&](int row, const ZEMBuffInt8Proxy& inside) {
                       before_->MakeCodes(picture, channel, row, inside, scratch);
                     });
  }

 private:
  const DequantisedRows* before_ = nullptr;
  ZEMBlobDimension_ in_ = {};
  int top_ = 0, left_ = 0, width_ = 0;
};

class Floats final : public BorderedRows {
 public:
  int RowStep() const override { return 1; }
  // Shared where the border would be if it were written at once.
  double RowWork() const override {
    return kLeastWork / kLeastLightWork / 8 * inside.c * inside.row_stride;
  }
  int64_t RowScratch(int) const override { return 0; }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float*) const override {
    MakeBorderedRows(inside.h, inside.w, top, left, first, out,
                     [&](int row, const ZEMBuffFp32Proxy& to) {
                       for (int ch = 0; ch < to.c; ++ch) {
                         for (int y = 0; y < to.h; ++y)
                           std::copy_n(inside.row(picture, ch, row + y), to.w, to.row(0, ch, y));
                       }
                     });
  }
};

}  // namespace

struct ZEMPadLayer::Waiting {
  Codes codes;
  Floats floats;
};

ZEMPadLayer::ZEMPadLayer()
    : MergeableLayer(typeid(ZEMPadLayer)), waiting_(std::make_unique<Waiting>()) {}

ZEMPadLayer::~ZEMPadLayer() = default;

ZEMErrorCode_ ZEMPadLayer::ReadParams(ParamReader& reader) {
  if (reader.is_text()) {
    ZEM_LOG(kLogError, kTag, "this layer only support on json file!");
    return ZEM_PARAM_FAILED;
  }
  int unused = 0;  // descriptions have borders of the other two axes as well
  return reader.Int("PadOnNBegin", unused)
      .Int("PadOnCBegin", unused)
      .Int("PadOnHBegin", top_, 0)
      .Int("PadOnWBegin", left_, 0)
      .Int("PadOnNEnd", unused)
      .Int("PadOnCEnd", unused)
      .Int("PadOnHEnd", bottom_, 0)
      .Int("PadOnWEnd", right_, 0)
      .Float("ConstantValue", constant_)
      .OptionalInt("CacheMode", cache_mode_)
      .OptionalInt("PadMode", pad_mode_)
      .code();
}

ZEMErrorCode_ ZEMPadLayer::GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                                  const Tensors& inputs) {
  if (index != 0) {
    ZEM_LOG(kLogError, kTag, "illegal output_idx:%d", index);
    return ZEM_FAILED;
  }
  const auto [n, c, h, w] = ExtentsOf(inputs[0]->dim());
  return ToDimension({n, c, h + top_ + bottom_, w + left_ + right_}, dim);
}

ZEMErrorCode_ ZEMPadLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                   Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = inputs[0]->GenerateData(rt, ZEM_FP32, !shape_only, false);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "generate data for bot[0] failed, ret:%d", code);
    return code;
  }
  if (continues_stream()) {
    return CreateTensorWithCacheValueBorder(rt, shape_only, inputs[0], outputs[0], top_, left_,
                                            bottom_, right_, cache_, default_thread_cnt_, ZEM_FP32);
  }
  if (pad_mode_ == kConstant) {
    return CreateTensorWithConstValueBorder(rt, shape_only, inputs[0], outputs[0], top_, left_,
                                            bottom_, right_, constant_, default_thread_cnt_,
                                            ZEM_FP32);
  }
  if (pad_mode_ == kReflect) {
    return CreateTensorWithReflectBorder(rt, shape_only, inputs[0], outputs[0], top_, left_,
                                         bottom_, right_, default_thread_cnt_, ZEM_FP32);
  }
  ZEM_LOG(kLogError, kTag, "Unsupport Pad type :%d", pad_mode_);
  return ZEM_NO_KERNEL;
}

bool ZEMPadLayer::may_make_rows() const {
  constexpr int kMostBorder = 1 << 20;  // that the next layer can add to its own
  return pad_mode_ == kConstant && constant_ == 0 && !continues_stream() &&
         std::max(top_, left_) <= kMostBorder;
}

bool ZEMPadLayer::may_take_rows() const {
  std::shared_ptr<ZEMLayer> producer;
  if (!may_make_rows() || FindProducer(0, producer) != ZEM_OK) return false;
  // Codes stay codes through an activation.
  if (const std::shared_ptr<ZEMLayer> last = producer;
      dynamic_cast<const ZEMActivationLayer*>(last.get()) &&
      (last->input_blobs().empty() ||
       net_.lock()->GetProducor(last->input_blobs()[0], producer) != ZEM_OK))
    return false;
  return producer->is_int8_layer();
}

ZEMErrorCode_ ZEMPadLayer::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                                         Tensors& outputs, Merging& merging) {
  const ZEMBlobDimension_ in = inputs[0]->dim();
  const bool waits = merging.may_wait && merging.behind.empty() && std::min(in.h, in.w) > 0;
  const auto* const codes = dynamic_cast<const DequantisedRows*>(merging.before);
  if (!waits || !codes) WriteWaitingRows(*rt, default_thread_cnt_, merging.before, *inputs[0]);
  if (!waits) return Forward(rt, false, inputs, outputs);
  std::shared_ptr<ZEMBuff> source;
  std::shared_ptr<ZEMBuff> unwritten;
  ZEMErrorCode_ code = codes ? ZEM_OK : inputs[0]->GenerateData(rt, ZEM_FP32, true, false);
  if (code == ZEM_OK) code = Forward(rt, true, inputs, outputs);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_FP32, *inputs[0], *outputs[0], source, unwritten, kTag);
  if (code != ZEM_OK) return code;
  if (codes) {
    waiting_->codes = {*codes, in, top_, left_, outputs[0]->w()};
    merging.waiting = &waiting_->codes;
  } else {
    waiting_->floats.inside = Fp32View(*source);
    waiting_->floats.top = top_;
    waiting_->floats.left = left_;
    merging.waiting = &waiting_->floats;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPadLayer::ClearCalcCache() {
  cache_.clear();
  return ZEM_OK;
}

}  // namespace zem
