// Fits the layers to a quantised running mode.

#define ZEM_LOG_FILE "zem_net_parse"

#include <algorithm>
#include <set>

#include "net/conversion_nodes.h"
#include "zem/core/zempublicfunc.h"
#include "zem/net/zem_net_parse.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMNetParse";

using Layer = std::shared_ptr<ZEMLayer>;
using Layers = ZEMNetParse::Layers;
using Names = ZEMNetParse::Names;

// ---- the four steps that every insertion is made of

// The first layer that writes the blob and passes the test.
template <typename Test>
Layer FirstProducer(const Layers& layers, const std::string& blob, Test test) {
  // List order decides between several writers of a blob. The result is null when none passes the
  // test, which callers use to ask whether a blob holds codes.
  for (const Layer& layer : layers) {
    if (layer->IsProducor(blob) && test(*layer)) return layer;
  }
  return nullptr;
}

Layer FirstProducer(const Layers& layers, const std::string& blob) {
  return FirstProducer(layers, blob, [](const ZEMLayer&) { return true; });
}

// No node's blob may get one of these names.
std::set<std::string> DescribedNames(const Layers& layers) {
  std::set<std::string> names;
  for (const Layer& layer : layers) {
    names.insert(layer->input_blobs().begin(), layer->input_blobs().end());
    names.insert(layer->output_blobs().begin(), layer->output_blobs().end());
  }
  return names;
}

// Replaces every occurrence, so a layer that reads the same blob twice has both inputs renamed.
Names Renamed(Names blobs, const std::string& from, const std::string& to) {
  std::replace(blobs.begin(), blobs.end(), from, to);
  return blobs;
}

void RenameInput(ZEMLayer& layer, const std::string& from, const std::string& to) {
  layer.set_input_blobs(Renamed(layer.input_blobs(), from, to));
}

void RenameOutput(ZEMLayer& layer, const std::string& from, const std::string& to) {
  layer.set_output_blobs(Renamed(layer.output_blobs(), from, to));
}

// The node carries the scale and zero point of its input blob, which the producer writes.
Layer MakeNode(Conversion conversion, const std::string& name, const std::string& input,
               const std::string& output, const ZEMLayer& producer) {
  Layer node = MakeConversionNode(conversion);
  node->set_name(name);
  node->set_input_blobs({input});
  node->set_output_blobs({output});
  // The producer is asked by blob name, so a caller that renames the producer's output must do so
  // before it makes the node. Both sides of the node get the same scale, since it changes the form
  // of the values and not their range.
  const float scale = producer.OutputScaleOf(input);
  node->set_input_scale({scale});
  node->set_output_scale({scale});
  if (producer.output_uint8_zero_point().empty()) return node;  // a uint8 node then refuses to run
  const uint8_t zero_point = producer.OutputZeroPointOf(input);
  node->set_input_uint8_zero_point({zero_point});
  node->set_output_uint8_zero_point({zero_point});
  return node;
}

// `layer` must be in the list. Nodes put behind the same layer end up in reverse order: after A
// and then B the list runs layer, B, A.
void InsertBehind(Layers& layers, const Layer& layer, Layer node) {
  layers.insert(std::next(std::find(layers.begin(), layers.end(), layer)), std::move(node));
}

// ---- what the int8 and the uint8 modes do alike

struct NodeNames {
  const char* prefix;  // of the node's name, before its number
  const char* suffix;  // of the blob's new name
};

struct QuantFormat {
  // Splits the layers in two: those that pass exchange quantised codes, and the rest are treated
  // as fp32. The nodes go where a blob crosses from one side to the other.
  bool (*computes_in)(const ZEMLayer& layer);
  Conversion to_fp32;
  Conversion from_fp32;
  NodeNames output;  // dequantises a requested output
  NodeNames dequant;
  NodeNames quant;
  // Filled before the insertions and not extended by them, so a blob gets the same new name each
  // time it is asked for. DequantiseInputs relies on that to find the node that it made for an
  // earlier reader.
  std::set<std::string> in_use;
  bool dynamic = false;

