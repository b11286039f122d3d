#include "layers/cpu/windows.h"

#include <xmmintrin.h>

#include <algorithm>
#include <array>
#include <cfloat>

#include "zem/core/zembuff_proxy.h"

// Every function here is Run with another Kind, which says what a result starts with and what an
// element adds to it. Run goes through
//
//   passes  up to 256 elements of the window at a time, listed once for all results (Taps),
//   blocks  8 results side by side, one in each lane (ForEachBlock),
//   channels, 4 at a time, which share the loaded elements (AddTaps).
//
// A block takes one of three roads. Where its windows begin side by side, lanes are loaded straight
// from the source. Otherwise they are first gathered, once for all channels. A single result has no
// use for lanes. Each result adds its elements in the window's order on all three.
namespace zem {
namespace {

constexpr int kLanes = 8;     // results side by side: two registers of four
constexpr int kChannels = 4;  // at once: 8 sums, 2 sources and a weight fit the 16 registers
constexpr int kTaps = 256;    // elements in one pass: what is gathered for them stays near the core

struct Lanes {
  __m128 low;
  __m128 high;
};

ZEM_ALWAYS_INLINE Lanes Load(const float* from) {
  return {_mm_loadu_ps(from), _mm_loadu_ps(from + 4)};
}

ZEM_ALWAYS_INLINE void Store(const Lanes& lanes, float* to) {
  _mm_storeu_ps(to, lanes.low);
  _mm_storeu_ps(to + 4, lanes.high);
}

// Every second one of 15 elements; a 16th might lie behind the end of the memory.
ZEM_ALWAYS_INLINE Lanes LoadEverySecond(const float* from) {
  return {_mm_shuffle_ps(_mm_loadu_ps(from), _mm_loadu_ps(from + 4), _MM_SHUFFLE(2, 0, 2, 0)),
          _mm_shuffle_ps(_mm_loadu_ps(from + 8), _mm_loadu_ps(from + 11), _MM_SHUFFLE(3, 1, 2, 0))};
}

ZEM_ALWAYS_INLINE Lanes LoadEach(const float* from, const int64_t* at) {
  return {_mm_setr_ps(from[at[0]], from[at[1]], from[at[2]], from[at[3]]),
          _mm_setr_ps(from[at[4]], from[at[5]], from[at[6]], from[at[7]])};
}

// Eight results that follow each other in reading order. A block may run over the ends of rows, so
// that narrow pictures use all lanes too; its results then have a place each.
struct Block {
  const float* src;  // the first one's window
  float* dst;
  bool in_row;        // the windows begin in one row,
  bool side_by_side;  // and the results follow each other without gaps
  int count;          // fewer than 8 only at the very end; the other lanes repeat the first
  int64_t from[kLanes];
  int64_t to[kLanes];
};

ZEM_ALWAYS_INLINE Lanes ReadResults(const Block& block, const float* dst) {
  if (block.side_by_side) return Load(dst);
  float lanes[kLanes] = {};
  for (int i = 0; i < block.count; ++i) lanes[i] = dst[block.to[i]];
  return Load(lanes);
}

ZEM_ALWAYS_INLINE void WriteResults(const Block& block, const Lanes& results, float* dst) {
  if (block.side_by_side) return Store(results, dst);
  float lanes[kLanes];
  Store(results, lanes);
  for (int i = 0; i < block.count; ++i) dst[block.to[i]] = lanes[i];
}

template <typename Work>
ZEM_ALWAYS_INLINE void ForEachBlock(const WindowGrid& grid, const float* src, float* dst,
                                    Work work) {
  Block block;
  int y = 0;
  int x = 0;
  while (y < grid.h && grid.w > 0) {
    const int64_t src_begin = y * grid.src_row + x * grid.src_column;
    const int64_t dst_begin = y * grid.dst_row + x * grid.dst_column;
    block.src = src + src_begin;
    block.dst = dst + dst_begin;
    block.in_row = x + kLanes <= grid.w;
    block.side_by_side = block.in_row && grid.dst_column == 1;
    if (block.in_row) {
      block.count = kLanes;
      if (!block.side_by_side) {
        for (int i = 0; i < kLanes; ++i) block.to[i] = i * grid.dst_column;
      }
      x += kLanes;
      if (x == grid.w) {
        x = 0;
        ++y;
      }
    } else {
      std::fill_n(block.from, kLanes, 0);
      for (block.count = 0; block.count < kLanes && y < grid.h; ++block.count) {
        block.from[block.count] = y * grid.src_row + x * grid.src_column - src_begin;
        block.to[block.count] = y * grid.dst_row + x * grid.dst_column - dst_begin;
        if (++x == grid.w) {
          x = 0;
          ++y;
        }
      }
    }
    work(block);
  }
}

// The elements of a window that one pass adds, as offsets from the window's beginning.
class Taps {
 public:
  explicit Taps(const Window& window)
      : window_(window), all_(int64_t{window.c} * window.h * window.w) {
    List();
  }

