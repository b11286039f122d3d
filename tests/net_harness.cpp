/*
 * Turns a table row about one layer into a whole net, runs it through the engine's public calls
 * and compares the outputs with the row. A check builds a Net, EngineParam writes its parts to
 * files, Engine creates the engine, and Run passes blobs in and out. CheckLayers repeats this over
 * the running modes, in place and not, for text and JSON descriptions. Each layer is also run at a
 * second size, where modes are compared with one another because the row has no numbers for it.
 * The written files are shared by all engines of the process.
 */
#include "tests/net_harness.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <functional>
#include <list>
#include <mutex>

#include <gtest/gtest.h>
#include <json/writer.h>

#include "d3d/zemlayer_d3d.h"
#include "net/layer_table.h"
#include "platform/half.h"
#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"
#include "zem/layers/cpu/zempointwise.h"

namespace zem::test {
namespace {

constexpr char kSoftwareDevice[] = "enable_software_device";

Context CpuContext(int thread_count) { return Context(thread_count); }

Context DeviceContext(int thread_count) {
  // Engines ask for the key too, so it stays until the last of these contexts has gone.
  static std::weak_ptr<KVConfig> shared_key;
  // The static pointer is weak, so the key is held by the contexts themselves and goes away with
  // the last of them.
  std::shared_ptr<KVConfig> key = shared_key.lock();
  if (!key) shared_key = key = std::make_shared<KVConfig>(kSoftwareDevice, "1");
  ZEMSetKVConfig(kSoftwareDevice, "1");  // RuledOut may have taken it since
  ZEMInitParam_* param = nullptr;
  void* handle = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMGetInitParam4D3D(thread_count, -1, &param));
  EXPECT_EQ(ZEM_OK, ZEMInitialize(param, &handle));
  return Context(handle, key);
}

// A back-end's mode joins this table when it has layers of its own.
constexpr TestedMode kModes[] = {
    {ZEMRUNNINGMODE_C, CpuContext, 0},
    {ZEMRUNNINGMODE_AVX, CpuContext, 1e-5},
    {ZEMRUNNINGMODE_AVX_NC4HW4, CpuContext, 1e-5},
    {ZEMRUNNINGMODE_D3D_FP32, DeviceContext, 1e-5},
    {ZEMRUNNINGMODE_D3D_FP16, DeviceContext, 1e-3},
    {ZEMRUNNINGMODE_D3D_TEX3D_FP32, DeviceContext, 1e-5},
    {ZEMRUNNINGMODE_D3D_TEX3D_FP16, DeviceContext, 1e-3},
    {ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, CpuContext, 1e-5},
    {ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32, CpuContext, 1e-5},
};

// Stands behind the layer under test, whose output may then lie in its input's memory.
class CopyLayer : public ZEMPointwiseLayer {
 public:
  // Gives the copy an output apart from its input, so the layer before it is the one that is tried
  // in place.
  bool support_inplace() override { return false; }

