/*
 * Gives network layers their common base: reading blob names, parameters and quantisation tables,
 * finding the scales of inputs and working out memory needs. Blob names must be in place before a
 * table is loaded, because the loaders compare list lengths with them. Scales are kept in lists
 * parallel to the blobs, so a blob's position finds its entry, and a layer asks the producer of
 * each input, through the net, for that producer's output scale. AddRequirement sizes the outputs
 * and adds their memory to a running total. Many methods here are defaults that do nothing and
 * report success.
 */
#include "zem/net/zemlayer.h"

#include <algorithm>
#include <utility>

#include <json/value.h>

#include "net/param_reader.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLayer";

template <typename T>
bool Holds(const std::vector<T>& list, const T& value) {
  return std::find(list.begin(), list.end(), value) != list.end();
}

// The names behind the layer's own keys; false when the list has fewer than it says.
bool ReadBlobNames(const Json::Value& layer, const char* count_key, const char* names_key,
                   std::vector<std::string>& blobs) {
  // A missing count reads as 0 and a missing list as empty, which together mean no blobs. A list
  // longer than its count is accepted: count 2 with three names keeps the first two. On failure
  // the old names stay.
  const int count = layer[count_key].asInt();
  const Json::Value& names = layer[names_key];
  if (count < 0 || static_cast<unsigned>(count) > names.size()) return false;
  blobs.clear();
  for (int i = 0; i < count; ++i) blobs.push_back(names[i].asString());
  return true;
}

// The count must lie between 0 and the number of tokens, or the iterator would run past the end.
// The names are removed from the front, so the next call begins with what follows them.
void TakeBlobNames(std::list<std::string>& tokens, int count, std::vector<std::string>& blobs) {
  const auto end = std::next(tokens.begin(), count);
  blobs.assign(tokens.begin(), end);
  tokens.erase(tokens.begin(), end);
}

// The entry for one blob of a list that stands beside the blobs' names or indexes.
template <typename Blob, typename T>
T EntryOf(const std::vector<Blob>& blobs, const Blob& blob, const std::vector<T>& list) {
  // For blobs a, b with scales 0.5, 0.25, b gives 0.25. A list that was not loaded, or is too
  // short for the blob's position, gives zero instead of an error.
  const size_t index = std::find(blobs.begin(), blobs.end(), blob) - blobs.begin();
  return index < list.size() ? list[index] : T{};
}

void ReadScales(const Json::Value& list, std::vector<float>& scales) {
  scales.clear();
  for (const Json::Value& scale : list) scales.push_back(scale.asFloat());
}

// The multipliers that turn weights into int8 codes. An absent list keeps those that are there.
void ReadWeightScales(const Json::Value& list, bool reciprocal, std::vector<float>& scales) {
  if (list.isNull()) return;
  ReadScales(list, scales);
  for (float& scale : scales) {
    if (scale == 0) scale = 1;  // a channel without weights; its sums are divided by this
    // Zero has been replaced by now, so the division is defined: with reciprocal set, 0.02 becomes
    // 50, and 0 becomes 1 either way.
    if (reciprocal) scale = 1.0f / scale;
  }
}

// Tables hold zero points as uint8; `offset` moves them to the layer's own type.
template <typename Zero>
void ReadZeroPoints(const Json::Value& list, int offset, std::vector<Zero>& zeros) {
  zeros.clear();
  for (const Json::Value& zero : list) zeros.push_back(static_cast<Zero>(zero.asInt() + offset));
}

}  // namespace

LayerStats& LayerStats::operator+=(const LayerStats& other) {
  mac_cnt += other.mac_cnt;
  cmp_cnt += other.cmp_cnt;
  add_cnt += other.add_cnt;
  aux_cnt += other.aux_cnt;
  mul_cnt += other.mul_cnt;
  func_cnt += other.func_cnt;
  return *this;
}

ZEMErrorCode_ ZEMLayer::LoadHyperParamJson(Json::Value& hyper) {
  // Reading through const keeps jsoncpp from inserting the missing key into the caller's tree. A
  // missing value is logged but still counts as success.
  const Json::Value& count = std::as_const(hyper)["cpu_thread_size"];
  if (count.isNull()) {
    ZEM_LOG(kLogError, kTag, "cpu_thread_size is empty, use default param");
  } else {
    default_thread_cnt_ = count.asInt();
  }
  return ZEM_OK;
}

