/*
 * Convolves 8-bit codes with int8 weights, for int8 planes and for uint8 pixels with a zero point.
 * Prepare comes first: it turns away layers it can't take, folds the zero point into the biases
 * and packs the weights by steps, a step being four input channels at one tap of the kernel. Run
 * deals the output rows into bands and strips, copies the input into a worker's scratch where
 * needed, and hands blocks to the chosen kernels. Depthwise int8 layers keep their weights
 * unpacked and go through Planes, whose rows LeaveRows can also leave for a later layer to ask
 * for.
 */
#include "zem/layers/quant/byte_convolution.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <numeric>
#include <span>
#include <utility>

#include "core/bands.h"
#include "layers/avx/conv_state.h"
#include "layers/avx/kernels/byte_conv.h"
#include "layers/quant/code_factor.h"
#include "layers/quant/code_rows.h"
#include "layers/quant/codes.h"
#include "layers/quant/convolution_steps.h"
#include "zem/config/instruction_sets.h"
#include "zem/config/zemdevinfo.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {
namespace {

constexpr int64_t kStripBytes = 128 * 1024;  // stays in the second cache beside the weights
constexpr int kRaised = 128;                 // what stands for 0 among int8 codes

// Prepare compares the answer with the kernels it packed for, because their lanes decide how
// weights, biases and scales are laid out.
const ByteConvKernels& BestKernels() {
  if (UseAvx512Vnni()) return ByteConvKernels::kAvx512Vnni;
  return UseAvxVnni() ? ByteConvKernels::kVnni : ByteConvKernels::kAvx2;
}

// DepthwiseRows has one kernel size and one stride for both axes and no dilation, so the layer has
// to agree with that. Prepare turns down other grouped layers.
bool IsDepthwise(const ConvGeometry& g, int inputs, int outputs) {
  return g.group == inputs && g.group == outputs && g.kernel_h == g.kernel_w &&
         (g.kernel_w == 3 || g.kernel_w == 5) && g.stride_h == g.stride_w && g.stride_w <= 2 &&
         g.dilate_y == 1 && g.dilate_x == 1;
}

// The weights of one output channel for one step; zeros beyond the channels.
struct Four {
  // Steps run through the fours of one tap before they go on to the next tap. With 3 fours, step 7
  // is tap 7 / 3 = 2 and four 7 % 3 = 1, which covers input channels 4 to 7.
  Four(const ByteConvolution::Source& source, int fours, int64_t output, int step) {
    const int64_t taps = source.layer.kernel_h() * int64_t{source.layer.kernel_w()};
    for (int i = 0; i < kByteStep && output < source.layer.output_channel(); ++i) {
      const int input = step % fours * kByteStep + i;
      if (input < source.inputs)
        w[i] = source.codes[(output * source.inputs + input) * taps + step / fours];
    }
  }

  // Whether bytes can take a pair's products out of 16 bits.
  bool CanSaturate() const {
    // A byte is at most 255, and 255 * 128 = 32640 still fits into 16 bits, while 255 * 129 =
    // 32895 doesn't. Weights of opposite signs can't add up, as the byte of either may be 0, so
    // each sign is summed by itself.
    const auto can = [](int a, int b) {
      return std::max(a, 0) + std::max(b, 0) > 128 || std::min(a, 0) + std::min(b, 0) < -128;
    };
    return can(w[0], w[1]) || can(w[2], w[3]);
  }
  // What saturation takes from the sum when all four bytes are x.
  int LostAt(int x) const {
    // Weights of 100 and 100 with x = 255 make 51000, which is cut to 32767, so 18233 is lost. The
    // result is what has to be added to make the sum whole again.
    const auto lost = [](int pair) { return pair - std::clamp<int>(pair, INT16_MIN, INT16_MAX); };
    return lost(x * (w[0] + w[1])) + lost(x * (w[2] + w[3]));
  }

