// The convolutions that are computed in rows.
#include "layers/avx/conv_rows.h"

#include "core/bands.h"
#include "layers/avx/conv_matrix.h"
#include "layers/cpu/rows.h"

namespace zem {

// Sorts a layer by the kernel that can compute it; only square kernels with equal strides and no
// dilation get past the first test.
ConvRows::Kind ConvRows::KindOf(const ConvGeometry& g, int inputs, int outputs) {
  const int kernel = g.kernel_w, stride = g.stride_w;
  if (g.kernel_h != kernel || g.stride_h != stride || g.dilate_x != 1 || g.dilate_y != 1)
    return kNone;
  if (kernel == 1) {
    return g.group == 1 && stride == 1 && g.pad_x == 0 && g.pad_y == 0 ? kPoints : kNone;
  }
  const bool depthwise = g.group == inputs && g.group == outputs && (kernel == 3 || kernel == 5);
  // At stride 2 the padding may be at most 1 for a 3x3 kernel and 3 for a 5x5 one. One group with
  // one input and one output counts as depthwise too and is caught here, before the test for few
  // inputs.
  if (depthwise && (stride == 1 ? g.pad_x == kernel / 2 : stride == 2 && g.pad_x <= kernel - 2))
    return kDepthwise;
  const bool few_inputs = g.group == 1 && inputs < kLeastTileInputs && outputs >= 4;
  return few_inputs && kernel == 3 && stride == 1 ? kColumns : kNone;
}

bool ConvRows::Fits(const ConvGeometry& geometry, int inputs, const ZEMBuffFp32Proxy& out) {
  const Kind kind = KindOf(geometry, inputs, out.c);
  // Few columns leave most lanes of a row empty; then outputs go into the lanes.
  return kind != kNone && (kind != kPoints || out.w >= 8);
}

ConvRows::ConvRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                   const ConvAVXState& state)
    : kind_(KindOf(state, in.c, out.c)), in_(in), out_(out), state_(state) {
  // Packed weights live in the forms that the state points to, so a later run with the same forms
  // finds them and packs nothing.
  LargeVector<float>& packed = state.forms->rows;
  if (kind_ == kDepthwise) {
    state.forms->zeros.resize(in.row_stride + 64);
    weight_ = state.weight();
  } else if (packed.empty() && kind_ == kPoints) {
    // The function holds copies, not references, so it stays usable after this constructor
    // returns.
    const auto pack = [pack = state.kernels().pack, outputs = out.c, inputs = in.c](
                          const float* from, float* to) { pack(from, outputs, inputs, to); };
    state.forms->Fill(&ConvForms::rows, PackedSize(out.c, in.c), pack);
  } else if (packed.empty()) {
    state.forms->Make(packed, 6 * PackedSize(out.c, in.c * 3), [&](const float* from, float* to) {
      state.kernels().pack_columns(from, out.c, in.c, to);
    });
  }
}

// Only a pointer is kept, so `before` must outlive this object, and its output must have the shape
// of this layer's input.
bool ConvRows::TakeRowsOf(const RowMaker& before) {
  // Every piece reads all weights, which takes too long for fewer columns than the registers hold.
  int rows = before.RowStep();
  while (rows < out_.h && rows * out_.row_stride < kPointColumns) rows *= 2;
  // Rows double from the front layer's step, so a need of three rows from a step of 1 comes to 4.
  // If they don't fit with the front layer's scratch, nothing changes and the layers stay apart.
  if (kind_ != kPoints || FloatsOfRows(rows, in_) + before.RowScratch(rows) > kRowScratch)
    return false;
  before_ = &before;
  return true;
}

int ConvRows::RowStep() const {
  if (before_) return before_->RowStep();
  return kind_ == kColumns ? 4 : 1;  // rows that share a transform
}

double ConvRows::RowWork() const {
  const int times = kind_ == kDepthwise ? 2 : 1;  // products there take longer
  return times * state_.Work(in_, out_) / out_.h / out_.n + (before_ ? before_->RowWork() : 0);
}

int64_t ConvRows::RowScratch(int rows) const {
  // The front layer's rows lie first and its own scratch behind them. No kPointColumns of work
  // memory are added, since the product may overwrite those rows.
  if (before_) return FloatsOfRows(rows, in_) + before_->RowScratch(rows);
  if (kind_ == kColumns) return state_.kernels().column_scratch(state_.Job(in_, 0, 0, out_));
  return kind_ == kPoints ? int64_t{kPointColumns} * in_.c : 0;
}

void ConvRows::MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, float* scratch) const {
  ConvJob job = state_.Job(in_, picture, first, out);
  job.weights = kind_ == kDepthwise ? weight_ : state_.forms->rows.data();
  if (kind_ == kDepthwise) return state_.kernels().depthwise(job, state_.forms->zeros.data());
  if (kind_ == kColumns) return state_.kernels().columns(job, scratch);
  const float* from = in_.row(picture, 0, first);
  int64_t apart = in_.plane_stride;
  if (before_) {
    // A 1x1 layer at stride 1 without padding makes output row `first` from input row `first`, so
    // both layers take the same row numbers.
    const ZEMBuffFp32Proxy made = RowsInScratch(scratch, out.h, in_);
    before_->MakeRows(picture, first, made, scratch + FloatsOfRows(out.h, in_));
    from = made.data;
    apart = made.plane_stride;
  }
  // Rows follow each other, padding and all, so they are one long row.
  const PackedProduct packed = {state_, before_ != nullptr, &out};
  // Each channel is one matrix row of out.h * row_stride floats, a length that must be a multiple
  // of 8.
  ZEMgemm_avx(job.weights, from, out.data, out.c, out.h * out.row_stride, in_.c, in_.c, apart,
              out.plane_stride, scratch, &packed);
}

// Where the 1x1 layers around it are shared by channels too, in ConvInStrips.
bool ConvRows::DealsChannels() const {
  return kind_ == kDepthwise && out_.w < 8 && SharedByChannels(out_, state_.thread_num);
}

void ConvRows::MakeAll() const {
  if (!DealsChannels()) return MakeAllRows(*state_.rt, state_.thread_num, *this, out_);
  const int bands = BandsFor(state_.Work(in_, out_), state_.thread_num, kLeastLightWork);
  ForBands(*state_.rt, bands, [&](int band) {
    for (int picture = 0; picture < out_.n; ++picture) {
      ZEMBuffFp32Proxy rows = out_;
      rows.data = out_.plane(picture, 0);
      ConvJob job = state_.Job(in_, picture, 0, rows);
      job.weights = weight_;
      // A band keeps its own range of channels through all pictures, so threads write to different
      // planes.
      job.groups = PartOf({0, out_.c}, kChannelStep, band, bands);
      state_.kernels().depthwise(job, state_.forms->zeros.data());
    }
  });
}

void ConvInRows(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                const ConvAVXState& state) {
  if (!ConvRows::Fits(state, in.c, out)) return ConvInStrips(in, out, state);
  ConvRows(in, out, state).MakeAll();
}

}  // namespace zem