 protected:
  LogPlace log_place() const override { return "test"; }
  void Row(const float* in, float* out, int width, int) const override {
    std::copy_n(in, width, out);
  }
};

// Registered while the program's statics are set up, before a test can build a net that names the
// type.
const ZEMErrorCode_ g_copy_registered = ZEMLayerRegistry::ShareRegistry()->RegisterLayer(
    ZEMRUNNINGMODE_C, "TestCopy", MakeLayer<CopyLayer>);

// The path of a file with this content, written once; empty for no content.
std::string FileOf(const std::string& content, const char* extension) {
  static const TempFolder folder;
  static std::mutex mutex;
  if (content.empty()) return "";
  // The name comes from the content, so equal nets get equal paths and an engine can meet a net
  // that an earlier one loaded from the same file.
  const std::string name = std::to_string(std::hash<std::string>()(content)) + extension;
  const std::string path = folder.path() + "/" + name;
  // Held over both the look and the write, so that no thread takes a half-written file for a
  // finished one.
  const std::lock_guard lock(mutex);
  return std::filesystem::exists(path) ? path : folder.Write(name, content);
}

// Some layers have no parameters in text.
bool IsJsonOnly(const LayerCase& row) { return row.params.empty() && !row.json.empty(); }

bool IsJson(const std::string& text) { return !text.empty() && text.front() == '{'; }

// The pointers are borrowed: the strings must outlive them and stay unchanged.
std::vector<const char*> Pointers(const std::vector<std::string>& texts) {
  std::vector<const char*> pointers;
  for (const std::string& text : texts) pointers.push_back(text.c_str());
  return pointers;
}

std::vector<std::string> Numbered(const char* stem, size_t count) {
  std::vector<std::string> names;
  for (size_t i = 0; i < count; ++i) names.push_back(stem + std::to_string(i));
  return names;
}

// The description of one layer, as a text line or as an element of a JSON description.
std::string Describe(bool json, const std::string& type, const std::string& name,
                     const std::vector<std::string>& inputs,
                     const std::vector<std::string>& outputs, const std::string& params) {
  const std::string in_count = std::to_string(inputs.size());
  const std::string out_count = std::to_string(outputs.size());
  if (!json) {
    // For example "TestCopy copy_mid0 1 1 mid0 out0", then the parameters and the end of the line.
    std::string line = type + " " + name + " " + in_count + " " + out_count;
    for (const std::string& blob : inputs) line += " " + blob;
    for (const std::string& blob : outputs) line += " " + blob;
    return line + " " + params + "\n";
  }
  const auto list = [](const std::vector<std::string>& blobs) {
    std::string text;
    // The comma goes before each name but the first, giving ["in0","in1"], and no names give [].
    for (const std::string& blob : blobs) text += (text.empty() ? "\"" : ",\"") + blob + "\"";
    return "[" + text + "]";
  };
  return "{\"layer_type\":\"" + type + "\",\"layer_name\":\"" + name +
         "\",\"input_blob_cnt\":" + in_count + ",\"output_blob_cnt\":" + out_count +
         ",\"input_blobs\":" + list(inputs) + ",\"output_blobs\":" + list(outputs) +
         ",\"layer_param\":" + (params.empty() ? "{}" : params) + "}";
}

// Writes an entry for every layer that NetOfLayer puts into the net, under the same names. The row
// must have scales, as they are read without a check.
std::string TableOfLayer(const LayerCase& row, size_t copies) {
  const Scales& scales = *row.scales;
  // The i-th number as a list of one, or an empty list when the row gives too few. TableEntry then
  // leaves that key out.
  const auto one = [](const auto& list, size_t i) {
    return i < list.size() ? std::vector{list[i]} : std::decay_t<decltype(list)>{};
  };
  std::vector<std::string> entries;
  for (size_t i = 0; i < row.inputs.size(); ++i) {
    entries.push_back(
        TableEntry("Input", "input_in" + std::to_string(i),
                   {.outputs = one(scales.inputs, i), .output_zeros = one(scales.input_zeros, i)}));
  }
  entries.push_back(TableEntry(row.type, "layer", scales));
  // A scale of 1 for the copies, which hand their numbers on unchanged.
  for (size_t i = 0; i < copies; ++i) {
    entries.push_back(TableEntry("TestCopy", "copy_mid" + std::to_string(i), {.outputs = {1}}));
  }
  return Table(entries, row.table_keys);
}

// A blob in the memory of a host whose type has interleaved channels.
class HostPixels {
 public:
  static bool Serves(ZEMDataType_ type) {
    return type == ZEM_NHWC_UINT8 || type == ZEM_NHWC4_UINT8 || type == ZEM_FP32_NHWC ||
           type == ZEM_UINT8_IMAGE;
  }

  // A pixel of ZEM_NHWC4_UINT8 is rounded up to whole fours, so 3 channels take 4 places and 5
  // take 8. The 0xAB shows spare channels that were never written. The one extra byte gives even
  // an empty blob a buffer with an address.
  HostPixels(const Blob& blob, ZEMDataType_ type)
      : floats_(type == ZEM_FP32_NHWC),
        pixel_(type == ZEM_NHWC4_UINT8 ? (blob.c + 3) / 4 * 4 : blob.c),
        bytes_(size_t{1} * blob.n * blob.h * blob.w * pixel_ * (floats_ ? 4 : 1) + 1, 0xAB) {}

  void* data() { return bytes_.data(); }
  void Take(const Blob& blob) {
    for (size_t i = 0; i < size_t{1} * blob.n * blob.c * blob.h * blob.w; ++i) {
      if (floats_) {
        std::memcpy(&bytes_[4 * PlaceOf(blob, i)], &blob.values[i], 4);
      } else {
        // Values must lie between 0 and 255 here, since converting any other float to a byte is
        // undefined.
        bytes_[PlaceOf(blob, i)] = static_cast<uint8_t>(blob.values[i]);
      }
    }
  }
  void Give(Blob& blob) const {
    for (size_t i = 0; i < size_t{1} * blob.n * blob.c * blob.h * blob.w; ++i) {
      if (floats_) {
        std::memcpy(&blob.values[i], &bytes_[4 * PlaceOf(blob, i)], 4);
      } else {
        blob.values[i] = bytes_[PlaceOf(blob, i)];
      }
    }
    // For bytes, the places of a pixel beyond the blob's channels must hold 0. The extra byte at
    // the end is not part of a pixel and is left out.
    for (size_t i = 0; !floats_ && i + 1 < bytes_.size(); ++i) {
      ASSERT_TRUE(i % pixel_ < size_t(blob.c) || bytes_[i] == 0) << "spare channel at byte " << i;
    }
  }

