// Random nets, whose tensors share memory in every way that the engine knows, against a plain
// evaluation that gives each blob an array of its own.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <random>
#include <sstream>

#include "net/layer_table.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/core/zemrtresource.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemmodelengineimpl.h"
#include "zem/net/zemmergeablelayer.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

using test::Blob;

// ---- the layers: what they compute, and how they do it with tensors

// Output i is the sum of all inputs, each by its own factor, plus i. `stretch` repeats each column.
std::vector<Blob> Mix(const std::vector<Blob>& inputs, size_t output_cnt, int stretch) {
  // The inputs must agree in size, since one index runs through them all. With inputs 4 and 8,
  // output 1 is 1 + 4 * 0.25 + 8 * 0.5 = 6. The unequal factors make swapped inputs show, and the
  // added o makes swapped outputs show.
  const Blob& first = inputs.front();
  std::vector<Blob> outputs(output_cnt, {first.n, first.c, first.h, first.w * stretch, {}});
  for (size_t o = 0; o < output_cnt; ++o) {
    outputs[o].values.resize(first.values.size() * stretch);
    for (size_t i = 0; i < outputs[o].values.size(); ++i) {
      float sum = static_cast<float>(o);
      for (size_t k = 0; k < inputs.size(); ++k) {
        // The width is the innermost dimension, so dividing the flat index repeats columns within
        // their row: with stretch 2, a row of 3 is read at 0, 0, 1, 1, 2, 2, and the next row
        // starts at 6 / 2 = 3.
        sum += inputs[k].values[i / stretch] * 0.25f * static_cast<float>(k + 1);
      }
      outputs[o].values[i] = sum;
    }
  }
  return outputs;
}

// Adds in the order of the inputs. With three of them the rounding depends on that order, and the
// results are compared for equality.
Blob Add(const std::vector<Blob>& inputs) {
  Blob output = inputs.front();
  for (size_t k = 1; k < inputs.size(); ++k) {
    for (size_t i = 0; i < output.values.size(); ++i) output.values[i] += inputs[k].values[i];
  }
  return output;
}

// Joins along the channels by putting the values end to end. That is right only because n is 1 in
// these nets; with more, the channels of one n would have to lie together.
Blob Join(const std::vector<Blob>& inputs) {
  Blob output = inputs.front();
  for (size_t i = 1; i < inputs.size(); ++i) {
    output.c += inputs[i].c;
    output.values.insert(output.values.end(), inputs[i].values.begin(), inputs[i].values.end());
  }
  return output;
}

// Counts down in TestMix alone, so joins and separate sums don't use it up. At 2, two layers pass
// and the third fails, which leaves -1 behind, so that the layers after it work again.
int g_layers_until_failure = -1;  // -1: none fails

// Returns plain floats whatever the type of the tensor's buffer, as a copy that stays good when
// the tensor is overwritten later. The checks are EXPECT, since ASSERT can't be used in a function
// that returns a value.
Blob Read(ZEMTensor& tensor, ZEMDataType_ type) {
  std::shared_ptr<ZEMBuff> buff;
  EXPECT_EQ(ZEM_OK, tensor.GetDataBuff2Read(type, buff));
  Blob blob{tensor.n(), tensor.c(), tensor.h(), tensor.w(), {}};
  blob.values.resize(static_cast<size_t>(blob.n) * blob.c * blob.h * blob.w);
  EXPECT_EQ(ZEM_OK, buff->SyncToCustomBuff(ZEM_FP32, blob.values.data()));
  return blob;
}

// The counterpart of Read: takes plain floats in n, c, h, w order and leaves them in the tensor in
// the given type. There must be as many values as the tensor has elements, for only a bare pointer
// is passed on.
void Write(ZEMTensor& tensor, ZEMDataType_ type, const std::vector<float>& values) {
  std::shared_ptr<ZEMBuff> buff;
  EXPECT_EQ(ZEM_OK, tensor.GetDataBuff2Write(type, buff));
  EXPECT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_FP32, values.data()));
}