  // With "a_quant" and "a_quant_" both in use, "a_quant" becomes "a_quant__".
  std::string FreeName(std::string name) const {
    while (in_use.count(name)) name += '_';
    return name;
  }

  // The caller owns the counter and may share it between kinds of node: in the int8 mode, after
  // Dequant_0 and Dequant_1 for two outputs, the first quantising node is Quant_2.
  Layer Make(Conversion conversion, const NodeNames& names, int& number, const std::string& input,
             const std::string& output_blob, const ZEMLayer& producer) const {
    Layer node =
        MakeNode(conversion, names.prefix + std::to_string(number++), input, output_blob, producer);
    node->set_dynamic_quantization(dynamic);
    return node;
  }
};

// The requested outputs that quantised layers write become fp32; quantised layers that read them go
// on reading the quantised blob.
void DequantiseOutputs(const QuantFormat& format, const Names& outputs, int& number,
                       Layers& layers) {
  // In the int8 mode a quantised layer that writes "prob" is made to write "prob_fordequant", and
  // Dequant_0 turns that back into "prob". The host's name stays valid, and fp32 layers that read
  // "prob" now get floats.
  for (const std::string& output : outputs) {
    const Layer producer = FirstProducer(layers, output, format.computes_in);
    if (!producer) continue;
    const std::string quantised = format.FreeName(output + format.output.suffix);
    // Before Make, which asks the producer for the scale under the new name.
    RenameOutput(*producer, output, quantised);
    for (const Layer& layer : layers) {
      if (format.computes_in(*layer)) RenameInput(*layer, output, quantised);
    }
    InsertBehind(layers, producer,
                 format.Make(format.to_fp32, format.output, number, quantised, output, *producer));
  }
}

void DequantiseInputs(const QuantFormat& format, ZEMLayer& layer, int& number, Layers& layers) {
  // Works on a copy of the names, which goes back to the layer in one step at the end. For an int8
  // blob "a" the node writes "a_dequant". When a second fp32 layer reads "a", the first node is
  // removed and a new one made under the same blob name, so the first reader's input still has a
  // writer.
  Names inputs = layer.input_blobs();
  for (std::string& input : inputs) {
    const Layer producer = FirstProducer(layers, input, format.computes_in);
    if (!producer) continue;
    const std::string dequantised = format.FreeName(input + format.dequant.suffix);
    // Only the node that stands first runs: the one for an earlier reader gives way.
    std::erase_if(layers, [&](const Layer& other) {
      return other->layer_type() == ConversionTypeName(format.to_fp32) &&
             other->IsProducor(dequantised);
    });
    InsertBehind(
        layers, producer,
        format.Make(format.to_fp32, format.dequant, number, input, dequantised, *producer));
    input = dequantised;
  }
  layer.set_input_blobs(inputs);
}

void QuantiseOutputs(const QuantFormat& format, const ZEMLayer& layer, int& number,
                     Layers& layers) {
  for (const std::string& output : layer.output_blobs()) {
    const std::string quantised = format.FreeName(output + format.quant.suffix);
    // Only readers that compute in codes move to the quantised blob; fp32 readers keep the floats.
    // Without a reader of the first kind no node is made.
    bool wanted = false;
    for (const Layer& consumer : layers) {
      if (!format.computes_in(*consumer) || !consumer->IsConsumer(output)) continue;
      RenameInput(*consumer, output, quantised);
      wanted = true;
    }
    if (!wanted) continue;
    // The scale and zero point are those that the fp32 layer itself holds for this output.
    InsertBehind(layers, FirstProducer(layers, output),
                 format.Make(format.from_fp32, format.quant, number, output, quantised, layer));
  }
}

