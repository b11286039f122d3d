/*
 * Runs convolutions on images whose channels are stored in blocks of SIMD lanes. PadBias sets the
 * padded output count that sizes the packed weights, so it must precede NeedWeight, which packs
 * them on first use. The general path either slides kernels over strips of rows or turns square
 * tiles into points, multiplies them by transformed weights and turns the products back. 1x1 and
 * depthwise convolutions have paths of their own. Strips are cut so that their data stays in the
 * cache, and workers write to separate scratch pieces while sharing the packed weights and the
 * padded bias.
 */
#include "layers/blocked/conv_accelerator.h"

#include <algorithm>
#include <cstring>

namespace zem {
namespace {

// Of the input of a strip of rows, which every pair of output blocks reads again.
constexpr int64_t kStripFloats = 32 * 1024;

// True for a Rows type that declares a nested ConvBorder. Without one, OpenWindow copies the input
// with zeros at its sides whenever pad_x is not 0, and the body of ConvBorder is compiled away.
template <class Rows>
concept HasBorderKernels = requires {
  typename Rows::ConvBorder;
};

// A row of pixels in runs of even widths: 15 are 8 + 7, since 14 + 1 leave the last kernel too few
// sums to work on side by side.
struct EvenRuns {
  // `pixels` must be at least 1, or the division by `runs` fails; callers with a possibly empty
  // range pass max(size, 1). `runs` has to stay the first member, since members are initialised in
  // the order of their declaration and the other two are computed from it.
  EvenRuns(int64_t pixels, int most)
      : runs(PartsOf(pixels, most)), width(pixels / runs), wider(pixels % runs) {}

  // Moves args.in and args.out past the pixels it has done, so the caller must set both again
  // before the next row or group of blocks.
  template <class KernelFor>
  void Run(ProductArgs& args, int lanes, KernelFor kernel_for) const {
    // The wider runs come first. For 15 pixels and a `most` of 14 there are two runs with width 7
    // and wider 1: one run of 8, then one of 7.
    for (const auto& [count, pixels] : {std::pair{wider, width + 1}, {runs - wider, width}}) {
      // When the width divides evenly, `wider` is 0 and there is nothing to ask a kernel for.
      if (count == 0) continue;
      args.tiles = count;
      kernel_for(pixels)(&args);
      args.in += count * pixels * args.pixel_step;
      args.out += count * pixels * lanes;
    }
  }

