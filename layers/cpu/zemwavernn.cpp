/*
 * Generates a sequence one sample at a time, feeding each sample back into the next step.
 * ReadParams wires up a small net of linear, GRU, join and sum layers that the composite base
 * class runs once per step. Forward copies one row of features and one row of conditions, cut in
 * quarters, into the small tensors of given_, runs the net on them and draws a sample from the
 * logits it leaves in logits_. PrepareStep has to size given_ before the base class sees it, both
 * when resources are counted and when the net runs.
 */
#include "zem/layers/cpu/zemwavernn.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMWaveRnn";

constexpr int kQuarters = 4;  // of the conditions

// What a step begins with.
enum Given { kSample, kFeatures, kConditions, kGivenCount = kConditions + kQuarters };

}  // namespace

LogPlace ZEMWaveRnn::log_place() const { return kTag; }

ZEMErrorCode_ ZEMWaveRnn::ReadParams(ParamReader& reader) {
  if (reader.ExpectJson(kTag).code() != ZEM_OK) return reader.code();
  // Each call makes a new layer, as every linear and every GRU has sizes of its own. The join, the
  // sum and the relu have fixed parameters, so one object of each serves at all its places.
  const auto linear = [this] {
    std::shared_ptr<ZEMLinear> layer;
    CreateHelperLinear(layer);
    return layer;
  };
  const auto gru = [this] {
    std::shared_ptr<ZEMGRU> layer;
    CreateHelperGRU(layer);
    return layer;
  };
  std::shared_ptr<ZEMConcat> concat;
  CreateHelperConcat(concat);
  CreateHelperEltwise(eltwise_);
  CreateHelperRelu(relu_);
  // Of its inner layers' parameters, a net decides the sizes only, even where it names others.
  const auto sized = [](InnerLayer layer, const char* prefix) {
    layer.params = InnerParams::Sizes(prefix);
    layer.whole_suffix = true;
    return layer;
  };
  const auto fixed = [](InnerLayer layer, const char* key, int value) {
    layer.params = InnerParams{.fixed = {{key, value}}};
    return layer;
  };
  const InnerLayer join =
      fixed({concat, "_concat", "load _concat param failed", "Concat"}, "axis", 3);
  const InnerLayer sum = fixed({eltwise_, "_eltwise", "load _eltwise param failed", "Eltwise"},
                               "op_type", ZEMEltwise::kSum);
  const InnerLayer relu = fixed({relu_, "_relu", "load _relu param failed", "ReLU"}, "slope", 0);
  // Plain numbers in `from` are places in inner_, counted from 0, so adding or moving a layer
  // means renumbering them. {1, 2} adds the first linear layer's output to that of the first GRU,
  // and {3, 5} adds that sum to the output of the second GRU. CompositeInput marks an index into
  // given_ instead.
  const auto of = [](InnerLayer layer, std::vector<int> from) {
    layer.from = std::move(from);
    return layer;
  };
  const auto given = InnerLayer::CompositeInput;
  inner_ = {
      of(join, {given(kSample), given(kFeatures), given(kConditions)}),
      sized({linear(), "_I_linear", "load _I_linear param failed", "Linear"}, "I_"),
      sized({gru(), "_grucell1", "load _grucell1 param failed", "GRU"}, "rnn1_"),
      of(sum, {1, 2}),
      of(join, {3, given(kConditions + 1)}),
      sized({gru(), "_grucell2", "load _grucell2 param failed", "GRU"}, "rnn2_"),
      of(sum, {3, 5}),
      of(join, {6, given(kConditions + 2)}),
      sized({linear(), "_fc1_linear", "load _fc1_linear param failed", "Linear"}, "fc1_"),
      relu,
      of(join, {9, given(kConditions + 3)}),
      sized({linear(), "_fc2_linear", "load _fc2_linear param failed", "Linear"}, "fc2_"),
      relu,
      sized({linear(), "_fc3_linear", "load _fc3_linear param failed", "Linear"}, "fc3_"),
  };
  return ZEM_OK;
}

ZEMErrorCode_ ZEMWaveRnn::Clear() {
  given_.clear();
  logits_.clear();
  return ZEMCompositeLayer::Clear();
}

ZEMErrorCode_ ZEMWaveRnn::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                 const Tensors& inputs) {
  // One sample for each step, and the channels of the first input are the steps.
  dim = {inputs[0]->n(), inputs[0]->c(), 1, 1};
  return ZEM_OK;
}

void ZEMWaveRnn::PrepareStep(const Tensors& inputs) {
  while (given_.size() < kGivenCount) given_.push_back(std::make_shared<ZEMTensor>());
  for (int i = 0; i < kGivenCount; ++i) {
    const int quarter = inputs[1]->w() / kQuarters;
    // The width goes into the channel axis. With conditions 128 wide, each of the four quarters
    // gets 32 channels.
    const int width = i == kSample ? 1 : i == kFeatures ? inputs[0]->w() : quarter;
    given_[i]->SetDimension(1, width, 1, 1);
  }
}

