#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "zem_core.h"

// Whole nets of the shapes that hosts run.
namespace zem::bench {

class NetWriter;

struct ConvNet {
  std::string name;
  ZEMBlobDimension_ input;
  std::function<void(NetWriter&)> write;
  bool pads = false;  // with layers that mode 45 refuses
};
// One of every kind.
const std::vector<ConvNet>& ConvNets();
// Cuts out hair by hair. Its weights take 170 MB, and a run a second.
ConvNet MattingNet();

// Writes a net down layer by layer. Each reads the one before, and some an earlier one too. A blob
// has its layer's number. The weights keep values as large as they are.
class NetWriter {
 public:
  static constexpr int kDw = 0;  // depthwise: a convolution has as many outputs as inputs

  using Params = std::map<std::string, int>;
  struct Blob {
    int number, channels;
  };
  struct Layer {
    std::string type;
    Params params;
    std::vector<int> inputs;  // blobs
    size_t weights;           // where its record begins
  };

  // One output channel of a convolution.
  struct Kernel {
    std::span<const float> weights;
    float bias;

    float largest() const;
  };

  // Where `merges_relu`, a ReLU becomes a part of the convolution in front of it.
  explicit NetWriter(const ConvNet& net, bool merges_relu = false);

  const ZEMBlobDimension_& input() const { return input_; }
  const Blob& last() const { return last_; }
  const std::vector<Layer>& layers() const { return layers_; }
  const std::vector<float>& weights() const { return weights_; }
  std::vector<Kernel> Kernels(const Layer& layer) const;  // none if it is no convolution
  // "input", "output", and numbers between them; layers are called the same.
  std::string NameOf(size_t blob) const;
  std::string Description() const;

  void Add(const char* type, Params params, const Blob* second = nullptr);
  void Convolve(int outputs, int kernel, int stride, int pad);
  void Linear(int inputs, int outputs);
  void Gru(int inputs, int units);
  void Concat(const Blob& second);
  void Sum(const Blob& second) { Add("Eltwise", {{"op_type", 1}}, &second); }
  void Relu();
  void Relu6() { Add("ReLUX", {{"slope", 6}}); }
  void HSwish() { Add("HSwish", {}); }

 private:
  ZEMBlobDimension_ input_;
  bool merges_relu_;
  Blob last_;
  std::vector<Layer> layers_;
  std::vector<float> weights_;
};

// Adds as many repeatable values between -limit and limit.
void AddNoise(size_t count, float limit, std::vector<float>& values);

}  // namespace zem::bench
