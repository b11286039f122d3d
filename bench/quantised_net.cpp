/*
 * Prepares nets for 8-bit arithmetic. Calibrate runs the net in floats and takes a range from each
 * blob; the other two functions turn these ranges and the kernels' largest weights into a table of
 * scales and a file of integer weights. Both must be given the same ranges, because the biases in
 * the file count in the steps that the table states.
 */
#include "bench/quantised_net.h"

#include <json/value.h>
#include <json/writer.h>

#include "bench/net_race.h"

namespace zem::bench {
namespace {

// Within 64, no sum of two products of bytes can pass 16 bits.
constexpr float kUint8Limit = 64, kInt8Limit = 127;

}  // namespace

std::vector<Range> Calibrate(const NetWriter& net) {
  const test::TempFolder folder;
  WriteNet(net, ZEMRUNNINGMODE_AVX, folder.path());
  std::vector<std::string> blobs;
  for (size_t i = 0; i < net.layers().size(); ++i) blobs.push_back(net.NameOf(i));
  NetRunner runner(folder.path(), net.input(), ZEMRUNNINGMODE_AVX, blobs);
  runner.Run();

  std::vector<Range> ranges;
  for (size_t i = 0; i < net.layers().size(); ++i) {
    const auto [min, max] = std::ranges::minmax(runner.outputs()[i]);
    // Widened to take in zero: a blob of 0.5 to 3 gets 0 to 3.
    ranges.push_back({std::min(min, 0.0f), std::max(max, 0.0f)});
    const NetWriter::Layer& layer = net.layers()[i];
    // Uses the bound itself, even if this run didn't reach it. It must come before the next line,
    // which hands the range on to the layer in front.
    if (layer.type == "ReLUX") ranges[i] = {0, static_cast<float>(layer.params.at("slope"))};
    if (layer.type.starts_with("ReLU")) ranges[layer.inputs[0]] = ranges[i];
    // Padding adds zeros, which the range already holds, so the blob can share its input's codes.
    if (layer.type == "Pad") ranges[i] = ranges[layer.inputs[0]];
  }
  return ranges;
}

std::string QuantisationTable(const NetWriter& net, const std::vector<Range>& ranges, bool uint8) {
  Json::Value table;
  for (size_t i = 0; i < net.layers().size(); ++i) {
    const NetWriter::Layer& layer = net.layers()[i];
    Json::Value entry;
    entry["layer_type"] = layer.type;
    entry["layer_name"] = net.NameOf(i);
    const auto add_blob = [&](const std::string& side, const Range& range) {
      entry[side + "_tensor_qat_scale"].append(range.step());
      entry[side + "_tensor_qat_zero"].append(range.zero());
    };
    // The uint8 table holds the size of a step, the other one its inverse, codes per unit. For a
    // largest weight of 0.5 that is 0.5 / 64 here and 127 / 0.5 = 254 there.
    if (uint8) {
      for (const int blob : layer.inputs) add_blob("input", ranges[blob]);
      add_blob("output", ranges[i]);
    } else {
      entry["output_scale"].append(ranges[i].multiplier());
    }
    for (const NetWriter::Kernel& kernel : net.Kernels(layer)) {
      if (uint8) {
        entry["weight_qat_scale"].append(kernel.largest() / kUint8Limit);
      } else {
        entry["weight_scale"].append(kInt8Limit / kernel.largest());
      }
    }
    table["quant_table"].append(entry);
  }
  return Json::writeString(Json::StreamWriterBuilder(), table);
}

std::string Uint8Weights(const NetWriter& net, const std::vector<Range>& ranges) {
  std::string file;
  for (const NetWriter::Layer& layer : net.layers()) {
    std::string biases;
    for (const NetWriter::Kernel& kernel : net.Kernels(layer)) {
      // Must match weight_qat_scale in the table. Two products reach at most 2 * 255 * 64 = 32640,
      // below 32767; with 127 they could reach 64770.
      const float scale = kernel.largest() / kUint8Limit;
      for (const float weight : kernel.weights)
        file += static_cast<char>(std::lround(weight / scale));
      const int32_t bias = std::lround(kernel.bias / (scale * ranges[layer.inputs[0]].step()));
      biases.append(reinterpret_cast<const char*>(&bias), sizeof bias);
    }
    // A layer's biases go behind all of its weights, as four bytes each.
    file += biases;
  }
  return file;
}

}  // namespace zem::bench
