/*
 * Turns a net into the bytes of an ONNX model, writing the Protocol Buffers records by hand.
 * Message appends fields to a string, and ModelWriter walks the layers in order, adding nodes and
 * constants to one graph and noting the name under which later layers read a blob. Given ranges,
 * it sends blobs through pairs of QuantizeLinear and DequantizeLinear nodes and stores convolution
 * weights as codes, which lets the runtime fuse them into integer arithmetic. A layer must come
 * after those it reads, since names_ fills during the walk. A layer without a counterpart throws.
 */
#include "bench/onnx_model.h"

#include <cmath>
#include <span>
#include <stdexcept>
#include <string_view>

namespace zem::bench {
namespace {

// A record of Protocol Buffers.
class Message {
 public:
  // The low three bits of a field's key tell how its value is stored: 0 for a varint, 2 for a
  // length with bytes, 5 for four raw bytes. Field 20 as a varint has the key 20 * 8 = 160. A
  // negative value becomes a large uint64_t and takes ten bytes, as the format wants.
  Message& Number(int field, int64_t value) {
    Varint(field << 3);
    Varint(value);
    return *this;
  }
  Message& Float(int field, float value) {
    Varint(field << 3 | 5);
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }
  Message& Bytes(int field, std::string_view bytes) {
    Varint(field << 3 | 2);
    Varint(bytes.size());
    bytes_ += bytes;
    return *this;
  }
  // Copies the part's bytes as they stand, so a part must be complete before it goes into its
  // parent.
  Message& Part(int field, const Message& part) { return Bytes(field, part.bytes_); }
  std::string& bytes() { return bytes_; }

 private:
  void Varint(uint64_t value) {
    // Seven bits go into a byte, lowest first, and the top bit says that more follow: 300 gives
    // 0xAC, then 0x02. The cast drops what lies above the low eight bits.
    for (; value >= 128; value >>= 7) bytes_ += static_cast<char>(value | 128);
    bytes_ += static_cast<char>(value);
  }

  std::string bytes_;
};

using Strings = std::vector<std::string>;
using Ints = std::vector<int64_t>;

// The format's own numbers for element types. They end up in the file, so they can't be
// renumbered.
enum TensorType { kFloat = 1, kUint8 = 2, kInt8 = 3, kInt32 = 6, kInt64 = 7 };

// Field 20 states the kind of value: 7 for a list of integers, 2 for one integer, 3 for text. It
// has to agree with the field that holds the value, here 8, and 3 or 4 in the overloads below.
Message Attribute(const char* name, const Ints& values) {
  Message attribute;
  attribute.Bytes(1, name).Number(20, 7);
  for (const int64_t value : values) attribute.Number(8, value);
  return attribute;
}
Message Attribute(const char* name, int64_t value) {
  return Message().Bytes(1, name).Number(20, 2).Number(3, value);
}
Message Attribute(const char* name, std::string_view text) {
  return Message().Bytes(1, name).Number(20, 3).Bytes(4, text);
}

// Without a dim the shape is left out altogether, which declares a blob of unknown size rather
// than one without dimensions.
Message Described(const std::string& name, const ZEMBlobDimension_* dim) {
  Message shape;
  if (dim) {
    for (const int size : {dim->n, dim->c, dim->h, dim->w})
      shape.Part(1, Message().Number(1, size));
  }
  Message tensor;
  tensor.Number(1, kFloat);
  if (dim) tensor.Part(2, shape);
  return Message().Bytes(1, name).Part(2, Message().Part(1, tensor));
}

// Holds references, so the net and the ranges must outlive it. Write appends to graph_ and names_,
// so a writer is good for one model.
class ModelWriter {
 public:
  ModelWriter(const NetWriter& net, const std::vector<Range>& ranges)
      : net_(net), ranges_(ranges) {}

  std::string Write() {
    graph_.Bytes(2, "net").Part(11, Described("input", &net_.input()));
    for (size_t i = 0; i < net_.layers().size(); ++i) {
      const std::string name = net_.NameOf(i);
      const bool codes = HasCodes(i);
      // With codes, the layer writes to a fresh name and the dequantised result takes the blob's
      // own. The input is the other way round: its own name belongs to what the caller feeds in,
      // so later layers read a fresh one.
      const std::string floats = codes && i > 0 ? Fresh() : name;
      if (i > 0) AddLayer(net_.layers()[i], floats);
      // Pushed once per layer, so that names_[i] belongs to blob i; AddLayer looks up its inputs
      // by that index.
      names_.push_back(codes ? ThroughCodes(floats, ranges_[i], i > 0 ? name : Fresh()) : name);
    }
    graph_.Part(12, Described("output", nullptr));
    constexpr int kIrVersion = 8, kOpset = 17;
    Message model;
    model.Number(1, kIrVersion).Part(8, Message().Bytes(1, "").Number(2, kOpset));
    return model.Part(7, graph_).bytes();
  }

