/*
 * Runs a list of inner layers as if they were one layer. Loading fills inner_ through Add, and the
 * later calls pass through the list in order, stopping at the first failure. ForEach decides which
 * tensors a layer reads and writes; shape inference, memory requirements and both ways of running
 * are built on it. Results between layers live in results_, and layers that work in place change
 * the tensors of the layer in front. RunMerged also lets a layer do the work of those behind it.
 */
#include "zem/layers/cpu/zemcomposite.h"

#include <algorithm>

#include <json/value.h>

#include "zem/net/zemmergeablelayer.h"

namespace zem {
namespace {

// Calls `work` for each layer up to the first failure.
template <typename Work>
ZEMErrorCode_ WithEach(const InnerLayers& inner, Work work) {
  for (const InnerLayer& part : inner) {
    const ZEMErrorCode_ code = work(part);
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

template <typename Load>
ZEMErrorCode_ LoadParams(const InnerLayers& inner, const std::string& owner_name,
                         const LogPlace& place, Load load) {
  return WithEach(inner, [&](const InnerLayer& part) {
    // The type comes before the load because a layer may choose its parameters by it, as
    // ZEMBilinearUpsample does. The name is set after the load, so nothing done there can replace
    // it: owner "a" with suffix "_bn" gives "a_bn".
    if (part.type) part.layer->set_layer_type(part.type);
    const ZEMErrorCode_ code = load(part);
    if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "%s", part.load_failed);
    part.layer->set_name(owner_name + part.suffix);
    return code;
  });
}

// The JSON object of an inner layer that has parameters of its own.
Json::Value SelectParams(const Json::Value& composite, const InnerParams& wanted) {
  const Json::Value& given = composite["layer_param"];
  Json::Value layer;
  Json::Value& params = layer["layer_param"];
  // Drops the prefix on the way: with prefix "x_", the value of "x_axis" becomes "axis". A key
  // that is absent is copied as null, and the fixed values come last, so they override copied
  // ones.
  for (const char* key : wanted.keys) params[key] = given[std::string(wanted.prefix) + key];
  for (const auto& [key, value] : wanted.fixed) params[key] = value;
  return layer;
}

}  // namespace

void ZEMCompositeLayer::Add(InnerLayer inner) {
  // A null layer is left out, which lets the other methods call through part.layer without a
  // check.
  if (inner.layer) inner_.push_back(std::move(inner));
}

ZEMErrorCode_ ZEMCompositeLayer::CheckMade() const {
  if (!inner_.empty()) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "there are no inner layers, layer name:%s", name_.c_str());
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMCompositeLayer::LoadParamJson(Json::Value& param, bool inlined) {
  // Add appends, so without this a second load would leave the old layers in front of the new
  // ones.
  inner_.clear();
  const ZEMErrorCode_ code = ZEMLayer::LoadParamJson(param, inlined);
  if (code != ZEM_OK) return code;
  return LoadParams(inner_, name_, log_place(), [&](const InnerLayer& part) {
    // An inner layer without a selection reads the same JSON as the composite itself.
    if (!part.params) return part.layer->LoadParamJson(param, true);
    Json::Value own = SelectParams(param, *part.params);
    return part.layer->LoadParamJson(own, true);
  });
}

ZEMErrorCode_ ZEMCompositeLayer::LoadParam(std::list<std::string>& tokens, bool inlined) {
  inner_.clear();
  const ZEMErrorCode_ code = ZEMLayer::LoadParam(tokens, inlined);
  if (code != ZEM_OK) return code;
  // The inner layers share one token list, so their order in inner_ must match the order of the
  // tokens.
  return LoadParams(inner_, name_, log_place(),
                    [&](const InnerLayer& part) { return part.layer->LoadParam(tokens, true); });
}

ZEMErrorCode_ ZEMCompositeLayer::LoadBin(std::istream& weights) {
  return WithEach(inner_, [&](const InnerLayer& part) {
    part.layer->set_net(net());
    // The weights are read from one stream in the order of inner_; changing that order would give
    // layers the wrong weights.
    const ZEMErrorCode_ code = part.layer->LoadBin(weights);
    if (code == ZEM_OK) return code;
    // Adding the bool moves the pointer past the first character unless the whole suffix is
    // wanted: "_bn" is logged as "bn".
    ZEM_LOG_AT(kLogError, log_place(), "load %s bin failed", part.suffix + !part.whole_suffix);
    return code;
  });
}

ZEMErrorCode_ ZEMCompositeLayer::SyncParamToDev() {
  return WithEach(inner_, [&](const InnerLayer& part) {
    part.layer->set_net(net());
    const ZEMErrorCode_ code = part.layer->SyncParamToDev();
    if (code != ZEM_OK) {
      ZEM_LOG_AT(kLogError, log_place(), "%s sync param to dev failed", part.suffix);
    }
    return code;
  });
}

ZEMErrorCode_ ZEMCompositeLayer::ClearCalcCache() {
  return WithEach(inner_, [](const InnerLayer& part) { return part.layer->ClearCalcCache(); });
}

ZEMErrorCode_ ZEMCompositeLayer::Clear() {
  // Both lists hold shared pointers and would otherwise keep the tensors alive.
  results_.clear();
  taken_.clear();
  return WithEach(inner_, [](const InnerLayer& part) { return part.layer->Clear(); });
}

ZEMErrorCode_ ZEMCompositeLayer::CalcInnerGflops(const std::shared_ptr<ZEMRTResource>& rt,
                                                 Tensors& inputs, Tensors& outputs,
                                                 LayerStats& stats) const {
  stats = {};
  return WithEach(inner_, [&](const InnerLayer& part) {
    LayerStats own;
    const ZEMErrorCode_ code = part.layer->CalcLayerGflops(rt, inputs, outputs, own);
    stats += own;
    return code;
  });
}

bool ZEMCompositeLayer::ChangesPrevious(size_t index) const {
  const InnerLayer& part = inner_[index];
  // A layer with named sources is never treated as in place, since its input need not be the
  // result just before it.
  return part.from.empty() && part.layer->support_inplace();
}

size_t ZEMCompositeLayer::MakerOfOutputs() const {
  // Needs a filled inner_, as the size minus one would wrap at zero; callers check this first. If
  // the second and third of three layers work in place, the result is 0: the first writes straight
  // into the outputs and the others change them there.
  size_t maker = inner_.size() - 1;
  while (maker > 0 && ChangesPrevious(maker)) --maker;
  return maker;
}

// Calls work with the tensors of each layer in turn. A null from tells work that the layer changes
// to in place. Layers before the maker write into results_, the rest into outputs.
template <typename Work>
ZEMErrorCode_ ZEMCompositeLayer::ForEach(Tensors* inputs, Tensors& outputs, Work work) {
  ZEMErrorCode_ code = CheckMade();
  if (code != ZEM_OK) return code;
  // The tensors kept from the last run are used again.
  results_.resize(inner_.size());
  const size_t maker = MakerOfOutputs();

  for (size_t i = 0; i < inner_.size() && code == ZEM_OK; ++i) {
    const InnerLayer& part = inner_[i];
    Tensors* from = i > 0 ? &results_[i - 1] : inputs;
    Tensors& to = i < maker ? results_[i] : outputs;
    if (i > 0 && ChangesPrevious(i)) {
      // Copies the pointers, not the data, so a later layer can still name this result by its
      // index.
      if (i < maker) to = *from;
      from = nullptr;
    } else if (to.empty()) {
      to = {std::make_shared<ZEMTensor>()};
    }
    if (!part.from.empty()) {
      taken_.clear();
      for (const int index : part.from) {
        // Negative indices name the composite's inputs, -1 the first and -2 the second; from 0
        // upwards they name the first result of that inner layer.
        taken_.push_back(index < 0 ? (*inputs)[-1 - index] : results_[index].front());
      }
      from = &taken_;
    }
    code = work(part, from, to);
  }
  return code;
}

bool ZEMCompositeLayer::support_inplace() {
  for (size_t i = 0; i < inner_.size(); ++i) {
    if (!ChangesPrevious(i)) return false;
  }
  return !inner_.empty();
}

ZEMErrorCode_ ZEMCompositeLayer::GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                                        const Tensors& inputs) {
  // Copies, because ForEach wants a list it could change.
  Tensors from = inputs;
  Tensors to = {std::make_shared<ZEMTensor>()};
  return ForEach(&from, to, [&](const InnerLayer& part, Tensors* from, Tensors& to) {
    // A layer that works in place keeps the size, so dim still holds that of the layer in front.
    if (!from) return ZEM_OK;
    const ZEMErrorCode_ code = part.layer->GetOutputblobDimension(index, dim, *from);
    // The size is stored in the tensor because the next layer takes its input size from there.
    // SetDimension takes width before height.
    return code == ZEM_OK ? to[0]->SetDimension(dim.n, dim.w, dim.h, dim.c) : code;
  });
}

ZEMErrorCode_ ZEMCompositeLayer::GetCalcResourceRequirement(
    std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs, Tensors& outputs, bool inplace,
    ZEMCalcResourceRequirement& requirement) {
  // Changing tensors in place adds nothing to the requirement.
  if (inplace) return CheckMade();
  requirement.calculated = true;
  Tensors from = inputs;
  return ForEach(&from, outputs, [&](const InnerLayer& part, Tensors* from, Tensors& to) {
    if (!from) return ZEM_OK;
    const ZEMErrorCode_ code = part.layer->AddRequirement(rt, *from, to, false, requirement);
    if (code != ZEM_OK) {
      ZEM_LOG_AT(kLogError, log_place(), "%s->GetCalcResourceRequirement failed, ret:%d",
                 part.suffix, code);
    }
    return code;
  });
}

ZEMErrorCode_ ZEMCompositeLayer::Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                                     Tensors* inputs, Tensors& outputs) {
  return ForEach(inputs, outputs, [&](const InnerLayer& part, Tensors* from, Tensors& to) {
    part.layer->set_default_thread_cnt(
        default_thread_cnt_);  // hyper-parameters come after the load
    const ZEMErrorCode_ code = from ? part.layer->Forward(rt, shape_only, *from, to)
                                    : part.layer->ForwardInplace(rt, shape_only, to);
    return LogFailure(part, code);
  });
}

