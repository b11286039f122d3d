/*
 * Computes a deconvolution as several small dense convolutions, one for each output position
 * within a stride, and interleaves their results. Run splits the rows into bands and strips,
 * Prepare gives each part its thinned kernel and its window of the input, and MakeRows computes a
 * strip into scratch memory before it writes the output rows. Forms are kept between runs until
 * the weights' source or a stride changes. All parts must be prepared before the threads start,
 * since MakeRows only reads them.
 */
#include "layers/avx/conv_parts.h"

#include <algorithm>

#include "core/bands.h"
#include "core/strided_copy.h"

namespace zem {
namespace {

// Counts 0, n, 2n and so on below `count`: 5 by 2 gives 3, and zero or less gives 0.
int EveryNth(int count, int n) { return count > 0 ? (count - 1) / n + 1 : 0; }

// The part that makes outputs `at`, `at` + stride and so on, along one axis.
struct PartAxis {
  PartAxis(const SpreadAxis& axis, int at, int input_size, int output_size) {
    const int window = at + axis.cut;
    // Adding the stride keeps the remainder from being negative when the window lies past the
    // kernel. With kernel 4, stride 2 and cut 1, output 0 uses taps 0 and 2, and output 1 uses
    // taps 1 and 3.
    first_tap = ((axis.kernel - 1 - window) % axis.stride + axis.stride) % axis.stride;
    taps = EveryNth(axis.kernel - first_tap, axis.stride);
    outputs = EveryNth(output_size - at, axis.stride);
    step = axis.on_canvas ? axis.stride : 1;
    const int place = window + first_tap;
    // The division is exact, since first_tap makes the difference a multiple of the stride. In
    // that example output 0 starts at (1 - 3) / 2 = -1 and so needs a padding of 1.
    const int start = axis.on_canvas ? place : (place - (axis.kernel - 1)) / axis.stride;
    pad = std::max(-start, 0);
    skipped = std::max(start, 0);
    inputs = std::min(input_size - skipped, (outputs + taps - 2) * step + 1 - pad);
  }

