/*
 * Computes convolutions as products of packed input tiles and packed weights. Run asks TilesFor
 * for a tile transform: with one, RunTiles transforms strips of tiles, multiplies them point by
 * point and transforms back. Without one, RunGathered lets PackWindows collect what the kernel
 * sees from a run of output pixels, multiplies that and finishes the pixels. PackWeight and
 * PackWindows must agree on their order, tap by tap with the inputs of a tap together. The threads
 * share the weights and the bias, and write separate pixels of the output.
 */
#include <cstring>

#include "layers/blocked/conv_executor.h"

namespace zem {
namespace {

constexpr int kPixelStep = PackedMatrixPlan::kPixelStep;

// Four of seven floats: an eighth may lie behind the tensor.
void CopyEveryOther(const float* from, float* to) {
  using Four = float __attribute__((vector_size(16)));
  Four low, high;
  std::memcpy(&low, from, sizeof low);
  std::memcpy(&high, from + 3, sizeof high);
  // The second load starts at float 3, so the picks 0, 2, 5, 7 are floats 0, 2, 4 and 6.
  low = __builtin_shufflevector(low, high, 0, 2, 5, 7);
  std::memcpy(to, &low, sizeof low);
}

// The same run of `count` pixels of kPixel floats in every plane or block. Those outside `inside`
// become 0; `from` is the first of the others, which lie `step` pixels apart.
template <int kPixel>
void CopyRuns(const float* from, int64_t from_plane, int64_t step, float* to, int64_t to_plane,
              int planes, Band inside, int count) {
  const int copied = inside.size();
  const auto copy = [&](auto step) {
    for (int i = 0; i < planes; ++i) {
      const float* __restrict in = from + i * from_plane;
      // The output skips the pixels before `inside`, while `from` already stands at the first one
      // inside.
      float* __restrict out = to + i * to_plane + inside.first * kPixel;
      int x = 0;
      for (; kPixel == 1 && step == 2 && x + 4 <= copied; x += 4)
        CopyEveryOther(in + 2 * x, out + x);
#pragma GCC unroll 4
      for (; x < copied; ++x) {
        std::memcpy(out + x * kPixel, in + x * step * kPixel, kPixel * sizeof(float));
      }
    }
  };
  // Zeroes the whole run first if a part of it lies outside; the copy then overwrites the rest.
  // With nothing inside, `from` isn't read.
  for (int i = 0; copied < count && i < planes; ++i) {
    std::fill_n(to + i * to_plane, count * kPixel, 0.0f);
  }
  // Steps 1 and 2 are passed as types, which makes them constants in the loops and gives each its
  // own copy of the code.
  if (step == 1) return copy(std::integral_constant<int, 1>());
  if (step == 2) return copy(std::integral_constant<int, 2>());
  copy(step);
}

}  // namespace

// One picture, in planes or in blocks.
struct ConvTileExecutor::Source {
  const float* data;
  // `lanes` is 1 for planes and 4 for blocks.
  int lanes, h, w;
  // Both are strides in floats; `plane` leads to the next plane or the next block.
  int64_t row, plane;
};

// Packing a frame of 3 channels takes as long as its first convolution.
bool ConvTileExecutor::ReadsPlanes(const ConvolutionParams& param) const {
  return param.group == 1 && param.input_channel <= 4;
}

void ConvTileExecutor::PackWeight(const float* weight, float* packed) const {
  const ConvolutionParams& p = *conv_param_;
  const int inputs = p.group_inputs(), outputs = p.group_outputs(), taps = p.taps();
  // Outputs are rounded up to whole blocks for each group: 6 outputs take 8 * depth floats.
  const int64_t depth = int64_t{inputs} * taps, matrix = BlocksOf(outputs) * 4 * depth;
  LargeVector<float> by_tap(outputs * depth);
  const int32_t dims[] = {inputs, taps, taps, inputs};
  for (int g = 0; g < p.group; ++g) {
    for (int o = 0; o < outputs; ++o, weight += depth) {
      // Turns inputs by taps into taps by inputs. For 2 inputs and 3 taps, a0 a1 a2 b0 b1 b2
      // becomes a0 b0 a1 b1 a2 b2.
      TransposeMatrixF32(&by_tap[o * depth], weight, dims);
    }
    PackMatrixB(packed + g * matrix, by_tap.data(), outputs, depth, true);
  }
}

void ConvTileExecutor::Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& to) {
  const Image out = ImageOf<4>(to);
  const Tiles* filter = TilesFor(out);
  if (filter) return RunTiles(rt, threads, *filter, ImageOf<4>(in), out);
  // Needed on this path only, as RunTiles gets its weights from TileWeights.
  NeedWeight();
  RunGathered(rt, threads, in, out);
}

