/*
 * Checks and times the linear and matrix-product layers against the loops that define them. The
 * layers are constructed directly, not through the registry, and CompareWithLoop runs both sides
 * and then demands results equal to the last bit. The loops' order of additions is therefore part
 * of the test and not a matter of taste.
 */
#include <list>
#include <sstream>

#include "bench/layer_loop.h"
#include "zem/layers/cpu/zemlinear.h"
#include "zem/layers/cpu/zemmatmul.h"

namespace zem::bench {
namespace {

void Linear(benchmark::State& state, int rows, int inputs, int outputs) {
  ZEMLinear layer;
  std::list<std::string> tokens = {std::to_string(inputs), std::to_string(outputs)};
  layer.LoadParam(tokens, true);
  // One row of input weights per output, followed by one bias per output: 512 to 512 takes 513 *
  // 512 = 262,656 floats.
  const std::vector<float> weights = Values(size_t{1} * (inputs + 1) * outputs);
  std::istringstream file(
      std::string(reinterpret_cast<const char*>(weights.data()), weights.size() * sizeof(float)));
  layer.LoadBin(file);

  const test::Resource resource;
  // Each row of the tensor is a separate input vector, so the height is the number of vectors.
  const auto input = MakeInput(resource, 1, rows, inputs);
  ZEMBuffFp32& in = Buff(*input);
  const float* bias = &weights[size_t{1} * inputs * outputs];
  CompareWithLoop(state, resource, layer, {input}, [&](ZEMBuffFp32& out, int ch, int y, int x) {
    // The sum starts from the bias and then adds the products in input order. Float addition
    // depends on order, and adding the bias last could change the final bits.
    At(out, ch, y, x) = bias[x];
    for (int k = 0; k < inputs; ++k) {
      At(out, ch, y, x) += weights[x * inputs + k] * At(in, ch, y, k);
    }
  });
}

void MatMul(benchmark::State& state, int channels, int size) {
  ZEMMatmul layer;
  const test::Resource resource;
  const auto a = MakeInput(resource, channels, size, size);
  const auto b = MakeInput(resource, channels, size, size);
  ZEMBuffFp32& left = Buff(*a);
  ZEMBuffFp32& right = Buff(*b);
  CompareWithLoop(state, resource, layer, {a, b}, [&](ZEMBuffFp32& out, int ch, int y, int x) {
    At(out, ch, y, x) = 0;
    // Walks row y of the left matrix and column x of the right one, separately for each channel.
    for (int k = 0; k < size; ++k) At(out, ch, y, x) += At(left, ch, y, k) * At(right, ch, k, x);
  });
}

const bool g_registered = [] {
  const struct {
    const char* name;
    int rows, inputs, outputs;
  } linears[] = {
      {"Linear/1_row", 1, 512, 512},
      {"Linear/1_row_large", 1, 4096, 1024},
      {"Linear/64_rows", 64, 256, 256},
      {"Linear/256_rows_to_1", 256, 256, 1},
  };
  for (const auto& row : linears) {
    // The row's numbers are passed as arguments of Linear, so nothing refers to the local table
    // after the initializer ends.
    benchmark::RegisterBenchmark(row.name, Linear, row.rows, row.inputs, row.outputs)
        ->Unit(benchmark::kMicrosecond);
  }
  benchmark::RegisterBenchmark("MatMul/8x64x64", MatMul, 8, 64)->Unit(benchmark::kMicrosecond);
  benchmark::RegisterBenchmark("MatMul/256x256", MatMul, 1, 256)->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
}  // namespace zem::bench
