/*
 * Combines two or three textures value by value into their product, weighted sum or maximum.
 * Forward hands more than three inputs to the processor's version, otherwise checks them and
 * allocates the textures; Dispatch then has ProgramFor choose a program by the number of inputs
 * and whether their sizes agree. The device's state keeps the shader together with the program it
 * was made from, so that a change of sizes replaces it.
 */
#include "d3d/layers/zemeltwise_d3d.h"

#include "d3d/layers/own_pass.h"
#include "d3d/texels.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEltwiseD3D";

struct EltwiseWords {
  int32_t type;
  // Filled for a sum alone; the other operations leave them 0.
  float coefficients[3];
};

// An argument of MapTexels: an input that may be smaller than the output. A single channel serves
// all.
class Repeated {
 public:
  Repeated(ProgramPass& pass, const DeviceView& view)
      : view_(view), width_(pass.x.size()), spare_(pass.Scratch(4 * width_)) {}

  void BeginSlice(int) {}
  const float* Row(int y, int z) {
    const std::pair place(std::min(y, view_.height - 1), std::min(z, view_.depth - 1));
    // Rows past the end of the input clamp to one place and share one read. The first call can't
    // match, as no place is (-1, -1).
    if (std::exchange(held_, place) == place) return row_;
    const int own = view_.width;
    row_ = view_.Read(place.first, place.second, 4 * own, spare_);
    if (own == width_ && view_.channels > 1) return row_;
    const auto* from = reinterpret_cast<const Texel*>(row_);
    auto* to = reinterpret_cast<Texel*>(spare_);
    // from may be spare_ itself, filled by Read. The loop can then work in place, since texel x is
    // read before it is written.
    if (view_.channels == 1) {
      for (int x = 0; x < own; ++x) to[x] = __builtin_shufflevector(from[x], from[x], 0, 0, 0, 0);
    } else if (from != to) {
      std::memcpy(to, from, own * sizeof(Texel));
    }
    // A row a, b under an output 5 wide becomes a, b, b, b, b.
    const Texel last = to[own - 1];
    for (int x = own, end = width_; x < end; ++x) to[x] = last;
    return row_ = spare_;
  }

 private:
  const DeviceView& view_;
  int width_;
  float* spare_;
  const float* row_ = nullptr;
  std::pair<int, int> held_ = {-1, -1};
};

template <class Input, int... kSlot>
void Combine(ProgramPass& pass) {
  const auto words = pass.bound.Constants<EltwiseWords>(0);
  const auto map = [&](auto formula) {
    // The output takes the slot after the last input's number: u2 for two inputs, u3 for three.
    // Dispatch binds it by count.
    MapTexels(pass, pass.bound.u[sizeof...(kSlot)], formula, Input(pass, pass.bound.t[kSlot])...);
  };
  if (words.type == ZEMEltwise::kProduct) {
    map([](auto... x) { return (... * x); });
  } else if (words.type == ZEMEltwise::kSum) {
    // Coefficients 1 and -1 turn 5 and 3 into 2.
    map([words](auto... x) { return (... + (words.coefficients[kSlot] * x)); });
  } else {
    // A NaN in y fails the comparison and gives way to x, while a NaN in x is taken, so the order
    // of the inputs matters for it.
    map([](float y, auto... x) { return ((y = y > x ? y : x), ...); });
  }
}

template <class Input, int... kSlot>
constexpr Program kProgram = {.run = Twice<Combine<Input, kSlot...>>,
                              .frame = {'u', sizeof...(kSlot)}};

const Program& ProgramFor(const ZEMLayer::Tensors& inputs) {
  const ZEMTensor& first = *inputs[0];
  const bool broadcast = std::ranges::any_of(inputs, [&](const auto& input) {
    return input->c() != first.c() || input->h() != first.h() || input->w() != first.w();
  });
  if (inputs.size() == 2) return broadcast ? kProgram<Repeated, 0, 1> : kProgram<TexelsOf, 0, 1>;
  return broadcast ? kProgram<Repeated, 0, 1, 2> : kProgram<TexelsOf, 0, 1, 2>;
}

}  // namespace

ZEMErrorCode_ EltwiseOnDevice::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                       Tensors& inputs, Tensors& outputs) {
  if (inputs.size() > 3) return ZEMEltwise::Forward(rt, shape_only, inputs, outputs);
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckOperation(inputs);
  if (code == ZEM_OK && inputs.size() == 2) code = CheckSizes(inputs);
  if (code == ZEM_OK) code = GenerateTextures(*this, rt, shape_only, inputs, outputs, kTag);
  if (code != ZEM_OK || shape_only) return code;
  if (inputs.size() < 2) {
    ZEM_LOG(kLogError, kTag, "not support input blobs size more than 3");
    return ZEM_FAILED;
  }
  const std::shared_ptr<ZEMRTResourceD3D> device = WithDevice(rt);
  return device ? Dispatch(*device, inputs, *outputs[0]) : ZEM_FAILED;
}

ZEMErrorCode_ EltwiseOnDevice::Dispatch(ZEMRTResourceD3D& rt, Tensors& inputs, ZEMTensor& output) {
  DeviceParamEltwise& state = device_params_.On(rt);
  const Program& program = ProgramFor(inputs);
  if (state.program != &program) {
    if (!CreateComputeShader(rt.device(), &program, sizeof(program), state.shader)) {
      // Without this the next call could take the shader slot for that of the old program.
      state.program = nullptr;
      ZEM_LOG(kLogError, kTag, "load eltwise shader failed");
      return ZEM_FAILED;
    }
    state.program = &program;
  }
  const ZEMDataType_ type = perfer_input_data_type();
  const int count = static_cast<int>(inputs.size());
  EltwiseWords words = {oper_type_, {}};
  ID3D11ShaderResourceView* in[3];
  for (int i = 0; i < count; ++i) {
    if (oper_type_ == kSum) words.coefficients[i] = CoefficientOf(i);
    const ZEMErrorCode_ code = ViewToRead(*inputs[i], type, in[i], kTag);
    if (code != ZEM_OK) return code;
  }
  ID3D11UnorderedAccessView* out;
  const ZEMErrorCode_ code = ViewToWrite(output, type, out, kTag);
  if (code != ZEM_OK) return code;
  // The list has a fixed length of three; with two inputs the second fills the spare place, since
  // in[2] was never set.
  return RunPass(rt.immediate_context(), state.shader, {in[0], in[1], in[count - 1]},
                 {{count, out}}, {state.size_info.Holding(rt.device(), words)},
                 GroupsFor(output.dim(), program.group));
}

ZEMErrorCode_ EltwiseOnDevice::Clear() {
  device_params_.Clear();
  return ZEM_OK;
}

}  // namespace zem