// What a group's kernel sees from some pixels of an output of `width`, as a packed tile. One tap at
// a time goes through `scratch`, which stays in the first cache.
void ConvTileExecutor::PackWindows(const Source& in, int group, Band pixels, int width,
                                   float* packed, float* scratch) const {
  const ConvolutionParams& p = *conv_param_;
  const int inputs = p.group_inputs(), count = pixels.size();
  // A group may begin inside a block. Group 1 of 6 inputs begins at channel 6, so `data` points at
  // block 1, shift is 2 and 2 blocks are read.
  const int shift = group * inputs % 4, blocks = BlocksOf(shift + inputs);
  const float* data = in.data + group * inputs / 4 * in.plane;
  const int first_y = pixels.first / width, first_x = pixels.first % width;
  for (int64_t fy = 0; fy < p.kernel_h; ++fy) {
    for (int64_t fx = 0; fx < p.kernel_w; ++fx, packed += int64_t{inputs} * count) {
      // Cuts the pixels where an output row ends, as the source row changes there. For a width of
      // 10, pixels 8 to 13 make runs of 2 and 4.
      for (int64_t done = 0, y = first_y, x = first_x; done < count; ++y, x = 0) {
        const int run = std::min(width - x, count - done);
        const int64_t row = y * p.stride_h - p.pad_y + fy * p.dilate_y;
        const int64_t left = x * p.stride_w - p.pad_x + fx * p.dilate_x;
        // A source row in the border leaves nothing inside, so the run becomes zeros.
        Band inside = {0, row >= 0 && row < in.h ? run : 0};
        if (left < 0 || left + (run - 1ll) * p.stride_w >= in.w) {
          // Clips the run to the picture's columns. With left -1, stride 2, a run of 4 and a width
          // of 5, columns -1, 1, 3 and 5 are wanted, so `inside` is {1, 3}.
          inside = TapsInside(left, inside.end, p.stride_w, in.w);
        }
        const int64_t column = left + int64_t{inside.first} * p.stride_w;
        // With nothing inside, row and column may be out of range, so no address is formed from
        // them.
        const float* from = inside.size() > 0 ? data + row * in.row + column * in.lanes : data;
        if (in.lanes == 1) {
          CopyRuns<1>(from, in.plane, p.stride_w, packed + done, count, inputs, inside, run);
        } else {
          CopyRuns<4>(from, in.plane, p.stride_w, scratch + 4 * done, 4 * count, blocks, inside,
                      run);
        }
        done += run;
      }
      // Planes were copied straight into the packed layout, `count` pixels for each input.
      if (in.lanes == 1) continue;
      float* tap = scratch;
      if (shift > 0) {
        tap += int64_t{4} * blocks * count;
        // Moves the group's first channel to lane 0, since the packed tile has to begin with it.
        // The result goes behind the gathered blocks, not over them.
        BlockedKernels<4>::Get().move(scratch, 4 * count, shift, tap, 4 * count, 0, inputs, count);
      }
      PackTileA(packed, tap, count, inputs, count);
    }
  }
}