 private:
  // Finds the place of value i of a blob stored plane by plane. With 3 channels of 2 pixels and 4
  // places a pixel, value 5 is channel 2 of pixel 1 and goes to 1 * 4 + 2 = 6. The result counts
  // elements, so callers multiply by 4 for floats.
  size_t PlaceOf(const Blob& blob, size_t i) const {
    const size_t plane = size_t{1} * blob.h * blob.w;
    return (i / plane / blob.c * plane + i % plane) * pixel_ + i / plane % blob.c;
  }

  // These two must stay declared before the bytes, whose size is computed from them.
  bool floats_;
  size_t pixel_;
  std::vector<uint8_t> bytes_;
};

// inputs -> the layer -> copies when it is to work in place -> outputs
Net NetOfLayer(const LayerCase& row, ZEMRunningMode_ mode, bool inplace, bool json) {
  Net net{"", Numbered("in", row.inputs.size()), {}, row.weights, mode, inplace};
  // A row that expects a failure may list no outputs, but the net still needs one to ask for.
  net.outputs = Numbered("out", std::max<size_t>(row.outputs.size(), 1));
  std::vector<std::string> layers;
  for (const std::string& in : net.inputs) {
    layers.push_back(Describe(json, "Input", "input_" + in, {}, {in}, ""));
  }
  // In place, the layer writes to mid0, mid1 and so on, and the copies carry these to the outputs
  // that the caller asks for.
  const std::vector<std::string> results =
      inplace ? Numbered("mid", net.outputs.size()) : net.outputs;
  layers.push_back(
      Describe(json, row.type, "layer", net.inputs, results, json ? row.json : row.params));
  for (size_t i = 0; inplace && i < results.size(); ++i) {
    layers.push_back(
        Describe(json, "TestCopy", "copy_" + results[i], {results[i]}, {net.outputs[i]}, ""));
  }
  // The table counts the copies as well, so it must be told when there are none.
  if (row.scales) net.table = TableOfLayer(row, inplace ? results.size() : 0);
  net.use_int8bin = row.use_int8bin;
  // Text lines bring their own line ends. JSON elements need a comma between them.
  for (const std::string& layer : layers)
    net.text += (json && !net.text.empty() ? "," : "") + layer;
  if (json) {
    net.text =
        "{\"layer_cnt\":" + std::to_string(layers.size()) + ",\"layer_info\":[" + net.text + "]}";
  }
  return net;
}

// With `halves` their values lose nothing on the way to a texture of halves: near a pole that loss
// would be all that is compared.
std::vector<Blob> Larger(const LayerCase& row, bool halves) {
  std::vector<Blob> larger;
  // Height and width grow by uneven amounts, so that sizes remembered from the other run or
  // swapped with each other show up.
  for (const Blob& blob : row.inputs)
    larger.push_back(Noise(blob.n, blob.c, blob.h + 3, blob.w + 29));
  for (Blob& blob : larger) {
    // Pixels need whole numbers of a byte: -1 becomes 0, 0 becomes 128, and values just below 1
    // become 255.
    for (float& value : blob.values) value = row.pixels ? std::round(127.5f * (value + 1)) : value;
    if (halves) CutToHalfPrecision(blob.values.data(), blob.values.data(), blob.values.size());
  }
  return larger;
}

// The first entry that names the mode wins. The pointer leads into the row, so the row must
// outlive it. Null means that the row's plain outputs hold, and SecondSize uses that null as a key
// too.
const Otherwise* FindOtherwise(const LayerCase& row, int mode) {
  for (const Otherwise& other : row.otherwise) {
    if (std::ranges::count(other.modes, mode) > 0) return &other;
  }
  return nullptr;
}

void ExpectOutputs(Engine& engine, const std::vector<Blob>& inputs, ZEMErrorCode_ code,
                   const std::vector<Blob>& expected, double tolerance) {
  std::vector<Blob> outputs;
  // An expected failure ends the comparison here, as there are no outputs to look at. The
  // assertion leaves this function alone, so callers go on with their next check.
  ASSERT_EQ(code, engine.Run(inputs, outputs));
  for (size_t i = 0; code == ZEM_OK && i < expected.size(); ++i) {
    SCOPED_TRACE("output " + std::to_string(i));
    ExpectBlob(expected[i], outputs[i], tolerance);
  }
}

// What a row gives at another size. That may well be a failure: a layer can be tied to one size.
struct SecondSize {
  struct Result {
    ZEMErrorCode_ code;
    std::vector<Blob> outputs;
  };