  int first_tap, taps, outputs;
  int step;  // its stride and its dilation
  int pad, skipped, inputs;
};

// Row `to` takes its columns in turn from `parts` rows that lie `apart`.
void Interleave(const float* from, int64_t apart, int parts, int width, float* __restrict to) {
  if (parts == 2) {
    for (int64_t x = 0; x < width / 2; ++x) {
      to[2 * x] = from[x];
      to[2 * x + 1] = from[apart + x];
    }
    if (width % 2) to[width - 1] = from[width / 2];
    return;
  }
  // With 3 parts and width 7 the first gives columns 0, 3 and 6, the second 1 and 4, the third 2
  // and 5.
  for (int part = 0; part < parts; ++part) {
    const float* next = from + part * apart;
    for (int64_t x = part; x < width; x += parts) to[x] = *next++;
  }
}

}  // namespace

void ConvInParts::Prepare(Part& part, int y, int x, const ZEMBuffFp32Proxy& in,
                          const ConvAVXState& whole, int most) {
  const PartAxis down(rows_, y, in.h, out_.h), across(columns_, x, in.w, out_.w);
  // The rows of all parts are as long as the longest one's.
  const int64_t pitch = RoundUp(EveryNth(out_.w, columns_.stride), 8);
  part.size = {{out_.n, out_.c, down.outputs, across.outputs}, 8, 0, 0, pitch, nullptr};
  // Old strips go first, so a part without taps or outputs is left with none and MakeRows fills
  // its rows with the bias.
  part.strips.reset();
  if (down.taps == 0 || across.taps == 0 || down.outputs == 0 || across.outputs == 0) return;

  ConvAVXState state = whole;
  static_cast<ConvGeometry&>(state) = {down.taps,  across.taps, down.step,   across.step, down.pad,
                                       across.pad, down.step,   across.step, whole.group};
  state.forms = &part.forms;
  if (part.first_row != down.first_tap || part.first_column != across.first_tap) {
    const int64_t kernels = int64_t{out_.c} * (in.c / whole.group), h = down.taps, w = across.taps;
    const auto weights = std::allocate_shared<float[]>(LargeAllocator<float>(), kernels * h * w);
    // A 4x4 kernel at stride 2 with first taps 0 and 1 gives weights 1, 3, 9 and 11.
    StridedCopy({1, kernels, h, w, 1}, weights.get(), {0, h * w, w, 1, 1},
                whole.weight() + int64_t{down.first_tap} * columns_.kernel + across.first_tap,
                {0, int64_t{rows_.kernel} * columns_.kernel,
                 int64_t{rows_.stride} * columns_.kernel, columns_.stride, 1});
    ConvForms::Source source = source_;
    source.weight = {weights, weights.get()};
    part.first_row = -1;  // if it throws, there are no forms
    part.forms.MakeFrom(source);
    part.first_row = down.first_tap;
    part.first_column = across.first_tap;
  }
  ZEMBuffFp32Proxy from = in;
  from.data = in.row(0, 0, down.skipped) + across.skipped;
  from.h = down.inputs;
  from.w = across.inputs;
  part.strips.emplace(from, part.size, state, most);
}

void ConvInParts::MakeRows(int picture, int first, int count, float* scratch) const {
  const int64_t apart = FloatsOfRows(count, parts_[0].size);
  float* const behind = scratch + columns_.stride * apart;
  for (int y = 0; y < rows_.stride; ++y) {
    const Part* const beside = &parts_[y * columns_.stride];
    ZEMBuffFp32Proxy made = RowsInScratch(scratch, count, beside->size);
    // Set after the layout, so planes stay `count` rows apart. Parts further down never have more
    // rows: a height of 5 at stride 2 gives 3 and 2, so the first empty one ends the loop.
    made.h = std::min(count, beside->size.h - first);
    if (made.h <= 0) return;
    for (int x = 0; x < columns_.stride; ++x) {
      ZEMBuffFp32Proxy to = made;
      to.data += x * apart;
      to.w = beside[x].size.w;
      if (beside[x].strips) {
        beside[x].strips->MakeRows(picture, first, to, {0, to.c}, {0, to.c}, behind);
      } else {
        for (int c = 0; c < to.c; ++c) std::fill_n(to.plane(0, c), to.h * to.row_stride, bias_[c]);
      }
    }
    for (int c = 0; c < out_.c; ++c) {
      for (int64_t r = 0; r < made.h; ++r) {
        Interleave(made.row(0, c, r), apart, columns_.stride, out_.w,
                   out_.row(picture, c, (first + r) * rows_.stride + y));
      }
    }
  }
}

void ConvInParts::Run(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                      const ConvAVXState& whole, const SpreadAxis& rows,
                      const SpreadAxis& columns) {
  if (source_ != whole.forms->source || rows.stride != rows_.stride ||
      columns.stride != columns_.stride) {
    parts_.clear();
  }
  source_ = whole.forms->source;
  rows_ = rows;
  columns_ = columns;
  out_ = out;
  bias_ = whole.forms->bias.data();
  // Sized before Prepare takes the addresses of the parts' forms, which a later resize could move.
  parts_.resize(rows.stride * columns.stride);

  const int height = EveryNth(out.h, rows.stride);
  const int bands = BandsFor(whole.Work(in, out) / parts_.size(), whole.thread_num);
  const int most = EveryNth(height, bands);
  const int64_t fitting = 2 * kRowScratch / (out.c * out.row_stride);
  int strip = static_cast<int>(std::clamp<int64_t>(fitting, 1, most));
  int64_t packed = 0;
  for (int i = 0; i < std::ssize(parts_); ++i) {
    Prepare(parts_[i], i / columns.stride, i % columns.stride, in, whole, strip);
    if (!parts_[i].strips) continue;
    strip = parts_[i].strips->rows();
    packed = std::max(packed, parts_[i].strips->scratch());
  }
  const int strips = EveryNth(most, strip);
  const ScratchPieces scratch = whole.rt->GetSharedWorkSpace(
      bands, columns.stride * FloatsOfRows(strip, parts_[0].size) + packed);
  ForPieces(*whole.rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    // Pieces go through a band's strips picture by picture: with 3 strips, piece 4 is strip 1 of
    // picture 1. Bands can differ in height, so a shorter one may have no rows left for its last
    // strip.
    const Band own = PartOf({0, height}, 1, band, bands);
    const int first = own.first + piece % strips * strip;
    if (first < own.end)
      MakeRows(piece / strips, first, std::min(strip, own.end - first), scratch[worker]);
  });
}

}  // namespace zem
