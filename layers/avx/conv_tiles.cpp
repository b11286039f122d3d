// Convolutions with the tile filter.
#include <algorithm>

#include "core/bands.h"
#include "layers/avx/conv_state.h"

namespace zem {
namespace {

constexpr int kTransform = 12;  // products of a tile that take as long as transforming it

int64_t Parts(int64_t count, int64_t size) { return (count + size - 1) / size; }

// Whether bands take tiles, or else output channels, because few tiles don't fill the lanes of
// every band. Then each band transforms the whole input.
bool FasterByRows(int tiles, int lanes, int outputs, int bands) {
  const int64_t by_rows = Parts(Parts(tiles, bands), lanes) * (outputs + kTransform);
  const int64_t by_outputs =
      Parts(tiles, lanes) * (Parts(Parts(outputs, 8), bands) * 8 + kTransform);
  return by_rows <= by_outputs;
}

// Products for each pair of channels. The number of lanes must not count, or the bits differ.
int64_t TileCost(int tile, int kernel, int height, int width) {
  const int side = tile - kernel + 1;
  const int64_t tiles = int64_t{(height + side - 1) / side} * ((width + side - 1) / side);
  return tile * tile * RoundUp(tiles, 8);
}

// Whether tiles of 4 are worth their products, which are more. They fill all lanes on any plane,
// and have fewer weights. Measured for 15 sizes of planes with 16 to 256 channels.
bool FasterInSmallTiles(int tile, int kernel, const ZEMBuffFp32Proxy& out) {
  const int64_t products = int64_t{16} * ((out.h + 1) / 2) * ((out.w + 1) / 2);
  constexpr int kWidest = 512;  // strips are whole rows of tiles, and must stay in the cache
  return kernel == 3 && out.c % kChannelStep == 0 && out.w <= kWidest &&
         products <= 1.3 * TileCost(tile, kernel, out.h, out.w);
}

// 4, 6 or 8, or 0 where another way is faster.
int TileSize(const ConvGeometry& g, int inputs, const ZEMBuffFp32Proxy& out) {
  const int kernel = g.kernel_w;
  if (g.group != 1 || g.kernel_h != kernel || (kernel != 3 && kernel != 5) || g.stride_w != 1 ||
      g.stride_h != 1 || g.dilate_x != 1 || g.dilate_y != 1 || inputs < kLeastTileInputs ||
      out.c < 4) {
    return 0;
  }
  const int tile = TileCost(6, kernel, out.h, out.w) < TileCost(8, kernel, out.h, out.w) ? 6 : 8;
  if (!TilesBeatDirect(tile, kernel, out.h, out.w)) return 0;
  return FasterInSmallTiles(tile, kernel, out) ? 4 : tile;
}

const float* PackedWeights(const ConvAVXState& state, int tile, int inputs, int outputs) {
  LargeVector<float>& packed = state.forms->tiles[tile / 2 - 2];
  const auto pack = [&](const float* weight, float* to) {
    state.kernels().tiles(tile, state.kernel_w).pack(weight, outputs, inputs, to);
  };
  if (packed.empty()) state.forms->Make(packed, tile * tile * PackedSize(outputs, inputs), pack);
  return packed.data();
}

// In how many parts bands take rows of small tiles: as many as there are bands, unless these are
// clearly faster where several share a part. They share its output channels then, and each
// transforms its whole input.
int PartsOfRows(int rows, int outputs, int bands) {
  constexpr int kStep = kSmallTileOutputs;
  const auto time = [&](int parts) {
    const int64_t steps = Parts(Parts(outputs, kStep), bands / parts);
    return Parts(rows, parts) * (steps * kStep + kTransform);
  };
  int best = bands;
  for (int parts = bands / 2; parts > 0; --parts) {
    if (bands % parts == 0 && 1.2 * time(parts) < time(best)) best = parts;
  }
  return best;
}

// Bands take rows of tiles, or output channels where there are so many weights that reading them
// takes longest.
void ConvInSmallTiles(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                      const ConvAVXState& state) {
  constexpr int kManyWeights = 1 << 20, kStrip = 32, kOutputs = kSmallTileOutputs;
  const TileKernels& filter = state.kernels().tiles(4, 3);
  ConvJob whole = state.Job(in, 0, 0, out);
  whole.weights = PackedWeights(state, 4, in.c, out.c);
  const int rows = (out.h + 1) / 2, across = filter.tiles(whole) / rows;
  const int64_t weights = int64_t{16} * in.c * out.c;
  const int bands = BandsFor(1.0 / 8 * weights * rows * across * out.n, state.thread_num);
  const bool by_outputs = weights >= kManyWeights && out.c / kOutputs >= bands;
  const int parts = by_outputs ? 1 : PartsOfRows(rows, out.c, bands);
  const int most = (rows + parts - 1) / parts;
  const int strips = (most * across + kStrip - 1) / kStrip;
  const ScratchPieces scratch = state.rt->GetSharedWorkSpace(
      bands, filter.scratch(whole, (most + strips - 1) / strips * across));
  ForPieces(*state.rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    const Band own = PartOf({0, rows}, 1, band % parts, parts);
    const Band strip = PartOf(own, 1, piece % strips, strips);
    const Band outputs = PartOf({0, out.c}, kOutputs, band / parts, bands / parts);
    if (strip.size() == 0 || outputs.size() == 0) return;
    ConvJob job = whole;
    job.in.data = in.plane(piece / strips, 0);
    job.out.data = out.plane(piece / strips, 0);
    filter.run(job, {{strip.first * across, strip.end * across}, outputs}, scratch[worker]);
  });
}

}  // namespace