  SecondSize(const LayerCase& row, bool json, bool halves = false) : inputs(Larger(row, halves)) {
    // Mode 0 goes first and is the reference for the modes that share its entry, in most rows
    // those of which the row says nothing special.
    Result& plain = results[FindOtherwise(row, ZEMRUNNINGMODE_C)];
    plain.code = RunNet(NetOfLayer(row, ZEMRUNNINGMODE_C, false, json), inputs, plain.outputs);
  }

  std::vector<Blob> inputs;
  // Modes of which the row says the same must agree: here is what the first of them gave.
  std::map<const Otherwise*, Result> results;
};

void CheckLayer(const LayerCase& row, SecondSize& second, const Context& ctx, ZEMRunningMode_ mode,
                bool inplace, bool json, double tolerance) {
  SCOPED_TRACE(row.type + " " + (json ? row.json : row.params) + ", running mode " +
               std::to_string(mode) + (inplace ? ", in place" : ""));
  const Net net = NetOfLayer(row, mode, inplace, json);
  const Otherwise* other = FindOtherwise(row, mode);
  {
    SCOPED_TRACE("at the second size");
    // This engine is gone at the end of the block, before the one for the row's own size is
    // created from the same files.
    Engine engine(ctx, net, second.inputs);  // its net then serves the next engine
    // An entry is added if this is the first mode with that key, and then its own result becomes
    // what later modes must match.
    const auto [found, is_first] = second.results.try_emplace(other);
    SecondSize::Result& expected = found->second;
    // With scales, each run replaces the stored result, so quantised layers are run at this size
    // but not held to earlier numbers.
    if (is_first || row.scales) {
      expected.code = engine.Run(second.inputs, expected.outputs);
    } else {
      ExpectOutputs(engine, second.inputs, expected.code, expected.outputs, tolerance);
    }
  }
  const ZEMErrorCode_ code = other ? other->code : ZEM_OK;
  const std::vector<Blob>& outputs = other ? other->outputs : row.outputs;
  Engine engine(ctx, net, row.inputs);
  ExpectOutputs(engine, row.inputs, code, outputs, tolerance);
  // Without an engine there is no handle whose cache could be cleared.
  if (engine.create_code() != ZEM_OK) return;
  EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(engine.handle()));
  // Runs the same engine again after its cache was emptied, so whatever the layer keeps there must
  // be rebuilt with the same results.
  ExpectOutputs(engine, row.inputs, code, outputs, tolerance);
}

// Mode 2 has more roads than the one that this processor takes by itself.
void CheckOtherAvxRoads(const LayerCase& row, SecondSize& second, bool json, double tolerance) {
  const Net net = NetOfLayer(row, ZEMRUNNINGMODE_AVX, false, json);
  WithEachVectorType([&](const char* name) {
    SCOPED_TRACE(name);
    CheckLayer(row, second, Context(), net.mode, false, json, tolerance);
  });
  SCOPED_TRACE(row.type + " on the plain road of mode 2");
  std::vector<Blob> plain;
  const ZEMErrorCode_ code =
      RunNet(NetOfLayer(row, ZEMRUNNINGMODE_C, false, json), row.inputs, plain);
  const Context ctx;
  Engine engine(ctx, net, row.inputs);
  // The engine was created while AVX still counted, so it has the layers of mode 2 and must now do
  // without the instructions. The object has to live until the run is over. The tolerance of 0
  // asks for exactly what mode 0 gives.
  const RuledOut no_avx({ZEMRUNNINGMODE_AVX});
  ExpectOutputs(engine, row.inputs, code, plain, 0);
}

bool HasDeviceForm(const std::string& type, ZEMRunningMode_ mode) {
  // Kept from call to call, so that each mode's creators are fetched once.
  static std::map<ZEMRunningMode_, LayerCreatorMap> creators;
  if (!creators.contains(mode)) {
    creators[mode] = ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(mode);
  }
  const auto found = creators[mode].find(type);
  return found != creators[mode].end() &&
         found->second()->perfer_input_data_type() == DeviceDataType(mode);
}

bool FitsTextures(const std::vector<Blob>& blobs) {
  return std::ranges::all_of(blobs, [](const Blob& blob) {
    // A texel holds four channels, so 8192 channels still fit into 2048 and 8193 do not.
    return blob.n == 1 && std::max({blob.w, blob.h, (blob.c + 3) / 4}) <= 2048;
  });
}