  // Moves on to the next pass, if there is one.
  bool Next() {
    first += kTaps;
    if (first >= all_) return false;
    List();
    return true;
  }

  int64_t first = 0;  // the number in the window of at[0]
  int count = 0;
  bool rising = true;
  int64_t at[kTaps];

 private:
  void List() {
    count = static_cast<int>(std::min<int64_t>(kTaps, all_ - first));
    rising = true;
    for (int i = 0; i < count; ++i) {
      at[i] = ch_ * window_.plane + y_ * window_.row + x_ * window_.column;
      rising = rising && (i == 0 || at[i] > at[i - 1]);
      if (++x_ < window_.w) continue;
      x_ = 0;
      if (++y_ < window_.h) continue;
      y_ = 0;
      ++ch_;
    }
  }

  const Window window_;
  const int64_t all_;
  int64_t ch_ = 0;  // of the next tap
  int y_ = 0;
  int x_ = 0;
};

// The elements of one pass, where a block's lanes don't find them side by side.
struct Gathered {
  alignas(16) float lanes[kTaps][kLanes];

  static constexpr auto kPlaces = [] {
    std::array<int64_t, kTaps> places{};
    for (int i = 0; i < kTaps; ++i) places[i] = i * kLanes;
    return places;
  }();

  // When the taps rise, four of them that end 3 behind the first are neighbours.
  ZEM_ALWAYS_INLINE void Fill(const Block& block, int64_t step, const Taps& pass) {
    const int64_t* taps = pass.at;
    const int count = pass.count;
    if (block.in_row && step == 2) {
      for (int i = 0; i < count; ++i) Store(LoadEverySecond(block.src + taps[i]), lanes[i]);
      return;
    }
    int64_t at[kLanes];
    for (int i = 0; i < kLanes; ++i) at[i] = block.in_row ? i * step : block.from[i];
    int i = 0;
    while (i < count) {
      const float* from = block.src + taps[i];
      if (pass.rising && i + 4 <= count && taps[i + 3] - taps[i] == 3) {
        Turn(from, at, lanes[i]);
        Turn(from, at + 4, lanes[i] + 4);
        i += 4;
      } else {
        Store(LoadEach(from, at), lanes[i]);
        ++i;
      }
    }
  }

 private:
  // Four lanes of four taps that lie side by side are loaded by lane and stored by tap.
  ZEM_ALWAYS_INLINE static void Turn(const float* from, const int64_t* at, float* to) {
    __m128 a = _mm_loadu_ps(from + at[0]);
    __m128 b = _mm_loadu_ps(from + at[1]);
    __m128 c = _mm_loadu_ps(from + at[2]);
    __m128 d = _mm_loadu_ps(from + at[3]);
    _MM_TRANSPOSE4_PS(a, b, c, d);
    _mm_store_ps(to, a);
    _mm_store_ps(to + kLanes, b);
    _mm_store_ps(to + 2 * kLanes, c);
    _mm_store_ps(to + 3 * kLanes, d);
  }
};

// What is made of a window: the value that it starts with, and what an element adds to it.
// With kByPass every pass begins a sum of its own, which is then added to those before it.

struct Products {
  static constexpr bool kByPass = false;
  const WindowWeights& weights;

  float Start(int64_t channel) const { return weights.start ? weights.start[channel] : 0.0f; }
  ZEM_ALWAYS_INLINE __m128 Add(__m128 sum, __m128 element, int64_t channel, int64_t tap) const {
    return sum + element * _mm_set1_ps(weights.weight[channel * weights.weight_stride + tap]);
  }
};

struct Sums {
  static constexpr bool kByPass = true;  // a float that holds millions has no room for another one

  float Start(int64_t) const { return 0.0f; }
  ZEM_ALWAYS_INLINE __m128 Add(__m128 sum, __m128 element, int64_t, int64_t) const {
    return sum + element;
  }
};

struct Squares : Sums {
  ZEM_ALWAYS_INLINE __m128 Add(__m128 sum, __m128 element, int64_t, int64_t) const {
    return sum + element * element;
  }
};

struct Maxima {
  static constexpr bool kByPass = false;

