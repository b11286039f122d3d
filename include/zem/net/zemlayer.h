#pragma once

#include <cstdint>
#include <istream>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include <json/forwards.h>

#include "zem/core/large_vector.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemtensor.h"
#include "zem_core.h"

namespace zem {

class ParamReader;
class ZEMNet;
class ZEMRTResource;

// The work of one layer. A net reports (2 x mac_cnt + add_cnt + mul_cnt) / 10^9 as its GFLOPs.
struct LayerStats {
  uint64_t mac_cnt = 0;
  uint64_t cmp_cnt = 0;
  uint64_t add_cnt = 0;
  uint64_t aux_cnt = 0;
  uint64_t mul_cnt = 0;
  uint64_t func_cnt = 0;

  LayerStats& operator+=(const LayerStats& other);
};

// The base of every layer of every back-end. A layer belongs to one net, which one engine uses at
// a time; it has no lock. shape_only means: give the outputs their dimensions and buffers, compute
// nothing.
class ZEM_API ZEMLayer : public std::enable_shared_from_this<ZEMLayer> {
 public:
  using Tensors = std::vector<std::shared_ptr<ZEMTensor>>;

  ZEMLayer() = default;
  ZEMLayer(const ZEMLayer& other) = default;
  ZEMLayer& operator=(const ZEMLayer& other) = default;

  // The class interface counts on this order; subclasses append their own operations.

