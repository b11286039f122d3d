/*
 * Runs small test layers through the net harness to check two duties of nets and owning layers: a
 * write past the end of an output buffer has to fail the request, and a convolution inside another
 * layer has to run with its owner's thread count. The test layers override little, so parameters,
 * shapes and buffers stay the work of the real base classes.
 */
#include <gtest/gtest.h>

#include "net/layer_table.h"
#include "tests/net_harness.h"
#include "zem/layers/cpu/zemconvactivation.h"
#include "zem/layers/cpu/zemdeconvolution.h"
#include "zem/layers/cpu/zempointwise.h"

// What nets and owners do for the layers in their care.
namespace zem::test {
namespace {

template <class Layer>
void Register(const char* type) {
  ZEMLayerRegistry::ShareRegistry()->RegisterLayer(ZEMRUNNINGMODE_C, type, MakeLayer<Layer>);
}

class Overrun : public ZEMPointwiseLayer {
  LogPlace log_place() const override { return "test"; }
  // With the 16 wide input this writes element 36, well past the last valid index, 15.
  void Row(const float*, float* out, int width, int) const override { out[width + 20] = 0; }
};

TEST(LayerGuard, AWriteBehindTheLastRowFailsTheRequest) {
  if (!kGuardBuffs) GTEST_SKIP() << "only builds with the address sanitizer keep guards";
  Register<Overrun>("TestOverrun");
  EXPECT_EQ(ZEM_FAILED, TryLayer({"TestOverrun", "", {Noise(1, 1, 1, 16)}, {}}));
}

// A global, because the net creates the layers itself and the test gets no pointer to the inner
// one.
int g_inner_threads = 0;

template <class Owner>
class Watched : public Owner {
  struct Inner : ZEMConvolution {
    void Compute(const ZEMBuffFp32Proxy&, const ZEMBuffFp32Proxy&) const override {
      g_inner_threads = default_thread_cnt_;
    }
  };
  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override {
    conv = std::make_shared<Inner>();
    return ZEM_OK;
  }
};

TEST(InnerLayers, GetTheirOwnersThreadCount) {
  Register<Watched<ZEMConvActivation>>("TestComposite");
  Register<Watched<ZEMDeconvolution>>("TestDeconvolution");
  for (const char* type : {"TestComposite", "TestDeconvolution"}) {
    const LayerCase row{type,
                        "",
                        {Noise(1, 1, 2, 2)},
                        {},
                        Word(0) + Floats({1}),
                        R"({"activation_type": "", "output_channel": 1, "kernel": 1, "stride": 1,
                            "pad": 0, "has_bias": 0, "group": 1, "weight_data_size": 1})"};
    Net net = NetOf(row);
    net.hyper = R"({"hyperparam_set": [{"filter": {},
        "layers": [{"layer_name": "layer", "cpu_thread_size": 3}]}]})";
    // Without this reset, the second type could pass on the 3 that the first one left behind.
    g_inner_threads = 0;
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(net, row.inputs, outputs)) << type;
    EXPECT_EQ(3, g_inner_threads) << type;
  }
}

}  // namespace
}  // namespace zem::test