  float Start(int64_t) const { return -FLT_MAX; }
  // The instruction gives its second operand unless the first is greater: NaN never wins.
  ZEM_ALWAYS_INLINE __m128 Add(__m128 largest, __m128 element, int64_t, int64_t) const {
    return _mm_max_ps(element, largest);
  }
};

// One pass over one block. Unless it `starts` them, the results stand in their place already.
template <class Kind>
struct BlockPass {
  const Kind& kind;
  const Block& block;
  const Taps& taps;
  bool starts;

  ZEM_ALWAYS_INLINE void AddToSingleResult() const {
    __m128 result = starts || Kind::kByPass ? _mm_set_ss(kind.Start(0)) : _mm_load_ss(block.dst);
    for (int tap = 0; tap < taps.count; ++tap) {
      result = kind.Add(result, _mm_load_ss(block.src + taps.at[tap]), 0, taps.first + tap);
    }
    if (Kind::kByPass && !starts) result += _mm_load_ss(block.dst);
    _mm_store_ss(block.dst, result);
  }

  // For kAtOnce channels from `channel` on. The lanes of tap i lie at from + places[i].
  template <int kAtOnce>
  ZEM_ALWAYS_INLINE void AddTaps(const float* from, const int64_t* places, int64_t channel,
                                 int64_t dst_plane) const {
    Lanes results[kAtOnce];
    float* to = block.dst + channel * dst_plane;
#pragma GCC unroll 4
    for (int i = 0; i < kAtOnce; ++i) {
      const __m128 start = _mm_set1_ps(kind.Start(channel + i));
      results[i] =
          starts || Kind::kByPass ? Lanes{start, start} : ReadResults(block, to + i * dst_plane);
    }
    const int64_t first = taps.first;
    for (int tap = 0, count = taps.count; tap < count; ++tap) {
      const Lanes elements = Load(from + places[tap]);
#pragma GCC unroll 4
      for (int i = 0; i < kAtOnce; ++i) {
        results[i].low = kind.Add(results[i].low, elements.low, channel + i, first + tap);
        results[i].high = kind.Add(results[i].high, elements.high, channel + i, first + tap);
      }
    }
#pragma GCC unroll 4
    for (int i = 0; i < kAtOnce; ++i) {
      if (Kind::kByPass && !starts) {
        const Lanes before = ReadResults(block, to + i * dst_plane);
        results[i] = {results[i].low + before.low, results[i].high + before.high};
      }
      WriteResults(block, results[i], to + i * dst_plane);
    }
  }
};

template <class Kind>
void Run(const Window& window, const WindowGrid& grid, const Kind& kind, int64_t channels,
         int64_t dst_plane, const float* src, float* dst, bool adds = false) {
  Taps taps(window);
  Gathered gathered;
  do {
    ForEachBlock(grid, src, dst, [&](const Block& block) {
      const BlockPass<Kind> pass{kind, block, taps, taps.first == 0 && !adds};
      if (block.count == 1 && channels == 1) return pass.AddToSingleResult();
      const float* from = block.src;
      const int64_t* places = taps.at;
      if (!block.in_row || grid.src_column != 1) {
        gathered.Fill(block, grid.src_column, taps);
        from = gathered.lanes[0];
        places = Gathered::kPlaces.data();
      }
      int64_t channel = 0;
      for (; channel + kChannels <= channels; channel += kChannels) {
        pass.template AddTaps<kChannels>(from, places, channel, dst_plane);
      }
      for (; channel < channels; ++channel)
        pass.template AddTaps<1>(from, places, channel, dst_plane);
    });
  } while (taps.Next());
}

}  // namespace

void SumProducts(const Window& window, const WindowGrid& grid, const WindowWeights& weights,
                 const float* src, float* dst) {
  Run(window, grid, Products{weights}, weights.channels, weights.dst_plane, src, dst, weights.adds);
}

void SumWindows(const Window& window, const WindowGrid& grid, const float* src, float* dst) {
  Run(window, grid, Sums(), 1, 0, src, dst);
}

void SumSquares(const Window& window, const WindowGrid& grid, const float* src, float* dst) {
  Run(window, grid, Squares(), 1, 0, src, dst);
}

void AverageWindows(const Window& window, const WindowGrid& grid, const float* src, float* dst) {
  SumWindows(window, grid, src, dst);
  const float count = static_cast<float>(int64_t{window.c} * window.h * window.w);
  for (int y = 0; y < grid.h; ++y) {
    float* row = dst + y * grid.dst_row;
    for (int x = 0; x < grid.w; ++x) row[x * grid.dst_column] /= count;
  }
}

void MaxWindows(const Window& window, const WindowGrid& grid, const float* src, float* dst) {
  Run(window, grid, Maxima(), 1, 0, src, dst);
}

}  // namespace zem
