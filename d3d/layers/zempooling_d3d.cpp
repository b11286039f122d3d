/*
 * Pools by sliding windows or over whole slices, for maxima and averages alike. For windows,
 * PoolWindows folds the input rows under an output row into one row of partial results and then
 * folds that row's columns, so a 3 x 3 window takes two folds of 3 instead of one of 9. Span clips
 * windows at the edges, and Fold supplies the arithmetic. DeviceParamPooling::Run binds the
 * tensors at t0 and u1, where the passes look for them, and needs its shader loaded beforehand.
 */
#include "d3d/layers/zempooling_d3d.h"

#include <cfloat>

#include "d3d/layers/slice_mean.h"
#include "d3d/pieces.h"

namespace zem {
namespace {

// For floats and for texels. A NaN never is a maximum.
template <bool kAverage>
struct Fold {
  // What an empty window folds to, and for maxima also one with nothing but NaN.
  static constexpr float kStart = kAverage ? 0 : -FLT_MAX;

  template <typename T, typename... Rest>
  static T Of(T y, Rest... x) {
    return kAverage ? ((y += x), ...) : ((y = x > y ? x : y), ...);
  }

  // `out` of the rows row(i, k) for i from `span.first` on. Three are read at a time, and k says
  // which of these it is.
  template <typename Row>
  static void Rows(float* out, int count, Band span, Row row) {
    const auto first = [](auto... x) { return Of(kStart, x...); };
    const auto further = [](auto... x) { return Of(x...); };
    int i = span.first;
    if (span.size() <= 0) {
      std::fill_n(out, count, kStart);
    } else if (span.size() == 1) {
      MapRows(out, count, first, row(i, 0));
    } else if (span.size() % 2 == 0) {
      MapRows(out, count, first, row(i, 0), row(i + 1, 1));
    } else {
      MapRows(out, count, first, row(i, 0), row(i + 1, 1), row(i + 2, 2));
    }
    // Five rows go as three and then two; after one to three rows i is already at or past the end.
    // Later calls use k 0 and 1 again, as the earlier rows are folded by then.
    for (i += 2 + span.size() % 2; i < span.end; i += 2) {
      MapRows(out, count, further, out, row(i, 0), row(i + 1, 1));
    }
  }
};

// What a window covers of the input along one axis.
struct Span {
  Span(const PoolingWords::Axis& axis, int64_t index, int size) {
    const int64_t start = index * axis.stride - axis.pad;
    const int64_t stop = start + axis.kernel;
    // With repeats the start goes no further than size - 1, so even a window wholly behind the
    // input holds the last element.
    const int64_t last = axis.repeats ? size - 1 : size;
    inside = {static_cast<int>(std::clamp<int64_t>(start, 0, last)),
              static_cast<int>(std::clamp<int64_t>(stop, 0, size))};
    // With size 5, kernel 3, stride 2 and no pad, window 2 starts at 4 and stops at 7: inside is
    // {4, 5} and again is 7 - 5 = 2, so the last element counts three times.
    again = axis.repeats && stop > size ? stop - std::max<int64_t>(start + 1, size) : 0;
  }