void FenceFp32Layers(const QuantFormat& format, int& dequant_number, int& quant_number,
                     Layers& layers) {
  const std::string dequant_type = ConversionTypeName(format.to_fp32);
  // The loop needs a copy because both calls change `layers`. The copy shares the layer objects,
  // so renames reach them, and nodes inserted on the way are not visited.
  const Layers before = layers;
  for (const Layer& layer : before) {
    // Nodes from DequantiseOutputs are in the list already and read codes by design; fencing them
    // would put another dequantising node before them.
    if (format.computes_in(*layer) || layer->layer_type() == dequant_type) continue;
    DequantiseInputs(format, *layer, dequant_number, layers);
    QuantiseOutputs(format, *layer, quant_number, layers);
  }
}

// Layers that only move elements stay with codes where nobody else needs their floats. Each gets
// the numbers that the nodes around it would have had.
void LeaveMovesToUint8(const QuantFormat& format, const Names& outputs, Layers& layers) {
  // Holds pointers to elements of `layers`, which stay valid because the list keeps its size until
  // the swap at the end.
  std::vector<std::pair<Layer*, Layer>> replaced;
  for (Layer& layer : layers) {
    // In a chain of two moves both stay fp32: the first is read by a layer that doesn't compute in
    // codes, and the second has no producer that does.
    const auto needs_floats = [&](const std::string& output) {
      return std::ranges::count(outputs, output) > 0 ||
             std::ranges::any_of(layers, [&](const Layer& reader) {
               return reader->IsConsumer(output) && !format.computes_in(*reader);
             });
    };
    if (format.computes_in(*layer) || std::ranges::any_of(layer->output_blobs(), needs_floats))
      continue;
    std::vector<float> scales;
    std::vector<uint8_t> zero_points;
    for (const std::string& input : layer->input_blobs()) {
      const Layer producer = FirstProducer(layers, input, format.computes_in);
      // Leaving early makes `scales` shorter than the inputs, and the check below then drops the
      // layer. So with three inputs, of which the second comes from an fp32 layer, one scale is
      // found and the layer stays as it is.
      if (!producer || producer->output_uint8_zero_point().empty()) break;
      scales.push_back(producer->OutputScaleOf(input));
      zero_points.push_back(producer->OutputZeroPointOf(input));
    }
    if (scales.empty() || scales.size() < layer->input_blobs().size()) continue;
    const Layer moves = MakeUint8MoveLayer(*layer);
    // A layer without a uint8 counterpart stays fp32 and is fenced later like the others.
    if (!moves) continue;
    moves->set_input_scale(std::move(scales));
    moves->set_input_uint8_zero_point(std::move(zero_points));
    replaced.emplace_back(&layer, moves);
  }
  // Only now, so that none of them counts as one that computes in codes: between two of them there
  // is no rounding.
  for (auto& [layer, moves] : replaced) *layer = std::move(moves);
}

// The node to fp32 is left out because it writes floats: if it counted, its output would be
// dequantised a second time.
bool ComputesInInt8(const ZEMLayer& layer) {
  return layer.is_int8_layer() && layer.layer_type() != ConversionTypeName(Conversion::kInt8ToFp32);
}

// The nodes that face the host's interleaved floats count as well: fp32 layers are fenced from
// them.
bool ComputesInUint8(const ZEMLayer& layer) {
  return layer.is_uint8_layer() ||
         layer.layer_type() == ConversionTypeName(Conversion::kFp32NhwcToUint8) ||
         layer.layer_type() == ConversionTypeName(Conversion::kUint8ToFp32Nhwc);
}

// For hosts that give anything but planes of floats.
bool ComputesInUint8OrIsInput(const ZEMLayer& layer) {
  return ComputesInUint8(layer) || layer.layer_type() == "Input";
}

ZEMErrorCode_ NoProducer(const std::string& blob) {
  ZEM_LOG(kLogError, kTag, "get prod layer for %s failed", blob.c_str());
  return ZEM_FAILED;
}