  int8_t w[kByteStep] = {};
};

// The places of a kernel that lie inside the input, along one axis.
struct Inside {
  int first, end;
  bool operator==(const Inside&) const = default;
};

// work(first output, count, their Inside) for every run of outputs that have the same.
template <typename Work>
void ForEachAlike(Band outputs, int size, int kernel, int stride, int dilation, int pad,
                  const Work& work) {
  // reaching counts the taps that lie before a place. For 5 inputs, a kernel of 3, stride 1 and
  // pad 1, output 0 has taps 1 to 2 inside, outputs 1 to 3 have all three, and output 4 has taps 0
  // to 1, which makes three runs.
  const auto inside = [&](int64_t output) {
    const auto reaching = [&](int64_t place) {
      const int64_t ahead = place - (output * stride - pad);
      return static_cast<int>(std::clamp<int64_t>((ahead + dilation - 1) / dilation, 0, kernel));
    };
    return Inside{reaching(0), reaching(size)};
  };
  for (int first = outputs.first, end; first < outputs.end; first = end) {
    const Inside places = inside(first);
    for (end = first + 1; end < outputs.end && inside(end) == places;) ++end;
    work(first, end - first, places);
  }
}

// Of one output row, as BandsFor counts it: four times as many products as floats go through an
// instruction.
double WorkOfRow(double products, const ZEMBuffProxy& out, const CodeRows* before) {
  return (products + 16) / 32 * out.c * out.w + (before ? before->RowWork() : 0);
}

// Tables that only limit codes leave no work for later.
CodeLimits TakeLimits(const std::vector<CodeTable>*& tables) {
  // The caller's pointer is cleared when the limits do the whole job, so this has to run before
  // anyone asks whether tables are left to map.
  const CodeLimits* const limits =
      tables && tables->size() == 1 ? tables->front().limits() : nullptr;
  if (limits) tables = nullptr;
  return limits ? *limits : CodeLimits();
}

}  // namespace

// How a run is dealt: in bands, and these in strips of output rows whose input stays in the cache.
struct ByteConvolution::Strips {
  // `row_bytes` are those of an input row with all its channels.
  Strips(const ZEMConvolution& layer, int inputs, const ZEMBuffProxy& size, int64_t row_bytes,
         const CodeRows* before = nullptr)
      : g(GeometryOf(layer)), out(size) {
    const double products = 1.0 * inputs / g.group * g.kernel_h * g.kernel_w;
    bands = BandsFor(WorkOfRow(products, out, before) * out.n * out.h, layer.default_thread_cnt());
    const int64_t most = (out.h + int64_t{bands} - 1) / bands;
    // Never so few that most of a strip repeats the one before.
    const int64_t fitting = std::max<int64_t>(
        (kStripBytes / row_bytes - InputRows(1)) / g.stride_h + 1, g.kernel_h > 1 ? 4 : 1);
    // Take 25 rows in the largest band, input rows of 8192 bytes, a kernel of 3 and stride 1. Then
    // 16 input rows fit, which are 14 output rows, so the band gets 2 strips of at most 13 rows.
    // Dividing again evens the strips out instead of leaving a short one.
    count = static_cast<int>((most + fitting - 1) / fitting);
    rows = static_cast<int>((most + count - 1) / count);
    // Multiplied as double, so that the check itself can't overflow. Sizes past this limit would
    // spoil the integer arithmetic for the scratch.
    if (1.0 * row_bytes * InputRows(rows) > 0x1p48) throw std::bad_alloc();
  }

  int64_t InputRows(int64_t output_rows) const {
    return (output_rows - 1) * g.stride_h + int64_t{g.kernel_h - 1} * g.dilate_y + 1;
  }
  // Negative where the first window starts in the padding above the picture.
  int64_t TopOf(const Band& strip) const { return int64_t{strip.first} * g.stride_h - g.pad_y; }

  // work(picture, output rows, scratch)
  template <typename Work>
  void ForEach(ZEMRTResource& rt, int64_t scratch_bytes, const Work& work) const {
    // The size is passed in units of four bytes, and the added one covers a remainder.
    const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, scratch_bytes / 4 + 1);
    ForPieces(rt, bands, count * out.n, [&](int band, int piece, int worker) {
      const Band own = PartOf({0, out.h}, 1, band, bands);
      const int first = own.first + piece % count * rows;
      // Bands can differ in length while all count on the strips of the longest, so a shorter band
      // may have nothing left for its last one.
      if (first >= own.end) return;
      work(piece / count, Band{first, std::min(first + rows, own.end)},
           reinterpret_cast<uint8_t*>(scratch[worker]));
    });
  }

  ConvGeometry g;
  ZEMBuffProxy out;
  int bands, count, rows;
};

