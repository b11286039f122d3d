/*
 * Runs layers that only rearrange elements. A derived layer supplies Measure, which turns input
 * extents into output extents, and Move, which copies between two sets of planes. Forward fixes
 * the type to ZEM_FP32, while ForwardAs does the work for whichever type it is given.
 */
#include "zem/layers/cpu/zemmove.h"

#include "layers/cpu/planes.h"

namespace zem {

ZEMErrorCode_ ZEMMoveLayer::GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                                   const Tensors& inputs) {
  if (index != 0 && !takes_further_outputs()) {
    ZEM_LOG_AT(kLogError, log_place(), "the output_idx is %d", index);
    return ZEM_FAILED;
  }
  // A failure of Measure and one of ToDimension end in the same message, which gives the input's
  // shape because that is what did not fit.
  Extents extents;
  ZEMErrorCode_ code = Measure(ExtentsOf(inputs[0]->dim()), extents);
  if (code == ZEM_OK) code = ToDimension(extents, dim);
  if (code != ZEM_OK) {
    const ZEMBlobDimension_ in = inputs[0]->dim();
    ZEM_LOG_AT(kLogError, log_place(),
               "the input does not fit the parameters, layer_name:%s, input:[%d,%d,%d,%d]",
               name_.c_str(), in.n, in.c, in.h, in.w);
  }
  return code;
}

ZEMErrorCode_ ZEMMoveLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                    Tensors& inputs, Tensors& outputs) {
  return ForwardAs(ZEM_FP32, rt, shape_only, inputs, outputs);
}

ZEMErrorCode_ ZEMMoveLayer::ForwardAs(ZEMDataType_ type, std::shared_ptr<ZEMRTResource> rt,
                                      bool shape_only, Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  const ZEMErrorCode_ code =
      GenerateOutputBlobDataForSameShape(rt, shape_only, type, inputs, outputs, in, out);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  // A shape pass ends before in and out are dereferenced, so Move runs only with data.
  if (shape_only) return ZEM_OK;
  Move(Planes(*in), Planes(*out));
  return ZEM_OK;
}

}  // namespace zem