// Transforms take time too: measured in 124 shapes, this is within a tenth of the faster way.
bool TilesBeatDirect(int tile, int kernel, int height, int width) {
  const int64_t direct = int64_t{kernel} * kernel * height * RoundUp(width, width < 8 ? 1 : 8);
  return 1.4 * TileCost(tile, kernel, height, width) <= direct;
}

void ConvInTiles(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                 const ConvAVXState& state) {
  const int tile = TileSize(state, in.c, out);
  if (tile == 0) return ConvInRows(in, out, state);
  if (tile == 4) return ConvInSmallTiles(in, out, state);
  const ConvKernels& kernels = state.kernels();
  const TileKernels& filter = kernels.tiles(tile, state.kernel_w);
  ConvJob whole = state.Job(in, 0, 0, out);
  const int tiles = filter.tiles(whole);
  constexpr int kMostKept = 1 << 22;  // of 256 channels, which is up to 1.7 times as fast
  const double floats = 1.0 * tile * tile * PackedSize(out.c, in.c);
  const bool makes_weights = out.c % 8 == 0 && MakesTileWeights(out.n, tiles, floats, kMostKept);
  whole.weights = makes_weights ? nullptr : PackedWeights(state, tile, in.c, out.c);
  const float* const unpacked = makes_weights ? state.weight() : nullptr;
  const double products = 1.0 * in.c * out.c + kTransform * (in.c + out.c);
  const double work = 1.0 / 8 * tile * tile * tiles * out.n * products;
  // Threads that share a single row of tiles mostly wait for each other's cache lines, unless there
  // is more to do with weights, which they share then.
  constexpr double kLeastInOneRow = 1'000'000;
  const bool in_one_row = out.h < 8 && !SharedByChannels(out, state.thread_num);
  const int bands = BandsFor(work, state.thread_num, in_one_row ? kLeastInOneRow : kLeastWork);
  const bool by_rows = !makes_weights && FasterByRows(tiles, kernels.lanes, out.c, bands);
  constexpr int kStrip = 48;  // what the registers of 16 lanes hold, and the cache
  const int most = by_rows ? (tiles + bands - 1) / bands : tiles;
  const int strips = makes_weights ? 1 : (most + kStrip - 1) / kStrip;
  const ScratchPieces scratch =
      state.rt->GetSharedWorkSpace(bands, filter.scratch(whole, makes_weights ? tiles : kStrip));
  ForPieces(*state.rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    const Band own = by_rows ? PartOf({0, tiles}, 1, band, bands) : Band{0, tiles};
    const Band channels = by_rows ? Band{0, out.c} : PartOf({0, out.c}, 8, band, bands);
    const Band strip = PartOf(own, kernels.lanes, piece % strips, strips);
    if (strip.size() == 0 || channels.size() == 0) return;
    ConvJob job = whole;
    job.in.data = in.plane(piece / strips, 0);
    job.out.data = out.plane(piece / strips, 0);
    filter.run(job, {strip, channels, unpacked}, scratch[worker]);
  });
}

}  // namespace zem