// int8 planes that are convolved one by one, any rows of them.
class ByteConvolution::Planes final : public CodeRows {
 public:
  Planes() = default;
  Planes(const ByteConvKernels& kernels, const DepthwiseRows& whole,
         const std::vector<CodeTable>* tables, const CodeRows* before)
      : kernels_(&kernels), whole_(whole), tables_(tables), before_(before) {
    // After this tables_ is null if the limits are enough, and MakeCodes has nothing to map.
    whole_.limits = TakeLimits(tables_);
    BorderedCodes codes;
    // If the layer before already has its codes in memory with a border, they are read there, and
    // the border counts as further padding. Otherwise before_ stays set and is asked for rows in
    // pieces.
    if (!before || !before->FindCodes(codes)) return;
    before_ = nullptr;
    whole_.in = codes.inside;
    whole_.pad_y += codes.top;
    whole_.pad_x += codes.left;
  }

  double RowWork() const override {
    return WorkOfRow(whole_.kernel * whole_.kernel, whole_.out, before_);
  }
  int64_t CodeScratch(int rows) const override {
    // The scratch holds this layer's own part, then the input rows, then what the layer before
    // needs to make them. MakeCodes and TakeInput cut it up in the same order.
    const int64_t own = OwnScratch(rows);
    return before_ ? own + InputBytes(rows) + before_->CodeScratch(InputRows(rows)) : own;
  }
  void MakeCodes(int picture, int channel, int first, const ZEMBuffInt8Proxy& out,
                 uint8_t* scratch) const override {
    DepthwiseRows job = whole_;
    job.in.data += picture * job.in.batch_stride + channel * job.in.plane_stride;
    job.first = first;
    // Input that already exists is handled for all channels in one job. Input still to be made is
    // limited to the channels whose planes fit into its part of the scratch.
    const int at_once = before_ ? AtOnce(out.h) : out.c;
    for (int done = 0; done < out.c; done += at_once) {
      job.out = out;
      job.out.data += done * out.plane_stride;
      job.in.c = job.out.c = std::min(at_once, out.c - done);
      if (before_) TakeInput(picture, channel + done, scratch + OwnScratch(out.h), job);
      job.weights = whole_.weights + (channel + done) * job.kernel * job.kernel;
      job.bias = whole_.bias + channel + done;
      job.scales = whole_.scales + channel + done;
      job.factors = whole_.factors + channel + done;
      kernels_->depthwise(job, scratch);
    }
    // Mapped after the loop, over all channels together. The first channel is passed along because
    // `out` may start in the middle of the layer.
    if (tables_) MapCodes(*tables_, out, out, channel);
  }

  void MakeAll(ZEMRTResource& rt, const ZEMConvolution& layer, const ZEMBuffInt8Proxy& out) const {
    // One plane at a time, which is to stay in the first cache.
    const Strips strips(layer, out.c, out, 4 * DepthwisePitch(whole_), before_);
    if (SharesChannels(out, strips.bands)) return WriteCodes(rt, strips.bands, *this, out);
    strips.ForEach(rt, CodeScratch(strips.rows), [&](int picture, Band rows, uint8_t* scratch) {
      MakeCodes(picture, 0, rows.first, RowsOf(out, picture, rows), scratch);
    });
  }

 private:
  int64_t OwnScratch(int rows) const {
    DepthwiseRows job = whole_;
    job.out.h = rows;
    return RoundUp(DepthwiseScratch(job), 64);
  }

