#pragma once

#include <functional>
#include <tuple>

#include "zem/config/instruction_sets.h"
#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

// work(rows) for the bands of `out` that a layer which does little with each element is dealt in.
ZEM_API void ForLightRows(ZEMRTResource& rt, int threads, const ZEMBuffFp32Proxy& out,
                          const std::function<void(Band rows)>& work);

// A plain layer that knows the run-time resource of the request while it computes: for threads and
// scratch memory.
template <class Plain>
class WithResource : public Plain {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                        ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs) override {
    rt_ = rt.get();
    return Plain::Forward(std::move(rt), shape_only, inputs, outputs);
  }
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               ZEMLayer::Tensors& tensors) override {
    rt_ = rt.get();
    return Plain::ForwardInplace(std::move(rt), shape_only, tensors);
  }

 protected:
  ZEMRTResource& rt() const { return *rt_; }

 private:
  ZEMRTResource* rt_ = nullptr;
};

template <class Plain>
struct ComputeOf : Plain {
  using Plain::Compute;
};

// The base of a layer's form for AVX2: `class ZEMELUAVX : public AvxForm<ZEMELUAVX, ZEMELU>`.
// Parameters, checks, codes and sizes stay the plain class's. Its Compute, whatever arguments that
// has, goes to Own's public ComputeAvx whenever AVX2 may be used.
//
// Where rows don't depend on each other, ComputeAvx takes a Band of rows behind the output's view,
// and is called for several at once, on the context's threads.
template <class Own, class Plain, class Signature = decltype(&ComputeOf<Plain>::Compute)>
class AvxForm;

template <class Own, class Plain, class Result, class Base, class... Arguments>
class AvxForm<Own, Plain, Result (Base::*)(Arguments...)> : public WithResource<Plain> {
 protected:
  Result Compute(Arguments... arguments) override {
    if (!UseAvx2()) return Plain::Compute(arguments...);
    Own& own = static_cast<Own&>(*this);
    if constexpr (requires { own.ComputeAvx(arguments..., Band{}); }) {
      const ZEMBuffFp32Proxy& out = std::get<sizeof...(Arguments) - 1>(std::tie(arguments...));
      const auto work = [&](Band rows) { own.ComputeAvx(arguments..., rows); };
      ForLightRows(this->rt(), this->default_thread_cnt(), out, std::cref(work));
    } else {
      return own.ComputeAvx(arguments...);
    }
  }
};

// Its siblings, for layers that compute in another function than Compute.

template <class Plain>
struct RunStepsOf : Plain {
  using Plain::RunSteps;
};

// RunSteps of a recurrent layer goes to Own's RunStepsAvx.
template <class Own, class Plain, class Signature = decltype(&RunStepsOf<Plain>::RunSteps)>
class AvxStepsForm;

template <class Own, class Plain, class Base, class... Arguments>
class AvxStepsForm<Own, Plain, void (Base::*)(Arguments...)> : public WithResource<Plain> {
 protected:
  void RunSteps(Arguments... arguments) override {
    if (!UseAvx2()) return Plain::RunSteps(arguments...);
    static_cast<Own&>(*this).RunStepsAvx(arguments...);
  }
};

struct Planes;

// Move goes to Own's MoveAvx, which answers false to leave it to the plain one.
template <class Own, class Plain>
class AvxMoveForm : public WithResource<Plain> {
 protected:
  void Move(const Planes& in, const Planes& out) const override {
    if (!UseAvx2() || !static_cast<const Own&>(*this).MoveAvx(in, out)) Plain::Move(in, out);
  }
};

// WeightStatistics goes to Own's StatisticsAvx.
template <class Own, class Plain>
class AvxStatisticsForm : public Plain {
 protected:
  using View = const ZEMBuffFp32Proxy&;

  void WeightStatistics(View values, View weights, View means, View deviations) const override {
    if (!UseAvx2()) return Plain::WeightStatistics(values, weights, means, deviations);
    static_cast<const Own&>(*this).StatisticsAvx(values, weights, means, deviations);
  }
};

// Categorical_Sample goes to Own's SampleAvx.
template <class Own, class Plain>
class AvxSampleForm : public Plain {
 protected:
  float Categorical_Sample(const float* logits, float* probabilities, int count) override {
    if (!UseAvx2()) return Plain::Categorical_Sample(logits, probabilities, count);
    return static_cast<Own&>(*this).SampleAvx(logits, probabilities, count);
  }
};

}  // namespace zem