// An output that lies over an input spoils it.
void Spoil(ZEMTensor& tensor, ZEMDataType_ type) {
  // NAN survives the sums in Mix and Add and equals nothing, itself included, so one spoilt input
  // value is enough to fail the comparison in Runner::Process.
  const size_t size = static_cast<size_t>(tensor.n()) * tensor.c() * tensor.h() * tensor.w();
  Write(tensor, type, std::vector<float>(size, NAN));
}

// Shows that merging really took place. Without a count, a net whose sums all ran as layers of
// their own would give the same outputs and pass unnoticed.
int g_merged_sums = 0;

// Parameters: the data types that it reads and writes, how far it stretches, whether it may work in
// place. It takes every sum that it is offered.
class MixLayer : public ZEMLayer, public MergeableLayer {
 public:
  MixLayer() : MergeableLayer(typeid(MixLayer)) {}

  ZEMErrorCode_ LoadParam(std::list<std::string>& tokens, bool inlined) override {
    const ZEMErrorCode_ code = ZEMLayer::LoadParam(tokens, inlined);
    // The base class goes first; what it leaves must be exactly the four numbers. "1 1 2 0" reads
    // and writes type 1, doubles the width and refuses to work in place.
    if (code != ZEM_OK || tokens.size() != 4) return ZEM_PARAM_FAILED;
    std::vector<int> values;
    for (const std::string& token : tokens) values.push_back(std::stoi(token));
    in_type_ = static_cast<ZEMDataType_>(values[0]);
    out_type_ = static_cast<ZEMDataType_>(values[1]);
    stretch_ = values[2];
    inplace_ = values[3];
    return ZEM_OK;
  }
  ZEMDataType_ perfer_input_data_type() override { return in_type_; }
  ZEMDataType_ CalcRequirementDataType() override { return out_type_; }
  bool support_inplace() override { return inplace_; }
  ZEMErrorCode_ GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override {
    // The same for every output index, and taken from the first input alone, as the inputs of one
    // TestMix have equal dimensions. It must agree with what Mix returns, or Write would copy the
    // wrong number of values.
    dim = inputs.front()->dim();
    dim.w *= stretch_;
    return ZEM_OK;
  }

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    const ZEMErrorCode_ code =
        GenerateBlobData(in_type_, out_type_, rt, shape_only, inputs, outputs);
    // A pass for shapes ends here, before the countdown, so it can't use up the failure that is
    // meant for a real run.
    if (code != ZEM_OK || shape_only) return code;
    if (g_layers_until_failure >= 0 && g_layers_until_failure-- == 0) return ZEM_FAILED;
    // The outputs are spoilt before an input is read. The other way round, the copies in `read`
    // would hide that an output shares memory with an input.
    for (const auto& tensor : outputs) Spoil(*tensor, out_type_);
    std::vector<Blob> read;
    for (const auto& tensor : inputs) read.push_back(Read(*tensor, in_type_));
    const std::vector<Blob> results = Mix(read, outputs.size(), stretch_);
    for (size_t i = 0; i < results.size(); ++i) Write(*outputs[i], out_type_, results[i].values);
    return ZEM_OK;
  }

  bool may_make_rows() const override { return false; }
  bool may_take_rows() const override { return false; }
  bool may_take_sums() const override { return true; }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override {
    MergeableSum* const sum = merging.sum;
    // Without a sum, or when another layer comes first behind this one, it runs as usual and
    // leaves merging.taken as it was.
    if (!sum || merging.behind[0] != sum->layer) return Forward(rt, false, inputs, outputs);
    ZEMErrorCode_ code = GenerateBlobData(in_type_, out_type_, rt, false, inputs, outputs);
    // The result goes straight to the sum's output, so that needs its buffer now, ahead of the
    // sum's own turn.
    if (code == ZEM_OK)
      code = sum->layer->GenerateBlobData(ZEM_FP32, rt, false, sum->inputs, sum->outputs);
    if (code != ZEM_OK) return code;
    if (g_layers_until_failure >= 0 && g_layers_until_failure-- == 0) return ZEM_FAILED;
    Spoil(*sum->outputs[0], ZEM_FP32);
    // `own` is what this layer would have written to its output, which stays unwritten here. With
    // an input of 4 and 3 as the other addend, the sum gets 4 * 0.25 + 3 = 4.
    const Blob own = Mix({Read(*inputs[0], in_type_)}, 1, stretch_)[0];
    Write(*sum->outputs[0], ZEM_FP32, Add({own, Read(*sum->inputs[1], ZEM_FP32)}).values);
    // Set after the result is written, so a failure above doesn't report the sum as done.
    merging.taken = 1;
    ++g_merged_sums;
    return ZEM_OK;
  }

  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override {
    // One tensor is input and output, so in_type_ serves for both and the stretch is taken as 1.
    // The parameters may allow working in place only where both types agree and the width stays.
    const ZEMErrorCode_ code = tensors[0]->GenerateData(rt, in_type_, !shape_only, false);
    if (code != ZEM_OK || shape_only) return code;
    if (g_layers_until_failure >= 0 && g_layers_until_failure-- == 0) return ZEM_FAILED;
    // Read has copied the values before Write starts. Nothing is spoilt first, since that would
    // destroy the layer's own input.
    Write(*tensors[0], in_type_, Mix({Read(*tensors[0], in_type_)}, 1, 1).front().values);
    return ZEM_OK;
  }

 private:
  ZEMDataType_ in_type_ = ZEM_FP32;
  ZEMDataType_ out_type_ = ZEM_FP32;
  int stretch_ = 1;
  bool inplace_ = false;
};