  int64_t runs;
  int width;
  // How many of the runs take one pixel more than `width`.
  int64_t wider;
};

// `blocks` output blocks of a 1x1 convolution, for pixels that follow each other.
template <class Rows>
void PointwiseConv(const ProductArgs& first, int blocks, int64_t pixels) {
  using Row = typename Rows::Pointwise;
  // The last round may have fewer blocks than kBlocks. The widest run a kernel can take depends on
  // that count, so the row is divided anew for each group of blocks.
  for (int block = 0; block < blocks; block += Row::kBlocks) {
    const int count = std::min(Row::kBlocks, blocks - block);
    // A fresh copy for each group of blocks, because Run moves `in` forward and the next group
    // reads the same pixels from the start.
    ProductArgs args = first;
    args.pixel_step = Rows::kLanes;
    args.out += block * args.out_block;
    args.weights += block * args.weight_out_block;
    // The tile filter passes no bias here, as it adds it when the products are turned back into
    // pixels. A null pointer has to stay null.
    if (args.bias) args.bias += block * Rows::kLanes;
    EvenRuns(pixels, Row::kWidth[count]).Run(args, Rows::kLanes, [&](int width) {
      return KernelOf<Row>(count, width);
    });
  }
}

// The pixels that `rows` of a strided 1x1 convolution read, of some blocks.
template <int L>
void GatherStrided(const BlockedImage<L>& in, Band blocks, const ConvGeometry& g, Band rows,
                   int width, float* to) {
  // Writes block by block, and within a block row by row without gaps, so the distance between two
  // gathered blocks is rows * width * L floats. The caller sets in_block to match.
  for (int block = blocks.first; block < blocks.end; ++block) {
    for (int64_t y = rows.first; y < rows.end; ++y) {
      for (int64_t x = 0; x < width; ++x, to += L) {
        std::memcpy(to, in.at(0, block, y * g.stride_h, x * g.stride_w), L * sizeof(float));
      }
    }
  }
}

// work(picture, rows, band) for every band in strips of at most `most` rows.
template <int L, class Work>
void ForStrips(ZEMRTResource& rt, int bands, const BlockedImage<L>& out, int most,
               const Work& work) {
  // Each band keeps its rows for all pictures and passes its own index on, by which `work` finds
  // scratch that no other band uses.
  ForRows(rt, bands, out.h, [&](Band rows, int band) {
    const int strips = PartsOf(rows.size(), most);
    for (int b = 0; b < out.n; ++b) {
      for (int i = 0; i < strips; ++i) work(b, PartOf(rows, 1, i, strips), band);
    }
  });
}

}  // namespace

// Packs once and returns at once when the packed form exists. It reads padded_outputs_, so PadBias
// must have run. Callers invoke it before they start the bands, which then only read the result.
template <int kLanes>
void BlockedConvAccelerator<kLanes>::NeedWeight() {
  if (!forms_.rows.empty()) return;
  const int64_t floats = padded_outputs_ * conv_param_->group_inputs() * conv_param_->taps();
  forms_.Fill(&ConvForms::rows, RoundUp(floats, 16),
              [this](const float* weight, float* packed) { PackWeight(weight, packed); });
}

// Turns weights ordered by output, input and tap into blocks ordered by output block, input block,
// tap, input lane and output lane. A kernel thus reads one vector of output lanes for each input
// value, in sequence.
template <int kLanes>
void BlockedConvAccelerator<kLanes>::PackWeight(const float* weight, float* packed) const {
  const BlockedConvParam& p = *conv_param_;
  const int inputs = p.group_inputs(), outputs = p.group_outputs();
  const int64_t out_block = p.taps() * inputs * kLanes;
  for (int g = 0; g < p.group; ++g) {
    for (int o = 0; o < outputs; ++o) {
      // Every group starts at a new output block, even if the last block of the group before it is
      // only partly used. ConvStrip finds its weights by the same rule.
      float* block = packed + (g * BlocksOf(outputs) + o / kLanes) * out_block;
      for (int i = 0; i < inputs; ++i) {
        // The last input block is packed without padding. With 8 lanes and 12 inputs, input 10 has
        // first = 8 and rows = 4, so its taps lie 4 * 8 = 32 floats apart instead of 64.
        const int first = i / kLanes * kLanes, rows = std::min(kLanes, inputs - first);
        float* cell = block + (first * p.taps() + i - first) * kLanes + o % kLanes;
        for (int64_t tap = 0; tap < p.taps(); ++tap) cell[tap * rows * kLanes] = *weight++;
      }
    }
  }
}

// Lets each group's bias start at a block boundary. With 8 lanes and 2 groups of 12 outputs, a
// group takes 16 places and the second starts at 16. Without a bias the zeros remain, so kernels
// can add it unconditionally.
template <int kLanes>
void BlockedConvAccelerator<kLanes>::PadBias(int groups) {
  const int outputs = conv_param_->output_channel / groups;
  const int64_t padded = BlocksOf(outputs) * kLanes;
  padded_outputs_ = groups * padded;
  padded_bias_.AssignZeros(padded_outputs_);
  for (int g = 0; conv_param_->has_bias && g < groups; ++g) {
    std::copy_n(conv_param_->bias.get() + g * outputs, outputs, padded_bias_.data() + g * padded);
  }
}

// ---- any shape

// Packing a frame of 3 channels takes as long as its first convolution.
template <class Rows>
bool GeneralAccelerator<Rows>::ReadsPlanes(const BlockedConvParam& param) const {
  return param.group == 1 && param.input_channel <= std::min(4, L - 1);
}

// Prefers the tile filter when TilesFor finds one that pays. That path reads blocks only, which
// fits with planes: ReadsPlanes accepts at most 4 channels, while TilesFor refuses fewer than 8.
template <class Rows>
void GeneralAccelerator<Rows>::Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& to) {
  const Image out = ImageOf<L>(to);
  const Tiles* filter = this->TilesFor(out, Rows::kLeastTiles);
  if (filter) {
    // RunFewTiles makes the transformed weights as it goes and drops them; RunTiles makes them
    // once and keeps them for later calls.
    const auto run = MakesWeights(*filter, out) ? &GeneralAccelerator::RunFewTiles
                                                : &GeneralAccelerator::RunTiles;
    return (this->*run)(rt, threads, *filter, ImageOf<L>(in), out);
  }
  this->NeedWeight();
  RunStrips(rt, threads, in, out);
}

// One group's input for a strip of output rows, with the left and right border. The upper and the
// lower one cost nothing: kernel rows that lie there are left out.
template <class Rows>
struct GeneralAccelerator<Rows>::Window {
  // Points either into the input itself or into the caller's scratch, and owns neither. A window
  // in scratch holds until the same band opens the next one.
  const float* data;
  int64_t first_row = 0;  // of the input, which `data` shows
  // How far these lie apart. Planes have no blocks.
  int64_t pixel, row, block = 0, lane;
  int bare_width = 0;  // not 0: the input where it lies, whose border is left to the border kernels
};

