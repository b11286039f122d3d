/*
 * Computes 8-bit convolutions on pairs of 16-bit numbers, so that one instruction handles two
 * input channels. Load arranges weights and biases in blocks of kPairBlock output channels and
 * must come before Run. Both kinds of Run go through RunStrips, which lays out a strip of input
 * rows as pairs, has a SumRow function make the int32 sums of a block, and calls back to round
 * them to codes. RunStrips rewrites offsets_ and takes the shared work space, so one object can't
 * serve two runs at once.
 */
#include "zem/layers/quant/pair_convolution.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "layers/avx/kernels/byte_layers.h"
#include "layers/quant/pair_sums.h"
#include "layers/quant/sse2_pairs.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zemrtresource.h"
#include "zem/layers/cpu/zemconvolution.h"

namespace zem {
namespace {

// At four bytes a pair this is 128 KiB.
constexpr int64_t kStripPairs = 32 * 1024;  // stays in the second cache beside the weights

// Exact for a >= 0. A negative a may come out one too high, as CeilDiv(-5, 4) is 0 and not -1, but
// never above 0, so the clamps in fill_strip hide it.
constexpr int64_t CeilDiv(int64_t a, int64_t b) { return (a + b - 1) / b; }

// The low number is cut to 16 bits first, or the sign bits of a negative one would fill the high
// half: Pair(-1, 2) is 0x0002FFFF.
int32_t Pair(int low, int high) {
  return static_cast<uint16_t>(low) | static_cast<uint32_t>(high) << 16;
}

// Where a run of pairs comes from: `count` pixels from column x on, `step` apart, of a channel and,
// if it has one, of its partner behind it.
struct Run {
  int b;
  int channel;
  bool partner;
  int64_t y;
  int64_t x;
  int64_t step;
  int64_t count;
};

void MakePairs(const ZEMBuffInt8Proxy& in, const Run run, int32_t* __restrict pairs) {
  const int8_t* low = in.data + run.b * in.batch_stride + run.channel * in.plane_stride +
                      run.y * in.row_stride + run.x;
  // Without a partner, high points at the channel itself, so nothing is read behind the last
  // plane; the mask then makes that half 0.
  const int8_t* high = run.partner ? low + in.plane_stride : low;
  const int mask = run.partner ? -1 : 0;
  const auto make = [&](int64_t step) {
    for (int64_t i = 0; i < run.count; ++i) pairs[i] = Pair(low[i * step], high[i * step] & mask);
  };
  // With a constant step the loop is computed several elements at a time.
  if (run.step == 1) return make(1);
  if (run.step == 2) return make(2);
  make(run.step);
}

void MakePairs(const ZEMBuffNhwc4UInt8Proxy& in, const Run run, int32_t* __restrict pairs) {
  const uint8_t* pixel = in.data + run.b * in.batch_stride + run.y * in.row_stride +
                         run.x * in.pixel_stride + run.channel;
  const int64_t step = run.step * in.pixel_stride;
  // With the zero point taken off, 0 stands for the real zero, which is what fill_strip pads with.
  // The difference of two uint8 codes can reach -255 or 255, which fits a half but not a byte.
  const int zero = in.zero_point;
  const int mask = run.partner ? -1 : 0;  // a spare channel may hold anything
  for (int64_t i = 0; i < run.count; ++i, pixel += step) {
    pairs[i] = Pair(pixel[0] - zero, (pixel[1] - zero) & mask);
  }
}

// RoundWithin for four values: layers with few inputs spend most of their time here. Packing
// saturates, and makes the lowest code of whatever is too low for an int32, and of NaN.
__m128i RoundBelow(__m128 x, float most) {
  // The minimum returns its second operand if either is NaN, so x has to come second; the other
  // way round NaN would become the highest code.
  x = _mm_min_ps(_mm_set1_ps(most), x);
  // Adding nearly a half with the sign of x and cutting off the fraction rounds halves away from
  // zero: 2.5 gives 3 and -2.5 gives -3. With a full 0.5, 0.49999997 would be rounded up to 1.
  return _mm_cvttps_epi32(x +
                          _mm_or_ps(_mm_and_ps(x, _mm_set1_ps(-0.0f)), _mm_set1_ps(0.49999997f)));
}

// The load needs an address that is a multiple of 16 bytes, so callers step by four sums from an
// aligned row. Sums beyond 2^24 may lose their lowest bits as floats.
__m128 LoadSums(const int32_t* sums) {
  return _mm_cvtepi32_ps(_mm_load_si128(reinterpret_cast<const __m128i*>(sums)));
}

// Eight sums, two registers of pairs, a weight and a product: twelve of the sixteen registers.
void SumRowPlain(const PairRow& row) { SumPairRow<Sse2Pairs, 2>(row); }

// Both kinds of rows are padded.
void RoundRowPlain(const int32_t* sums, int64_t width, float scale, float divisor, int8_t* codes) {
  const auto four = [&](int64_t x) {
    return RoundBelow(LoadSums(sums + x) * scale / divisor, 127);
  };
  // Each turn reads eight sums and writes eight codes, even at the end: a width of 10 touches 16
  // of both.
  for (int64_t x = 0; x < width; x += 8) {
    const __m128i words = _mm_packs_epi32(four(x), four(x + 4));
    _mm_storel_epi64(reinterpret_cast<__m128i*>(codes + x), _mm_packs_epi16(words, words));
  }
}

}  // namespace

void PairConvolution::Load(const ZEMConvolution& layer, int input_channels, const int8_t* codes,
                           const int32_t* bias) {
  rows_ = {layer.kernel_h(), layer.stride_h(), layer.dilate_y(), std::max(layer.pad_y(), 0)};
  columns_ = {layer.kernel_w(), layer.stride_w(), layer.dilate_x(), std::max(layer.pad_x(), 0)};
  groups_ = layer.group();
  inputs_ = input_channels / groups_;
  outputs_ = layer.output_channel() / groups_;
  // For 3 inputs, 6 outputs and a 3x3 kernel, taps is 9, steps is 2 * 9 = 18, and padded is 8.
  const int64_t taps = int64_t{rows_.kernel} * columns_.kernel;
  const int64_t steps = CeilDiv(inputs_, 2) * taps;
  const int64_t padded = CeilDiv(outputs_, kPairBlock) * kPairBlock;
  // The zeros remain as the weights of padding channels, which are summed too when RunStrips makes
  // three channels as four.
  weights_.assign(groups_ * padded * steps, 0);
  bias_.assign(groups_ * padded, 0);
  offsets_.resize(steps);
  for (int channel = 0; channel < groups_ * outputs_; ++channel) {
    // With 6 outputs padded to 8, channel 7 is the second of group 1 and goes to place 8 + 1 = 9.
    const int64_t place = channel / outputs_ * padded + channel % outputs_;
    bias_[place] = bias[channel];
    for (int64_t step = 0; step < steps; ++step) {
      // All kernel positions of one input pair come before the next pair, the order in which
      // RunStrips fills offsets_. With 9 taps, step 11 is position 2 of inputs 2 and 3. The last
      // of an odd number of inputs is paired with 0.
      const int64_t input = step / taps * 2;
      const int8_t* low = codes + (int64_t{channel} * inputs_ + input) * taps + step % taps;
      weights_[(place / kPairBlock * steps + step) * kPairBlock + place % kPairBlock] =
          Pair(low[0], input + 1 < inputs_ ? low[taps] : 0);
    }
  }
  loaded_ = true;
}

// A strip has a plane for each pair of channels. At stride s a row lies in s runs, with column c in
// run c mod s: then the windows of neighbouring outputs are neighbours at every stride.
template <class Source, typename Finish>
void PairConvolution::RunStrips(ZEMRTResource& rt, const Source& in, const ZEMBuffProxy& out,
                                SumRow sum_row, Finish finish) {
  const int64_t stride = columns_.stride;
  const int64_t planes = CeilDiv(inputs_, 2);
  // Columns beyond the reach of a window belong to no step, so at stride 2 a reach of 0 needs only
  // one run.
  const int64_t runs = std::min(stride, columns_.reach() + 1);
  // The last window starts at out.w - 1 in its run, and its farthest step lies reach / stride
  // further on.
  const int64_t run_size = out.w + columns_.reach() / stride;
  const int64_t row_size = runs * run_size;
  // The output rows whose input fits into kStripPairs, before dividing by the stride. It is
  // negative when rows are very wide; the minimum of 4 below then decides.
  const int64_t room = kStripPairs / std::max<int64_t>(planes, 1) / row_size - rows_.reach();
  // Never so few that most of a strip repeats the one before.
  const int64_t strip = std::min<int64_t>(std::max<int64_t>(room / rows_.stride, 4), out.h);
  // Four output rows at stride 2 with a reach of 2 need 3 * 2 + 2 + 1 = 9 input rows.
  const int64_t strip_rows = (strip - 1) * rows_.stride + rows_.reach() + 1;
  // Pads, strides and dilations come from a file.
  if (1.0 * planes * strip_rows * row_size > 0x1p48) throw std::bad_alloc();
  const int64_t plane_size = strip_rows * row_size;
  // Rounded up so that vectors running past the width stay in their own row of sums: a width of 40
  // takes 64.
  const int64_t sums_stride = CeilDiv(out.w, kPairColumns) * kPairColumns;
  // First the sums of one block, then the pairs of one strip, then spare pairs for vectors that
  // load past the last run.
  int32_t* const sums = static_cast<int32_t*>(rt.GetSharedWorkSpace(
      (kPairBlock * sums_stride + planes * plane_size + kPairColumns) * sizeof(int32_t)));
  int32_t* const pairs = sums + kPairBlock * sums_stride;

  // The offsets depend on the output's width and the strip's height, so they are made anew for
  // each run. At stride 2, column 3 of a window lies in run 1 at place 1.
  auto offset = offsets_.begin();
  for (int64_t plane = 0; plane < planes; ++plane) {
    for (int64_t ky = 0; ky < rows_.kernel; ++ky) {
      for (int64_t kx = 0; kx < columns_.kernel; ++kx) {
        const int64_t x = kx * columns_.dilation;
        *offset++ = plane * plane_size + ky * rows_.dilation * row_size + x % stride * run_size +
                    x / stride;
      }
    }
  }

  const auto fill_strip = [&](int b, int group, int64_t top, int64_t count) {
    for (int64_t run = 0; run < runs; ++run) {
      const int64_t x = run - columns_.pad;
      // Places from begin up to end lie inside the picture. With in.w 5, pad 1 and stride 2, run 0
      // holds columns -1, 1, 3: begin is 1 and end is 3. Clamping begin to end keeps the range
      // valid when a run lies wholly in the pads.
      const int64_t end = std::clamp<int64_t>(CeilDiv(in.w - x, stride), 0, run_size);
      const int64_t begin = std::clamp<int64_t>(CeilDiv(-x, stride), 0, end);
      for (int64_t y = top; y < top + count; ++y) {
        for (int plane = 0; plane < planes; ++plane) {
          int32_t* to = pairs + plane * plane_size + (y - top) * row_size + run * run_size;
          // Rows above or below the picture become zeros, and no pointer into the input is formed
          // for them.
          if (y < 0 || y >= in.h || begin == end) {
            std::fill_n(to, run_size, 0);
            continue;
          }
          std::fill_n(to, begin, 0);
          MakePairs(in,
                    {b, group * inputs_ + 2 * plane, 2 * plane + 1 < inputs_, y, x + begin * stride,
                     stride, end - begin},
                    to + begin);
          std::fill(to + end, to + run_size, 0);
        }
      }
    }
  };

  const int64_t steps = offsets_.size();
  const int64_t padded = CeilDiv(outputs_, kPairBlock) * kPairBlock;
  for (int b = 0; b < out.n; ++b) {
    for (int group = 0; group < groups_; ++group) {
      for (int64_t first = 0; first < out.h; first += strip) {
        const int64_t count = std::min(strip, out.h - first);
        // A shorter last strip needs fewer input rows: of the 9 above, one output row needs 9 - 3
        // * 2 = 3.
        fill_strip(b, group, first * rows_.stride - rows_.pad,
                   strip_rows - (strip - count) * rows_.stride);
        for (int64_t y = 0; y < count; ++y) {
          for (int channel = 0; channel < outputs_; channel += kPairBlock) {
            const int64_t place = group * padded + channel;
            const int channels = std::min(kPairBlock, outputs_ - channel);
            // Three channels are made faster as four than one by one.
            const PairRow row = {pairs + y * rows_.stride * row_size,
                                 offsets_.data(),
                                 weights_.data() + place * steps,
                                 bias_.data() + place,
                                 steps,
                                 channels == 3 ? kPairBlock : channels,
                                 out.w,
                                 sums,
                                 sums_stride};
            // All blocks share the same sums, so finish has to use them before the next block is
            // summed.
            sum_row(row);
            finish(row, b, group * outputs_ + channel, channels, first + y);
          }
        }
      }
    }
  }
}

void PairConvolution::Run(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                          const ZEMBuffInt8Proxy& out, float output_scale, const float* divisors) {
  const bool avx2 = UseAvx2();
  const auto round_row = avx2 ? RoundPairRowAVX2 : RoundRowPlain;
  const auto round = [&](const PairRow& row, int b, int first, int channels, int64_t y) {
    int8_t* codes = out.data + b * out.batch_stride + y * out.row_stride;
    // The loop goes by channels and not row.channels, because a fourth channel made only for speed
    // has no plane to go to.
    for (int i = 0; i < channels; ++i) {
      round_row(row.sums + i * row.sums_stride, out.w, output_scale, divisors[first + i],
                codes + (first + i) * out.plane_stride);
    }
  };
  RunStrips(rt, in, out, avx2 ? SumPairRowAVX2 : SumRowPlain, round);
}

void PairConvolution::Run(ZEMRTResource& rt, const ZEMBuffNhwc4UInt8Proxy& in,
                          const ZEMBuffNhwc4UInt8Proxy& out, int32_t least_sum,
                          const float* factors) {
  const auto round = [&](const PairRow& row, int b, int first, int channels, int64_t y) {
    // Sums below least_sum are raised to it before scaling, which sets a floor under the result.
    const __m128 least = _mm_set1_ps(least_sum);
    const float zero = out.zero_point;
    const int64_t width = out.w;
    const int64_t pixel = out.pixel_stride;
    uint8_t* codes = out.data + b * out.batch_stride + y * out.row_stride + first;
    const int32_t* sums[kPairBlock];
    __m128 scales[kPairBlock];
#pragma GCC unroll 4
    for (int i = 0; i < kPairBlock; ++i) {
      // A block with fewer channels repeats its last row of sums, so that a pixel is always
      // written as one word. Factors are read for the repeats too, up to first + 3.
      sums[i] = row.sums + std::min(i, channels - 1) * row.sums_stride;
      scales[i] = _mm_set1_ps(factors[first + i]);
    }
    for (int64_t x = 0; x < width; x += 4) {
      const auto four = [&](int i) {
        return RoundBelow(_mm_max_ps(LoadSums(sums[i] + x), least) * scales[i] + zero, 255);
      };
      // From four pixels of each channel to four channels of each pixel.
      __m128i bytes =
          _mm_packus_epi16(_mm_packs_epi32(four(0), four(2)), _mm_packs_epi32(four(1), four(3)));
      // The packs leave the channels in the order 0, 2, 1, 3, so this step joins 0 with 1 and 2
      // with 3, and the next makes one word of all four for each pixel.
      bytes = _mm_unpacklo_epi8(bytes, _mm_srli_si128(bytes, 8));
      const auto pixels = Sse2Pairs::Sums(_mm_unpacklo_epi16(bytes, _mm_srli_si128(bytes, 8)));
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) {
        const int32_t word = pixels[i];
        // At width 6 the second turn makes four pixels but stores only two, so nothing is written
        // past the row.
        if (x + i < width) std::memcpy(codes + (x + i) * pixel, &word, sizeof(word));
      }
    }
  };
  RunStrips(rt, in, out, SumRowPlain, round);
}

}  // namespace zem