// The variable is there for its initialiser, which registers the layer before main runs, and so
// before a test loads a net. The name must match the one in the text lines.
const ZEMErrorCode_ g_mix = ZEMLayerRegistry::ShareRegistry()->RegisterLayer(
    ZEMRUNNINGMODE_C, "TestMix", MakeLayer<MixLayer>);

// ---- random nets

// A net by its text lines, and what it computes.
class TestNet {
 public:
  TestNet(const std::string& text, const std::vector<std::string>& outputs) {
    net.text = text;
    net.outputs = outputs;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
      std::istringstream fields(line);
      std::string type, name;
      size_t input_cnt = 0, output_cnt = 0;
      fields >> type >> name >> input_cnt >> output_cnt;
      // The name lists get their lengths from the two counts, so the loops below read just that
      // many fields. "TestMix a 1 1 in0 a 1 1 1 0" gives inputs {in0}, outputs {a} and stretch 1.
      Layer layer{type, 1, Names(input_cnt), Names(output_cnt)};
      for (std::string& blob : layer.inputs) fields >> blob;
      for (std::string& blob : layer.outputs) fields >> blob;
      int types[2];
      // The types are read to get past them. Neither they nor the flag for working in place change
      // the values, so the plain evaluation leaves them out.
      if (type == "TestMix") fields >> types[0] >> types[1] >> layer.stretch;
      if (type == "Input") {
        net.inputs.push_back(name);
      } else {
        layers_.push_back(layer);
      }
    }
  }

  // Input 2 has other channels than 0 and 1.
  std::vector<Blob> Inputs(int frame, uint32_t seed) const {
    constexpr std::pair<int, int> kSizes[] = {{2, 4}, {5, 13}, {8, 6}};
    const auto [h, w] = kSizes[frame];
    std::vector<Blob> blobs;
    for (size_t i = 0; i < net.inputs.size(); ++i) {
      // The channels must match those that NetMaker::Make notes for its inputs. Each input has a
      // seed of its own, so that mixed-up inputs differ in values too.
      blobs.push_back(test::Noise(1, i < 2 ? 5 : 3, h, w, seed + i));
    }
    return blobs;
  }

  std::vector<Blob> Evaluate(const std::vector<Blob>& inputs) const {
    // Blobs are copied in and out by name, so no layer can disturb another's data. The text must
    // name a blob as output before it is read; otherwise at() throws.
    std::map<std::string, Blob> blobs;
    for (size_t i = 0; i < inputs.size(); ++i) blobs[net.inputs[i]] = inputs[i];
    for (const Layer& layer : layers_) {
      std::vector<Blob> read;
      for (const std::string& name : layer.inputs) read.push_back(blobs.at(name));
      const std::vector<Blob> results = layer.type == "Concat" ? std::vector{Join(read)}
                                        : layer.type == "Eltwise"
                                            ? std::vector{Add(read)}
                                            : Mix(read, layer.outputs.size(), layer.stretch);
      for (size_t i = 0; i < results.size(); ++i) blobs[layer.outputs[i]] = results[i];
    }
    std::vector<Blob> outputs;
    for (const std::string& name : net.outputs) outputs.push_back(blobs.at(name));
    return outputs;
  }

  size_t layer_cnt() const { return layers_.size(); }

  test::Net net;

 private:
  using Names = std::vector<std::string>;

  struct Layer {
    std::string type;
    int stretch;
    Names inputs;
    Names outputs;
  };

  std::vector<Layer> layers_;
};