// Gives ConvStrip one view of three cases: planes, blocks read where they lie, and a copy in
// scratch. The copy is made when zeros are needed at the sides or when the group's first channel
// is not the first of a block.
template <class Rows>
auto GeneralAccelerator<Rows>::OpenWindow(ZEMBuff& from, int picture, int group, Band rows,
                                          float* scratch) const -> Window {
  const BlockedConvParam& p = *this->conv_param_;
  const int inputs = p.group_inputs();
  // Clamps to the input, so rows of the upper and lower border are not copied. For output rows 0
  // to 3 with a 3x3 kernel, pad 1 and 10 input rows, first is 0 and the end is 5: the height is 5.
  const auto inside = [&](int64_t y) { return std::clamp<int64_t>(y - p.pad_y, 0, from.h()); };
  const int64_t first = inside(int64_t{rows.first} * p.stride_h);
  const int64_t height =
      inside(int64_t{rows.end - 1} * p.stride_h + (p.kernel_h - 1ll) * p.dilate_y + 1) - first;
  const int64_t width = from.w() + int64_t{2} * p.pad_x;

  // `count` planes or blocks, whose rows come from source(plane, y).
  const auto copy = [&](int64_t count, int pixel, auto source) {
    // Fills scratch without gaps, each row as pad, pixels, pad. The strides returned with the copy
    // rely on just this order, and RunStrips sizes the scratch for it.
    float* to = scratch;
    for (int64_t i = 0; i < count; ++i) {
      for (int64_t y = first; y < first + height; ++y) {
        to = std::fill_n(to, int64_t{p.pad_x} * pixel, 0.0f);
        source(i, y, to);
        to = std::fill_n(to + int64_t{from.w()} * pixel, int64_t{p.pad_x} * pixel, 0.0f);
      }
    }
  };
  // Planes are read from channel 0 whatever the group, which holds because ReadsPlanes allows them
  // for a single group only.
  if (from.data_type() == ZEM_FP32) {
    const ZEMBuffFp32Proxy in = Fp32View(from);
    // Without side borders the planes are used in place. first_row stays 0, as `data` then shows
    // the picture from its top.
    if (p.pad_x == 0) {
      return {
          .data = in.plane(picture, 0), .pixel = 1, .row = in.row_stride, .lane = in.plane_stride};
    }
    copy(inputs, 1,
         [&](int ch, int y, float* to) { std::copy_n(in.row(picture, ch, y), in.w, to); });
    return {.data = scratch, .first_row = first, .pixel = 1, .row = width, .lane = height * width};
  }
  const Image in = ImageOf<L>(from);
  const int channel = group * inputs;
  // Border kernels load a weight for every product: in short rows the copy costs less.
  const bool bare = HasBorderKernels<Rows> && in.w >= 32 * p.pad_x;
  // In place only if the group starts at a block boundary; otherwise its channels would be spread
  // over lanes the packed weights do not expect. `bare` needs 32 input pixels per pixel of
  // padding, so pad 3 asks for a width of 96.
  if ((p.pad_x == 0 || bare) && channel % L == 0) {
    return {.data = in.at(picture, channel / L),
            .pixel = L,
            .row = in.row_stride(),
            .block = in.block_stride(),
            .lane = 1,
            .bare_width = bare ? in.w : 0};
  }
  // Shifts the group's channels so that its first one lands in lane 0 of the copy.
  copy(this->BlocksOf(inputs), L, [&](int block, int y, float* to) {
    // Whole blocks move faster, and what follows the group's last channel is never read.
    const int count = channel % L == 0 ? L : std::min(L, inputs - block * L);
    BlockedKernels<L>::Get().move(in.at(picture, 0, y), in.block_stride(), channel + block * L, to,
                                  0, 0, count, in.w);
  });
  return {.data = scratch,
          .first_row = first,
          .pixel = L,
          .row = width * L,
          .block = height * width * L,
          .lane = 1};
}

// Some pixels of the row whose first input and output `args` point at, one by one.
template <class Rows>
void GeneralAccelerator<Rows>::ConvBorder(ProductArgs args, int blocks, int in_width,
                                          Band columns) const {
  // Each pixel gets a kernel narrowed to the taps that hit the input. The zeros beyond it would
  // add nothing to the sum, so leaving them out gives the same result as a padded copy.
  if constexpr (HasBorderKernels<Rows>) {
    const BlockedConvParam& p = *this->conv_param_;
    const float* const in = args.in;
    const int64_t first_tap = args.first_tap;
    args.tiles = 1;
    // Although fewer taps are used, the step from one kernel row to the next in the weights
    // remains the full width.
    args.weight_row = p.kernel_w;
    args.out += int64_t{columns.first} * L;
    for (int64_t x = columns.first; x < columns.end; ++x, args.out += L) {
      // With pad 1, stride 1 and a kernel of 3, pixel 0 has left = -1 and taps 1 to 2. The input
      // offset is -L + L = 0, and the weights start one tap later.
      const int64_t left = x * p.stride_w - p.pad_x;
      const Band taps = TapsInside(left, p.kernel_w, p.dilate_x, in_width);
      args.kernel_w = taps.size();
      // With no tap inside, the pointer stays at the start of the row rather than being moved
      // outside the input. The kernel still runs, since the output pixel has to be written.
      args.in = in + (taps.size() > 0 ? left * L + taps.first * args.column_step : 0);
      args.first_tap = first_tap + taps.first;
      KernelOf<typename Rows::ConvBorder>(blocks, 1)(&args);
    }
  }
}