  // An input that isn't written yet is made for a few channels at a time.
  static constexpr int64_t kInputBytes = 64 * 1024;
  int InputRows(int rows) const { return (rows - 1) * whole_.stride + whole_.kernel; }
  int64_t InputPlane(int rows) const { return InputRows(rows) * whole_.in.row_stride; }
  int64_t InputBytes(int rows) const {
    return RoundUp(std::max(kInputBytes, InputPlane(rows)), 64);
  }
  // With 10 input rows of 256 bytes a plane takes 2560 bytes, so 25 channels are made at a time. A
  // plane larger than the whole budget is made alone, and InputBytes grows to hold it.
  int AtOnce(int rows) const {
    return static_cast<int>(std::max<int64_t>(kInputBytes / InputPlane(rows), 1));
  }
  void TakeInput(int picture, int channel, uint8_t* to, DepthwiseRows& job) const {
    // For 8 output rows from row 10, with a kernel of 3, stride 1 and pad 1, top is 9 and rows 9
    // to 18 are made. Rows outside the input are clipped away, which can leave none at all.
    const int top = job.first * job.stride - job.pad_y;
    const Band rows = {std::max(top, 0),
                       std::min(top + (job.out.h - 1) * job.stride + job.kernel, whole_.in.h)};
    job.in.plane_stride = InputPlane(job.out.h);
    job.in.data = reinterpret_cast<int8_t*>(to);
    ZEMBuffInt8Proxy taken = RowsOf(job.in, {0, rows.size()});
    taken.n = 1;
    if (taken.h > 0)
      before_->MakeCodes(picture, channel, rows.first, taken, to + InputBytes(job.out.h));
    // The kernels count rows from the top of the picture, so the pointer is moved back until row
    // rows.first falls on the start of the scratch.
    job.in.data -= rows.first * job.in.row_stride;
  }

  const ByteConvKernels* kernels_ = nullptr;
  DepthwiseRows whole_ = {};
  const std::vector<CodeTable>* tables_ = nullptr;
  const CodeRows* before_ = nullptr;
};

// These members are defined here because the unique_ptr can destroy a Planes only where the class
// is complete.
ByteConvolution::ByteConvolution() : planes_(std::make_unique<Planes>()) {}
ByteConvolution::ByteConvolution(ByteConvolution&&) noexcept = default;
ByteConvolution& ByteConvolution::operator=(ByteConvolution&&) noexcept = default;
ByteConvolution::~ByteConvolution() = default;

// On false nothing has changed and the caller has to convolve in another way. Packing anew
// replaces planes_, so rows handed out by LeaveRows before that must no longer be used.
bool ByteConvolution::Prepare(const Source& source) {
  const ZEMConvolution& layer = source.layer;
  const ConvGeometry g = GeometryOf(layer);
  const int outputs = layer.output_channel();
  if (!UseAvx2() || !IsModest(g) || source.inputs == 0 || outputs == 0) return false;
  const ByteConvKernels& kernels = BestKernels();
  const bool int8 = source.zero_point == kInt8;
  const bool depthwise = int8 && IsDepthwise(g, source.inputs, outputs);
  if (!depthwise && g.group != 1) return false;
  // Only the kernels and the output scale are compared. The weights, biases and channel scales are
  // taken to be the ones packed before.
  if (kernels_ == &kernels && output_scale_ == source.output_scale) return true;

  // Everything is built aside and moved in at the end, so an allocation that throws leaves the old
  // state whole.
  ByteConvolution made;
  made.kernels_ = &kernels;
  made.output_scale_ = source.output_scale;
  made.scales_.assign(RoundUp(outputs, kernels.lanes), int8 ? 1 : 0);
  std::copy_n(source.scales, outputs, made.scales_.begin());
  made.bias_adjusted_.resize(made.scales_.size());
  const int64_t row = int64_t{source.inputs} / g.group * g.kernel_h * g.kernel_w;
  for (int o = 0; o < outputs; ++o) {
    const int8_t* codes = source.codes + o * row;
    const int64_t sum = std::accumulate(codes, codes + row, int64_t{0});
    // Raising each code by 128 adds 128 times the sum of the weights, which is taken off here.
    // Weights 3 and -1 on codes 5 and 2 should give 13; raised to 133 and 130 they give 269, and
    // 128 * 2 = 256 less is 13 again. With uint8 input the zero point plays the part of 128.
    made.bias_adjusted_[o] =
        static_cast<int32_t>(source.bias[o] - (int8 ? kRaised : source.zero_point) * sum);
  }
  if (!depthwise) made.PackPanels(source);
  // Comes after PackPanels, because FindFactors tells from the packed weights whether channels
  // share a panel.
  if (int8) made.FindFactors(source);
  // Up to 128 a border of zero points loses nothing: 128 times a pair of weights stays between
  // -32768 and 32512.
  if (source.zero_point > 128) made.FindBorderErrors(source);
  *this = std::move(made);
  return true;
}

