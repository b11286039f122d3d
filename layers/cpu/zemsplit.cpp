/*
 * Assigns the first input's tensor to every output and registers each one with the runtime's
 * tensor cache, skipping an output that already is that input.
 */
#include "zem/layers/cpu/zemsplit.h"

#include "zem/core/zemrtresource.h"

namespace zem {

ZEMErrorCode_ ZEMSplit::Forward(std::shared_ptr<ZEMRTResource> rt, bool, Tensors& inputs,
                                Tensors& outputs) {
  for (const std::shared_ptr<ZEMTensor>& output : outputs) {
    if (output == inputs[0]) continue;
    *output = *inputs[0];
    rt->tensor_mem_cache().RegisterTensor(output);  // the buffers may lie in there
  }
  return ZEM_OK;
}

}  // namespace zem