// Computes the output blocks of one group for `rows`, a few blocks at a time, and within them row
// by row. `out` points at the first of these rows, not at the top of the picture.
template <class Rows>
void GeneralAccelerator<Rows>::ConvStrip(const Window& window, int in_height, int group, Band rows,
                                         int width, float* out, int64_t out_block) const {
  const BlockedConvParam& p = *this->conv_param_;
  const int blocks = this->BlocksOf(p.group_outputs());
  ProductArgs args = {};
  args.channels = p.group_inputs();
  args.in_block = window.block;
  args.out_block = out_block;
  args.weight_out_block = p.taps() * args.channels * L;
  args.kernel_w = p.kernel_w;
  args.pixel_step = p.stride_w * window.pixel;
  args.column_step = p.dilate_x * window.pixel;
  // A kernel of one row takes no step between rows.
  args.row_step = p.kernel_h > 1 ? p.dilate_y * window.row : 0;
  args.weight_in_block = p.taps() * L * L;
  args.lane_step = window.lane;
  args.relu = this->ReluInKernels();
  // A copied window has its side borders as zeros, so there every column counts as inside. A bare
  // one leaves the outer columns to ConvBorder.
  const Band inside =
      window.bare_width ? ColumnsInside(p, window.bare_width, width) : Band{0, width};
  for (int block = 0; block < blocks; block += Rows::Conv::kBlocks) {
    const int count = std::min(Rows::Conv::kBlocks, blocks - block);
    const int64_t packed = int64_t{group} * blocks + block;
    // At least 1, because no column may be inside. The loop below then skips these runs, but the
    // constructor still divides.
    const EvenRuns runs(std::max(inside.size(), 1), Rows::Conv::kWidth[count]);
    args.bias = this->padded_bias_.data() + packed * L;
    args.weights = this->packed_weight() + packed * args.weight_out_block;
    for (int64_t y = rows.first; y < rows.end; ++y) {
      const int64_t top = y * p.stride_h - p.pad_y;
      const Band taps = TapsInside(top, p.kernel_h, p.dilate_y, in_height);
      // Counted from the window's first row. For output row 32 of a strip that starts there, with
      // pad 1 and stride 1, top is 31; a copy has first_row 31 as well, so the row is 0.
      const int64_t row = top + int64_t{taps.first} * p.dilate_y - window.first_row;
      args.rows = taps.size();
      // If no kernel row meets the input, `row` may lie outside the window, so it must not be used
      // for an address.
      args.in = window.data + (taps.size() > 0 ? row * window.row : 0);
      args.out = out + block * out_block + (y - rows.first) * width * L;
      args.first_tap = int64_t{taps.first} * p.kernel_w;
      // The border calls take a copy of args while `in` and `out` still point at the start of the
      // row. Moving both to the first inside column therefore has to come after them.
      if (inside.size() < width) {
        ConvBorder(args, count, window.bare_width, {0, inside.first});
        ConvBorder(args, count, window.bare_width, {inside.end, width});
        if (inside.size() == 0) continue;
        args.in += (int64_t{inside.first} * p.stride_w - p.pad_x) * L;
        args.out += int64_t{inside.first} * L;
      }
      runs.Run(args, L,
               [&](int pixels) { return Rows::ConvKernel(count, pixels, args.pixel_step); });
    }
  }
}

// Walks strips small enough that the input and output of one group stay cached while all pairs of
// output blocks pass over them.
template <class Rows>
void GeneralAccelerator<Rows>::RunStrips(ZEMRTResource& rt, int threads, ZEMBuff& in,
                                         const Image& out) const {
  const BlockedConvParam& p = *this->conv_param_;
  const int outputs = p.group_outputs();
  const int64_t depth =
      in.data_type() == ZEM_FP32 ? p.input_channel : this->BlocksOf(p.group_inputs()) * L;
  const int64_t in_row = (in.w() + int64_t{2} * p.pad_x) * depth;
  const int64_t out_row = this->BlocksOf(outputs) * out.row_stride();
  // With 64 channels, width 112 and pad 1, an input row has 114 * 64 = 7296 floats, so at stride 1
  // the input allows 32768 / 7296 = 4 rows. Very wide images would give 0, hence the lower limit
  // of 1.
  const int most = std::clamp<int64_t>(
      std::min(kStripFloats / in_row / p.stride_h, kStripFloats / out_row), 1, out.h);
  // Input rows that `most` output rows can touch: for 4 rows, stride 1 and a 3x3 kernel, 3 + 2 + 1
  // = 6. A window is never higher than the input, which caps the scratch.
  const int64_t reach = (most - 1ll) * p.stride_h + (p.kernel_h - 1ll) * p.dilate_y + 1;
  const int64_t window_size = RoundUp(std::min<int64_t>(reach, in.h()) * in_row, 16);
  // If a group's outputs do not fill whole blocks, the next group starts in the middle of a block,
  // where kernels cannot write. Each group then goes to scratch behind the window and is moved
  // into its lanes.
  const bool regrouped = p.group > 1 && outputs % L != 0;

  const int bands = this->BandsOf(out, threads);
  const ScratchPieces scratch =
      rt.GetSharedWorkSpace(bands, window_size + (regrouped ? most * out_row : 0));
  ForStrips(rt, bands, out, most, [&](int b, Band rows, int band) {
    for (int g = 0; g < p.group; ++g) {
      const Window window = OpenWindow(in, b, g, rows, scratch[band]);
      if (!regrouped) {
        // The division is exact: either the outputs are a multiple of L or there is one group and
        // g is 0.
        ConvStrip(window, in.h(), g, rows, out.w, out.at(b, g * outputs / L, rows.first),
                  out.block_stride());
        continue;
      }
      float* own = scratch[band] + window_size;
      const int64_t pixels = int64_t{rows.size()} * out.w;
      ConvStrip(window, in.h(), g, rows, out.w, own, pixels * L);
      BlockedKernels<L>::Get().move(own, pixels * L, 0, out.at(b, 0, rows.first),
                                    out.block_stride(), g * outputs, outputs, pixels);
    }
    // Comes after the last group, since groups may share a block of output, and while the strip is
    // still cached.
    this->RunActivation(out.Picture(b), rows);
  });
}

// ---- the tile filter