// The same seed makes the same net, as every choice comes from random_. The text and the blobs are
// not cleared between calls, so one maker is for one net.
class NetMaker {
 public:
  explicit NetMaker(uint32_t seed) : random_(seed) {}

  TestNet Make() {
    constexpr int kBlocked[] = {ZEM_FP32_NC4HW4, ZEM_FP32_NC8X, ZEM_FP32_NC16X};
    // A net mixes plain floats with one blocked layout, drawn once here, so that neighbouring
    // layers often disagree about the type of the tensor between them.
    other_type_ = kBlocked[Below(3)];
    // The count is drawn in the initialiser, once; in the condition it would be drawn anew on each
    // round.
    for (int i = 0, count = 1 + Below(3); i < count; ++i) {
      const std::string name = "in" + std::to_string(i);
      text_ += "Input " + name + " 0 1 " + name + "\n";
      blobs_.push_back({name, i < 2 ? 5 : 3, 1});
    }
    for (int i = 0, count = 2 + Below(12); i < count; ++i) {
      // Two in ten steps make a join, three a sum and five a mix. A sum writes two lines, so 13
      // steps can give up to 26 layers.
      const int pick = Below(10);
      if (pick < 2) {
        AddJoin(i);
      } else if (pick < 5) {
        AddSum(i);
      } else {
        AddMix(i);
      }
    }
    std::vector<std::string> outputs;
    // The draws are independent: a blob may be asked for twice, and an input may itself be an
    // output.
    for (int i = 0, count = 1 + Below(3); i < count; ++i) outputs.push_back(Any().name);
    return TestNet(text_, outputs);
  }

 private:
  struct Shape {
    std::string name;
    int c;
    int stretch;  // of the width, against an input's
  };

  int Below(int limit) { return static_cast<int>(random_() % limit); }
  int AnyType() { return Below(2) ? ZEM_FP32 : other_type_; }
  // Mostly one of the last, which makes long chains.
  Shape Any() {
    const int count = static_cast<int>(blobs_.size());
    // With ten blobs, two draws in three take one of indices 6 to 9 and the third takes any from 0
    // to 9. There must be at least one blob, which Make sees to by adding the inputs first.
    return blobs_[Below(3) ? count - 1 - Below(std::min(count, 4)) : Below(count)];
  }
  // One to three blobs that go together.
  template <typename Fits>
  std::vector<std::string> Inputs(const Shape& first, Fits fits) {
    std::vector<std::string> names{first.name};
    for (int tries = Below(3); tries > 0; --tries) {
      const Shape other = Any();
      // The stretch is tested first because `fits` may count the blob as taken, as AddJoin's does.
      // The same blob may come up again, so a layer can read one blob twice.
      if (other.stretch == first.stretch && fits(other)) names.push_back(other.name);
    }
    return names;
  }

