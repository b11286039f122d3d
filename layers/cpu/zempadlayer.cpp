/*
 * Adds a border around the height and width of each plane, filled with a constant, by reflection
 * or from a cache that is carried between runs. Forward writes the whole bordered tensor.
 * ForwardMerged can instead leave the output unwritten and hand on an object that makes its rows
 * on demand. That object comes either from the layer before or from this layer's rows_, and
 * may_make_rows and may_take_rows tell when such merging suits the parameters and the producer.
 */
#include "zem/layers/cpu/zempadlayer.h"

#include <algorithm>

#include "core/bands.h"
#include "layers/cpu/border.h"
#include "layers/cpu/planes.h"
#include "layers/cpu/rows.h"
#include "net/open_buffs.h"
#include "net/param_reader.h"
#include "zem/layers/cpu/zempointwise.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPadLayer";

}  // namespace

// Makes bordered rows from an input that is already written. ForwardMerged sets inside, top and
// left before it hands the object on, and inside is a view that must stay valid until the rows
// have been made.
class ZEMPadLayer::WrittenRows final : public BorderedRows {
 public:
  int RowStep() const override { return 1; }
  // Shared where the border would be if it were written at once.
  double RowWork() const override {
    return kLeastWork / kLeastLightWork / 8 * inside.c * inside.row_stride;
  }
  int64_t RowScratch(int) const override { return 0; }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float*) const override {
    // The callback receives input row numbers, without the border, and fills only the part of the
    // output that lies inside the picture. The picture number selects the batch.
    MakeBorderedRows(inside.h, inside.w, top, left, first, out,
                     [&](int row, const ZEMBuffFp32Proxy& to) {
                       for (int ch = 0; ch < to.c; ++ch) {
                         for (int y = 0; y < to.h; ++y)
                           std::copy_n(inside.row(picture, ch, row + y), to.w, to.row(0, ch, y));
                       }
                     });
  }
};

ZEMPadLayer::ZEMPadLayer()
    : MergeableLayer(typeid(ZEMPadLayer)), rows_(std::make_unique<WrittenRows>()) {}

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
  // Tested before pad_mode_, so a layer that continues a stream takes its border from cache_
  // whatever the mode says. ClearCalcCache empties that cache.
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

// Neither InBorder nor MakeBorderedRows is given a border value, so only a constant of 0
// qualifies. A stream needs its cache, which only Forward handles.
bool ZEMPadLayer::may_make_rows() const {
  constexpr int kMostBorder = 1 << 20;  // that the next layer can add to its own
  return pad_mode_ == kConstant && constant_ == 0 && !continues_stream() &&
         std::max(top_, left_) <= kMostBorder;
}

// True only if the input comes from an int8 layer, directly or through one activation. A producer
// that can't be found means false.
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

// Waiting rows of the layer before are either wrapped in this border or written to inputs[0] at
// once. The second must come before anything here reads that tensor.
ZEMErrorCode_ ZEMPadLayer::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                                         Tensors& outputs, Merging& merging) {
  const ZEMBlobDimension_ in = inputs[0]->dim();
  const bool waits = merging.may_wait && merging.behind.empty() && std::min(in.h, in.w) > 0;
  const WaitingRows* bordered = nullptr;
  if (waits && merging.before)
    bordered = merging.before->InBorder(in.h, in.w, {top_, left_, int64_t{in.w} + left_ + right_});
  if (!bordered) WriteWaitingRows(*rt, default_thread_cnt_, merging.before, *inputs[0]);
  // Rows can't be left waiting for an empty picture, when the caller does not allow it, or when
  // merging.behind has entries. The output is then written in full.
  if (!waits) return Forward(rt, false, inputs, outputs);
  std::shared_ptr<ZEMBuff> source;
  std::shared_ptr<ZEMBuff> unwritten;
  // With bordered set, inputs[0] has not been filled, so its data is not asked for here.
  ZEMErrorCode_ code = bordered ? ZEM_OK : inputs[0]->GenerateData(rt, ZEM_FP32, true, false);
  // A shape pass only: it prepares outputs[0] without writing the border.
  if (code == ZEM_OK) code = Forward(rt, true, inputs, outputs);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_FP32, *inputs[0], *outputs[0], source, unwritten, kTag);
  if (code != ZEM_OK) return code;
  if (!bordered) {
    rows_->inside = Fp32View(*source);
    rows_->top = top_;
    rows_->left = left_;
    bordered = rows_.get();
  }
  // The pointer is not owned by merging. It refers to rows_ or to an object obtained from
  // merging.before, and the next merged run overwrites what rows_ holds.
  merging.waiting = bordered;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPadLayer::ClearCalcCache() {
  cache_.clear();
  return ZEM_OK;
}

}  // namespace zem