template <int kLanes>
auto BlockedConvAccelerator<kLanes>::TilesFor(const Image& out, int least_tiles) const
    -> const Tiles* {
  const BlockedConvParam& p = *this->conv_param_;
  const int kernel = p.kernel_w;
  // The tile filter handles one group and a dense square kernel of 3 or 5 at stride 1. A null
  // result sends Run to the strips.
  if (p.group != 1 || p.kernel_h != kernel || (kernel != 3 && kernel != 5) || p.stride_w != 1 ||
      p.stride_h != 1 || p.dilate_x != 1 || p.dilate_y != 1 || p.input_channel < 8) {
    return nullptr;
  }
  const BlockedKernels<kLanes>& kernels = BlockedKernels<kLanes>::Get();
  const Tiles& filter = kernel == 3 ? kernels.tiles3x3 : kernels.tiles5x5;
  // Tiles at the right and lower edge count in full even if the output covers only a part of them.
  const int64_t tiles = PartsOf(out.h, TileStrip::kSide) * PartsOf(out.w, TileStrip::kSide);
  const bool faster = tiles >= least_tiles && TilesBeatDirect(filter.side, kernel, out.h, out.w);
  return faster ? &filter : nullptr;
}

// Returns the transformed weights, made on the first call and kept in forms_. They are ordered by
// point, output block, input and output lane, the order in which RunTiles steps through them.
template <int kLanes>
const float* BlockedConvAccelerator<kLanes>::TileWeights(const Tiles& filter) {
  // One slot for each even side: 4, 6 and 8 give 0, 1 and 2. Filters of different sides thus keep
  // separate weights.
  LargeVector<float>& packed = forms_.tiles[filter.side / 2 - 2];
  if (!packed.empty()) return packed.data();
  const BlockedConvParam& p = *conv_param_;
  const int64_t out_block = int64_t{p.input_channel} * kLanes;
  const int64_t point_stride = BlocksOf(p.output_channel) * out_block;
  const int64_t products = p.input_channel * p.taps();
  const int64_t floats = filter.side * filter.side * point_stride;
  forms_.Make(packed, RoundUp(floats, 16), [&](const float* weight, float* to) {
    // The last block may have fewer outputs than lanes, and the source has no weights beyond them
    // to read.
    for (int o = 0; o < p.output_channel; o += kLanes) {
      filter.weights(weight + o * products, products, std::min(kLanes, p.output_channel - o),
                     p.input_channel, to + o / kLanes * out_block, point_stride);
    }
  });
  return packed.data();
}

// Transforms a strip of tiles, multiplies each point as a 1x1 convolution whose pixels are the
// tiles, and transforms the products back.
template <class Rows>
void GeneralAccelerator<Rows>::RunTiles(ZEMRTResource& rt, int threads, const Tiles& filter,
                                        const Image& in, const Image& out) {
  // Fetched before the pieces start, so that the workers only read them.
  const float* weights = this->TileWeights(filter);
  const BlockedConvParam& p = *this->conv_param_;
  const int points = filter.side * filter.side;
  const int across = PartsOf(out.w, TileStrip::kSide);
  const int tiles = PartsOf(out.h, TileStrip::kSide) * across;
  const int bands = this->BandsOf(out, threads);

  // Every strip reads all the weights once; more tiles than these leave the second cache.
  constexpr int kRun = Rows::Pointwise::kWidth[Rows::Pointwise::kBlocks], kMost = 4 * kRun;
  // An odd number of cache lines, so that the points of a tile fall into different sets.
  const int64_t slot = RoundUp(int64_t{std::max(in.blocks(), out.blocks())} * kMost * L, 32) + 16;
  // One slot more than there are points: inputs fill slots 1 to `points`, products slots 0 to
  // points - 1.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, (points + 1) * slot);
  const int strips = PartsOf(PartsOf(tiles, bands), kMost);
  ForPieces(rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    // Strips are cut at multiples of kRun tiles to give the kernels full widths. A band with few
    // tiles can therefore get empty strips, which are skipped.
    const Band own = PartOf(PartOf({0, tiles}, 1, band, bands), kRun, piece % strips, strips);
    if (own.size() == 0) return;
    // Scratch goes by worker and not by band, because that is the index of whoever runs the piece.
    TileStrip strip = {own, across, p.pad_y, p.pad_x, scratch[worker] + slot, slot};
    filter.into(in.Picture(piece / strips), strip);

    // A point's products take the place of the point before it, which the cache still has.
    ProductArgs args = {};
    args.channels = in.c;
    args.in_block = args.out_block = own.size() * L;
    args.weight_out_block = int64_t{in.c} * L;
    // Points must go in ascending order. The products of point 5 land in slot 5, which held the
    // input of point 4; going backwards would overwrite input that is still to be read.
    for (int point = 0; point < points; ++point) {
      args.in = strip.points + point * slot;
      args.out = strip.points + (point - 1) * slot;
      args.weights = weights + point * args.weight_out_block * out.blocks();
      PointwiseConv<Rows>(args, out.blocks(), own.size());
    }
    // The products lie one slot before the inputs, so the way back has to start there.
    strip.points -= slot;
    filter.out_of(strip, this->padded_bias_.data(), p.activation(), out.Picture(piece / strips));
  });
}