  void AddMix(int number) {
    const Shape first = Any();
    const auto inputs = Inputs(first, [&](const Shape& other) { return other.c == first.c; });
    // A blob's total stretch stays at 4 or less: 1 becomes 2 and 2 becomes 4, after which the
    // width is kept.
    const int stretch = Below(6) == 0 && first.stretch < 4 ? 2 : 1;
    std::vector<std::string> outputs(Below(4) == 0 ? 2 + Below(2) : 1);
    for (std::string& name : outputs) {
      // The order of the names isn't that of the layers.
      name = std::string(1, "pqr"[Below(3)]) + std::to_string(blobs_.size());
      // Adding the blob inside the loop raises the number for the next output's name, so names
      // don't repeat. The inputs were drawn before, so a layer can't read its own output.
      blobs_.push_back({name, first.c, first.stretch * stretch});
    }
    // These are the conditions that ForwardInplace relies on; the line below adds the last one,
    // equal types.
    const bool inplace = Below(3) > 0 && inputs.size() == 1 && outputs.size() == 1 && stretch == 1;
    const int in_type = AnyType();
    AddLine("TestMix", number, inputs, outputs,
            {in_type, inplace ? in_type : AnyType(), stretch, inplace});
  }

  void AddJoin(int number) {
    const Shape first = Any();
    int channels = first.c;
    const auto inputs = Inputs(first, [&](const Shape& other) {
      // Keeps joins of joins from growing without end. From 5 channels, blobs of 5 and 3 make 13;
      // at 50, one of 13 is passed over, as 63 is more than 60.
      if (channels + other.c > 60) return false;
      channels += other.c;
      return true;
    });
    blobs_.push_back({"join" + std::to_string(number), channels, first.stretch});
    AddLine("Concat", number, inputs, {blobs_.back().name}, {});
  }

  // Right behind a layer that may take it. Later layers may read that one as well, or the host.
  void AddSum(int number) {
    const Shape other = Any(), near = Any();
    // The mix and the sum's other addend must have the same shape. If the second draw doesn't fit,
    // both read the same blob.
    const Shape from = near.c == other.c && near.stretch == other.stretch ? near : other;
    blobs_.push_back({"mixed" + std::to_string(number), other.c, other.stretch});
    std::vector<std::string> names = {blobs_.back().name};
    const int type = AnyType();
    // Steps count from 0 to 12, so 100 and up can't meet another layer's name.
    AddLine("TestMix", 100 + number, {from.name}, names, {type, type, 1, Below(4) == 0});
    // One time in eight the mixed blob is added to itself, and one in eight a third addend
    // follows. The rotation then moves the mixed blob from first to last place half the time, so
    // it is met on either side of the sum.
    names.push_back(Below(8) ? other.name : names[0]);
    if (Below(8) == 0) names.push_back(from.name);
    std::ranges::rotate(names, names.begin() + Below(2));
    blobs_.push_back({"sum" + std::to_string(number), other.c, other.stretch});
    AddLine("Eltwise", number, names, {blobs_.back().name}, {1, 0});
  }

  // Writes the format that TestNet's constructor and the engine both read: type, name, the two
  // counts, inputs, outputs, parameters.
  void AddLine(const std::string& type, int number, const std::vector<std::string>& inputs,
               const std::vector<std::string>& outputs, const std::vector<int>& params) {
    std::ostringstream line;
    line << type << " layer" << number << " " << inputs.size() << " " << outputs.size();
    for (const std::string& name : inputs) line << " " << name;
    for (const std::string& name : outputs) line << " " << name;
    for (const int value : params) line << " " << value;
    text_ += line.str() + "\n";
  }

