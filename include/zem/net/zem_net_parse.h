#pragma once

#include <istream>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "zem/net/zemlayer.h"
#include "zem/net/zemlayerreg.h"
#include "zem_core.h"

namespace zem {

struct ZEMModelDesc;

// Turns a net description into layers, in net order, and feeds them their weights, quantisation
// tables and hyper-parameters. One reader serves one net.
class ZEM_API ZEMNetParse {
 public:
  using Layers = std::vector<std::shared_ptr<ZEMLayer>>;
  using Names = std::vector<std::string>;

  ZEMNetParse(const LayerCreatorMap& creators, ZEMRunningMode_ mode);
  ZEMNetParse(const ZEMNetParse& other) = default;

  virtual ~ZEMNetParse() = default;
  virtual ZEMErrorCode_ Parse(std::istream& desc, const std::string& bin_file,
                              std::shared_ptr<ZEMModelDesc> model_desc, Layers& layers);
  // For int8 weights with fp32 activations.
  virtual ZEMErrorCode_ ParseWithTable(std::istream& desc, const std::string& table_file,
                                       bool use_int8bin, const std::string& weight_qat_method,
                                       Names input_names, Names output_names,
                                       std::shared_ptr<ZEMModelDesc> model_desc, Layers& layers);
  // For int8.
  virtual ZEMErrorCode_ ParseWithTable(std::istream& desc, const std::string& table_file,
                                       bool use_int8bin, bool dynamic_quantization,
                                       bool reduce_range, const std::string& weight_qat_method,
                                       Names input_names, Names output_names,
                                       std::shared_ptr<ZEMModelDesc> model_desc,
                                       bool add_quant_nodes, Layers& layers);
  // For quantisation-aware uint8.
  virtual ZEMErrorCode_ ParseWithTable4StaticQat(std::istream& desc, const std::string& table_file,
                                                 Names input_names, Names output_names,
                                                 std::shared_ptr<ZEMModelDesc> model_desc,
                                                 Layers& layers, ZEMDataType_ input_data_type,
                                                 ZEMDataType_ output_data_type);
  virtual ZEMErrorCode_ ParseParam(std::istream& desc, Layers& layers) = 0;
  virtual ZEMErrorCode_ ParseBin(const std::string& bin_file, Layers& layers);
  virtual ZEMErrorCode_ ParseHyperParam(const std::string& hyper_param_file, Layers& layers);
  virtual ZEMErrorCode_ ParseTable(const std::string& table_file, bool use_int8bin,
                                   const std::string& weight_qat_method, Layers& layers);
  virtual ZEMErrorCode_ ParseTable(const std::string& table_file, bool use_int8bin,
                                   bool dynamic_quantization, bool reduce_range,
                                   const std::string& weight_qat_method, Layers& layers);
  virtual ZEMErrorCode_ ParseU8StaticQatTable(const std::string& table_file, Layers layers);
  virtual ZEMErrorCode_ ParseModelDesc(std::shared_ptr<ZEMModelDesc> model_desc, Layers& layers);
  // Hands the layers that were described in memory their weights, once. Quantised layers need their
  // tables and scales first; Parse, which reads no table, and ParseBin call it themselves.
  ZEMErrorCode_ LoadWeightsInMemory();

 protected:
  virtual ZEMErrorCode_ RemoveSplit(Layers& layers);

  // Replaces a layer that cannot run quantised by the fp32 layer of its type.
  ZEMErrorCode_ FilterLayer(std::shared_ptr<ZEMLayer>& layer, std::string type);
  // Puts quantising and dequantising layers where quantised and fp32 layers meet.
  ZEMErrorCode_ AddQuantNode(Names output_names, bool dynamic_quantization, Layers& layers);
  ZEMErrorCode_ AddQuantNode4U8(const Names& input_names, const Names& output_names, Layers& layers,
                                ZEMDataType_ input_data_type, ZEMDataType_ output_data_type);
  ZEMRunningMode_ RunningMode() const { return running_mode_; }

  // A layer of the type's class, null when there is none.
  std::shared_ptr<ZEMLayer> NewLayer(const std::string& type, const std::string& name);

  LayerCreatorMap creators_;
  bool dynamic_quantization_ = false;
  bool reduce_range_ = true;
  std::string weight_qat_method_;

 private:
  // What every entry begins with: the description, the layers described in memory, no Splits.
  ZEMErrorCode_ ReadLayers(std::istream& desc, const std::shared_ptr<ZEMModelDesc>& model_desc,
                           Layers& layers);

  ZEMRunningMode_ running_mode_;
  Layers weights_in_memory_;  // these need no record in the weights file
  std::vector<std::pair<std::shared_ptr<ZEMLayer>, std::string>> waiting_weights_;
};

class ZEM_API ZEMTextNetParse : public ZEMNetParse {
 public:
  using ZEMNetParse::ZEMNetParse;
  ZEMErrorCode_ ParseParam(std::istream& desc, Layers& layers) override;
};

class ZEM_API ZEMJsonNetParse : public ZEMNetParse {
 public:
  using ZEMNetParse::ZEMNetParse;
  ZEMErrorCode_ ParseParam(std::istream& desc, Layers& layers) override;
};

ZEM_API std::list<std::shared_ptr<ZEMLayer>> CollectConsumerLayers(
    const std::vector<std::shared_ptr<ZEMLayer>>& layers, const std::string& blob);

}  // namespace zem