// Weighs the size of the transformed weights against the number of tiles and pictures that would
// use them. The leading 1.0 makes the product a double, so large layers cannot overflow an int.
template <class Rows>
bool GeneralAccelerator<Rows>::MakesWeights(const Tiles& filter, const Image& out) const {
  const int64_t tiles = PartsOf(out.h, TileStrip::kSide) * PartsOf(out.w, TileStrip::kSide);
  const double floats = 1.0 * filter.side * filter.side * this->conv_param_->input_channel * out.c;
  constexpr int kMostKept = 1 << 20;  // more would rarely be faster, and on four threads slower
  return MakesTileWeights(out.n, tiles, floats, kMostKept);
}

// A band takes blocks of the output. Their weights are made for some inputs at a time, so that they
// are used while the cache has them.
template <class Rows>
void GeneralAccelerator<Rows>::RunFewTiles(ZEMRTResource& rt, int threads, const Tiles& filter,
                                           const Image& in, const Image& out) {
  constexpr int kBlocks = Rows::Pointwise::kBlocks;
  // Works on picture 0 alone. Each band transforms the whole input for itself, then makes weights
  // and sums for its own output blocks, so bands need nothing from each other.
  const BlockedConvParam& p = *this->conv_param_;
  const int points = filter.side * filter.side;
  const int across = PartsOf(out.w, TileStrip::kSide);
  const int tiles = PartsOf(out.h, TileStrip::kSide) * across;
  const int bands = this->BandsOf(out, threads);
  constexpr int kCached = 160 * 1024;  // floats of made weights
  // Whole blocks of inputs, at least one. With 64 points, 2 blocks and 16 lanes, a block of inputs
  // takes 64 * 2 * 256 = 32768 floats of weights, so 163840 allow 5 blocks, or 80 inputs.
  const int inputs = std::clamp(kCached / (points * kBlocks * L * L), 1, in.blocks()) * L;
  const int64_t products = in.c * p.taps();
  const float* const kernels = this->forms().Weight().get();

  // An odd number of cache lines, so that the points of a tile fall into different sets.
  const auto slot = [](int64_t floats) { return RoundUp(floats, 32) + 16; };
  const int64_t from = slot(int64_t{inputs} * tiles), made = slot(int64_t{kBlocks} * L * inputs);
  // Sized for the band with the most output blocks, so that all pieces of scratch are alike.
  const int64_t to = slot(PartsOf(PartsOf(out.blocks(), kBlocks), bands) * kBlocks * tiles * L);
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, points * (from + to + made));
  ForBands(rt, bands, [&](int band) {
    const Band own = PartOf({0, out.blocks()}, kBlocks, band, bands);
    if (own.size() == 0) return;
    // Each piece holds three areas in this order: the points of the inputs, the sums, and the made
    // weights.
    const TileStrip source = {{0, tiles}, across, p.pad_y, p.pad_x, scratch[band], from};
    TileStrip sums = source;
    sums.points += points * from;
    sums.point_stride = to;
    float* const weights = sums.points + points * to;
    ProductArgs args = {};
    args.in_block = args.out_block = int64_t{tiles} * L;
    args.weight_out_block = int64_t{inputs} * L;
    for (int input = 0; input < in.c; input += inputs) {
      args.channels = std::min(inputs, in.c - input);
      // The first inputs overwrite what scratch held before; later ones add to the sums.
      args.more = input > 0;
      filter.into({1, int(args.channels), in.h, in.w, in.at(0, input / L)}, source);
      for (int block = own.first; block < own.end; block += kBlocks) {
        const int count = std::min(kBlocks, own.end - block);
        for (int i = 0; i < count; ++i) {
          const int first = (block + i) * L;
          // Skips to the kernels of output `first` and, within them, to input `input`. The stride
          // `products` then leads to the next output, whatever part of the inputs is being made.
          filter.weights(kernels + first * products + input * p.taps(), products,
                         std::min(L, out.c - first), args.channels,
                         weights + i * args.weight_out_block, made);
        }
        for (int point = 0; point < points; ++point) {
          args.in = source.points + point * from;
          args.out = sums.points + point * to + (block - own.first) * args.out_block;
          args.weights = weights + point * made;
          PointwiseConv<Rows>(args, count, tiles);
        }
      }
    }
    Activation activation = p.activation();
    // The sums start at the band's first block, so the slopes, like the bias, have to start at its
    // first channel.
    if (activation.type == Activation::kPRelu) activation.slopes += own.first * L;
    // Leaves out the unused lanes of the last output block.
    const int channels = std::min(own.end * L, out.c) - own.first * L;
    filter.out_of(sums, this->padded_bias_.data() + own.first * L, activation,
                  {1, channels, out.h, out.w, out.at(0, own.first)});
  });
}

// ---- 1x1