  std::mt19937 random_;
  int other_type_ = 0;
  std::vector<Shape> blobs_;
  std::string text_;
};

// ---- the checks

// An engine on one of the sizes. A second engine of the same net takes the first one's layers.
class Runner {
 public:
  // Of the inputs only the sizes matter here, so the seed is arbitrary. The net is held by
  // reference and must outlive the runner.
  Runner(const test::Context& ctx, const TestNet& net, int frame)
      : net_(net), frame_(frame), engine_(ctx, net.net, net.Inputs(frame, 0)) {
    EXPECT_EQ(ZEM_OK, engine_.create_code());
  }

  ZEMErrorCode_ Process(uint32_t seed) {
    const std::vector<Blob> inputs = net_.Inputs(frame_, seed);
    const std::vector<Blob> expected = net_.Evaluate(inputs);
    // Copied for the sizes, then filled with NAN below, so an output that the engine leaves
    // unwritten can't pass.
    std::vector<Blob> outputs = expected;
    std::vector<void*> in;
    std::vector<void*> out;
    for (const Blob& blob : inputs) in.push_back(const_cast<float*>(blob.values.data()));
    for (Blob& blob : outputs) {
      std::fill(blob.values.begin(), blob.values.end(), NAN);
      out.push_back(blob.values.data());
    }
    const ZEMErrorCode_ code = ZEMModelEngineDoProcess(engine_.handle(), in.data(), out.data());
    // After a failure nothing is compared, and the code goes back to the caller: ProcessTwice
    // expects success, FailHalfWay ignores it.
    for (size_t i = 0; code == ZEM_OK && i < outputs.size(); ++i) {
      // Equal to the last bit, with no tolerance: TestMix computes with the same Mix as the
      // expected values.
      EXPECT_EQ(expected[i].values, outputs[i].values)
          << "output " << net_.net.outputs[i] << " of\n"
          << net_.net.text;
    }
    return code;
  }

  void ProcessTwice(uint32_t seed) {
    EXPECT_EQ(ZEM_OK, Process(seed));
    // Other input values than before, so results left over from the first run don't match.
    EXPECT_EQ(ZEM_OK, Process(seed + 100));
  }

  void FailHalfWay(uint32_t seed) {
    // Seed 0 fails the first TestMix that runs. Joins and sums count in layer_cnt but not in the
    // countdown, so the run may also end without a failure; the reset below then keeps the rest of
    // the count from a later run.
    g_layers_until_failure = static_cast<int>(seed % net_.layer_cnt());
    Process(seed);
    g_layers_until_failure = -1;
  }

  // No tensor's planned place may meet that of another that is needed at the same time.
  void CheckPlan();

 private:
  const TestNet& net_;
  int frame_;
  test::Engine engine_;
};

