/*
 * Runs layers whose output has the shape of their input, into another blob or in place. Both ways
 * check the input, choose a data type, have the buffer prepared and end in ComputeAs; if only
 * shapes are wanted, the check and the computation are left out. Plain floats go to Compute as
 * views, while blocked data is first presented as made-up planes of floats.
 */
#include "zem/layers/cpu/zemsameshape.h"

#include <algorithm>

#include "core/channel_copy.h"

namespace zem {

ZEMErrorCode_ ZEMSameShapeLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) {
  if (!shape_only) {
    const ZEMErrorCode_ code = CheckAndLog(*inputs[0]);
    if (code != ZEM_OK) return code;
  }
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  // Both the buffer and ComputeAs must go by the same type, so it is chosen once, before the
  // tensors are handed on.
  const ZEMDataType_ type = TypeFor(*inputs[0]);
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShape(rt, shape_only, type, inputs, outputs, in_buff, out_buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  ComputeAs(type, *in_buff, *out_buff);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSameShapeLayer::ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                Tensors& tensors) {
  if (!shape_only) {
    const ZEMErrorCode_ code = CheckAndLog(*tensors[0]);
    if (code != ZEM_OK) return code;
  }
  std::shared_ptr<ZEMBuff> buff;
  const ZEMDataType_ type = TypeFor(*tensors[0]);
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShapeInplaceMode(rt, shape_only, type, tensors, buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  ComputeAs(type, *buff, *buff);
  return ZEM_OK;
}

ZEMDataType_ ZEMSameShapeLayer::TypeFor(const ZEMTensor& input) const {
  // An input that can't stay in blocks is computed as plain floats.
  return StaysInBlocks(input) ? followed_type_ : ZEM_FP32;
}

void ZEMSameShapeLayer::ComputeAs(ZEMDataType_ type, ZEMBuff& in, ZEMBuff& out) {
  if (type == ZEM_FP32) return Compute(Fp32View(in), Fp32View(out));
  ComputeInBlocks(in, out);
  // The blocks are computed whole, spare channels included, and a function that doesn't map 0 to 0
  // would leave values there.
  ClearSpareChannels(out.dim(), static_cast<float*>(out.data()),
                     static_cast<ZEMBuffCpu&>(out).layout());
}

void ZEMSameShapeLayer::ComputeInBlocks(ZEMBuff& in, ZEMBuff& out) {
  const ZEMBuffLayout& layout = static_cast<ZEMBuffCpu&>(out).layout();
  // Describes block memory as one batch of planes. Channel numbers and positions in this view
  // aren't those of the blob, so Compute may depend on nothing but each value itself.
  const auto compute = [&](float* from, float* to, int planes, int rows, int width) {
    const int64_t plane = int64_t{rows} * width;
    ZEMBuffFp32Proxy source = {{1, planes, rows, width}, 8, planes * plane, plane, width, from};
    ZEMBuffFp32Proxy target = source;
    target.data = to;
    // An extent of 0 makes the batch stride 0, so callers needn't test for empty parts.
    if (target.batch_stride > 0) Compute(source, target);
  };
  float* from = static_cast<float*>(in.data());
  float* to = static_cast<float*>(out.data());
  const int64_t size = out.n() * layout.batch;
  if (size == 0) return;
  if (layout.row % 8 == 0) return compute(from, to, size / layout.group, out.h(), layout.row);

  // Kernels take whole vectors of 8, which an odd number of pixels of 4 doesn't fill.
  constexpr int kRow = 1024;
  // The whole rows are done first and the remainder apart. For 2500 floats, done is 2048, or two
  // rows, and 452 are left.
  const int64_t done = size / kRow * kRow;
  compute(from, to, 1, size / kRow, kRow);
  alignas(64) float rest[kRow] = {};
  std::copy(from + done, from + size, rest);
  // The width is rounded up to whole vectors, 452 to 456. Working in rest keeps the kernel from
  // going past the end of the blob; the extra zeros are computed too, but not copied back.
  compute(rest, rest, 1, 1, (size - done + 7) / 8 * 8);
  std::copy_n(rest, size - done, to + done);
}

ZEMErrorCode_ ZEMSameShapeLayer::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors&,
                                                 Tensors& outputs, LayerStats& stats) {
  const ZEMTensor& output = *outputs[0];
  // The first factor is widened, so the whole product is made in 64 bits.
  const uint64_t elements = uint64_t(output.n()) * output.c() * output.h() * output.w();
  // The counts are per element until the loop below multiplies them.
  stats = WorkPerElement();
  for (uint64_t* count : {&stats.mac_cnt, &stats.cmp_cnt, &stats.add_cnt, &stats.aux_cnt,
                          &stats.mul_cnt, &stats.func_cnt}) {
    *count *= elements;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSameShapeLayer::CheckAndLog(const ZEMTensor& input) const {
  const ZEMErrorCode_ code = CheckInput(input.dim());
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(),
               "the input does not fit the parameters, layer_name:%s, input:[%d,%d,%d,%d]",
               name_.c_str(), input.n(), input.c(), input.h(), input.w());
  }
  return code;
}

// Layers whose parameters don't limit the input can leave this as it is.
ZEMErrorCode_ ZEMSameShapeLayer::CheckInput(const ZEMBlobDimension_&) const { return ZEM_OK; }

// Without an override, all work counts are 0.
LayerStats ZEMSameShapeLayer::WorkPerElement() const { return {}; }

}  // namespace zem