  virtual ~ZEMLayer() = default;
  virtual ZEMErrorCode_ LoadHyperParamJson(Json::Value& hyper);
  // The blob lists, unless `inlined` says that an owner has set them; then ReadParams.
  virtual ZEMErrorCode_ LoadParamJson(Json::Value& param, bool inlined);
  virtual ZEMErrorCode_ LoadParam(std::list<std::string>& tokens, bool inlined);
  virtual ZEMErrorCode_ LoadBin(std::istream& weights);
  virtual ZEMErrorCode_ LoadTable(Json::Value& table, bool use_int8bin,
                                  std::string quantize_methods);
  virtual ZEMErrorCode_ LoadTable(Json::Value& table, bool use_int8bin, bool dynamic_quantization,
                                  bool reduce_range, std::string quantize_methods);
  virtual ZEMErrorCode_ LoadTable4StaticQuantization(Json::Value& table,
                                                     std::string quantize_methods);
  virtual ZEMErrorCode_ LoadTableForStaticInt8Quant(Json::Value& table,
                                                    std::string quantize_methods);
  virtual ZEMErrorCode_ ParseLayerScale();
  virtual ZEMErrorCode_ OnTensorMemCacheResize();
  virtual ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                                Tensors& outputs);
  virtual ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                       Tensors& tensors);
  // Before any layer of a request runs, last layer first. `tensors` are all of the net's.
  virtual ZEMErrorCode_ AdjustTensorMemory(std::shared_ptr<ZEMRTResource> rt, Tensors& tensors);
  virtual ZEMErrorCode_ GenerateBlobData(ZEMDataType_ in_type, ZEMDataType_ out_type,
                                         std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs);
  virtual ZEMErrorCode_ GenerateBlobData(ZEMDataType_ type, std::shared_ptr<ZEMRTResource> rt,
                                         bool shape_only, Tensors& inputs, Tensors& outputs);
  virtual ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                        Tensors& outputs, LayerStats& stats);
  virtual ZEMErrorCode_ ClearCalcCache();  // a new stream begins
  virtual ZEMErrorCode_ Clear();
  virtual ZEMErrorCode_ SyncParamToDev();
  virtual ZEMErrorCode_ Config(const char* text);
  virtual ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                                   const Tensors& inputs, Tensors& outputs,
                                                   bool inplace,
                                                   ZEMCalcResourceRequirement& requirement);
  virtual bool support_inplace();
  virtual bool forbid_being_inplaced();  // nobody may overwrite this layer's output
  virtual ZEMDataType_ perfer_input_data_type();
  virtual ZEMDataType_ CalcRequirementDataType();  // in which it makes its outputs
  virtual ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                               const Tensors& inputs);
  virtual bool is_support_dynamic_quantize();
  virtual bool is_support_wts_int8_act_fp32_quantize();
  virtual bool is_support_u8_static_quantize();
  virtual bool is_support_int8_qat_static_quantize();
  // For perf dumps: layers of one description take the same time on the same data. Mostly empty.
  virtual std::string Describe() const;
  // Whether it gives the sum of two inputs, neither of which is changed before. A layer that makes
  // one of them may then add the other.
  virtual bool AddsAsTheyAre() const { return false; }
  // What it would leave out of such inputs, or of its weights, without refusing them: the end of a
  // sentence that begins with its name. The net warns of it once.
  virtual std::string LeavesOut(const Tensors& /*inputs*/) const { return {}; }

  // Adds what the layer needs to `total`. Callers come this way: GetCalcResourceRequirement is
  // always given an empty record, so it may set it or add to it.
  ZEMErrorCode_ AddRequirement(const std::shared_ptr<ZEMRTResource>& rt, const Tensors& inputs,
                               Tensors& outputs, bool inplace, ZEMCalcResourceRequirement& total);

  // The type in which the layer takes an input that comes as `offered`: mostly the preferred one.
  ZEMDataType_ InputTypeFor(ZEMDataType_ offered);
  // The net says in which type all inputs come, unless the host asks for the output.
  void FollowInput(ZEMDataType_ type);
  bool reads_planes() const { return reads_planes_; }

  bool IsConsumer(const std::string& blob) const;
  bool IsConsumer(int tensor_index) const;
  bool IsProducor(const std::string& blob) const;
  bool IsProducor(int tensor_index) const;
  bool is_precision_valid(const std::string& precision) const;
  // Of one of this layer's output blobs; 0 when no quantisation table gave one.
  float OutputScaleOf(const std::string& blob) const;
  uint8_t OutputZeroPointOf(const std::string& blob) const;

  const std::string& name() const { return name_; }
  void set_name(const std::string& name) { name_ = name; }
  const std::string& layer_type() const { return layer_type_; }
  void set_layer_type(const std::string& type) { layer_type_ = type; }
  const std::vector<std::string>& input_blobs() const { return input_blobs_; }
  void set_input_blobs(std::vector<std::string> blobs) { input_blobs_ = std::move(blobs); }
  const std::vector<std::string>& output_blobs() const { return output_blobs_; }
  void set_output_blobs(std::vector<std::string> blobs) { output_blobs_ = std::move(blobs); }
  std::vector<int32_t>& input_blob_idx() { return input_blob_idx_; }
  std::vector<int32_t>& output_blob_idx() { return output_blob_idx_; }
  std::shared_ptr<ZEMNet> net() const { return net_.lock(); }
  void set_net(std::shared_ptr<ZEMNet> net) { net_ = net; }
  const std::vector<float>& input_scale() const { return input_scale_; }
  void set_input_scale(std::vector<float> scale) { input_scale_ = std::move(scale); }
  void add_input_scale(float scale) { input_scale_.push_back(scale); }
  const std::vector<float>& output_scale() const { return output_scale_; }
  void set_output_scale(std::vector<float> scale) { output_scale_ = std::move(scale); }
  void add_output_scale(float scale) { output_scale_.push_back(scale); }
  const std::vector<uint8_t>& input_uint8_zero_point() const { return input_uint8_zero_point_; }
  void set_input_uint8_zero_point(std::vector<uint8_t> p) {
    input_uint8_zero_point_ = std::move(p);
  }
  const std::vector<uint8_t>& output_uint8_zero_point() const { return output_uint8_zero_point_; }
  void set_output_uint8_zero_point(std::vector<uint8_t> p) {
    output_uint8_zero_point_ = std::move(p);
  }
  const std::vector<int8_t>& input_int8_zero_point() const { return input_int8_zero_point_; }
  const std::vector<int8_t>& output_int8_zero_point() const { return output_int8_zero_point_; }
  void set_quantize_methods(std::string methods) { quantize_methods_ = std::move(methods); }
  bool dynamic_quantization() const { return dynamic_quantization_; }
  void set_dynamic_quantization(bool dynamic) { dynamic_quantization_ = dynamic; }
  bool reduce_range() const { return reduce_range_; }
  void set_reduce_range(bool reduce) { reduce_range_ = reduce; }
  const bool& is_int8_layer() const { return is_int8_layer_; }
  const bool& is_uint8_layer() const { return is_uint8_layer_; }
  const bool& is_qat_int8_layer() const { return is_qat_int8_layer_; }
  bool is_inlined_layer() const { return is_inlined_layer_; }
  void set_is_inlined_layer(bool inlined) { is_inlined_layer_ = inlined; }
  std::string platform() const { return platform_; }
  void set_platform(std::string platform) { platform_ = std::move(platform); }
  int default_thread_cnt() const { return default_thread_cnt_; }
  void set_default_thread_cnt(int count) { default_thread_cnt_ = count; }
  // Set by the registry's creators: a net whose layer has fewer blobs doesn't load.
  int least_inputs() const { return least_inputs_; }
  int least_outputs() const { return least_outputs_; }
  void set_least_blobs(int inputs, int outputs) {
    least_inputs_ = inputs;
    least_outputs_ = outputs;
  }

 protected:
  // The layer's own parameters, from either form of a net description.
  virtual ZEMErrorCode_ ReadParams(ParamReader& reader);

  // Whether a layer that prefers planes computes this input in its blocks, and leaves blocks.
  bool StaysInBlocks(const ZEMTensor& input) const;

  // Who makes an input.
  ZEMErrorCode_ FindProducer(size_t input, std::shared_ptr<ZEMLayer>& producer) const;
  // The scale that the producer of an input has for it now. Dynamic nets ask in every request.
  ZEMErrorCode_ GetProducerScale(size_t input, float& scale) const;

  // For layers that make output 0 of input 0: prepares both and, unless shape_only, gives the
  // buffers to read and to write.
  ZEMErrorCode_ GenerateOutputBlobDataForSameShape(std::shared_ptr<ZEMRTResource>& rt,
                                                   bool shape_only, ZEMDataType_ type,
                                                   Tensors& inputs, Tensors& outputs,
                                                   std::shared_ptr<ZEMBuff>& in_buff,
                                                   std::shared_ptr<ZEMBuff>& out_buff);
  ZEMErrorCode_ GenerateOutputBlobDataForSameShapeInplaceMode(std::shared_ptr<ZEMRTResource>& rt,
                                                              bool shape_only, ZEMDataType_ type,
                                                              Tensors& tensors,
                                                              std::shared_ptr<ZEMBuff>& buff);
  // Sizes a tensor of the layer's own and adds its memory to the layer's requirement.
  static ZEMErrorCode_ RequireTensor(ZEMTensor& tensor, const ZEMBlobDimension_& dim,
                                     ZEMDataType_ type, ZEMCalcResourceRequirement& requirement);

  // Reads `count` elements into a new array that has `spare` more, which are 0. The array is only
  // made when the stream still holds that much: 9 and a log line otherwise.
  template <typename T, typename Allocator>
  static ZEMErrorCode_ ReadWeights(std::istream& stream, int64_t count, int spare,
                                   std::vector<T, Allocator>& array, LogPlace place) {
    const ZEMErrorCode_ code = CheckWeightsLeft(stream, count, sizeof(T), place);
    if (code != ZEM_OK) return code;
    std::vector<T, Allocator> made(count + spare);
    if (!stream.read(reinterpret_cast<char*>(made.data()), count * sizeof(T))) {
      return ZEM_MODEL_FILE_FAILED;
    }
    array = std::move(made);
    return ZEM_OK;
  }
  template <typename T>
  static ZEMErrorCode_ ReadWeights(std::istream& stream, int64_t count, int spare,
                                   std::shared_ptr<T>& array, LogPlace place) {
    const auto made = std::make_shared<LargeVector<T>>();
    // One more, so that an array of none isn't null.
    const ZEMErrorCode_ code = ReadWeights(stream, count, spare + 1, *made, place);
    if (code == ZEM_OK) array = std::shared_ptr<T>(made, made->data());
    return code;
  }

  std::string name_;
  std::string layer_type_;
  std::vector<std::string> input_blobs_;
  std::vector<std::string> output_blobs_;
  std::vector<int32_t> input_blob_idx_;  // in the net's tensor map
  std::vector<int32_t> output_blob_idx_;
  std::weak_ptr<ZEMNet> net_;
  std::vector<float> input_scale_;
  std::vector<float> output_scale_;
  std::vector<float> weight_scale_;
  std::vector<uint8_t> input_uint8_zero_point_;
  std::vector<uint8_t> output_uint8_zero_point_;
  std::vector<uint8_t> weight_uint8_zero_point_;
  std::vector<int8_t> input_int8_zero_point_;
  std::vector<int8_t> output_int8_zero_point_;
  std::vector<int8_t> weight_int8_zero_point_;
  bool use_int8bin_ = false;           // the weights file holds int8 weights already
  bool dynamic_quantization_ = false;  // activations are quantised at run time
  bool reduce_range_ = true;
  std::string quantize_methods_;
  bool is_int8_layer_ = false;    // made for 8-bit codes, also for uint8 ones
  bool is_inlined_layer_ = true;  // owned by another layer
  bool is_uint8_layer_ = false;
  bool is_qat_int8_layer_ = false;
  std::string platform_;
  int32_t default_thread_cnt_ = 1;
  int least_inputs_ = 0;
  int least_outputs_ = 0;
  bool reads_planes_ = false;              // prefers blocks, but takes planes as they are
  bool follows_blocks_ = false;            // prefers planes, but can compute in channel blocks
  ZEMDataType_ followed_type_ = ZEM_FP32;  // the blocks in which it does so, if any
  bool follows_planes_ = false;            // prefers blocks, but computes planes with the same bits
  bool stays_in_planes_ = false;           // since all its inputs come so

 private:
  bool warned_ = false;  // of what it leaves out

  ZEMErrorCode_ ReadBlobs(Json::Value& layer);
  ZEMErrorCode_ ReadBlobs(std::list<std::string>& tokens);
  // The lists that uint8 and int8 static tables share; zero points are moved by `zero_offset`.
  template <typename Zero>
  ZEMErrorCode_ LoadStaticTable(const Json::Value& table, int zero_offset,
                                std::vector<Zero>& input_zeros, std::vector<Zero>& output_zeros);
  // 9 when the stream holds fewer than count elements, or when count is negative.
  static ZEMErrorCode_ CheckWeightsLeft(std::istream& stream, int64_t count, size_t element_size,
                                        const LogPlace& place);
};

}  // namespace zem