// Blob names are read before the layer's own parameters, so ReadParams can rely on them. With
// inlined set they are not read and the lists stay as they are.
ZEMErrorCode_ ZEMLayer::LoadParamJson(Json::Value& param, bool inlined) {
  const ZEMErrorCode_ code = inlined ? ZEM_OK : ReadBlobs(param);
  if (code != ZEM_OK) return code;
  ParamReader reader(param);
  return ReadParams(reader);
}

ZEMErrorCode_ ZEMLayer::LoadParam(std::list<std::string>& tokens, bool inlined) {
  const ZEMErrorCode_ code = inlined ? ZEM_OK : ReadBlobs(tokens);
  if (code != ZEM_OK) return code;
  ParamReader reader(tokens);
  return ReadParams(reader);
}

ZEMErrorCode_ ZEMLayer::ReadParams(ParamReader&) { return ZEM_OK; }

ZEMErrorCode_ ZEMLayer::ReadBlobs(Json::Value& param) {
  const bool complete = ReadBlobNames(param, "input_blob_cnt", "input_blobs", input_blobs_) &&
                        ReadBlobNames(param, "output_blob_cnt", "output_blobs", output_blobs_);
  return complete ? ZEM_OK : ZEM_PARAM_FAILED;
}

ZEMErrorCode_ ZEMLayer::ReadBlobs(std::list<std::string>& tokens) {
  int inputs = 0;
  int outputs = 0;
  const ZEMErrorCode_ code = ParamReader(tokens)
                                 .Int("input_blob_cnt", inputs, 0)
                                 .Int("output_blob_cnt", outputs, 0)
                                 .code();
  if (code != ZEM_OK) return code;
  // The sum is made in 64 bits because two large int counts could overflow. Both lists are checked
  // together before either is taken: 2 inputs and 1 output need 3 tokens, and with only 2 left
  // neither list changes.
  if (static_cast<uint64_t>(inputs) + outputs > tokens.size()) return ZEM_PARAM_FAILED;
  TakeBlobNames(tokens, inputs, input_blobs_);
  TakeBlobNames(tokens, outputs, output_blobs_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::LoadBin(std::istream&) { return ZEM_OK; }

// This overload stores reciprocals of the table's weight scales, so 0.5 is kept as 2; the longer
// overload stores 0.5 itself.
ZEMErrorCode_ ZEMLayer::LoadTable(Json::Value& table, bool use_int8bin,
                                  std::string quantize_methods) {
  use_int8bin_ = use_int8bin;
  quantize_methods_ = std::move(quantize_methods);
  ReadWeightScales(std::as_const(table)["weight_scale"], true, weight_scale_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::LoadTable(Json::Value& table, bool use_int8bin, bool dynamic_quantization,
                                  bool reduce_range, std::string quantize_methods) {
  use_int8bin_ = use_int8bin;
  dynamic_quantization_ = dynamic_quantization;
  reduce_range_ = reduce_range;
  quantize_methods_ = std::move(quantize_methods);
  const Json::Value& lists = table;
  // With dynamic quantization the table's output scales are not read and output_scale_ keeps its
  // contents. Otherwise exactly one scale per output blob is required. The flags above are already
  // set when this fails.
  if (!dynamic_quantization) {
    const Json::Value& scales = lists["output_scale"];
    if (scales.isNull()) {
      ZEM_LOG(kLogError, kTag, "table file found no output_scale");
      return ZEM_PARAM_FAILED;
    }
    if (scales.size() != output_blobs_.size()) {
      ZEM_LOG(kLogError, kTag, "output_blob num not equal size of table");
      return ZEM_PARAM_FAILED;
    }
    ReadScales(scales, output_scale_);
  }
  ReadWeightScales(lists["weight_scale"], false, weight_scale_);
  return ZEM_OK;
}

template <typename Zero>
ZEMErrorCode_ ZEMLayer::LoadStaticTable(const Json::Value& table, int zero_offset,
                                        std::vector<Zero>& input_zeros,
                                        std::vector<Zero>& output_zeros) {
  // Whether there is a list to read; a list of another length than the blobs ends the load.
  ZEMErrorCode_ code = ZEM_OK;
  // Works as a latch: after the first mismatch each later call returns false, so the remaining
  // lists are skipped and the first error is the one returned. An absent list gives false without
  // an error, and its member keeps its values.
  const auto has_list = [&](const char* key, size_t blobs, const char* mismatch) {
    if (code != ZEM_OK || table[key].isNull()) return false;
    if (table[key].size() == blobs) return true;
    ZEM_LOG(kLogError, kTag, "%s", mismatch);
    code = ZEM_TABLE_FAILED;
    return false;
  };
  const size_t inputs = input_blobs_.size();
  const size_t outputs = output_blobs_.size();
  if (has_list("input_tensor_qat_scale", inputs, "input_blob num not equal size of table")) {
    ReadScales(table["input_tensor_qat_scale"], input_scale_);
  }
  if (has_list("input_tensor_qat_zero", inputs, "input_zero_point num not equal size of table")) {
    ReadZeroPoints(table["input_tensor_qat_zero"], zero_offset, input_zeros);
  }
  if (has_list("output_tensor_qat_scale", outputs, "output_blob num not equal size of table")) {
    ReadScales(table["output_tensor_qat_scale"], output_scale_);
  }
  if (has_list("output_tensor_qat_zero", outputs,
               "output_zero_point num not equal size of table")) {
    ReadZeroPoints(table["output_tensor_qat_zero"], zero_offset, output_zeros);
  }
  if (code != ZEM_OK) return code;
  if (!table["weight_qat_scale"].isNull()) ReadScales(table["weight_qat_scale"], weight_scale_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::LoadTable4StaticQuantization(Json::Value& table,
                                                     std::string quantize_methods) {
  quantize_methods_ = std::move(quantize_methods);
  const ZEMErrorCode_ code =
      LoadStaticTable(table, 0, input_uint8_zero_point_, output_uint8_zero_point_);
  if (code != ZEM_OK) return code;
  const Json::Value& zeros = std::as_const(table)["weight_qat_zero"];
  if (!zeros.isNull()) ReadZeroPoints(zeros, 0, weight_uint8_zero_point_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::LoadTableForStaticInt8Quant(Json::Value& table,
                                                    std::string quantize_methods) {
  quantize_methods_ = std::move(quantize_methods);
  // Adding 128 and narrowing to int8 has the effect of subtracting 128, since the conversion wraps
  // at 256: 0 becomes 128 and then -128, 128 becomes 256 and then 0, 255 becomes 383 and then 127.
  const ZEMErrorCode_ code =
      LoadStaticTable(table, 128, input_int8_zero_point_, output_int8_zero_point_);
  if (code != ZEM_OK) return code;
  const Json::Value& zeros = std::as_const(table)["weight_qat_zero"];
  if (zeros.isNull()) return ZEM_OK;
  // Weight zero points get no offset, so 0 stays 0 and passes the test below. An empty list passes
  // too.
  ReadZeroPoints(zeros, 0, weight_int8_zero_point_);
  // int8 weights are symmetric.
  const bool symmetric = std::all_of(weight_int8_zero_point_.begin(), weight_int8_zero_point_.end(),
                                     [](int8_t zero) { return zero == 0; });
  return symmetric ? ZEM_OK : ZEM_TABLE_FAILED;
}

// Producers must have their output_scale_ loaded first, since it is read here and a missing entry
// comes back as 0 with success. An input whose producer cannot be found stops the loop, and the
// cause is reduced to ZEM_FAILED.
ZEMErrorCode_ ZEMLayer::ParseLayerScale() {
  input_scale_.resize(input_blobs_.size());
  for (size_t i = 0; i < input_blobs_.size(); ++i) {
    if (GetProducerScale(i, input_scale_[i]) != ZEM_OK) return ZEM_FAILED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::FindProducer(size_t input, std::shared_ptr<ZEMLayer>& producer) const {
  // The member does not keep the net alive; locking it does so for the length of this call, and a
  // net already gone gives ZEM_FAILED.
  const std::shared_ptr<ZEMNet> net = net_.lock();
  if (!net || input >= input_blobs_.size()) return ZEM_FAILED;
  // While the net is being loaded, blobs have only their names.
  const ZEMErrorCode_ code = input < input_blob_idx_.size()
                                 ? net->GetProdocor(input_blob_idx_[input], producer)
                                 : net->GetProducor(input_blobs_[input], producer);
  // Success with a null producer is turned into an error, so on ZEM_OK callers may dereference it
  // without a test.
  return code == ZEM_OK && !producer ? ZEM_TRACE_FAILED : code;
}

ZEMErrorCode_ ZEMLayer::GetProducerScale(size_t input, float& scale) const {
  std::shared_ptr<ZEMLayer> producer;
  const ZEMErrorCode_ code = FindProducer(input, producer);
  if (code != ZEM_OK) return code;
  const bool indexed = input < input_blob_idx_.size();
  scale = indexed
              ? EntryOf(producer->output_blob_idx_, input_blob_idx_[input], producer->output_scale_)
              : producer->OutputScaleOf(input_blobs_[input]);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::OnTensorMemCacheResize() { return ZEM_OK; }

ZEMErrorCode_ ZEMLayer::Forward(std::shared_ptr<ZEMRTResource>, bool, Tensors&, Tensors&) {
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::ForwardInplace(std::shared_ptr<ZEMRTResource>, bool, Tensors&) {
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::AdjustTensorMemory(std::shared_ptr<ZEMRTResource>, Tensors&) {
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::CalcLayerGflops(std::shared_ptr<ZEMRTResource>, Tensors&, Tensors&,
                                        LayerStats& stats) {
  stats = {};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::ClearCalcCache() { return ZEM_OK; }

ZEMErrorCode_ ZEMLayer::Clear() { return ZEM_OK; }

ZEMErrorCode_ ZEMLayer::SyncParamToDev() { return ZEM_OK; }

ZEMErrorCode_ ZEMLayer::Config(const char*) { return ZEM_OK; }

ZEMErrorCode_ ZEMLayer::GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource>,
                                                   const Tensors& inputs, Tensors& outputs,
                                                   bool inplace,
                                                   ZEMCalcResourceRequirement& requirement) {
  // An in-place layer writes into its input's memory, so it asks for none, and requirement stays
  // as passed in.
  if (inplace) return ZEM_OK;
  // Starts a fresh sum: outputs of 4096 and 1024 bytes give 5120. Whatever cpu_mem_size held
  // before is lost, which is why AddRequirement passes an object of its own and not the running
  // total.
  requirement.cpu_mem_size = 0;
  for (size_t i = 0; i < outputs.size(); ++i) {
    ZEMBlobDimension_ dim = {};
    ZEMErrorCode_ code = GetOutputblobDimension(static_cast<int>(i), dim, inputs);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "GetOutputblobDimension failed, ret:%d", code);
      return code;
    }
    // A lasting side effect: the output tensors get their shapes here. CalcRequirement is given
    // only the type, so the shape has to be set before it.
    code = outputs[i]->SetDimension(dim.n, dim.w, dim.h, dim.c);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "setdimension failed, n:%d, w:%d, h:%d, c:%d, layer:%s, ret:%d",
              dim.n, dim.w, dim.h, dim.c, name_.c_str(), code);
      return code;
    }
    ZEMCalcResourceRequirement output;
    code = outputs[i]->CalcRequirement(CalcRequirementDataType(), output);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "calc requirement failed, layer:%s, ret:%d", name_.c_str(), code);
      return code;
    }
    requirement.cpu_mem_size += output.cpu_mem_size;
    requirement.calculated = true;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::AddRequirement(const std::shared_ptr<ZEMRTResource>& rt,
                                       const Tensors& inputs, Tensors& outputs, bool inplace,
                                       ZEMCalcResourceRequirement& total) {
  // LeavesOut is asked until it first returns a message; after that warned_ stops both the call
  // and the log, so repeated sizing warns once per layer.
  if (const std::string lost = warned_ ? "" : LeavesOut(inputs); !lost.empty()) {
    ZEM_LOG(kLogWarning, kTag, "layer:%s %s", name_.c_str(), lost.c_str());
    warned_ = true;
  }
  ZEMCalcResourceRequirement own;
  const ZEMErrorCode_ code = GetCalcResourceRequirement(rt, inputs, outputs, inplace, own);
  // Added even when code is an error, so the total then holds whatever was counted up to the
  // failure. The caller must check the code before using it.
  total.cpu_mem_size += own.cpu_mem_size;
  total.gpu_mem_size += own.gpu_mem_size;
  total.calculated = true;
  return code;
}

ZEMErrorCode_ ZEMLayer::RequireTensor(ZEMTensor& tensor, const ZEMBlobDimension_& dim,
                                      ZEMDataType_ type, ZEMCalcResourceRequirement& requirement) {
  tensor.SetDimension(dim.n, dim.w, dim.h, dim.c);
  ZEMCalcResourceRequirement own;
  const ZEMErrorCode_ code = tensor.CalcRequirement(type, own);
  requirement.cpu_mem_size += own.cpu_mem_size;
  return code;
}

bool ZEMLayer::support_inplace() { return false; }

bool ZEMLayer::forbid_being_inplaced() { return false; }

ZEMDataType_ ZEMLayer::perfer_input_data_type() { return ZEM_FP32; }

ZEMDataType_ ZEMLayer::CalcRequirementDataType() {
  // A followed type other than fp32 wins over the layer's own preference; fp32 doubles as "nothing
  // to follow".
  return followed_type_ != ZEM_FP32 ? followed_type_ : perfer_input_data_type();
}

ZEMErrorCode_ ZEMLayer::GetOutputblobDimension(int, ZEMBlobDimension_& dim, const Tensors& inputs) {
  if (inputs.empty()) {
    ZEM_LOG(kLogError, kTag, "the first input_count input_blobs have no blob of the input layer:%s",
            name_.c_str());
    return ZEM_FAILED;
  }
  dim = inputs[0]->dim();
  return ZEM_OK;
}

bool ZEMLayer::is_support_dynamic_quantize() { return false; }

bool ZEMLayer::is_support_wts_int8_act_fp32_quantize() { return false; }

bool ZEMLayer::is_support_u8_static_quantize() { return false; }

bool ZEMLayer::is_support_int8_qat_static_quantize() { return false; }

std::string ZEMLayer::Describe() const { return {}; }

bool ZEMLayer::IsConsumer(const std::string& blob) const { return Holds(input_blobs_, blob); }

bool ZEMLayer::IsConsumer(int tensor_index) const { return Holds(input_blob_idx_, tensor_index); }

bool ZEMLayer::IsProducor(const std::string& blob) const { return Holds(output_blobs_, blob); }

bool ZEMLayer::IsProducor(int tensor_index) const { return Holds(output_blob_idx_, tensor_index); }

bool ZEMLayer::is_precision_valid(const std::string& precision) const {
  return precision == "fp32" || precision == "fp16" || precision == "int8" || precision == "uint8";
}

float ZEMLayer::OutputScaleOf(const std::string& blob) const {
  return EntryOf(output_blobs_, blob, output_scale_);
}

uint8_t ZEMLayer::OutputZeroPointOf(const std::string& blob) const {
  return EntryOf(output_blobs_, blob, output_uint8_zero_point_);
}

ZEMErrorCode_ ZEMLayer::CheckWeightsLeft(std::istream& stream, int64_t count, size_t element_size,
                                         const LogPlace& place) {
  // Seeking on the buffer leaves the stream's state flags alone, and the read position is put back
  // before either return.
  std::streambuf& buffer = *stream.rdbuf();
  const int64_t here = buffer.pubseekoff(0, std::ios::cur, std::ios::in);
  const int64_t end = buffer.pubseekoff(0, std::ios::end, std::ios::in);
  buffer.pubseekpos(here, std::ios::in);
  // The clamp turns a failed seek to the end into 0 bytes left, so then only a count of 0 passes.
  const uint64_t left = std::max<int64_t>(end - here, 0);
  // Dividing the bytes left avoids the overflow that count times element_size could have;
  // element_size must not be 0. With 10 bytes left and 4-byte elements, 10 / 4 is 2, so count 2
  // passes and 3 fails.
  if (count >= 0 && static_cast<uint64_t>(count) <= left / element_size) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "read bin file, failed, only %llu bytes could be readed",
             static_cast<unsigned long long>(left));
  return ZEM_MODEL_FILE_FAILED;
}

}  // namespace zem