ZEMErrorCode_ ZEMCompositeLayer::LogFailure(const InnerLayer& part, ZEMErrorCode_ code) const {
  if (code == ZEM_OK) return code;
  if (part.forward_failed) {
    ZEM_LOG_AT(kLogError, log_place(), "%s", part.forward_failed);
  } else {
    // Skips the underscore that starts the suffix.
    ZEM_LOG_AT(kLogError, log_place(), "forward %s failed", part.suffix + 1);
  }
  return code;
}

const MergeableLayer* ZEMCompositeLayer::LastMergeable() const {
  // Picks the layer that fills the outputs rather than the last in the list, since those after it
  // merely change them in place.
  return inner_.empty() ? nullptr : MergeableLayer::Of(*inner_[MakerOfOutputs()].layer);
}

bool ZEMCompositeLayer::MayTakeRows(size_t index, bool any) const {
  // With branches, a second layer may read the same input.
  const auto branches = [](const InnerLayer& part) { return !part.from.empty(); };
  if (index >= inner_.size() || std::ranges::any_of(inner_, branches)) return false;
  const MergeableLayer* layer = MergeableLayer::Of(*inner_[index].layer);
  // With any set, the layer's own consent is not asked, but it must still be mergeable.
  return layer && (any || layer->may_take_rows());
}