// Asking whole layers whether they can saturate would rule out nearly all with weights beyond 64.
void ByteConvolution::PackPanels(const Source& source) {
  fours_ = (source.inputs + kByteStep - 1) / kByteStep;
  const int steps = fours_ * source.layer.kernel_h() * source.layer.kernel_w();
  const int64_t lanes = kernels_->lanes, padded = std::ssize(scales_);
  // If nothing is sorted, every tile has the same order of steps, and order_ holds it just once.
  // Otherwise order_ grows by one list for each tile.
  const bool sorted = source.zero_point != kInt8 || kernels_->sorts_int8;
  weight_packed_.resize(padded * steps * kByteStep);
  std::vector<int> order(steps);
  for (int64_t first = 0; first < padded; first += kPanelsInTile * lanes) {
    const int64_t end = std::min(first + kPanelsInTile * lanes, padded);
    std::iota(order.begin(), order.end(), 0);
    // The steps that can't saturate in any output of the tile move to the front, and exact_ keeps
    // their number. One output that can saturate is enough to send a step to the back for the
    // whole tile. Within both parts the steps keep their order.
    const auto saturating = std::stable_partition(order.begin(), order.end(), [&](int step) {
      for (int64_t o = first; sorted && o < end; ++o) {
        if (Four(source, fours_, o, step).CanSaturate()) return false;
      }
      return true;
    });
    exact_.push_back(static_cast<int>(saturating - order.begin()));
    if (sorted || first == 0) order_.insert(order_.end(), order.begin(), order.end());
    // The layout is panel, step, lane, then the four weights. With 8 lanes and 27 steps, output 10
    // is lane 2 of panel 1, so its weights for place 2 start at byte ((27 + 2) * 8 + 2) * 4 = 936.
    // Outputs that only fill up the last panel get zeros.
    for (int64_t o = first; o < end; ++o) {
      for (int i = 0; i < steps; ++i) {
        std::memcpy(&weight_packed_[((o / lanes * steps + i) * lanes + o % lanes) * kByteStep],
                    Four(source, fours_, o, order[i]).w, kByteStep);
      }
    }
  }
  // Only sized here. The offsets depend on the strides of the input, which BlockOf learns with
  // each run.
  offsets_.resize(order_.size());
}

void ByteConvolution::FindFactors(const Source& source) {
  factors_.assign(scales_.size(), 0);
  if (!ZEMDevInfo::IsSupportFMAInner()) return;  // the kernels fuse what they multiply by these
  const int64_t row = WeightsPerChannel(source.layer), outputs = source.layer.output_channel();
  for (int64_t o = 0; o < outputs; ++o) {
    // An upper bound for the size of any sum of this channel: the bias plus 128, the largest size
    // of an int8 code, times each weight's size.
    int64_t largest = std::abs(int64_t{source.bias[o]});
    for (int64_t i = 0; i < row; ++i) largest += kRaised * std::abs(source.codes[o * row + i]);
    factors_[o] = FindCodeFactor(scales_[o], source.output_scale, largest);
  }
  // The channels of a panel are rounded alike.
  const int64_t lanes = weight_packed_.empty() ? 1 : kernels_->lanes;
  for (int64_t first = 0; first < outputs; first += lanes) {
    const auto panel = std::span(factors_).subspan(first, std::min(lanes, outputs - first));
    // A 0 means that the channel has no factor. One such channel takes the factors from its whole
    // panel.
    if (std::ranges::count(panel, 0) > 0) std::ranges::fill(panel, 0);
  }
}