ZEMErrorCode_ ZEMWaveRnn::GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                                     const Tensors& inputs, Tensors& outputs,
                                                     bool inplace,
                                                     ZEMCalcResourceRequirement& requirement) {
  // This counts the layer's own outputs, which hold the whole sequence. The tensors of a single
  // step and the inner layers that work on them are added below.
  const ZEMErrorCode_ code =
      ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  if (code != ZEM_OK) return code;
  PrepareStep(inputs);
  for (const std::shared_ptr<ZEMTensor>& tensor : given_) {
    RequireTensor(*tensor, tensor->dim(), ZEM_FP32, requirement);
  }
  return ZEMCompositeLayer::GetCalcResourceRequirement(rt, given_, logits_, inplace, requirement);
}

ZEMErrorCode_ ZEMWaveRnn::CheckInputs(const Tensors& inputs) const {
  if (inputs[0]->n() != 1 || inputs[1]->n() != 1) {
    ZEM_LOG_AT(kLogError, log_place(), "ZEMWaveRnn Do not support n axis != 1");
    return ZEM_NOT_SUPPORTED;
  }
  // Forward reads one row of conditions per step, so there must be at least as many rows as steps.
  // Rows beyond that are left unread.
  if (inputs[0]->c() <= inputs[1]->c()) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "%d steps, but only %d conditions", inputs[0]->c(),
             inputs[1]->c());
  return ZEM_FAILED;
}

ZEMErrorCode_ ZEMWaveRnn::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                  Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = CheckInputs(inputs);
  if (code == ZEM_OK) code = GenerateBlobData(ZEM_FP32, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) return code;
  PrepareStep(inputs);
  float* given[kGivenCount];
  std::shared_ptr<ZEMBuff> buff;
  // The write pointers are fetched once and used by every step, so the tensors in given_ must keep
  // their buffers until the loop is done.
  for (int i = 0; i < kGivenCount; ++i) {
    code = given_[i]->GenerateData(rt, ZEM_FP32, false, false);
    if (code != ZEM_OK) return code;
    given_[i]->GetDataBuff2Write(ZEM_FP32, buff);
    given[i] = static_cast<float*>(buff->data());
  }
  // The inner layers still get their shapes, but there are no values to read and no samples to
  // draw.
  if (shape_only) return ZEMCompositeLayer::Forward(rt, true, given_, logits_);

  inputs[0]->GetDataBuff2Read(ZEM_FP32, buff);
  const ZEMBuffFp32Proxy features = Fp32View(*buff);
  inputs[1]->GetDataBuff2Read(ZEM_FP32, buff);
  const ZEMBuffFp32Proxy conditions = Fp32View(*buff);
  outputs[0]->GetDataBuff2Write(ZEM_FP32, buff);
  const ZEMBuffFp32Proxy samples = Fp32View(*buff);
  *given[kSample] = 0;
  // The steps can't be reordered or run side by side, because each one starts from the sample of
  // the step before. The first starts from 0.
  for (int t = 0; t < samples.c; ++t) {
    std::copy_n(features.plane(0, t), features.w, given[kFeatures]);
    const float* condition = conditions.plane(0, t);
    for (int i = kConditions; i < kGivenCount; ++i) {
      const int width = given_[i]->w();
      std::copy_n(condition, width, given[i]);
      condition += width;
    }
    code = ZEMCompositeLayer::Forward(rt, false, given_, logits_);
    if (code != ZEM_OK) return code;
    logits_[0]->GetDataBuff2Read(ZEM_FP32, buff);
    probabilities_.resize(buff->w());
    *given[kSample] = Categorical_Sample(static_cast<const float*>(buff->data()),
                                         probabilities_.data(), buff->w());
    *samples.plane(0, t) = *given[kSample];
  }
  return ZEM_OK;
}

float ZEMWaveRnn::Categorical_Sample(const float* logits, float* probabilities, int count) {
  if (count < 2) return 0;
  // Subtracting the largest logit leaves the ratios as they are and keeps exp at 1 or below.
  // Logits of 1000 and 998 would overflow by themselves, but give 1 and about 0.135 here.
  const float largest = *std::max_element(logits, logits + count);
  float sum = 0;
  for (int i = 0; i < count; ++i) {
    probabilities[i] = std::exp(logits[i] - largest);
    sum += probabilities[i];
  }
  return Draw(probabilities, sum, count);
}

// The first class that is likelier than the draw by itself: models are tuned to this, however odd
// it is. The generator is the C library's, so that a host can repeat a run.
float ZEMWaveRnn::Draw(const float* probabilities, float sum, int count) {
  // The draw is one of 0, 0.01 and so on up to 1. With five classes of 0.1, 0.1, 0.1, 0.6 and 0.1
  // and a draw of 0.5, class 3 is taken and becomes 2 * 3 / 4 - 1 = 0.5. If no class exceeds the
  // draw, the sample is 0. Categorical_Sample turns away counts below 2, which would divide by 0
  // here.
  const float draw = static_cast<float>(std::rand() % 101) / 100;
  for (int i = 0; i < count; ++i) {
    if (probabilities[i] / sum > draw) {
      return static_cast<float>(2 * i) / static_cast<float>(count - 1) - 1;
    }
  }
  return 0;
}

}  // namespace zem