// Like Run, but a mergeable layer is told which in-place layers follow and may do their work
// itself, and rows may wait for the next layer to take. What is left over at the end is passed
// back through outer.
ZEMErrorCode_ ZEMCompositeLayer::RunMerged(const std::shared_ptr<ZEMRTResource>& rt,
                                           Tensors& inputs, Tensors& outputs, Merging& outer) {
  const WaitingRows* waiting = outer.before;
  int done = 0;  // of the next layers, by the one in front of them
  const ZEMErrorCode_ code =
      ForEach(&inputs, outputs, [&](const InnerLayer& part, Tensors* from, Tensors& to) {
        // The layer in front has already done this one's work.
        if (done > 0) {
          --done;
          return ZEM_OK;
        }
        part.layer->set_default_thread_cnt(default_thread_cnt_);
        if (!from) return LogFailure(part, part.layer->ForwardInplace(rt, false, to));
        MergeableLayer* const layer = MergeableLayer::Of(*part.layer);
        if (!layer) return LogFailure(part, part.layer->Forward(rt, false, *from, to));

        behind_.clear();
        // part refers to an element of inner_, so its address gives its index.
        size_t next = &part - inner_.data() + 1;
        for (; next < inner_.size() && ChangesPrevious(next); ++next)
          behind_.push_back(inner_[next].layer.get());
        const bool last = next == inner_.size();
        // When nothing else in the composite follows, the layers behind the composite itself can
        // be merged as well, and the outer settings for waiting and summing apply.
        if (last) behind_.insert(behind_.end(), outer.behind.begin(), outer.behind.end());
        Merging merging = {behind_, last ? outer.may_wait : MayTakeRows(next), waiting,
                           last ? outer.sum : nullptr};
        const ZEMErrorCode_ code = layer->ForwardMerged(rt, *from, to, merging);
        done = merging.taken;
        waiting = merging.waiting;
        return LogFailure(part, code);
      });
  // What remains counts outer layers: with two in-place layers here and one outside, taken 3 skips
  // the two and reports 1.
  outer.taken = done;
  outer.waiting = waiting;
  return code;
}

ZEMErrorCode_ ZEMCompositeLayer::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) {
  return Run(rt, shape_only, &inputs, outputs);
}

ZEMErrorCode_ ZEMCompositeLayer::ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                                Tensors& tensors) {
  // The null inputs make the first layer work in place too, which is why every inner layer has to
  // support it.
  if (support_inplace()) return Run(rt, shape_only, nullptr, tensors);
  ZEM_LOG_AT(kLogError, log_place(), "This layer don't support ForwardInplace mode");
  return ZEM_NOT_SUPPORTED;
}

}  // namespace zem
