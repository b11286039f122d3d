#pragma once

#include <span>
#include <typeinfo>

#include "zem/net/zemlayer.h"

namespace zem {

class WaitingRows;

// A layer that adds two tensors.
struct MergeableSum {
  ZEMLayer* layer = nullptr;
  ZEMLayer::Tensors inputs;  // the output that is to be made, then one that is there
  ZEMLayer::Tensors outputs;
};

// What a net or a composite offers a layer for one run, and what the layer made of it. Nothing of
// it lasts, and every offer may be declined: so it doesn't matter when a host changes a layer, or a
// configuration the instructions that may be used.
struct Merging {
  // The layers that change the output in place next, in their order. One of them may be `sum`: the
  // results then go to its output, and the input is kept till then.
  std::span<ZEMLayer* const> behind = {};
  // The layer after those takes rows, nobody else reads the output, and the input is kept till
  // then.
  bool may_wait = false;
  // The input isn't written yet. The layer takes its rows from here, or writes it first.
  const WaitingRows* before = nullptr;
  MergeableSum* sum = nullptr;  // null: none is offered

  // So many of `behind` must be skipped: their work is done.
  int taken = 0;
  // The output isn't written: this is the next layer's `before`. Only when all of `behind` is
  // taken.
  const WaitingRows* waiting = nullptr;
};

// For layers that do their neighbours' work along with their own. This is no part of ZEMLayer,
// whose functions others count on in their order.
class ZEM_API MergeableLayer {
 public:
  // Null for other layers, and for classes that only derive from one: their Forward is their own.
  static MergeableLayer* Of(ZEMLayer& layer) {
    auto* const mergeable = dynamic_cast<MergeableLayer*>(&layer);
    return mergeable && typeid(layer) == *mergeable->own_class_ ? mergeable : nullptr;
  }

  // Whether the parameters may let it leave its output waiting, or take an input that is.
  virtual bool may_make_rows() const = 0;
  virtual bool may_take_rows() const = 0;
  // Whether it may be offered a sum.
  virtual bool may_take_sums() const { return false; }
  // In place of a Forward that computes.
  virtual ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt,
                                      ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                                      Merging& merging) = 0;

 protected:
  explicit MergeableLayer(const std::type_info& own_class) : own_class_(&own_class) {}
  ~MergeableLayer() = default;

 private:
  const std::type_info* own_class_;
};

}  // namespace zem
