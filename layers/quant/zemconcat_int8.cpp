/*
 * Joins int8 tensors along one axis, moving each input's codes from its own scale to that of the
 * output. SyncParamToDev builds a table per input from the scales and has to run before a Forward
 * that computes. Forward lays the inputs one after another along axis_, by plain copy where the
 * scales are equal and through the table otherwise.
 */
#include "zem/layers/quant/zemconcat_int8.h"

#include "layers/cpu/planes.h"
#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConcatINT8";

ZEMBuffInt8Proxy ViewOf(const Planes& planes) {
  const auto [n, c, h, w] = planes.extents;
  return {{int(n), int(c), int(h), int(w)},
          planes.strides[kBatch],
          planes.strides[kChannel],
          planes.strides[kHeight],
          reinterpret_cast<int8_t*>(planes.data)};
}

}  // namespace

ZEMErrorCode_ ZEMConcatINT8::SyncParamToDev() {
  tables_.clear();
  // Missing scales are no failure yet: the tables stay empty, and RequireTable stops a computing
  // Forward that has inputs.
  if (!HasScales(input_scale_, input_scale_.size()) || !HasScales(output_scale_, 1)) return ZEM_OK;
  for (const float scale : input_scale_)
    tables_.emplace_back(scale, output_scale_[0], [](float*) {});
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConcatINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                     Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = RequireTable(shape_only || tables_.size() >= inputs.size(), *this, kTag);
  if (code != ZEM_OK) return code;
  code = GenerateBlobData(ZEM_INT8, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "gen data failed, rets:%d", code);
  if (code != ZEM_OK || shape_only) return code;

  std::shared_ptr<ZEMBuff> buff;
  code = OpenToWrite(ZEM_INT8, *outputs[0], buff, kTag);
  if (code != ZEM_OK) return code;
  const Planes out(*buff);
  int64_t offset = 0;
  for (size_t i = 0; i < inputs.size(); ++i) {
    code = OpenToRead(ZEM_INT8, *inputs[i], buff, kTag);
    if (code != ZEM_OK) return code;
    const Planes in(*buff);
    // Where the inputs before this one ended: after extents of 3 and 5, the third input begins at
    // 8.
    const Planes place = out.Part(axis_, offset, in.extents[axis_]);
    offset += in.extents[axis_];
    ForCodeRows(*rt, *this, ViewOf(in), [&](Band rows) {
      // Source and place are cut alike along the height, so bands write to separate rows even when
      // axis_ is the height.
      const Planes from = in.Part(kHeight, rows.first, rows.size());
      const Planes to = place.Part(kHeight, rows.first, rows.size());
      if (input_scale_[i] == output_scale_[0]) return CopyPlanes(to, from);
      ForEachRowPair(ViewOf(from), ViewOf(to), [&](const int8_t* codes, int8_t* mapped) {
        tables_[i].Map(codes, mapped, in.extents[kWidth]);
      });
    });
  }
  if (offset < out.extents[axis_]) {
    // If the inputs fill 8 of 10 channels, the last 2 come from constant_, read as closely packed
    // floats.
    const ZEMBuffInt8Proxy rest = ViewOf(out.Part(axis_, offset, out.extents[axis_] - offset));
    const int64_t plane = int64_t{rest.h} * rest.w;
    Quantize({rest, 8, rest.c * plane, plane, rest.w, constant_.get()}, rest, output_scale_[0]);
  }
  return ZEM_OK;
}

}  // namespace zem