void Runner::CheckPlan() {
  auto* engine =
      static_cast<ZEMModelEngineImpl*>(static_cast<ZEMEngineInterface*>(engine_.handle()));
  // The handle is a void pointer to the interface, so it is cast back to that type before going
  // down to the implementation; the two addresses need not be equal.
  const std::shared_ptr<ZEMRTResource> rt = engine->ctx()->rt_resource_mgr()->rtresource();
  ZEMNet& net = *engine->net();
  std::shared_ptr<ZEMRTResource::TensorMap> tensors;
  rt->GetTensorMap4Net(&net, tensors);
  std::shared_ptr<ZEMTensorMemBlockMgr4Net> plan;
  rt->GetTensorMemBlockMgr4Net(&net, plan);

  // The layers in the order of their graphs, output by output. The index in this list is the time
  // by which lives are measured.
  std::vector<ZEMLayer*> order;
  for (const std::string& output : net_.net.outputs) {
    CalcGraph* graph = nullptr;
    ASSERT_EQ(ZEM_OK, net.tracer()->GetCalcGraph({}, output, graph));
    for (const auto& stage : *graph) {
      for (const auto& sequence : stage) {
        for (const auto& layer : sequence) order.push_back(layer.get());
      }
    }
  }
  // By tensor, since layers that work in place give two blobs the same.
  struct Life {
    int from;
    int until;
  };
  std::map<std::shared_ptr<ZEMTensor>, Life> lives;
  const int end = static_cast<int>(order.size());
  const auto touch = [&](int index, int now) {
    // The first touch starts a life of one moment and later ones widen it: touched at 2 and at 5,
    // a tensor lives from 2 to 5.
    Life& life = lives.try_emplace((*tensors)[index], Life{now, now}).first->second;
    life.from = std::min(life.from, now);
    life.until = std::max(life.until, now);
  };
  // Time -1 lies before the first layer: inputs are filled by then.
  for (const std::string& name : net_.net.inputs) touch(net.tensor_name_to_idx()[name], -1);
  for (int now = 0; now < end; ++now) {
    for (const int index : order[now]->input_blob_idx()) touch(index, now);
    for (const int index : order[now]->output_blob_idx()) {
      touch(index, now);
      // The inputs of a join may be written straight into its output, so that place is taken
      // before the join's own turn. Counting from -1 is the cautious choice.
      if (order[now]->layer_type() == "Concat") touch(index, -1);
    }
  }
  // One past the last layer, since the host's outputs are still to be fetched when that layer is
  // done.
  for (const std::string& name : net_.net.outputs) touch(net.tensor_name_to_idx()[name], end);

  struct Place {
    Life life;
    const ZEMTensorMemBlock* block;
  };
  std::vector<Place> places;
  for (const auto& [tensor, life] : lives) {
    // A tensor can have a block for each of several types. They enter as separate places with the
    // same life, so they may not meet each other either.
    for (int type = 1; type < ZEMTensor::kDataTypeCount; ++type) {
      const ZEMTensorMemBlock* block = plan->Find(tensor, static_cast<ZEMDataType_>(type));
      if (!block) continue;
      ZEMCalcResourceRequirement need;
      tensor->CalcRequirement(static_cast<ZEMDataType_>(type), need);
      EXPECT_LE(need.cpu_mem_size, block->cpu_size);
      places.push_back({life, block});
    }
  }
  for (const Place& a : places) {
    for (const Place& b : places) {
      // Both ends of a life count: a tensor last read at 3 and one first written at 3 are in use
      // together. Blocks that merely touch are fine, such as bytes 0 to 63 and a block from offset
      // 64.
      if (&a == &b || a.life.until < b.life.from || b.life.until < a.life.from) continue;
      EXPECT_TRUE(a.block->cpu_offset + a.block->cpu_size <= b.block->cpu_offset ||
                  b.block->cpu_offset + b.block->cpu_size <= a.block->cpu_offset);
    }
  }
}

struct MemoryMode {
  const char* reuse;
  const char* pingpong;
  bool inplace;
};

class NetMemory : public testing::TestWithParam<MemoryMode> {
 protected:
  // Beside a neighbour on the same context, in changing sizes, in which an engine takes over the
  // layers and tensors of the one before.
  void Check(TestNet net, TestNet other) {
    // The nets are taken by value because the mode is written into them here.
    net.net.inplace = other.net.inplace = GetParam().inplace;
    SCOPED_TRACE("outputs " + testing::PrintToString(net.net.outputs) + "\n" + net.net.text);
    const test::LogLines log;
    const test::Context ctx;
    // Declared after the context, so that the engine goes first. It lives through the whole loop,
    // while a runner lasts for one frame size.
    Runner neighbour(ctx, other, 1);
    neighbour.ProcessTwice(1);
    // Small, middle, large and small again, so the plan has to grow and then shrink while the
    // neighbour stays at its size.
    for (const int frame : {0, 2, 1, 0}) {
      SCOPED_TRACE("frame " + std::to_string(frame));
      Runner runner(ctx, net, frame);
      // Before the first run, so that a bad plan is reported even where the outputs happen to come
      // out right.
      runner.CheckPlan();
      runner.FailHalfWay(frame);  // later requests make buffers that this one didn't
      runner.ProcessTwice(2);
      neighbour.ProcessTwice(3);
      // With new values after the neighbour's turn, which may have used the same memory.
      runner.ProcessTwice(4);
    }
    EXPECT_FALSE(log.Has("the remain size")) << "the net asked for less than it took";
  }

