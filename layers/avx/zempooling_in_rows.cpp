/*
 * Halves planes by 2x2 maximum a few rows at a time, so that it can run merged with its
 * neighbours. ForwardMerged sets up rows_, which may draw its input from the layer before through
 * scratch, and may itself be left waiting for a later layer to draw from it. If it may not wait,
 * all rows are made at once. Frames that aren't plain halvings go through Forward.
 */
#include "zem/layers/avx/zempooling_in_rows.h"

#include <algorithm>
#include <new>

#include "layers/avx/kernels/conv.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/cpu/rows.h"

namespace zem {

class ZEMPoolingInRows::Halving final : public RowMaker {
 public:
  // Without kernels until ForwardMerged assigns a full one, so no rows may be asked of it before.
  Halving() = default;
  Halving(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out)
      : kernels_(&GetKernels<ConvKernels>()), in_(in), out_(out) {}

  // One output row needs two input rows, hence the least of 2. On false, before_ stays null and
  // MakeRows reads in_, so the caller has to fill that first.
  bool TakeRowsOf(const RowMaker& before) {
    const int rows = std::max(before.RowStep(), 2);
    if (FloatsOfRows(rows, in_) > kRowScratch) return false;
    before_ = &before;
    return true;
  }

  // Counted in output rows: a step of 6 before becomes 3 here, and a step of 1 stays 1.
  int RowStep() const override { return before_ ? std::max(before_->RowStep() / 2, 1) : 1; }
  // Waiting for memory, it takes as long as a layer that makes many products.
  double RowWork() const override {
    return before_ ? 0.5 * out_.c * out_.row_stride + 2 * before_->RowWork()
                   : 8.0 * out_.c * out_.row_stride;
  }
  // Twice as many input rows, then the scratch of the layer before, which is how MakeRows lays
  // them out.
  int64_t RowScratch(int rows) const override {
    return before_ ? FloatsOfRows(2 * rows, in_) + before_->RowScratch(2 * rows) : 0;
  }
  void MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out,
                float* scratch) const override {
    ZEMBuffFp32Proxy from = in_;
    from.data = in_.row(picture, 0, 2 * first);
    // With 7 input rows, the last output row starts at input row 6 and finds just one, so from.h
    // is 1 and not 2.
    from.h = std::min(2 * out.h, in_.h - 2 * first);
    if (before_) {
      from = RowsInScratch(scratch, from.h, in_);
      // The layer before writes its rows at the front of the scratch and has what follows them for
      // its own use.
      before_->MakeRows(picture, 2 * first, from, scratch + FloatsOfRows(from.h, in_));
    }
    kernels_->halve(from, out);
  }

 private:
  const ConvKernels* kernels_ = nullptr;
  ZEMBuffFp32Proxy in_, out_;
  const RowMaker* before_ = nullptr;
};

ZEMPoolingInRows::ZEMPoolingInRows()
    : MergeableLayer(typeid(ZEMPoolingInRows)), rows_(std::make_unique<Halving>()) {}

ZEMPoolingInRows::~ZEMPoolingInRows() = default;

bool ZEMPoolingInRows::Halves() const {
  return followed_type_ == ZEM_FP32 && pooling_type_ == kMax && !global_pooling_ &&
         kernel_h_ == 2 && kernel_w_ == 2 && stride_h_ == 2 && stride_w_ == 2 &&
         std::max(pad_h_begin_, pad_w_begin_) == 0 && std::max(pad_h_end_, pad_w_end_) <= 1;
}

// The size is checked as well as the settings, since an end border of 1 can add a row: 8 input
// rows may give at most 4, while 7 may also give 4.
bool ZEMPoolingInRows::HalvesFrame(const Tensors& inputs) {
  ZEMBlobDimension_ size;
  return Halves() && GetOutputblobDimension(0, size, inputs) == ZEM_OK &&
         size.h <= (inputs[0]->h() + 1) / 2 && size.w <= (inputs[0]->w() + 1) / 2 &&
         std::min({size.n, size.c, size.h, size.w}) > 0;
}

ZEMErrorCode_ ZEMPoolingInRows::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt,
                                              Tensors& inputs, Tensors& outputs,
                                              Merging& merging) try {
  if (!UseAvx2() || !HalvesFrame(inputs)) {
    // Forward reads the input tensor itself, so rows that the layer before still owes must be
    // written first.
    WriteWaitingRows(*rt, default_thread_cnt_, merging.before, *inputs[0]);
    return Forward(rt, false, inputs, outputs);
  }
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code =
      PreparePooling(rt, false, inputs, outputs, in_buff, out_buff, log_place(), Borders::kLeftOut);
  if (code != ZEM_OK) return code;
  const ZEMBuffFp32Proxy in = Fp32View(*in_buff), out = Fp32View(*out_buff);
  *rows_ = {in, out};
  const auto* const before = RowsAs<RowMaker>(merging.before);
  // If the rows before don't fit in scratch, they are all written to `in`, from which rows_ then
  // reads.
  if (before && !rows_->TakeRowsOf(*before)) MakeAllRows(*rt, default_thread_cnt_, *before, in);
  // rows_ belongs to the layer, so the pointer left waiting outlives this call, until the next
  // frame assigns it anew.
  if (merging.may_wait && merging.behind.empty())
    merging.waiting = rows_.get();
  else
    MakeAllRows(*rt, default_thread_cnt_, *rows_, out);
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  ZEM_LOG_AT(kLogError, log_place(), "no memory for scratch, layer name:%s", name_.c_str());
  return ZEM_ALLOC_FAILED;
}

}  // namespace zem