bool IsUint8HostType(ZEMDataType_ type) {
  return type == ZEM_FP32 || type == ZEM_FP32_NHWC || type == ZEM_NHWC_UINT8 ||
         type == ZEM_NHWC4_UINT8;
}

}  // namespace

// Keeps the order of the list, and a layer that reads the blob more than once appears once.
std::list<std::shared_ptr<ZEMLayer>> CollectConsumerLayers(
    const std::vector<std::shared_ptr<ZEMLayer>>& layers, const std::string& blob) {
  std::list<std::shared_ptr<ZEMLayer>> consumers;
  std::copy_if(layers.begin(), layers.end(), std::back_inserter(consumers),
               [&](const Layer& layer) { return layer->IsConsumer(blob); });
  return consumers;
}

// Swaps a layer that can't work in the running mode's kind of quantisation for an fp32 layer of
// the same type. It must run before the layer gets its name or parameters, as the new object has
// none of them.
ZEMErrorCode_ ZEMNetParse::FilterLayer(std::shared_ptr<ZEMLayer>& layer, std::string type) {
  ZEMLayerRegistry& registry = *ZEMLayerRegistry::ShareRegistry();
  const ZEMRunningMode_ mode = running_mode_;
  if (IsInt8RunningMode(mode) && dynamic_quantization_ && layer->is_int8_layer() &&
      !layer->is_support_dynamic_quantize()) {
    layer = registry.GetFp32LayerCreator(mode, type)();
  }
  if (IsWtInt8ActFp32RunningMode(mode) && !layer->is_support_wts_int8_act_fp32_quantize()) {
    // The three modes named here take plain fp32 layers; the other modes of this kind take those
    // for the blocked layout.
    const bool blocked = mode != ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32 &&
                         mode != ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32 &&
                         mode != ZEMRUNNINGMODE_NEON_WTS_INT8_ACT_FP32;
    layer = blocked ? registry.GetNCxHWCxFp32LayerCreator(mode, type)()
                    : registry.GetFp32LayerCreator(mode, type)();
  }
  if (IsUint8RunningMode(mode) && !layer->is_support_u8_static_quantize() && type != "Input") {
    layer = registry.GetFp32LayerCreator(mode, type)();
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::RemoveSplit(Layers& layers) {
  const auto is_split = [](const Layer& layer) { return layer->layer_type() == "Split"; };
  for (const Layer& split : layers) {
    if (!is_split(split)) continue;
    if (split->input_blobs().empty()) return ZEM_PARAM_FAILED;
    const std::string input = split->input_blobs()[0];
    for (const std::string& output : split->output_blobs()) {
      // Renames the inputs of other splits too, so chains resolve in either order: with a to b and
      // b to c, readers of c end up reading a.
      for (const Layer& layer : layers) {
        if (layer != split) RenameInput(*layer, output, input);
      }
    }
  }
  // Only after the loops, which walk the same list.
  std::erase_if(layers, is_split);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::AddQuantNode(Names output_names, bool dynamic_quantization,
                                        Layers& layers) {
  const QuantFormat int8 = {.computes_in = ComputesInInt8,
                            .to_fp32 = Conversion::kInt8ToFp32,
                            .from_fp32 = Conversion::kFp32ToInt8,
                            .output = {"Dequant_", "_fordequant"},
                            .dequant = {"Dequant_", "_dequant"},
                            .quant = {"Quant_", "_quant"},
                            .in_use = DescribedNames(layers),
                            .dynamic = dynamic_quantization};
  int number = 0;
  int dequant_number = 0;
  // Before the fence: fp32 readers of a requested output then find the node as its writer, which
  // doesn't compute in int8, and need no second node.
  DequantiseOutputs(int8, output_names, number, layers);
  FenceFp32Layers(int8, dequant_number, number, layers);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetParse::AddQuantNode4U8(const Names& input_names, const Names& output_names,
                                           Layers& layers, ZEMDataType_ input_data_type,
                                           ZEMDataType_ output_data_type) {
  // Planar floats make the Input layers count as fp32, so their quantised readers get a quantising
  // node. With the other types, Input counts as computing in codes and fp32 readers of it get a
  // dequantising node.
  const bool planar_inputs = input_data_type == ZEM_FP32;
  const QuantFormat uint8 = {
      .computes_in = planar_inputs ? ComputesInUint8 : ComputesInUint8OrIsInput,
      .to_fp32 = Conversion::kUint8ToFp32,
      .from_fp32 = Conversion::kFp32ToUint8,
      .output = {"Dequant_", "_to_dequant"},
      .dequant = {"U8Dequant_", "_to_dequant"},
      .quant = {"U8Quant_", "_to_quant"},
      .in_use = DescribedNames(layers)};
  // Producers and consumers are looked up in this copy, so the nodes added below are not taken for
  // either. It shares the layer objects, so renames still apply to `layers`.
  const Layers described = layers;
  if (!IsUint8HostType(input_data_type)) {
    ZEM_LOG(kLogError, kTag,
            "static quantuzation input data type only support ZEM_NHWC_UINT8/ZEM_NHWC4_UINT8 or "
            "ZEM_FP32_NHWC/ZEM_FP32");
    return ZEM_INVALID_ARGUMENT;
  }
  if (input_data_type == ZEM_FP32_NHWC) {
    int number = 0;
    for (const std::string& input : input_names) {
      const Layer producer = FirstProducer(described, input);
      if (!producer) return NoProducer(input);
      // The first input "data" becomes "data_qat_0" for its readers, and the node between them is
      // named "data_qat_0_layer".
      const std::string quantised = uint8.FreeName(input + "_qat_" + std::to_string(number++));
      for (const Layer& consumer : CollectConsumerLayers(described, input)) {
        RenameInput(*consumer, input, quantised);
      }
      layers.push_back(MakeNode(Conversion::kFp32NhwcToUint8, quantised + "_layer", input,
                                quantised, *producer));
    }
  }
  if (!IsUint8HostType(output_data_type)) {
    ZEM_LOG(kLogError, kTag,
            "static quantuzation output data type only support ZEM_NHWC_UINT8/ZEM_NHWC4_UINT8 or "
            "ZEM_FP32_NHWC");
    return ZEM_INVALID_ARGUMENT;
  }
  if (output_data_type == ZEM_FP32_NHWC) {
    int number = 0;
    std::set<std::string> done;
    for (const std::string& output : output_names) {
      // An output asked for twice gets one node. A second round would find no described layer that
      // still writes the old name, and would fail.
      if (!done.insert(output).second) continue;
      const Layer producer = FirstProducer(described, output);
      if (!producer) return NoProducer(output);
      const std::string quantised =
          uint8.FreeName(output + "_to_dequant_" + std::to_string(number++));
      RenameOutput(*producer, output, quantised);
      // Here fp32 readers change over as well, unlike in DequantiseOutputs, because the node gives
      // the old name interleaved floats. If the producer of "prob" is fp32, it now writes
      // "prob_to_dequant_0", and the fence later puts a quantising node between it and this one.
      for (const Layer& layer : layers) RenameInput(*layer, output, quantised);
      layers.push_back(
          MakeNode(Conversion::kUint8ToFp32Nhwc, quantised, quantised, output, *producer));
    }
  }
  // Before the fence, while a moving layer still reads straight from the layers that compute in
  // codes; afterwards it would have dequantising nodes in front of it.
  LeaveMovesToUint8(uint8, output_names, layers);
  int dequant_number = 0;
  int quant_number = 0;
  // Interleaved outputs have their nodes already, and for the uint8 types none is added. The
  // counter runs on into the fence, so after Dequant_0 comes U8Dequant_1.
  if (output_data_type == ZEM_FP32) {
    DequantiseOutputs(uint8, output_names, dequant_number, layers);
  }
  FenceFp32Layers(uint8, dequant_number, quant_number, layers);
  return ZEM_OK;
}

}  // namespace zem