void ConvTileExecutor::RunGathered(ZEMRTResource& rt, int threads, ZEMBuff& from,
                                   const Image& out) const {
  const ConvolutionParams& p = *conv_param_;
  const auto picture = [&](int b) -> Source {
    if (from.data_type() == ZEM_FP32) {
      const ZEMBuffFp32Proxy in = Fp32View(from);
      return {in.plane(b, 0), 1, in.h, in.w, in.row_stride, in.plane_stride};
    }
    const Image in = ImageOf<4>(from);
    return {in.at(b, 0), 4, in.h, in.w, in.row_stride(), in.block_stride()};
  };
  const int outputs = p.group_outputs(), blocks = BlocksOf(outputs);
  const int pixels = out.h * out.w, tile = TilePixels();
  const int64_t depth = p.group_inputs() * p.taps();
  // When a group's outputs don't fill whole blocks, groups share one: with 6 outputs, group 1
  // starts at lane 2 of block 1. The product then goes to scratch and is moved into place.
  const bool regrouped = p.group > 1 && outputs % 4 != 0;
  const PostClampParams post = GetPostClampParams();

  // Behind the packed tile: a tap as it was gathered and as it was shifted, or a group's outputs.
  const int64_t spare = std::max<int64_t>(2 * BlocksOf(p.group_inputs()) + 1, blocks) * 4;
  const int bands = BandsOf(out, threads);
  // For 3 inputs a group, group 1 starts at lane 3, gathers 2 blocks and shifts them into 1, which
  // is the 2 * 1 + 1 blocks of spare.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, (depth + spare) * tile);
  ForBands(rt, bands, [&](int band) {
    const Band own = PartOf({0, pixels}, kPixelStep, band, bands);
    float *const packed = scratch[band], *const behind = packed + depth * tile;
    for (int b = 0; b < out.n; ++b) {
      const Source in = picture(b);
      for (Band next = {own.first, own.first}; next.end < own.end;) {
        next = {next.end, next.end + std::min(tile, own.end - next.end)};
        const int count = next.size();
        for (int g = 0; g < p.group; ++g) {
          PackWindows(in, g, next, out.w, packed, behind);
          // Weights and bias are padded to whole blocks per group, so this offset also holds when
          // the outputs are regrouped.
          const int64_t channel = int64_t{g} * blocks * 4;
          MultiplyTile(regrouped ? behind : out.at(b, g * blocks, 0, next.first), blocks,
                       regrouped ? count : pixels, packed, count, depth,
                       packed_weight() + channel * depth, padded_bias_.data() + channel,
                       post.data());
          if (!regrouped) continue;
          BlockedKernels<4>::Get().move(behind, 4 * count, 0, out.at(b, 0, 0, next.first),
                                        out.block_stride(), g * outputs, outputs, count);
        }
        // Waits for the last group, because a block may hold outputs of two groups.
        FinishPixels(out.Picture(b), next);
      }
    }
  });
}

void ConvTileExecutor::RunTiles(ZEMRTResource& rt, int threads, const Tiles& filter,
                                const Image& in, const Image& out) {
  const float* weights = TileWeights(filter);
  const ConvolutionParams& p = *conv_param_;
  const int points = filter.side * filter.side;
  const int across = PartsOf(out.w, TileStrip::kSide);
  const int tiles = PartsOf(out.h, TileStrip::kSide) * across;
  const int bands = BandsOf(out, threads), run = TilePixels();

  // A strip is one run of the product. Every strip reads all the weights, so a band's last one
  // takes in a short rest.
  const auto strips_of = [&](int count) { return std::max((count + run / 2) / run, 1); };
  // An odd number of cache lines, so that the points of a tile fall into different sets.
  const int64_t slot = RoundUp(int64_t{std::max(in.blocks(), out.blocks())} * run * 6, 32) + 16;
  // The 6 in `slot` is 4 lanes times one and a half runs, as a last strip may be that long. One
  // packed tile lies behind the points.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, points * slot + int64_t{in.c} * run);
  // Counted for the largest band; a shorter band skips the pieces beyond its last strip.
  const int strips = strips_of(RoundUp(PartsOf(tiles, bands), kPixelStep));
  ForPieces(rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    const Band all = PartOf({0, tiles}, kPixelStep, band, bands);
    // Pieces count the strips of one picture after another: with 3 strips, piece 7 is strip 1 of
    // picture 2.
    const int index = piece % strips, last = strips_of(all.size()) - 1;
    if (all.size() == 0 || index > last) return;
    const int first = all.first + index * run;
    const Band own = {first, index == last ? all.end : first + run};
    const TileStrip strip = {own, across, p.pad_y, p.pad_x, scratch[worker], slot};
    filter.into(in.Picture(piece / strips), strip);
    for (int64_t point = 0; point < points; ++point) {
      float* values = strip.points + point * slot;
      // The product overwrites its own input. That works because Run packs the pixels of a tile
      // before it writes those same pixels.
      PackedMatrixPlan({values, {in.blocks(), own.size(), 4}},
                       weights + point * out.blocks() * 4 * in.c, in.c,
                       {values, {out.blocks(), own.size(), 4}}, nullptr, nullptr)
          .Run({0, own.size()}, strip.points + points * slot);
    }
    // Bias and activation belong to pixels, not to transformed points, so the products got null
    // for both and they are applied here.
    filter.out_of(strip, padded_bias_.data(), p.activation(), out.Picture(piece / strips));
  });
}

}  // namespace zem