 private:
  // As members of the fixture, the settings are made before the test body creates its context and
  // go after it.
  const test::KVConfig reuse_{"enable_mem_reuse", GetParam().reuse};
  const test::KVConfig pingpong_{"enable_mem_pingpong", GetParam().pingpong};
};

TEST_P(NetMemory, GivesWhatAPlainEvaluationGives) {
  // The test runs once for each mode in the same process, so the count has to start anew.
  g_merged_sums = 0;
  // Stops at the first net that fails. The neighbours' seeds, 1001 to 1080, don't meet those of
  // the nets under test.
  for (uint32_t seed = 1; seed <= 80 && !HasFailure(); ++seed) {
    Check(NetMaker(seed).Make(), NetMaker(seed + 1000).Make());
  }
  EXPECT_GT(g_merged_sums, 500);
}

// A joined output holds its inputs' data, so nobody may overwrite it while they are read.
TEST_P(NetMemory, NobodyOverwritesAJoin) {
  // d may work in place on c, which would overwrite the part that holds a, and a is also an output
  // that the host fetches at the end.
  const TestNet net(
      "Input in0 0 1 in0\n"
      "TestMix a 1 1 in0 a 1 1 1 0\n"
      "TestMix b 1 1 in0 b 1 1 1 0\n"
      "Concat c 2 1 a b c\n"
      "TestMix d 1 1 c d 1 1 1 1\n"
      "TestMix e 1 1 d e 1 1 1 0\n",
      {"e", "a"});
  Check(net, net);
}

// The next engine's plan takes as many bytes as the last one's, but in another order: the buffer of
// the input that kept its size must not stay where it was.
TEST(NetMemoryPlan, ChangesWithTheSizes) {
  const test::Net net{
      "Input a 0 1 a\n"
      "Input b 0 1 b\n"
      "Input c 0 1 c\n"
      "TestMix d 1 1 a d 1 1 1 0\n"
      "TestMix e 1 1 b e 1 1 1 0\n"
      "TestMix f 1 1 c f 1 1 1 0\n",
      {"a", "b", "c"},
      {"a", "b", "c"}};  // so that they keep their places to the end
  const test::Context ctx;
  // The heights add up to 22 both times, and b keeps 4. Laid one after the other, b starts at
  // value 16 * 24 = 384 in the first round and at 2 * 24 = 48 in the second; at its old place it
  // would lie inside c, which now covers 144 to 527.
  for (const auto& heights : {std::array{16, 4, 2}, std::array{2, 4, 16}}) {
    std::vector<Blob> inputs;
    for (const int h : heights) inputs.push_back(test::Noise(1, 3, h, 8, h));
    // The engine goes at the end of each round while the context stays, so the second can take
    // over what the first left there.
    test::Engine engine(ctx, net, inputs);
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, engine.Run(inputs, outputs));
    for (int i = 0; i < 3; ++i) test::ExpectBlob(inputs[i], outputs[i], 0);
  }
}

// At least one of the two settings is on in every row, each combination with and without work in
// place.
INSTANTIATE_TEST_SUITE_P(Modes, NetMemory,
                         testing::Values(MemoryMode{"1", "1", true}, MemoryMode{"1", "1", false},
                                         MemoryMode{"1", "0", true}, MemoryMode{"1", "0", false},
                                         MemoryMode{"0", "1", true}, MemoryMode{"0", "1", false}));

}  // namespace
}  // namespace zem