  Band inside;
  float again;  // how many more times the last one counts
};

// The rows of an output row's windows are folded into one, and then its columns.
template <bool kAverage>
void PoolWindows(ProgramPass& pass, const PoolingWords& words) {
  using F = Fold<kAverage>;
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& out = pass.bound.u[1];
  const PoolingWords::Axis across = words.across;
  const int count = 4 * in.width;
  const int width = out.width;
  // Averages divide by the full kernel, so places in the border count as zeros: at the first
  // corner with pad 1, a 3 x 3 window sums four values and divides by 9.
  const float area = static_cast<float>(words.down.kernel) * across.kernel;
  float* spare_in = pass.Scratch(3 * count);
  float* spare_out = pass.Scratch(4 * width);
  float* folded = pass.Scratch(count);
  const auto* columns = reinterpret_cast<const Texel*>(folded);
  const Texel start = Texel{} + F::kStart;

  // These columns have their whole window inside.
  const int64_t room = int64_t{in.width} + across.pad - across.kernel;
  // Input width 8, kernel 3, stride 2 and pad 1 give begin 1, room 6 and end 4: window 1 starts at
  // column 1, and window 3 stops at 8. A kernel too wide makes room negative, and then clipped
  // does all columns.
  const int begin =
      std::min<int64_t>((int64_t{across.pad} + across.stride - 1) / across.stride, width);
  const int end = std::clamp<int64_t>(room < 0 ? 0 : room / across.stride + 1, begin, width);

  const auto clipped = [&](int x) {
    const Span span(across, x, in.width);
    Texel result = start;
    for (int i = span.inside.first; i < span.inside.end; ++i) result = F::Of(result, columns[i]);
    return kAverage && span.again > 0 ? result + span.again * columns[in.width - 1] : result;
  };
  const auto inner = [&](Texel* row, auto kernel) {
    for (int64_t x = begin; x < end; ++x) {
      const Texel* from = columns + (x * across.stride - across.pad);
      // The fold of the rows began with kStart, so for maxima no NaN is left here to start from.
      Texel result = from[0];
      // For kernels 2 and 3 the type of kernel carries the number, so size is known when
      // compiling.
      const int size = kernel;
#pragma GCC unroll 3
      for (int i = 1; i < size; ++i) result = F::Of(result, from[i]);
      row[x] = result;
    }
  };

  for (int z = pass.z.first; z < pass.z.end; ++z) {
    const auto read = [&](int y, int k) { return in.Read(y, z, count, spare_in + k * count); };
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      const Span down(words.down, y, in.height);
      F::Rows(folded, count, down.inside, read);
      // Repeats can't change a maximum, as the last row is already in the band.
      if (kAverage && down.again > 0) {
        MapRows(
            folded, count, [again = down.again](float sum, float x) { return sum + again * x; },
            folded, read(in.height - 1, 0));
      }
      float* row = out.Place(y, z, 4 * width, spare_out);
      auto* texels = reinterpret_cast<Texel*>(row);
      for (int x = 0; x < begin; ++x) texels[x] = clipped(x);
      if (across.stride == 1 && begin < end) {
        // At stride 1 begin equals pad, so the first window starts at column 0. Folding the row
        // with itself, shifted by one texel more each time, handles the windows side by side.
        F::Rows(row + 4 * begin, 4 * (end - begin), {0, across.kernel},
                [&](int i, int) { return folded + 4 * i; });
      } else if (across.kernel == 2) {
        inner(texels, std::integral_constant<int, 2>());
      } else if (across.kernel == 3) {
        inner(texels, std::integral_constant<int, 3>());
      } else {
        inner(texels, across.kernel);
      }
      for (int x = end; x < width; ++x) texels[x] = clipped(x);
      if (kAverage) MapRow(row, row, 4 * width, [=](float sum) { return sum / area; });
      out.Store(y, z, 4 * width, row);
    }
  }
}

void Windows(ProgramPass& pass) {
  const auto words = pass.bound.Constants<PoolingWords>(0);
  words.average ? PoolWindows<true>(pass, words) : PoolWindows<false>(pass, words);
}

void LargestOfSlices(ProgramPass& pass) {
  using F = Fold<false>;
  constexpr int kPiece = 512;
  constexpr int kTogether = 4;  // as many maxima hide how long one takes
  const DeviceView in = AsOneRow(pass.bound.t[0], {0, pass.bound.t[0].height});
  float* spare = pass.Scratch(4 * kPiece);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    Texel most[kTogether];
    for (Texel& texel : most) texel = Texel{} + F::kStart;
    for (int x = 0; x < in.width; x += kPiece) {
      const int count = std::min(kPiece, in.width - x);
      const auto* from = reinterpret_cast<const Texel*>(in.Read(0, z, 4 * count, spare, 4 * x));
      int i = 0;
      for (; i + kTogether <= count; i += kTogether) {
#pragma GCC unroll 4
        for (int k = 0; k < kTogether; ++k) most[k] = F::Of(most[k], from[i + k]);
      }
      // As kPiece is a multiple of kTogether, only the last piece leaves texels over, at most
      // three.
      for (; i < count; ++i) most[0] = F::Of(most[0], from[i]);
    }
    const Texel largest = F::Of(most[0], most[1], most[2], most[3]);
    pass.bound.u[1].Store(0, z, 4, reinterpret_cast<const float*>(&largest));
  }
}

void WholeSlices(ProgramPass& pass) {
  pass.bound.Constants<PoolingWords>(0).average ? MeanOfSlices(pass) : Twice<LargestOfSlices>(pass);
}

constexpr Program kWindows = {.run = Twice<Windows>, .frame = {'u', 1}};
// The output has a single texel per slice, so slices are what can be dealt out.
constexpr Program kGlobal = {.group = {1, 1, 32},
                             .run = WholeSlices,
                             .frame = {'u', 1},
                             .deal = Program::kSlices,
                             .work = WorkOfInput};

}  // namespace

constinit const ShaderTable kPoolingShaderMapRGBA = {{{"forword", kWindows}, {"gbpool", kGlobal}}};

ZEMErrorCode_ DeviceParamPooling::Run(ZEMRTResourceD3D& rt, ZEMDataType_ type, ZEMTensor& input,
                                      ZEMTensor& output, const PoolingWords& words,
                                      const LogPlace& place) {
  ID3D11ShaderResourceView* in = nullptr;
  ID3D11UnorderedAccessView* out = nullptr;
  ZEMErrorCode_ code = ViewToRead(input, type, in, place);
  if (code == ZEM_OK) code = ViewToWrite(output, type, out, place);
  if (code != ZEM_OK) return code;
  return RunPass(rt.immediate_context(), shader, {in}, {{1, out}},
                 {size_info.Holding(rt.device(), words)},
                 GroupsFor(output.dim(), shader->program.group));
}

}  // namespace zem
