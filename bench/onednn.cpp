/*
 * Runs single oneDNN operations on one thread. Convolution and Eltwise describe an operation, the
 * constructor creates and fills the memory it asks for, and each call executes it on the same
 * buffers. Require refuses to go on under an instruction set other than the wanted one.
 */
#include "bench/onednn.h"

#include <stdexcept>

extern "C" void omp_set_num_threads(int count);

namespace zem::bench {

using dnnl::memory;
constexpr auto kInference = dnnl::prop_kind::forward_inference;

void OneDnn::Require(Isa isa) {
  const dnnl::cpu_isa set = dnnl::get_effective_cpu_isa();
  const Isa found = set == dnnl::cpu_isa::avx2        ? Isa::kAvx2
                    : set == dnnl::cpu_isa::avx2_vnni ? Isa::kAvxVnni
                                                      : Isa::kAvx512;
  // A wider set is refused too, since the library would then choose other kernels than the row is
  // about.
  if (found != isa)
    throw std::runtime_error("needs another ONEDNN_MAX_CPU_ISA: see scripts/bench.sh");
}

const dnnl::engine& OneDnn::engine() {
  static const dnnl::engine cpu =
      (omp_set_num_threads(1), dnnl::engine(dnnl::engine::kind::cpu, 0));
  return cpu;
}

OneDnn::OneDnn(const dnnl::primitive_desc& description, std::initializer_list<int> arguments)
    : primitive_(description) {
  for (const int argument : arguments) {
    // The description knows the layout that the library has chosen, so no reordering is needed at
    // run time.
    const memory::desc layout = description.query_md(dnnl::query::exec_arg_md, argument);
    const memory data(layout, engine());
    if (layout.data_type() == Type::f32) {
      auto* values = static_cast<float*>(data.get_data_handle());
      // Repeatable values from -1 to about 0.95; element 1 is 919 / 512 - 1, about 0.79.
      for (size_t i = 0; i < layout.get_size() / 4; ++i) values[i] = (i * 7919 % 1000) / 512.0f - 1;
    } else {
      auto* codes = static_cast<uint8_t*>(data.get_data_handle());
      // Codes up to 49 fit signed and unsigned bytes. Wider integers, such as biases, are filled
      // byte by byte.
      for (size_t i = 0; i < layout.get_size(); ++i) codes[i] = i * 7919 % 50;
    }
    arguments_[argument] = data;
  }
}

void OneDnn::operator()() {
  primitive_.execute(stream_, arguments_);
  stream_.wait();
}

OneDnn OneDnn::Convolution(const ConvShape& s, Type data) {
  const bool floats = data == Type::f32;
  const int pad = s.kernel / 2;
  // For 64 inputs, kernel 3 and stride 2: (64 + 2 - 3) / 2 + 1 = 32.
  const auto size = [&](int input) { return (input + 2 * pad - s.kernel) / s.stride + 1; };
  const auto any = [](const memory::dims& dims, Type type) {
    return memory::desc(dims, type, memory::format_tag::any);
  };
  memory::dims weights = {s.outputs / s.group, s.inputs / s.group, s.kernel, s.kernel};
  // Grouped weights need the group as a leading dimension: 32 depthwise 3x3 channels are {32, 1,
  // 1, 3, 3}.
  if (s.group > 1) weights.insert(weights.begin(), s.group);
  const dnnl::convolution_forward::desc convolution(
      kInference, dnnl::algorithm::convolution_direct, any({1, s.inputs, s.height, s.width}, data),
      any(weights, floats ? Type::f32 : Type::s8), any({s.outputs}, floats ? Type::f32 : Type::s32),
      any({1, s.outputs, size(s.height), size(s.width)}, data), {s.stride, s.stride}, {pad, pad},
      {pad, pad});
  dnnl::primitive_attr attributes;
  // The mask picks dimension 1, so there is one scale for each output channel, which brings 32-bit
  // sums down towards 8 bits.
  if (!floats) attributes.set_output_scales(1 << 1, std::vector<float>(s.outputs, 0.001f));
  return {dnnl::convolution_forward::primitive_desc(convolution, attributes, engine()),
          {DNNL_ARG_SRC, DNNL_ARG_WEIGHTS, DNNL_ARG_BIAS, DNNL_ARG_DST}};
}

OneDnn OneDnn::Eltwise(dnnl::algorithm formula, const ZEMBlobDimension_& dim, float alpha) {
  const memory::desc planes({dim.n, dim.c, dim.h, dim.w}, Type::f32, memory::format_tag::nchw);
  return {dnnl::eltwise_forward::primitive_desc({kInference, formula, planes, alpha}, engine()),
          {DNNL_ARG_SRC, DNNL_ARG_DST}};
}

}  // namespace zem::bench