void CheckDeviceForm(const LayerCase& row, const TestedMode& tested, bool json, double tolerance) {
  // Has results of its own, since inputs cut to halves differ from those that the other modes were
  // given.
  SecondSize second(row, json, DeviceDataType(tested.mode) == ZEM_D3D_FP16);
  for (const bool inplace : {false, true}) {
    CheckLayer(row, second, tested.context(1), tested.mode, inplace, json, tolerance);
  }
}

// Inputs that no texture holds answer 3. Their first images alone then give what mode 0 gives,
// or the first images of what the row says otherwise.
void CheckBeyondTextures(const LayerCase& row, const TestedMode& tested, bool json,
                         double tolerance) {
  {
    const Context ctx = tested.context(1);
    Engine engine(ctx, NetOfLayer(row, tested.mode, false, json), row.inputs);
    std::vector<void*> inputs;
    for (const Blob& blob : row.inputs) inputs.push_back(const_cast<float*>(blob.values.data()));
    // All outputs point to this one float. That is enough, because the engine must refuse the
    // inputs before it writes anything.
    float untouched = 0;
    std::vector<void*> outputs(row.outputs.size() + 1, &untouched);
    ASSERT_EQ(ZEM_NOT_SUPPORTED,
              ZEMModelEngineDoProcess(engine.handle(), inputs.data(), outputs.data()))
        << row.type << " with several images, running mode " << tested.mode;
  }
  LayerCase first = row;
  const auto cut = [](std::vector<Blob>& blobs) {
    for (Blob& blob : blobs) {
      blob.n = 1;
      // Images come one after the other, so shortening the values keeps exactly the first one.
      blob.values.resize(size_t{1} * blob.c * blob.h * blob.w);
    }
  };
  cut(first.inputs);
  for (Otherwise& other : first.otherwise) cut(other.outputs);
  // The order matters: mode 0 fills the first outputs, and these are then measured. A first image
  // that is still too large, or that mode 0 refuses, leaves nothing to compare.
  if (!FitsTextures(first.inputs) ||
      RunNet(NetOfLayer(row, ZEMRUNNINGMODE_C, false, json), first.inputs, first.outputs) !=
          ZEM_OK ||
      !FitsTextures(first.outputs)) {
    return;
  }
  CheckDeviceForm(first, tested, json, tolerance);
}

void CheckOnDevice(const LayerCase& row, const TestedMode& tested, bool json, double tolerance) {
  // The four modes have the same loaders.
  if (json != IsJsonOnly(row) && tested.mode != ZEMRUNNINGMODE_D3D_FP32) return;
  if (!HasDeviceForm(row.type, tested.mode)) {
    // That is the class of another mode, which has had its turn.
    const Context ctx = tested.context(1);
    const Otherwise* other = FindOtherwise(row, tested.mode);
    // If the row says nothing of the device mode, what it says of the processor's mode holds, as
    // that is where the layer then comes from.
    if (!other) other = FindOtherwise(row, UseAvx2() ? ZEMRUNNINGMODE_AVX : ZEMRUNNINGMODE_C);
    SCOPED_TRACE(row.type + " " + row.params + ", running mode " + std::to_string(tested.mode));
    Engine engine(ctx, NetOfLayer(row, tested.mode, false, json), row.inputs);
    ExpectOutputs(engine, row.inputs, other ? other->code : ZEM_OK,
                  other ? other->outputs : row.outputs, tolerance);
  } else if (!FitsTextures(row.inputs)) {
    CheckBeyondTextures(row, tested, json, tolerance);
  } else {
    CheckDeviceForm(row, tested, json, tolerance);
  }
}

// An output more than the layer computes: it is refused, or has the first one's size and holds
// zeros, whatever another model left in its memory.
void CheckFurtherOutput(LayerCase row, ZEMRunningMode_ mode, bool json) {
  SCOPED_TRACE(row.type + " " + (json ? row.json : row.params) + ", running mode " +
               std::to_string(mode) + ", with a further output");
  const Context ctx = Context::For(mode);
  std::vector<Blob> outputs;
  const LayerCase other = {"TestCopy", "", {Noise(1, 64, 64, 64)}, {}};
  // Run on the same context, so that the engine below may get memory that still holds this noise.
  ASSERT_EQ(ZEM_OK, Engine(ctx, NetOf(other), other.inputs).Run(other.inputs, outputs));
  // At least two outputs: the layer's own, even if the row lists none, and the further one.
  row.outputs.resize(std::max<size_t>(row.outputs.size(), 1) + 1);
  if (row.scales) {
    // The further output gets a scale of 2 and a zero point of 9, so a zero that was not converted
    // back properly would not come out as 0.
    row.scales->outputs.resize(row.outputs.size(), 2);
    row.scales->output_zeros.resize(row.outputs.size(), 9);
  }
  Engine engine(ctx, NetOfLayer(row, mode, false, json), row.inputs);
  // Being refused is an allowed answer, so nothing is left to check.
  if (engine.Run(row.inputs, outputs) != ZEM_OK) return;
  Blob zeros = outputs.front();
  std::ranges::fill(zeros.values, 0);
  ExpectBlob(zeros, outputs.back(), 0);
}

