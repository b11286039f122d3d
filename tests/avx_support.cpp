/*
 * Computes the first output of a net or of a single layer. Both OutputOf functions run an Engine,
 * the second after making a net of the layer case. OutputWithPadding drives the registered AVX
 * layer by hand: parameters, weights, SyncParamToDev, inputs, then Forward. This lets it write
 * into the input buffers between filling them and running the layer.
 */
#include "tests/avx_support.h"

#include <algorithm>
#include <sstream>

#include <json/json.h>

#include "tests/resource_support.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/engine/zemcontext.h"
#include "zem/net/zemlayerreg.h"

namespace zem::test {

Blob OutputOf(const Net& net, const std::vector<Blob>& inputs, int threads) {
  std::vector<Blob> outputs;
  const Context ctx = Context::For(net.mode, threads);
  EXPECT_EQ(ZEM_OK, Engine(ctx, net, inputs).Run(inputs, outputs));
  // A failed run is only reported by EXPECT_EQ and doesn't end the function, so the list may still
  // be empty here.
  return outputs.empty() ? Blob{} : outputs[0];
}

Blob OutputOf(const LayerCase& row, ZEMRunningMode_ mode, int threads) {
  return OutputOf(NetOf(row, mode), row.inputs, threads);
}

Blob OutputWithPadding(const LayerCase& row, float padding) {
  const Context ctx;
  const auto rt = static_cast<ZEMContextInterface*>(ctx.handle())->rt_resource_mgr()->rtresource();
  rt->set_use_tensor_mem_cache(false);
  InitLayerMap();
  const std::shared_ptr<ZEMLayer> layer =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_AVX).at(row.type)();
  Json::Value json;
  std::istringstream(row.json) >> json["layer_param"];
  std::istringstream weights(row.weights);
  EXPECT_EQ(ZEM_OK, layer->LoadParamJson(json, true));
  EXPECT_EQ(ZEM_OK, layer->LoadBin(weights));
  EXPECT_EQ(ZEM_OK, layer->SyncParamToDev());

  ZEMLayer::Tensors inputs, outputs = {std::make_shared<ZEMTensor>()};
  for (Blob blob : row.inputs) {
    inputs.push_back(MakeTensor(blob.n, blob.c, blob.h, blob.w));
    inputs.back()->SyncFromCustomBuff(rt, ZEM_FP32, ZEM_FP32, blob.values.data());
    std::shared_ptr<ZEMBuff> buff;
    inputs.back()->GetDataBuff(ZEM_FP32, buff);
    const ZEMBuffFp32Proxy in = Fp32View(*buff);
    for (int y = 0; y < in.n * in.c * in.h; ++y) {
      // Fills what lies between the last value of a row and the next row: with w = 3 and
      // row_stride = 8 that is 5 floats, with equal numbers none.
      std::fill_n(in.data + y * in.row_stride + in.w, in.row_stride - in.w, padding);
    }
  }
  EXPECT_EQ(ZEM_OK, layer->Forward(rt, false, inputs, outputs));
  const auto [n, c, h, w] = outputs[0]->dim();
  Blob out = {n, c, h, w, std::vector<float>(n * c * h * w)};
  EXPECT_EQ(ZEM_OK, outputs[0]->SyncToCustomBuff(rt, ZEM_FP32, out.values.data()));
  return out;
}

}  // namespace zem::test
