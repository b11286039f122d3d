#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "zem_core.h"

// Whole nets of the shapes that hosts run.
namespace zem::bench {

// Writes a net down layer by layer. Each reads the one before, and some an earlier one too. Blobs
// bear their layers' numbers. The weights keep values as large as they are.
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

  explicit NetWriter(int channels) : last_{-1, channels} { Add("Input", {}); }

  const Blob& last() const { return last_; }
  const std::vector<Layer>& layers() const { return layers_; }
  const std::vector<float>& weights() const { return weights_; }
  std::string Description() const;

  void Add(const char* type, Params params, const Blob* second = nullptr);
  void Convolve(int outputs, int kernel, int stride, int pad);
  void Linear(int inputs, int outputs);
  void Gru(int inputs, int units);
  void Concat(const Blob& second);
  void Sum(const Blob& second) { Add("Eltwise", {{"op_type", 1}}, &second); }
  void Relu() { Add("ReLU", {{"slope", 0}}); }
  void Relu6() { Add("ReLUX", {{"slope", 6}}); }
  void HSwish() { Add("HSwish", {}); }

 private:
  Blob last_;
  std::vector<Layer> layers_;
  std::vector<float> weights_;
};

struct ConvNet {
  std::string name;
  ZEMBlobDimension_ input;
  std::function<void(NetWriter&)> write;
  bool pads = false;  // with layers that mode 45 refuses
};
// One of every kind.
const std::vector<ConvNet>& ConvNets();

// Adds as many repeatable values between -limit and limit.
void AddNoise(size_t count, float limit, std::vector<float>& values);

}  // namespace zem::bench