void ByteConvolution::FindBorderErrors(const Source& source) {
  const int taps = source.layer.kernel_h() * source.layer.kernel_w();
  const int64_t padded = std::ssize(scales_);
  std::vector<int32_t> errors(taps * padded);
  // The fours of a tap are added up, which leaves one number per tap and output. fours_ must be
  // set by PackPanels before this.
  for (int64_t o = 0; o < padded; ++o) {
    for (int step = 0; step < taps * fours_; ++step)
      errors[step / fours_ * padded + o] += Four(source, fours_, o, step).LostAt(source.zero_point);
  }
  // Left empty if nothing is lost, which lets Run sum a strip in one call.
  if (std::ranges::any_of(errors, std::identity())) border_errors_ = std::move(errors);
}

// In the strip, columns lie `column` apart, rows `row`, and the next four channels `next_four`.
ByteBlock ByteConvolution::BlockOf(const ZEMConvolution& layer, const ZEMBuffProxy& out,
                                   int64_t column, int64_t row, int64_t next_four) {
  const ConvGeometry g = GeometryOf(layer);
  // The offsets are worked out again only when a stride changes. They belong to this object and
  // are shared by all workers, so BlockOf has to run before the strips are dealt out.
  if (const std::array strides = {column, row, next_four}; strides != strides_) {
    strides_ = strides;
    for (size_t i = 0; i < order_.size(); ++i) {
      const int64_t tap = order_[i] / fours_;
      // With a 3 by 3 kernel, no dilation and 2 fours, step 11 is tap 5 and four 1. Tap 5 is row
      // 1, column 2, so the offset is row + 2 * column + next_four.
      offsets_[i] = tap / g.kernel_w * g.dilate_y * row + tap % g.kernel_w * g.dilate_x * column +
                    order_[i] % fours_ * next_four;
    }
  }
  ByteBlock block = {};
  block.in_column = g.stride_w * column;
  block.in_row = g.stride_h * row;
  block.steps = fours_ * g.kernel_h * g.kernel_w;
  block.offsets = offsets_.data();
  block.exact = exact_.data();
  block.panels = weight_packed_.data();
  block.bias = bias_adjusted_.data();
  block.scales = scales_.data();
  block.channels = out.c;
  block.columns = out.w;
  return block;
}

// Null means that the weights are packed and the layer has to be run at once. The rows returned
// point into this object, the source's codes, the tables and `before`, so all of these must stay
// in place until the rows are made. The next call overwrites them.
const CodeRows* ByteConvolution::LeaveRows(const Source& source, const ZEMBuffInt8Proxy& in,
                                           const ZEMBuffInt8Proxy& out,
                                           const std::vector<CodeTable>* tables,
                                           const CodeRows* before) {
  if (!weight_packed_.empty()) return nullptr;
  const ConvGeometry g = GeometryOf(source.layer);
  const DepthwiseRows whole = {in,
                               out,
                               0,
                               g.kernel_w,
                               g.stride_w,
                               g.pad_y,
                               g.pad_x,
                               source.codes,
                               bias_adjusted_.data(),
                               scales_.data(),
                               factors_.data(),
                               output_scale_,
                               {}};
  *planes_ = {*kernels_, whole, tables, before};
  return planes_.get();
}