void CheckLayerInEveryMode(const LayerCase& row, bool json, double tolerance) {
  SecondSize second(row, json);
  for (const TestedMode& tested : kModes) {
    if (!tested.IsSupported()) continue;
    // Once for each row and mode, in the row's main description, though this function may be
    // called for both.
    if (json == IsJsonOnly(row)) CheckFurtherOutput(row, tested.mode, json);
    // The wider of the two tolerances: the row knows its layer, the table knows the precision of
    // the mode.
    const double allowed = std::max(tolerance, tested.tolerance);
    if (IsD3DRunningMode(tested.mode)) {
      CheckOnDevice(row, tested, json, allowed);
      continue;
    }
    for (const bool inplace : {false, true}) {
      CheckLayer(row, second, tested.context(1), tested.mode, inplace, json, allowed);
    }
    if (tested.mode == ZEMRUNNINGMODE_AVX && json == IsJsonOnly(row)) {
      CheckOtherAvxRoads(row, second, json, allowed);
    }
  }
}

}  // namespace

// Numbers that look random but depend on the seed alone, so a failure can be repeated. For one
// seed a shorter blob holds the beginning of a longer one.
Blob Noise(int n, int c, int h, int w, uint32_t seed) {
  Blob blob{n, c, h, w, std::vector<float>(static_cast<size_t>(n) * c * h * w)};
  uint32_t state = seed * 2654435761u + 1;
  for (float& value : blob.values) {
    state = state * 1664525u + 1013904223u;
    // The upper 24 bits divided by 2^23 lie between 0 and 2, so the result runs from -1 up to but
    // not including 1. A float holds 24 bits exactly, so nothing is rounded.
    value = static_cast<float>(state >> 8) / (1 << 23) - 1.0f;
  }
  return blob;
}

void ExpectBlob(const Blob& expected, const Blob& actual, double tolerance) {
  ASSERT_EQ((std::vector{expected.n, expected.c, expected.h, expected.w}),
            (std::vector{actual.n, actual.c, actual.h, actual.w}));
  ASSERT_EQ(expected.values.size(), actual.values.size());
  for (size_t i = 0; i < expected.values.size(); ++i) {
    const double want = expected.values[i];
    const double got = actual.values[i];
    // Equal infinities pass by the first test. A NaN equals nothing, so a pair of them is let
    // through by name.
    if (want == got || (std::isnan(want) && std::isnan(got))) continue;
    // The allowance grows with the value: at 1e-5 it is 1e-5 for 0 and about 1e-3 for 100. An
    // infinite value is kept out, as its allowance would be infinite and accept any number.
    if (std::isfinite(want) && std::abs(want - got) <= tolerance * (1 + std::abs(want))) continue;
    ADD_FAILURE() << "value " << i << " is " << got << " and should be " << want;
    // One message is enough, since a wrong layer would otherwise report thousands of values.
    return;
  }
}

// The bytes as they lie in memory, in the byte order of the machine that runs the tests.
std::string Floats(const std::vector<float>& values) {
  return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(float)};
}

std::string Word(int32_t value) { return {reinterpret_cast<const char*>(&value), sizeof(value)}; }

// Each number becomes one byte, so -1 and 255 give the same one.
std::string Bytes(const std::vector<int>& codes) { return {codes.begin(), codes.end()}; }

std::string Words(const std::vector<int32_t>& values) {
  return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(int32_t)};
}

std::string TableEntry(const std::string& type, const std::string& name, const Scales& scales) {
  Json::Value entry;
  entry["layer_type"] = type;
  entry["layer_name"] = name;
  const auto add = [&](const char* key, const auto& list) {
    // The key comes into being with its first value, so an empty list leaves it out of the entry
    // altogether.
    for (const auto value : list) entry[key].append(value);
  };
  // The same numbers go under two names, here and for the weights, so that a reader of either
  // finds them.
  add("output_scale", scales.outputs);
  add("weight_scale", scales.weights);
  add("input_tensor_qat_scale", scales.inputs);
  add("input_tensor_qat_zero", scales.input_zeros);
  add("output_tensor_qat_scale", scales.outputs);
  add("output_tensor_qat_zero", scales.output_zeros);
  add("weight_qat_scale", scales.weights);
  return Json::writeString(Json::StreamWriterBuilder(), entry);
}