template <class Rows>
void PointwiseAccelerator<Rows>::Run(ZEMRTResource& rt, int threads, ZEMBuff& from, ZEMBuff& to) {
  // Planes have no lanes to read in place, so the general path takes them.
  if (from.data_type() == ZEM_FP32) return GeneralAccelerator<Rows>::Run(rt, threads, from, to);
  this->NeedWeight();
  constexpr int L = Rows::kLanes;
  const BlockedConvParam& p = *this->conv_param_;
  const BlockedImage<L> in = ImageOf<L>(from), out = ImageOf<L>(to);
  const int in_blocks = in.blocks() / p.group, out_blocks = out.blocks() / p.group;
  const bool strided = p.stride_w > 1 || p.stride_h > 1;
  // Floats in a row of the input or output of a group, whichever is larger. It limits the strip
  // and is also enough for the gathered pixels.
  const int64_t widest = std::max(in_blocks, out_blocks) * out.row_stride();
  const int most = std::clamp<int64_t>(kStripFloats / widest, 1, out.h);
  // The input of these pixels stays in the first cache for all output blocks.
  constexpr int kRun = Rows::Pointwise::kMostPixels;
  // About 6144 floats of input: with 64 input channels and a kRun of 12, 96 pixels. With 512
  // channels that would be 12, and the lower limit makes it 24.
  const int64_t piece =
      std::max<int64_t>(6 * 1024 / (int64_t{in_blocks} * L) / kRun, 24 / kRun) * kRun;

  const int bands = this->BandsOf(out, threads);
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, strided ? most * widest : 0);
  ForStrips(rt, bands, out, most, [&](int b, Band rows, int band) {
    const int64_t pixels = int64_t{rows.size()} * out.w;
    ProductArgs args = {};
    args.channels = p.group_inputs();
    // Gathered blocks lie as close as their pixels allow, while blocks read in place keep the
    // stride of the image.
    args.in_block = strided ? pixels * L : in.block_stride();
    args.out_block = out.block_stride();
    args.weight_out_block = args.channels * L;
    args.relu = this->ReluInKernels();
    for (int g = 0; g < p.group; ++g) {
      const float* source = strided ? scratch[band] : in.at(b, g * in_blocks, rows.first);
      if (strided) {
        GatherStrided(in.Picture(b), {g * in_blocks, (g + 1) * in_blocks}, p, rows, out.w,
                      scratch[band]);
      }
      args.weights = this->packed_weight() + g * out_blocks * args.weight_out_block;
      args.bias = this->padded_bias_.data() + g * out_blocks * L;
      for (int64_t first = 0; first < pixels;) {
        // A rest shorter than one and a half pieces is taken whole, to avoid a tiny last one. With
        // pieces of 96, 200 pixels become 96 and 104.
        const int64_t count = pixels - first < piece * 3 / 2 ? pixels - first : piece;
        args.in = source + first * L;
        // `first` runs on past the end of a row: a 1x1 kernel sees no neighbours, so the rows of a
        // strip serve as one long row. This relies on rows that follow each other without a gap.
        args.out = out.at(b, g * out_blocks, rows.first, first);
        PointwiseConv<Rows>(args, out_blocks, count);
        first += count;
      }
    }
    this->RunActivation(out.Picture(b), rows);
  });
}

// ---- depthwise

template <class Rows>
void DepthwiseAccelerator<Rows>::PackWeight(const float* weight, float* packed) const {
  const int64_t taps = this->conv_param_->taps();
  for (int ch = 0; ch < this->conv_param_->output_channel; ++ch) {
    // Ordered by block, tap and lane, as a channel has just one kernel. With 8 lanes and 9 taps,
    // channel 10 starts at 72 + 2 = 74 and its next tap is at 82.
    float* lane = packed + ch / L * taps * L + ch % L;
    for (int64_t tap = 0; tap < taps; ++tap) lane[tap * L] = *weight++;
  }
}