// A strip has a plane for every four channels.
void ByteConvolution::Run(ZEMRTResource& rt, const Source& source, const ZEMBuffInt8Proxy& in,
                          const ZEMBuffInt8Proxy& out, const std::vector<CodeTable>* tables,
                          const CodeRows* before) {
  if (LeaveRows(source, in, out, tables, before)) return planes_->MakeAll(rt, source.layer, out);
  // Four channels lie side by side in the strip, so a column of the border takes four bytes.
  const int64_t border = int64_t{kByteStep} * std::max(source.layer.pad_x(), 0);
  const int64_t inner = int64_t{kByteStep} * in.w, pitch = RoundUp(inner, 128) + 2 * border;
  const Strips strips(source.layer, in.c, out, pitch * fours_, before);
  // An odd number of cache lines, so that planes don't evict each other.
  const auto spread = [](int64_t bytes) { return ((bytes + 63) / 64 | 1) * 64; };
  const int64_t plane = spread(strips.InputRows(strips.rows) * pitch);
  ByteBlock whole = BlockOf(source.layer, out, kByteStep, pitch, plane);
  whole.out_scale = output_scale_;
  whole.factors = factors_.data();
  // This may clear `tables`, and the workers then skip the mapping at the end of their strip.
  whole.limits = TakeLimits(tables);
  whole.out_channel = out.plane_stride;
  whole.out_row = out.row_stride;
  // Rows that aren't written yet lie behind the strip.
  const int64_t beyond = kMostColumnsBeyond * whole.in_column;
  // The scratch holds what the kernels need, the strip with room behind it, the rows that `before`
  // makes, and last the scratch for making them.
  const int64_t joined = RoundUp(PlanesScratch(out.w) + fours_ * plane + beyond, 64);
  ZEMBuffInt8Proxy made = in;
  made.plane_stride = spread(strips.rows * in.row_stride);
  const int64_t unwritten = before ? in.c * made.plane_stride + 64 : 0;
  const int64_t bytes = joined + unwritten + (before ? before->CodeScratch(strips.rows) : 0);
  strips.ForEach(rt, bytes, [&](int picture, Band rows, uint8_t* scratch) {
    uint8_t* const strip = scratch + PlanesScratch(out.w);
    const int64_t top = strips.TopOf(rows), count = strips.InputRows(rows.size());
    ZEMBuffInt8Proxy codes = RowsOf(in, picture, {0, in.h});
    if (before) {
      // As many input rows are made as the strip has output rows, so `before` goes only with a
      // kernel one row high, stride 1 and no padding above.
      codes = RowsOf(made, 0, {0, rows.size()});
      codes.data = reinterpret_cast<int8_t*>(scratch + joined);
      before->MakeCodes(picture, 0, rows.first, codes, scratch + joined + unwritten);
    }
    const int64_t first = before ? rows.first : 0;
    for (int four = 0; four < fours_; ++four) {
      for (int64_t y = top; y < top + count; ++y) {
        uint8_t* const to = strip + four * plane + (y - top) * pitch;
        // Bytes in the strip are raised by 128, so padding that stands for 0 has to be written as
        // 128.
        if (y < 0 || y >= in.h) {
          std::memset(to, kRaised, pitch);
          continue;
        }
        const int8_t* from[kByteStep];
        for (int i = 0; i < kByteStep; ++i) {
          const int channel = std::min(four * kByteStep + i, in.c - 1);  // or its weights are 0
          from[i] = codes.data + channel * codes.plane_stride + (y - first) * codes.row_stride;
        }
        kernels_->join(from, in.w, to + border);
        if (border == 0) continue;
        std::memset(to, kRaised, border);
        std::memset(to + border + inner, kRaised, border);
      }
    }
    // Each strip fills in a copy, as other workers read the shared block at the same time.
    ByteBlock block = whole;
    block.in = strip;
    block.rows = rows.size();
    const ZEMBuffInt8Proxy written = RowsOf(out, picture, rows);
    block.out = reinterpret_cast<uint8_t*>(written.data);
    kernels_->planes(block, scratch);
    if (tables) MapCodes(*tables, written, written);
  });
}