// The keys are ready-made JSON members without a comma at the end, and may be empty.
std::string Table(const std::vector<std::string>& entries, const std::string& keys) {
  std::string list;
  for (const std::string& entry : entries) list += (list.empty() ? "" : ",") + entry;
  return "{" + keys + (keys.empty() ? "" : ",") + "\"quant_table\":[" + list + "]}";
}

void CheckQuantisedLayers(const std::vector<LayerCase>& rows, ZEMRunningMode_ mode,
                          double tolerance) {
  for (const LayerCase& row : rows) {
    const bool json = !row.json.empty();
    SecondSize second(row, json);
    for (const bool inplace : {false, true}) {
      CheckLayer(row, second, Context(), mode, inplace, json, tolerance);
    }
    CheckFurtherOutput(row, mode, json);
    // The rest asks whether missing weights are noticed, which says nothing about a layer that has
    // none.
    if (row.weights.empty()) continue;
    LayerCase bare = row;
    bare.weights.clear();
    EXPECT_NE(ZEM_OK, TryLayer(bare, mode)) << row.type << " without weights, " << mode;
  }
}

void CheckLayers(const std::vector<LayerCase>& rows, double tolerance) {
  for (const LayerCase& row : rows) {
    // A row with both descriptions goes through all modes twice, first as text and then as JSON.
    if (!IsJsonOnly(row)) CheckLayerInEveryMode(row, false, tolerance);
    if (!row.json.empty()) CheckLayerInEveryMode(row, true, tolerance);
    if (row.weights.empty()) continue;
    LayerCase bare = row;
    bare.weights.clear();
    // Unsupported modes are asked as well, and they too must not report success.
    for (const TestedMode& tested : kModes) {
      EXPECT_NE(ZEM_OK, TryLayer(bare, tested.mode))
          << row.type << " without weights, " << tested.mode;
    }
  }
}

std::span<const TestedMode> TestedModes() { return kModes; }

bool TestedMode::IsSupported() const {
  // Never read, but it must exist while the question is asked: the answer for a device mode
  // depends on a context that has a device.
  const Context ctx = context(1);
  int supported = 0;
  ZEMIsSupportModelRunningMode(mode, &supported);
  // The call's own code is not looked at. If it fails without touching the number, the mode counts
  // as unsupported.
  return supported;
}

Net NetOf(const LayerCase& row, ZEMRunningMode_ mode) {
  return NetOfLayer(row, mode, false, IsJsonOnly(row));
}

ZEMErrorCode_ TryLayer(const LayerCase& row, ZEMRunningMode_ mode) {
  std::vector<Blob> ignored;
  return RunNet(NetOf(row, mode), row.inputs, ignored);
}

Context::Context(int thread_count) {
  ZEMInitParam_* param = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMGetInitParam4CPU(thread_count, &param));
  EXPECT_EQ(ZEM_OK, ZEMInitialize(param, &handle_));
}

Context Context::For(ZEMRunningMode_ mode, int thread_count) {
  const auto* tested = std::ranges::find(kModes, mode, &TestedMode::mode);
  // Modes outside the table run on the processor, so they get a context without a device.
  return (tested == std::end(kModes) ? CpuContext : tested->context)(thread_count);
}

Context::~Context() { EXPECT_EQ(ZEM_OK, ZEMUninitialize(handle_)); }

