/*
 * Smooths a stream of frames by a weighted sum over the latest ones, kept in a ring of slots in
 * one buffer. AddFrame works out which slot holds which age and uploads that list; Smooth stores
 * the current row in the newest slot and then sums.
 */
#include "d3d/layers/zemframesmooth_d3d.h"

#include "d3d/layers/effect_programs.h"

namespace zem {
namespace {

void Smooth(ProgramPass& pass) {
  const Bindings& bound = pass.bound;
  const DeviceView& ring = bound.u[1];
  const auto* list = reinterpret_cast<const int32_t*>(bound.u[2].row(0, 0));
  const int count = list[0];
  const int w = pass.x.size();
  float* weights = pass.Scratch(count);
  TexelsToRows(bound.t[1].Read(0, 0, 4 * count, pass.Scratch(4 * count)), count, 1, weights, count);
  float* spares = pass.Scratch(int64_t{count} * w);  // several frames are read at a time
  const ChannelRows in(pass, bound.t[0], 1), out(pass, bound.u[0], 1);
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    const auto start = [&](int age) {
      return (int64_t{list[1 + age]} * bound.u[0].height + y) * w;
    };
    // Stored before the sum, which reads it back as age 0.
    ring.Store(0, 0, w, in.Load(y)[0], start(0));
    const auto next_frame = [&, age = count]() mutable {
      // Counts down from count - 1 to 0, so the oldest frame comes first.
      --age;
      return ring.Read(0, 0, w, spares + int64_t{age} * w, start(age));
    };
    WeightedSumRow(count, next_frame, weights, out[0], w);
    out.Store(y);
  }
}

}  // namespace

constinit const ShaderTable framesmooth_rgba_shader_info = {{{"forword", kEffect<Smooth>}}};

// Both buffers are made here, where the length has been held against the row of weights.
ZEMErrorCode_ DeviceParamFrameSmooth::AddFrame(const LayerPass& pass, int frame_len) {
  if (w != pass.in.w() || h != pass.in.h()) frame_count = 0;
  w = pass.in.w();
  h = pass.in.h();
  if (!param_info.Fit(pass.device(), frame_len + 1, kInt32Elements, "ZEM") ||
      !store_frames.Fit(pass.device(), int64_t{w} * h * frame_len, pass.in.data_type(), "ZEM")) {
    return ZEM_FAILED;
  }
  param_list.resize(frame_len + 1);
  param_list[0] = std::min(frame_count + 1, frame_len);
  for (int age = 0; age < frame_len; ++age) {
    // With frame_len 3 and the last frame in slot 0, ages 0, 1, 2 get slots 1, 0, 2. Adding
    // frame_len keeps the dividend from going negative.
    param_list[1 + age] = (frame_index + 1 + frame_len - age) % frame_len;
  }
  pass.rt->immediate_context()->UpdateSubresource(param_info.buffer(), param_list.data());
  const ZEMErrorCode_ code =
      pass.Run({pass.in.GetSRV(), pass.InputSRV(1)},
               {{0, pass.out.GetUAV()}, {1, store_frames.view()}, {2, param_info.view()}});
  if (code != ZEM_OK) return code;
  // Taken over only after the pass: a frame that failed has its slot written again by the next.
  frame_count = param_list[0];
  frame_index = param_list[1];
  return ZEM_OK;
}

}  // namespace zem