 private:
  // A convolution takes in the activation behind it and the Pad in front of it, unless there are
  // codes between them.
  bool HasCodes(size_t blob) const {
    // In Pad, Convolution, ReLU, only the ReLU's blob gets codes. The prefix covers ReLUX too. The
    // test looks at the next layer in the list, not at who reads the blob.
    const auto& layers = net_.layers();
    const bool activated = blob + 1 < layers.size() && layers[blob + 1].type.starts_with("ReLU");
    return !ranges_.empty() && !activated && layers[blob].type != "Pad";
  }

  // Names are those of blobs; what lies between them gets a dot.
  std::string Fresh() { return "." + std::to_string(++constants_); }

  // Stores the tensor in the graph and gives its name. Empty dims make a scalar. The bytes are
  // copied as they lie in memory, and the format reads them as little-endian.
  std::string Constant(TensorType type, const Ints& dims, std::string_view bytes) {
    const std::string name = Fresh();
    Message tensor;
    for (const int64_t dim : dims) tensor.Number(1, dim);
    graph_.Part(5, tensor.Number(2, type).Bytes(8, name).Bytes(9, bytes));
    return name;
  }
  std::string Floats(const Ints& dims, std::span<const float> values) {
    return Constant(kFloat, dims,
                    {reinterpret_cast<const char*>(values.data()), values.size_bytes()});
  }
  template <typename Value>
  std::string List(TensorType type, const std::vector<Value>& values) {
    return Constant(type, {static_cast<int64_t>(values.size())},
                    {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(Value)});
  }
  std::string Int64s(const Ints& values) { return List(kInt64, values); }

  // Gives the output's name.
  std::string Node(const char* type, const Strings& inputs, const std::vector<Message>& attributes,
                   const std::string& output) {
    // Nodes land in the graph in the order of the calls, and ONNX wants them sorted so that inputs
    // come first. Make the node for an input before the one that reads it.
    Message node;
    for (const std::string& input : inputs) node.Bytes(1, input);
    node.Bytes(2, output).Bytes(4, type);
    for (const Message& attribute : attributes) node.Part(5, attribute);
    graph_.Part(1, node);
    return output;
  }

  std::string ThroughCodes(const std::string& floats, const Range& range,
                           const std::string& output);
  void AddLayer(const NetWriter::Layer& layer, const std::string& output);
  void AddConvolution(const NetWriter::Layer& layer, const std::string& output);
  // The weights and biases as codes with a scale for each channel.
  Strings KernelCodes(const NetWriter::Layer& layer, const Ints& dims);
  void AddGru(const NetWriter::Layer& layer, const std::string& output);