EngineParam::EngineParam(const Net& net, const std::vector<Blob>& inputs)
    : net_(net), input_names_(Pointers(net_.inputs)), output_names_(Pointers(net_.outputs)) {
  const bool json = IsJson(net.text);
  // A last line without a line end counts too. The number of lines is the number of layers and
  // stands in front of the text.
  const auto lines = std::count(net.text.begin(), net.text.end(), '\n') +
                     (!net.text.empty() && net.text.back() != '\n');
  files_[0] = json || net.text.empty()
                  ? FileOf(net.text, ".json")
                  : FileOf(std::to_string(lines) + " 0\n" + net.text, ".param");
  files_[1] = FileOf(net.weights, ".bin");
  files_[2] = FileOf(net.table, ".table");
  files_[3] = FileOf(net.hyper, ".hyper");
  // The sizes come from the blobs and not from the net, so one net can be tried at several sizes.
  for (const Blob& blob : inputs) dims_.push_back({blob.n, blob.c, blob.h, blob.w});

  param_.training_tool = net.training_tool;
  // From here on the parameters point into members of this object and are good for as long as it
  // lives.
  param_.param_file = files_[0].c_str();
  param_.bin_file = files_[1].c_str();
  // A missing table is passed as null, while the other missing files are passed as empty names.
  param_.table_file = net.table.empty() ? nullptr : files_[2].c_str();
  param_.hyper_param_file = files_[3].c_str();
  param_.input_blobs = input_names_.data();
  param_.input_count = static_cast<int32_t>(input_names_.size());
  param_.output_blobs = output_names_.data();
  param_.output_count = static_cast<int32_t>(output_names_.size());
  param_.inplace_mode = net.inplace;
  param_.input_dim = dims_.data();
  param_.running_mode = net.mode;
  param_.input_data_type = net.input_type;
  param_.output_data_type = net.output_type;
  param_.model_desc = net.desc;
  param_.disable_net_cache = net.disable_net_cache;
  param_.use_int8bin = net.use_int8bin;
  param_.use_remote_calc = net.remote;
}

Engine::Engine(const Context& ctx, const Net& net, const std::vector<Blob>& inputs)
    : output_names_(net.outputs), input_type_(net.input_type), output_type_(net.output_type) {
  // Lives until the end of this constructor, so its pointers serve the create call and nothing
  // after it.
  EngineParam param(net, inputs);
  create_code_ = ZEMModelEngineCreate(ctx.handle(), param.get(), &handle_);
}

// Takes over an engine that was created elsewhere, and the destructor will destroy it.
Engine::Engine(void* handle, const Net& net)
    : output_names_(net.outputs),
      input_type_(net.input_type),
      output_type_(net.output_type),
      handle_(handle) {}

Engine::~Engine() {
  // A failed creation leaves no handle, and then there is nothing to destroy.
  if (!handle_) return;
  EXPECT_EQ(ZEM_OK, ZEMModelEngineDestroy(handle_));
}

ZEMErrorCode_ Engine::Run(const std::vector<Blob>& inputs, std::vector<Blob>& outputs) {
  // Lets a caller see a failed creation as the result of the run, so that rows can expect either
  // with one code.
  if (create_code_ != ZEM_OK) return create_code_;
  // An empty blob has an address too: the layers are to refuse it, not the engine.
  float nowhere = 0;
  std::vector<void*> input_buffers;
  // Keeps the converted inputs alive until the engine has read them, as the buffers are plain
  // pointers into them.
  std::list<HostPixels> given;
  for (const Blob& blob : inputs) {
    input_buffers.push_back(blob.values.empty() ? &nowhere
                                                : const_cast<float*>(blob.values.data()));
    if (!HostPixels::Serves(input_type_)) continue;
    given.emplace_back(blob, input_type_).Take(blob);
    input_buffers.back() = given.back().data();
  }
  outputs.clear();
  for (const std::string& name : output_names_) {
    ZEMBlobDimension_ dim{};
    // The engine is asked for the sizes, so a wrong output size shows up in the comparison.
    const ZEMErrorCode_ code = ZEMModelEngineGetBlobDimension(handle_, name.c_str(), &dim);
    if (code != ZEM_OK) return code;
    const size_t size = std::max<size_t>(static_cast<size_t>(dim.n) * dim.c * dim.h * dim.w, 1);
    // Filled with NaN, so that a value the engine never wrote cannot pass for a computed number.
    outputs.push_back({dim.n, dim.c, dim.h, dim.w, std::vector<float>(size, NAN)});
  }
  std::vector<void*> output_buffers;
  std::list<HostPixels> results;
  for (Blob& blob : outputs) {
    output_buffers.push_back(HostPixels::Serves(output_type_)
                                 ? results.emplace_back(blob, output_type_).data()
                                 : blob.values.data());
  }
  const ZEMErrorCode_ code =
      ZEMModelEngineDoProcess(handle_, input_buffers.data(), output_buffers.data());
  auto output = outputs.begin();
  // The list has an entry for every output or for none, depending on the output type, so the
  // iterator keeps step with it. After a failure nothing is copied back and the outputs keep their
  // NaN.
  for (const HostPixels& result : results) {
    if (code == ZEM_OK) result.Give(*output++);
  }
  return code;
}

ZEMErrorCode_ RunNet(const Net& net, const std::vector<Blob>& inputs, std::vector<Blob>& outputs) {
  const Context ctx = Context::For(net.mode);
  // The engine is a temporary and is destroyed at the end of this statement, before its context.
  return Engine(ctx, net, inputs).Run(inputs, outputs);
}

}  // namespace zem::test
