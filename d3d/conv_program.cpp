/*
 * Computes a band of a convolution's output rows on textures that hold four channels in a texel.
 * RunConvolution passes the bound views and the pass's rows to Convolve, which gathers them in a
 * TexelJob and chooses between two ways to the same sums. ConvolveInVectors picks a kernel by the
 * layer's shape and may cut the job into strips. ConvolvePlainly turns texels into rows of single
 * channels, sums them, applies the last step and turns them back. Temporary memory comes from the
 * pass's scratch.
 */
#include "d3d/conv_program.h"

#include "d3d/texels.h"
#include "layers/avx/conv_rows.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/texel_conv.h"
#include "layers/avx/strip_plan.h"
#include "layers/cpu/windows.h"
#include "platform/half.h"

namespace zem {
namespace {

const float* FloatsOf(const DeviceView& view) { return reinterpret_cast<const float*>(view.data); }

const float* Zeros(ProgramPass& pass, int64_t count) {
  float* zeros = pass.Scratch(count);
  std::fill_n(zeros, count, 0.0f);
  return zeros;
}

ZEMBuffFp32Proxy SizesOf(const DeviceView& view, int channels) {
  return {{1, channels, view.height, view.width}, 8, 0, 0, RoundUp(view.width, 8)};
}

// ---- with AVX2

// Scratch memory grows with strides and dilations, and the kernels count columns in 32 bits.
bool FitsKernels(const ConvGeometry& g) {
  constexpr int kMostStep = 64, kMostSide = 4096;
  return std::max({g.stride_h, g.stride_w, g.dilate_y, g.dilate_x}) <= kMostStep &&
         std::max({g.pad_y, g.pad_x, g.kernel_h, g.kernel_w}) <= kMostSide;
}

// Each strip is a job of its own: `first` moves on and the target is narrowed to match, while the
// source stays whole, so windows can reach over a strip's edge. Ten rows in strips of 4 give 4, 4
// and 2.
template <typename Work>
void ForStrips(const TexelJob& job, int rows, Work work) {
  TexelJob strip = job;
  for (int y = 0; y < job.out.h; y += rows) {
    strip.first = job.first + y;
    strip.out.h = std::min(rows, job.out.h - y);
    strip.target = RowsOf(job.target, {y, y + strip.out.h});
    work(strip);
  }
}

void DenseInStrips(ProgramPass& pass, const TexelJob& whole, const TexelConvKernels& kernels,
                   int64_t* places) {
  TexelJob job = whole;  // without columns that no window reaches, for which a strip has no room
  // The columns from the first window's left edge to the last one's right edge, border included.
  // Four outputs with stride 2 and a kernel of 3 reach over 3 * 2 + 2 + 1 = 9; with a pad of 1, at
  // most 8 input columns stay. The pad is cut first because the input gets what it leaves.
  const int reach = (job.out.w - 1) * job.stride_w + (job.kernel_w - 1) * job.dilate_x + 1;
  job.pad_x = std::min(job.pad_x, reach);
  job.in.w = std::min(job.in.w, reach - job.pad_x);
  const StripPlan plan(job, job.out.h, places);
  float* scratch = pass.Scratch(plan.scratch);
  auto* eights = pass.Scratch<EightTexels>(plan.rows * plan.layout.pitch / 8 + kSpareEights);
  float* turned = pass.Scratch(4 * RoundUp(job.in.w, 16));
  ForStrips(job, plan.rows, [&](const TexelJob& strip) {
    kernels.dense(strip, plan.layout, scratch, eights, turned);
  });
}

void DepthwiseInStrips(ProgramPass& pass, const TexelJob& job, const TexelConvKernels& kernels,
                       int64_t* places) {
  constexpr int kStripTexels = 8192;  // of the output
  // An output 100 wide asks for strips of 81 rows. One wider than 8192 gives 0, which the clamp
  // raises to a single row.
  const StripPlan plan(job, std::clamp(kStripTexels / job.out.w, 1, job.out.h), places);
  float* scratch = pass.Scratch(4 * plan.scratch);
  ForStrips(job, plan.rows,
            [&](const TexelJob& strip) { kernels.depthwise_strips(strip, plan.layout, scratch); });
}

void ConvolveInVectors(ProgramPass& pass, const MatrixBuffer& conv, const TexelJob& job) {
  const TexelConvKernels& kernels = GetKernels<TexelConvKernels>();
  // The routines that pack no border count on the output's size being the usual one.
  const bool usual = job.out.w == (job.in.w - 1) / job.stride_w + 1 &&
                     (job.first + job.out.h - 1) * job.stride_h < job.in.h;
  // What the two returns below don't take goes on to the strips. For an input 7 wide and a stride
  // of 2, the usual width is 6 / 2 + 1 = 4.
  const ConvRows::Kind kind =
      usual ? ConvRows::KindOf(conv, conv.inputs, conv.outputs) : ConvRows::kNone;
  if (kind == ConvRows::kPoints)
    return kernels.points(job, pass.Scratch(kPointColumns * RoundUp(conv.inputs, 4)));
  const bool in_the_middle = conv.pad_x == conv.kernel_w / 2 && conv.pad_y == conv.kernel_h / 2;
  if (kind == ConvRows::kDepthwise && in_the_middle && (conv.kernel_w == 3 || conv.stride_w == 1))
    return kernels.depthwise(job, Zeros(pass, 4 * job.in.w));
  int64_t* places = pass.Scratch<int64_t>(conv.products());
  (conv.depthwise() ? DepthwiseInStrips : DenseInStrips)(pass, job, kernels, places);
}

// ---- without: the windows of a few outputs are gathered, so any stride and border will do

constexpr int kColumns = 64;  // of the output, at a time
constexpr int kSpan = 256;    // texels of the input that they may lie apart

// What `count` outputs from (x, y) on read: a row for each of a window's elements, in all channels.
void GatherWindows(const TexelJob& j, int x, int y, int count, float* windows, float* spare) {
  const int64_t taps = int64_t{j.kernel_h} * j.kernel_w;
  for (int c = 0; c < j.in.c; c += 4) {
    for (int64_t tap = 0; tap < taps; ++tap) {
      // The tap counts through the window row by row: in a 3 x 3 kernel, tap 5 is row 1, column 2.
      // Rows above or below the input become -1 or in.h, which still lie outside, so Read has to
      // supply the border there.
      const int64_t row = int64_t{y} * j.stride_h - j.pad_y + tap / j.kernel_w * j.dilate_y;
      const int64_t column = int64_t{x} * j.stride_w - j.pad_x + tap % j.kernel_w * j.dilate_x;
      const float* texels = j.source.Read(std::clamp<int64_t>(row, -1, j.in.h), c / 4,
                                          4 * ((count - 1) * j.stride_w + 1), spare, 4 * column);
      // The run also holds the texels between the wanted ones. If Read has used `spare` itself,
      // picking in place still works, because i * stride_w is never below i.
      if (j.stride_w > 1) {
        for (int i = 0; i < count; ++i)
          reinterpret_cast<Texel*>(spare)[i] =
              reinterpret_cast<const Texel*>(texels)[i * j.stride_w];
        texels = spare;
      }
      // A channel's rows begin at channel * taps, in the order of the weights: with 9 taps,
      // channel 5 has c = 4 and lane 1, so it begins at 36 + 9 = 45.
      TexelsToRows(texels, count, j.in.c - c, windows + (c * taps + tap) * kColumns,
                   taps * kColumns);
    }
  }
}

// As kernels/last_step.inl.
void ApplyLastStep(const LastStep& step, int channel, float* row, int count) {
  // Scaling comes first, since bounds and slopes apply to the scaled value.
  if (step.scale_count > 0) {
    const float factor = step.scales[0].factors[channel], addend = step.scales[0].addends[channel];
    MapRow(row, row, count, [=](float y) { return y * factor + addend; });
  }
  if (step.activation == LastStep::kBounds) {
    MapRow(row, row, count, [low = step.low, high = step.high](float y) {
      return std::min(high, std::max(low, y));
    });
  } else if (step.activation != LastStep::kNone) {
    const float slope = step.activation == LastStep::kSlopes ? step.slopes[channel] : step.slope;
    MapRow(row, row, count, [=](float y) { return y >= 0 ? y : y * slope; });
  }
}

void ConvolvePlainly(ProgramPass& pass, const MatrixBuffer& conv, const TexelJob& j) {
  const int products = static_cast<int>(conv.products()), outputs = j.out.c / j.group;
  // Weights lie with four outputs to a texel. They are sorted once, before the loops, into a row
  // of products for each output.
  float* weights = pass.Scratch(int64_t{j.out.c} * products);
  float* windows = pass.Scratch(int64_t{j.group} * products * kColumns);
  float* sums = pass.Scratch(int64_t{j.out.c} * kColumns);
  float* spare = pass.Scratch(4 * kSpan);
  for (int64_t o = 0; o < j.out.c; o += 4)
    TexelsToRows(j.weights + o * products, products, j.out.c - o, weights + o * products, products);

  // A run of outputs must fit into `spare` with its gaps: stride 8 gives 255 / 8 + 1 = 32 outputs,
  // which span 31 * 8 + 1 = 249 texels. Strides above 255 leave one output at a time.
  const int most = std::min(kColumns, (kSpan - 1) / j.stride_w + 1);
  for (int y = 0; y < j.out.h; ++y) {
    for (int x = 0; x < j.out.w; x += most) {
      const int count = std::min(most, j.out.w - x);
      // Windows are placed by the row in the whole output, but the store below by the row in the
      // target, which begins at `first`.
      GatherWindows(j, x, j.first + y, count, windows, spare);
      for (int64_t g = 0; g < j.group; ++g) {
        const int64_t first = g * outputs;
        SumProducts(
            {.c = products, .plane = kColumns}, {.w = count},
            {outputs, weights + first * products, products, j.bias + first, false, kColumns},
            windows + g * products * kColumns, sums + first * kColumns);
      }
      for (int o = 0; o < j.out.c; ++o) ApplyLastStep(j.last, o, sums + o * kColumns, count);
      for (int o = 0; o < j.out.c; o += 4) {
        RowsToTexels(sums + o * kColumns, kColumns, j.out.c - o, count, spare);
        j.target.Store(y, o / 4, 4 * count, spare, 4 * x);
      }
    }
  }
}

}  // namespace

// Nothing is copied: the pitches stay, so every slice is still reached, and row 0 of the result is
// row rows.first of the view.
DeviceView RowsOf(const DeviceView& view, Band rows) {
  DeviceView part = view;
  part.data = view.row(rows.first, 0);
  part.height = rows.size();
  return part;
}

void Convolve(ProgramPass pass, const MatrixBuffer& conv, const DeviceView* numbers,
              const DeviceView& in, int first, const DeviceView& rows) {
  TexelJob job = {{conv,
                   SizesOf(in, conv.inputs),
                   SizesOf(rows, conv.outputs),
                   first,
                   FloatsOf(numbers[0]),
                   FloatsOf(numbers[1]),
                   {0, conv.activation, conv.slope, conv.low, conv.high, FloatsOf(numbers[2])}},
                  in,
                  rows};
  if (conv.affine) {
    // The texture's biases become addends behind the factor, and the sums begin with zeros: a sum
    // of 3, a factor of 2 and a bias of 1 give 7. job.bias must be handed over before the zeros
    // replace it.
    job.last.scales[job.last.scale_count++] = {FloatsOf(numbers[2]), job.bias};
    job.bias = Zeros(pass, RoundUp(conv.outputs, 4));
  }
  // The kernels know floats and halves, and don't mix them.
  const bool known = in.format == rows.format &&
                     (in.holds_floats() || in.format->format == DXGI_FORMAT_R16G16B16A16_FLOAT);
  // The plain way has no such conditions, as its reads and stores go through the views, which
  // convert.
  const bool in_vectors = UseAvx2() && HasF16c() && known && FitsKernels(conv);
  (in_vectors ? ConvolveInVectors : ConvolvePlainly)(pass, conv, job);
}

void RunConvolution(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  Convolve(pass, bound.Constants<MatrixBuffer>(0), bound.t + 1, bound.t[0], pass.y.first,
           RowsOf(bound.u[0], pass.y));
}

// Layers of few products are shared like light ones: their input lies in the workers' caches.
double WorkOfSums(const DeviceView& out, int64_t products) {
  constexpr int64_t kLeastProducts = 64;
  // Beginning with / 2.0 keeps the whole product in doubles, so it can't overflow an int. 100 x 50
  // texels in 2 slices with 16 products count as 50 * 50 * 2 * 64 = 320000.
  return out.width / 2.0 * out.height * out.depth * std::max(products, kLeastProducts);
}

double WorkOfConvolution(const Bindings& bound) {
  return WorkOfSums(bound.u[0], bound.Constants<MatrixBuffer>(0).products());
}

}  // namespace zem
