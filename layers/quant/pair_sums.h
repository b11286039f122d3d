#pragma once

#include <cstdint>

#include "zem/core/zembuff_proxy.h"

// The integer core of 8-bit convolutions, for every instruction set. Files built for one include
// this header, so it holds nothing that isn't inlined, and no containers.
//
// A pair is two 16-bit numbers in an int32: the codes of two input channels, or their weights. One
// instruction multiplies pairs and adds both products, exactly. Each instruction set brings a
// Register:
//
//   Sums                       a vector of int, kLanes of them
//   Dot(Sums a, Sums b)        in each lane, the sum of the two products of the pairs
//   Add(Sums a, Sums b)        which wraps
namespace zem {

constexpr int kPairBlock = 4;     // output channels whose weights lie side by side
constexpr int kPairColumns = 32;  // rows of sums and of pairs have this many to spare

// One output row of up to kPairBlock channels. A step is one kernel position of one pair.
struct PairRow {
  const int32_t* pairs;    // where the window of the first column begins; the next is one further
  const int64_t* offsets;  // of each step, from there
  const int32_t* weights;  // kPairBlock for each step
  const int32_t* bias;
  int64_t steps;
  int channels;
  int width;
  int32_t* sums;  // a row for each channel
  int64_t sums_stride;
};

template <class Register, int kChannels, int kVectors>
ZEM_ALWAYS_INLINE void SumPairTile(const PairRow& row, int first_channel, int64_t column) {
  using Sums = typename Register::Sums;
  Sums sums[kChannels][kVectors];
#pragma GCC unroll 16
  for (int i = 0; i < kChannels * kVectors; ++i) {
    sums[i / kVectors][i % kVectors] = Sums{} + row.bias[first_channel + i / kVectors];
  }
  const int32_t* window = row.pairs + column;
  const int32_t* weights = row.weights + first_channel;
  for (int64_t step = 0; step < row.steps; ++step, weights += kPairBlock) {
    const int32_t* from = window + row.offsets[step];
    Sums pairs[kVectors];
#pragma GCC unroll 8
    for (int v = 0; v < kVectors; ++v)
      __builtin_memcpy(&pairs[v], from + v * Register::kLanes, sizeof(Sums));
#pragma GCC unroll 4
    for (int ch = 0; ch < kChannels; ++ch) {
      const Sums weight = Sums{} + weights[ch];
      // Twelve sums leave one register too few. Left alone, g++ keeps a sum in memory, for which
      // every step then waits; so the last pairs are read anew for each channel.
      if constexpr (kChannels * kVectors == 12) {
        asm volatile("" : "+r"(from));
        __builtin_memcpy(&pairs[kVectors - 1], from + (kVectors - 1) * Register::kLanes,
                         sizeof(Sums));
      }
#pragma GCC unroll 8
      for (int v = 0; v < kVectors; ++v) {
        sums[ch][v] = Register::Add(sums[ch][v], Register::Dot(pairs[v], weight));
      }
    }
  }
#pragma GCC unroll 16
  for (int i = 0; i < kChannels * kVectors; ++i) {
    const Sums sum = sums[i / kVectors][i % kVectors];
    __builtin_memcpy(row.sums + (first_channel + i / kVectors) * row.sums_stride + column +
                         i % kVectors * Register::kLanes,
                     &sum, sizeof(Sums));
  }
}

// Tiles of kVectors registers, then narrower ones for what is left of the row.
template <class Register, int kChannels, int kVectors>
ZEM_ALWAYS_INLINE void SumPairTiles(const PairRow& row, int first_channel, int64_t column = 0) {
  for (; row.width - column > (kVectors - 1) * Register::kLanes;
       column += kVectors * Register::kLanes) {
    SumPairTile<Register, kChannels, kVectors>(row, first_channel, column);
  }
  if constexpr (kVectors > 1) {
    SumPairTiles<Register, kChannels, kVectors - 1>(row, first_channel, column);
  }
}

// kPairBlock x kVectors sums stay in registers. Single channels, as depthwise layers have them,
// take wider tiles.
template <class Register, int kVectors>
ZEM_ALWAYS_INLINE void SumPairRow(const PairRow& row) {
  static_assert(Register::kLanes <= kPairColumns);
  if (row.channels == kPairBlock) return SumPairTiles<Register, kPairBlock, kVectors>(row, 0);
  for (int ch = 0; ch < row.channels; ++ch) SumPairTiles<Register, 1, 4>(row, ch);
}

}  // namespace zem