// The input is read where it lies unless it needs a border, which holds the zero point.
void ByteConvolution::Run(ZEMRTResource& rt, const Source& source, const ZEMBuffNhwc4UInt8Proxy& in,
                          const ZEMBuffNhwc4UInt8Proxy& out, int32_t least_sum) {
  const ConvGeometry g = GeometryOf(source.layer);
  // Without padding the windows stay inside the input. Its rows are then stepped through by
  // `pitch`, so they must follow each other without gaps.
  const bool in_place = g.pad_x == 0 && g.pad_y == 0;
  const int64_t border = g.pad_x * in.pixel_stride, inner = in.w * in.pixel_stride;
  const int64_t pitch = inner + 2 * border;
  const Strips strips(source.layer, in.c, out, pitch);
  ByteBlock whole = BlockOf(source.layer, out, in.pixel_stride, pitch, kByteStep);
  whole.least_sum = least_sum;
  whole.zero_point = out.zero_point;
  whole.out_column = out.pixel_stride;
  whole.out_row = out.row_stride;
  // The start of the scratch is kept for the biases that SumWithMendedBorder writes, and the
  // bordered copy follows it.
  const int64_t bias_bytes = RoundUp(sizeof(int32_t) * scales_.size(), 64);
  const int64_t bytes = bias_bytes + (in_place ? 0 : strips.InputRows(strips.rows) * pitch);
  strips.ForEach(rt, bytes, [&](int picture, Band rows, uint8_t* scratch) {
    const uint8_t* const from = in.data + picture * in.batch_stride;
    const int64_t top = strips.TopOf(rows), count = strips.InputRows(rows.size());
    ByteBlock block = whole;
    block.rows = rows.size();
    block.out = out.data + picture * out.batch_stride + rows.first * out.row_stride;
    if (in_place) {
      // If the input of one output row ends where that of the next begins, 4 rows of 100 columns
      // become a single row of 400.
      block.in = from + top * pitch;
      // Rows that follow each other are one, which makes wider tiles.
      if (block.in_row == out.w * block.in_column) block.columns *= std::exchange(block.rows, 1);
      return kernels_->pixels(block);
    }
    uint8_t* to = scratch + bias_bytes;
    block.in = to;
    for (int64_t y = top; y < top + count; ++y, to += pitch) {
      const bool outside = y < 0 || y >= in.h;
      // A row outside the picture is filled right across, any other just in its left border, with
      // the pixels and the right border following below.
      std::memset(to, in.zero_point, outside ? pitch : border);
      if (outside) continue;
      std::memcpy(to + border, from + y * in.row_stride, inner);
      std::memset(to + border + inner, in.zero_point, border);
    }
    if (border_errors_.empty()) return kernels_->pixels(block);
    SumWithMendedBorder(source.layer, in, rows.first, block, reinterpret_cast<int32_t*>(scratch));
  });
}

// Rectangles of outputs whose windows leave the input alike get biases of their own.
void ByteConvolution::SumWithMendedBorder(const ZEMConvolution& layer, const ZEMBuffProxy& in,
                                          int first, const ByteBlock& strip, int32_t* bias) const {
  const ConvGeometry g = GeometryOf(layer);
  const int64_t padded = std::ssize(scales_);
  const auto sum = [&](int y, int rows, Inside down, int x, int columns, Inside across) {
    // Starts from the plain biases for every rectangle, since the one before has left its own
    // corrections in the buffer.
    std::ranges::copy(bias_adjusted_, bias);
    for (int tap = 0; tap < g.kernel_h * g.kernel_w; ++tap) {
      const int ky = tap / g.kernel_w, kx = tap % g.kernel_w;
      // A tap inside the input keeps its sum. One in the border reads zero points, and adding back
      // what saturation takes there leaves just the product that the adjusted bias already
      // cancels.
      if (ky >= down.first && ky < down.end && kx >= across.first && kx < across.end) continue;
      for (int64_t o = 0; o < padded; ++o)
        bias[o] = static_cast<int32_t>(int64_t{bias[o]} + border_errors_[tap * padded + o]);
    }
    ByteBlock block = strip;
    block.bias = bias;
    // The strip's pointers stand at output row `first`, so rows count from there, while columns
    // count from the left edge.
    block.in += (y - first) * strip.in_row + x * strip.in_column;
    block.out += (y - first) * strip.out_row + x * strip.out_column;
    block.rows = rows;
    block.columns = columns;
    kernels_->pixels(block);
  };
  // With a 3 by 3 kernel, stride 1 and pad 1, a picture splits into the middle, four edges and
  // four corners. The rows run only over this strip, so one from the middle of the picture has
  // just the left edge, the middle and the right edge.
  ForEachAlike({first, first + strip.rows}, in.h, g.kernel_h, g.stride_h, g.dilate_y, g.pad_y,
               [&](int y, int rows, Inside down) {
                 ForEachAlike({0, strip.columns}, in.w, g.kernel_w, g.stride_w, g.dilate_x, g.pad_x,
                              [&](int x, int columns, Inside across) {
                                sum(y, rows, down, x, columns, across);
                              });
               });
}

}  // namespace zem