// Computes some blocks for a strip of rows. Patches of several rows come first where a plain 3x3
// kernel fits; the loop over rows then does what they left, with border pixels apart from inside
// runs.
template <class Rows>
void DepthwiseAccelerator<Rows>::DepthwiseConv(const Image& in, const Image& out, Band blocks,
                                               Band rows) const {
  const BlockedConvParam& p = *this->conv_param_;
  const auto [begin, end] = ColumnsInside(p, in.w, out.w);
  const float* weights = this->packed_weight() + blocks.first * p.taps() * L;
  DepthwiseArgs args = {};
  args.bias = this->padded_bias_.data() + blocks.first * L;
  args.in_row = in.row_stride();
  args.in_block = in.block_stride();
  args.out_block = out.block_stride();
  args.weight_block = p.taps() * L;
  args.kernel_w = p.kernel_w;
  args.dilate_y = p.dilate_y;
  args.weight_row = int64_t{p.kernel_w} * L;
  args.pixel_step = int64_t{p.stride_w} * L;
  args.column_step = int64_t{p.dilate_x} * L;
  args.relu = this->ReluInKernels();

  constexpr int kPatch = BlockedKernels<L>::kDepthwiseRows;
  const BlockedKernels<L>& kernels = BlockedKernels<L>::Get();
  const bool three =
      p.kernel_h == 3 && p.kernel_w == 3 && p.dilate_x == 1 && p.dilate_y == 1 && begin < end;
  const bool in_patches = three && p.stride_h == 1 && p.stride_w == 1;
  const bool halving = three && p.stride_w == 2;
  // The rows whose windows lie inside, if they fill a patch.
  const Band inner = {std::max(rows.first, p.pad_y),
                      int(std::min<int64_t>(rows.end, int64_t{in.h} + p.pad_y - 2))};
  const Band patched = in_patches && inner.size() >= kPatch ? inner : Band{0, 0};
  for (int b = 0; b < blocks.size(); ++b) {
    for (int next = patched.first; next < patched.end; next += kPatch) {
      // The last patch is moved up to end with the range. With patches of 4 and rows 1 to 10 they
      // start at 1, 5 and 7; rows 7 and 8 are simply computed again from the input.
      const int y = std::min(next, patched.end - kPatch);
      kernels.depthwise3x3(in.at(0, blocks.first + b, y - p.pad_y), in.row_stride(),
                           out.at(0, blocks.first + b, y, begin), out.row_stride(), end - begin,
                           weights + b * args.weight_block, args.bias + b * L, args.relu,
                           p.pad_x == 1);
    }
  }

  const DepthwiseKernel border = KernelOf<typename Rows::DepthwiseBorder>(blocks.size(), 1);
  const EvenRuns runs(std::max(end - begin, 1), Rows::DepthwiseRow::kWidth[blocks.size()]);
  for (int64_t y = rows.first; y < rows.end; ++y) {
    const bool in_patch = y >= patched.first && y < patched.end;
    // With pad 1 the patch kernel has done the outer columns too. For other paddings the row goes
    // on to the border loop and stops after it.
    if (in_patch && p.pad_x == 1) continue;
    const int64_t top = y * p.stride_h - p.pad_y;
    const Band down = TapsInside(top, p.kernel_h, p.dilate_y, in.h);
    args.tap_rows = down.size();
    // Points the shared args at output pixel x for the given taps. If no tap meets the input, it
    // uses the start of the image, so that no address outside it is formed.
    const auto aim = [&](int64_t x, Band across) {
      const bool any = down.size() > 0 && across.size() > 0;
      args.in = any ? in.at(0, blocks.first, top + int64_t{down.first} * p.dilate_y,
                            x * p.stride_w - p.pad_x + int64_t{across.first} * p.dilate_x)
                    : in.data;
      args.out = out.at(0, blocks.first, y, x);
      args.weights = weights + down.first * args.weight_row + across.first * L;
      args.tap_columns = across.size();
      return &args;
    };
    for (const Band columns : {Band{0, begin}, Band{end, out.w}}) {
      for (int64_t x = columns.first; x < columns.end; ++x) {
        border(aim(x, TapsInside(x * p.stride_w - p.pad_x, p.kernel_w, p.dilate_x, in.w)));
      }
    }
    if (in_patch) continue;
    // Needs all three kernel rows inside the input. Rows at the upper or lower border fall through
    // to the general row kernels, which take fewer.
    if (halving && down.size() == 3) {
      aim(begin, {0, 3});
      for (int b = 0; b < blocks.size(); ++b) {
        kernels.depthwise3x3_halving(args.in + b * args.in_block, args.in_row,
                                     args.out + b * args.out_block, end - begin,
                                     weights + b * args.weight_block, args.bias + b * L, args.relu);
      }
      continue;
    }
    // Steps through the runs by hand because these kernels take other arguments than EvenRuns::Run
    // fills in. If no column is inside, the loop does not start and the placeholder width of 1
    // goes unused.
    for (int x = begin, run = 0; x < end; ++run) {
      const int pixels = runs.width + (run < runs.wider);
      Rows::DepthwiseRowKernel(blocks.size(), pixels, args.pixel_step)(aim(x, {0, p.kernel_w}));
      x += pixels;
    }
  }
}

// Handles kBlocks blocks at a time and activates them right after their convolution, while they
// are cached.
template <class Rows>
void DepthwiseAccelerator<Rows>::Run(ZEMRTResource& rt, int threads, ZEMBuff& from, ZEMBuff& to) {
  this->NeedWeight();
  const Image in = ImageOf<L>(from), out = ImageOf<L>(to);
  // Both kinds of kernel get the same group of blocks, so it may not exceed what either can take.
  constexpr int kBlocks = std::min(Rows::DepthwiseRow::kBlocks, Rows::DepthwiseBorder::kBlocks);
  // With 8 lanes, width 112 and 2 blocks at a time, a row has 896 floats and a strip 16384 / 896 =
  // 18 rows. Wide images still get 16, which leaves room for patches.
  const int most = std::max<int64_t>(kStripFloats / kBlocks / out.row_stride(), 16);
  ForStrips(rt, this->BandsOf(out, threads), out, most, [&](int b, Band rows, int) {
    for (int block = 0; block < out.blocks(); block += kBlocks) {
      DepthwiseConv(in.Picture(b), out.Picture(b), {block, std::min(block + kBlocks, out.blocks())},
                    rows);
      const Image done = {1, std::min(kBlocks * L, out.c - block * L), out.h, out.w,
                          out.at(b, block)};
      Activation activation = this->LeftOver();
      // `done` starts at this block, so its channel 0 needs the slope of channel block * L.
      if (activation.type == Activation::kPRelu) activation.slopes += block * L;
      BlockedKernels<L>::Get().activate(done, done, rows, activation);
    }
  });
}

// The member templates are defined in this .cpp, so other translation units can link only to what
// is instantiated here. A new Rows type or number of lanes needs its own lines.
template class BlockedConvAccelerator<4>;

template class BlockedConvAccelerator<8>;
template class GeneralAccelerator<NC8xRows>;
template class PointwiseAccelerator<NC8xRows>;
template class DepthwiseAccelerator<NC8xRows>;

template class BlockedConvAccelerator<16>;
template class GeneralAccelerator<NC16xRows>;
template class PointwiseAccelerator<NC16xRows>;
template class DepthwiseAccelerator<NC16xRows>;

}  // namespace zem