  const NetWriter& net_;
  const std::vector<Range>& ranges_;
  Message graph_;
  Strings names_;  // of blobs, as later layers read them
  int constants_ = 0;
};

std::string ModelWriter::ThroughCodes(const std::string& floats, const Range& range,
                                      const std::string& output) {
  // A value becomes round(value / step) + zero, cut to 0..255, and is then turned back. With a
  // step of 0.02 and a zero of 10, 1.0 has the code 60 and returns as 1.0, while 6.0 would need
  // 310, gets 255 and returns as 4.9.
  const float step = range.step();
  const char zero = static_cast<char>(range.zero());
  const std::string scale = Floats({}, {&step, 1}), zero_point = Constant(kUint8, {}, {&zero, 1});
  const std::string codes = Node("QuantizeLinear", {floats, scale, zero_point}, {}, Fresh());
  return Node("DequantizeLinear", {codes, scale, zero_point}, {}, output);
}

Strings ModelWriter::KernelCodes(const NetWriter::Layer& layer, const Ints& dims) {
  // For a convolution behind a Pad this is the Pad's range, which Calibrate copies from the blob
  // in front. It therefore fits the codes made there.
  const float input_step = ranges_[layer.inputs[0]].step();
  std::string codes;
  std::vector<float> steps, bias_steps;
  std::vector<int32_t> biases;
  for (const NetWriter::Kernel& kernel : net_.Kernels(layer)) {
    // Signed codes around a zero point of 0. If the largest is 0.5, a step is 0.5 / 127, and a
    // weight of 0.1 gets lround(25.4) = 25.
    steps.push_back(kernel.largest() / 127);
    // A product of a weight code and an input code counts in units of both steps multiplied, so a
    // bias in the same unit can be added to the integer sum. With steps of 0.5 / 127 and 0.02, a
    // bias of 0.01 becomes 127.
    bias_steps.push_back(steps.back() * input_step);
    for (const float weight : kernel.weights)
      codes += static_cast<char>(std::lround(weight / steps.back()));
    biases.push_back(std::lround(kernel.bias / bias_steps.back()));
  }
  const std::vector<int8_t> zeros(steps.size());
  const std::vector<int32_t> bias_zeros(steps.size());
  // Axis 0 of the weights is the output channel, so there must be as many steps as dims[0].
  const std::vector<Message> by_channel = {Attribute("axis", 0)};
  return {Node("DequantizeLinear",
               {Constant(kInt8, dims, codes), List(kFloat, steps), List(kInt8, zeros)}, by_channel,
               Fresh()),
          Node("DequantizeLinear",
               {List(kInt32, biases), List(kFloat, bias_steps), List(kInt32, bias_zeros)},
               by_channel, Fresh())};
}

void ModelWriter::AddConvolution(const NetWriter::Layer& layer, const std::string& output) {
  const auto& p = layer.params;
  const int64_t outputs = p.at("output_channel"), kernel = p.at("kernel"), stride = p.at("stride");
  const int64_t pad = p.at("pad"), count = p.at("weight_data_size");
  // The second size is the input channels of one group, derived from the weight count: a depthwise
  // 3x3 layer with 32 outputs has 288 weights, and 288 / 32 / 9 = 1.
  const Ints dims = {outputs, count / outputs / kernel / kernel, kernel, kernel};
  // One float in front of the weights is skipped; the biases follow right behind the weights.
  const float* weights = &net_.weights()[layer.weights + 1];
  Strings inputs = ranges_.empty()
                       ? Strings{Floats(dims, {weights, static_cast<size_t>(count)}),
                                 Floats({outputs}, {weights + count, static_cast<size_t>(outputs)})}
                       : KernelCodes(layer, dims);
  inputs.insert(inputs.begin(), names_[layer.inputs[0]]);
  Node("Conv", inputs,
       {Attribute("kernel_shape", Ints{kernel, kernel}), Attribute("strides", Ints{stride, stride}),
        Attribute("pads", Ints{pad, pad, pad, pad}), Attribute("group", p.at("group"))},
       output);
}

void ModelWriter::AddGru(const NetWriter::Layer& layer, const std::string& output) {
  const int64_t inputs = layer.params.at("num_input"), units = layer.params.at("num_output");
  const float* weights = &net_.weights()[layer.weights];
  // The format has the gate z in front of r.
  const auto matrix = [&](int64_t columns) {
    // Takes three blocks, one for each gate, and swaps the first two. With 2 units and 3 columns a
    // block has 6 floats: 6..11 come first, then 0..5, then 12..17. The pointer then moves on by
    // 18, so the calls below must keep the order of the weights in the net.
    const int64_t gate = units * columns;
    std::vector<float> values(weights + gate, weights + 2 * gate);
    values.insert(values.end(), weights, weights + gate);
    values.insert(values.end(), weights + 2 * gate, weights + 3 * gate);
    weights += 3 * gate;
    return values;
  };
  const std::vector<float> seen = matrix(inputs), kept = matrix(units);
  std::vector<float> biases = matrix(1);
  // The format wants the biases for the input and those for the state as one row of 6 * units, in
  // this order.
  const std::vector<float> more = matrix(1);
  biases.insert(biases.end(), more.begin(), more.end());
  // The node takes steps, batch, inputs. The -1 lets the number of steps follow from the blob's
  // size.
  const std::string steps =
      Node("Reshape", {names_[layer.inputs[0]], Int64s({-1, 1, inputs})}, {}, Fresh());
  // With linear_before_reset the reset gate acts after the state's matrix and bias, which is why
  // the state needs biases of its own.
  const std::string states =
      Node("GRU",
           {steps, Floats({1, 3 * units, inputs}, seen), Floats({1, 3 * units, units}, kept),
            Floats({1, 6 * units}, biases)},
           {Attribute("hidden_size", units), Attribute("linear_before_reset", 1)}, Fresh());
  // The node's output is steps, directions, batch, units; this puts the steps into the channel
  // place of a blob with n = 1.
  Node("Reshape", {states, Int64s({1, -1, 1, units})}, {}, output);
}

void ModelWriter::AddLayer(const NetWriter::Layer& layer, const std::string& output) {
  const std::string& type = layer.type;
  const auto& p = layer.params;
  Strings inputs;
  for (const int blob : layer.inputs) inputs.push_back(names_[blob]);
  // Reads inputs by reference when called, so constants appended before the call become inputs of
  // the node.
  const auto add = [&](const char* node, std::vector<Message> attributes = {}) {
    Node(node, inputs, attributes, output);
  };
  const auto resize = [&](const char* mode, const char* places) {
    const float stride = p.at("stride"), scales[] = {1, 1, stride, stride};
    // The empty name skips the optional region input, so that the scales land in third place. Only
    // height and width grow.
    inputs.insert(inputs.end(), {"", Floats({4}, scales)});
    // With "asymmetric" and "floor", output x reads input floor(x / stride): at stride 2, output 3
    // reads input 1. The linear mode pays no heed to nearest_mode.
    add("Resize", {Attribute("mode", mode), Attribute("coordinate_transformation_mode", places),
                   Attribute("nearest_mode", "floor")});
  };

  if (type == "Convolution") {
    AddConvolution(layer, output);
  } else if (type == "GRU") {
    AddGru(layer, output);
  } else if (type == "Linear") {
    const int64_t from = p.at("num_input"), to = p.at("num_output");
    const float* weights = &net_.weights()[layer.weights];
    const std::string matrix = Floats({to, from}, {weights, static_cast<size_t>(to * from)});
    // The weights have a row for each output, while MatMul wants inputs by outputs on its right
    // side. Transpose without attributes reverses the axes.
    const std::string turned = Node("Transpose", {matrix}, {}, Fresh());
    const std::string product = Node("MatMul", {inputs[0], turned}, {}, Fresh());
    const std::string biases = Floats({to}, {weights + to * from, static_cast<size_t>(to)});
    Node("Add", {product, biases}, {}, output);
  } else if (type == "ReLU" && p.at("slope") == 0) {
    add("Relu");
  } else if (type == "ReLUX") {
    const float least = 0, most = p.at("slope");
    inputs.insert(inputs.end(), {Floats({}, {&least, 1}), Floats({}, {&most, 1})});
    add("Clip");
  } else if (type == "HSwish") {
    add("HardSwish");
  } else if (type == "Sigmoid") {
    add("Sigmoid");
  } else if (type == "Eltwise") {
    add(p.at("op_type") == 1 ? "Add" : "Mul");
  } else if (type == "Concat") {
    add("Concat", {Attribute("axis", 1)});
  } else if (type == "Pad") {
    // The starts of all four axes come first, then their ends. Without a third input the node
    // fills with zeros.
    inputs.push_back(Int64s({0, 0, p.at("PadOnHBegin"), p.at("PadOnWBegin"), 0, 0,
                             p.at("PadOnHEnd"), p.at("PadOnWEnd")}));
    add("Pad");
  } else if (type == "Pooling" && p.at("global_pooling") == 1 && p.at("pooling_type") == 1) {
    add("GlobalAveragePool");
  } else if (type == "Pooling" && p.at("global_pooling") == 0 && p.at("pooling_type") == 0) {
    const int64_t kernel = p.at("kernel_size"), stride = p.at("stride"), pad = p.at("pad");
    add("MaxPool",
        {Attribute("kernel_shape", Ints{kernel, kernel}),
         Attribute("strides", Ints{stride, stride}), Attribute("pads", Ints{pad, pad, pad, pad})});
  } else if (type == "NearestUnsampling") {
    resize("nearest", "asymmetric");
  } else if (type == "Bilinearupsampling") {
    resize("linear", "align_corners");
  } else {
    // Also reached by known types with other settings, such as a ReLU with a slope or an average
    // pooling that isn't global.
    throw std::runtime_error("no ONNX form of " + type);
  }
}

}  // namespace

// Ranges are looked up by blob index, so a list that isn't empty needs one for each layer, the
// input included.
std::string OnnxModel(const NetWriter& net, const std::vector<Range>& ranges) {
  return ModelWriter(net, ranges).Write();
}

}  // namespace zem::bench
