#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

struct Planes;

// Output channels are copies of data channels: the first element of each index plane names one.
// Data and index are an input or come from the weights file.
class ZEM_API ZEMGather : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  // Whether there is a data channel for every index, asked before anything is written.
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const;

 private:
  // One of the two tensors.
  struct Source {
    size_t input;  // the one that it comes from, unless it is in the weights file
    bool in_weights = false;
    ZEMBlobDimension_ shape = {};
    std::shared_ptr<float> weights = nullptr;
    int64_t length = 0;  // of the weights

    void Read(ParamReader& reader, const char* use_key, const char* length_key,
              const char* shape_key);
    int64_t elements() const { return int64_t{shape.n} * shape.c * shape.h * shape.w; }
    ZEMBlobDimension_ dim(const Tensors& inputs) const;
    Planes planes(const Tensors& inputs) const;
  };

  Source data_{.input = 0};
  Source index_{.input = 1};
};

}  // namespace zem
