#pragma once

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

struct Window;
struct WindowGrid;

// Convolution in two dimensions, with groups, dilation and a border of zeros. The base of all its
// other forms: they share the parameters, the weights' order, PrepareConv and the sizes, and
// replace Forward.
//
// weight() holds output_channel x (input channels / group) x kernel_h x kernel_w floats in this
// order, and 4 more, which are 0, for kernels that read them in fours.
class ZEM_API ZEMConvolution : public ZEMLayer {
 public:
  static constexpr int kSpareWeights = 4;

  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;
  std::string Describe() const override;
  std::string LeavesOut(const Tensors& inputs) const override;

  // Whether the input fits the parameters, whose weights may be of any type.
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const;

  int output_channel() const { return output_channel_; }
  void set_output_channel(int count) { output_channel_ = count; }
  int kernel_w() const { return kernel_w_; }
  void set_kernel_w(int size) { kernel_w_ = size; }
  int kernel_h() const { return kernel_h_; }
  void set_kernel_h(int size) { kernel_h_ = size; }
  int stride_w() const { return stride_w_; }
  void set_stride_w(int stride) { stride_w_ = stride; }
  int stride_h() const { return stride_h_; }
  void set_stride_h(int stride) { stride_h_ = stride; }
  int pad_x() const { return pad_x_; }
  void set_pad_x(int pad) { pad_x_ = pad; }
  int pad_y() const { return pad_y_; }
  void set_pad_y(int pad) { pad_y_ = pad; }
  int dilate() const { return dilate_; }
  void set_dilate(int dilation) { dilate_ = dilation; }
  int dilate_x() const { return dilate_x_; }
  void set_dilate_x(int dilation) { dilate_x_ = dilation; }
  int dilate_y() const { return dilate_y_; }
  void set_dilate_y(int dilation) { dilate_y_ = dilation; }
  int group() const { return group_; }
  void set_group(int group) { group_ = group; }
  bool has_bias() const { return has_bias_; }
  void set_has_bias(bool has_bias) { has_bias_ = has_bias; }
  float* weight() const {
    KeepWeight();
    return weight_.get();
  }
  void set_weight(std::shared_ptr<float> weight) {
    weight_ = std::move(weight);
    weight_reordered_ = false;
  }
  int weight_data_size() const { return weight_data_size_; }
  void set_weight_data_size(int count) { weight_data_size_ = count; }
  float* bias() const { return bias_.get(); }
  void set_bias(std::shared_ptr<float> bias) { bias_ = std::move(bias); }
  int bias_data_size() const { return bias_data_size_; }
  // An array for hosts that derive their own form; the library leaves it alone.
  float* reshape_ipt() const { return reshape_ipt_.get(); }
  void set_reshape_ipt(std::shared_ptr<float> array) { reshape_ipt_ = std::move(array); }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;

  enum class Border { kAdded, kLeftToCaller };

  // 18 and a log line when the float weights were never loaded.
  ZEMErrorCode_ CheckWeights(LogPlace place) const;
  // All that a form does before it computes, in its own data type: checks the input, sizes the
  // output, adds the border (to ZEM_FP32 or ZEM_INT8) and, unless shape_only, gives the buffers.
  ZEMErrorCode_ PrepareConv(std::shared_ptr<ZEMRTResource> rt, bool shape_only, ZEMDataType_ type,
                            Tensors& inputs, Tensors& outputs, std::shared_ptr<ZEMBuff>& in_buff,
                            std::shared_ptr<ZEMBuff>& out_buff, LogPlace place,
                            Border border = Border::kAdded);
  // Adds the tensor that holds the input with its border, if there is one.
  ZEMErrorCode_ RequireBorder(const Tensors& inputs, ZEMDataType_ type,
                              ZEMCalcResourceRequirement& requirement) const;
  // What the plain Forward computes when all is prepared.
  virtual void Compute(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const;
  // Slides one window over the planes of every group. `weights` holds one for each of the window's
  // elements, output channel by output channel.
  void SumProductsByGroup(const Window& window, const WindowGrid& grid, const float* weights,
                          const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const;
  // Makes weight_ again if it is null because weight_reordered_, and sees to it that it stays.
  virtual void KeepWeight() const {}

  int output_channel_ = 0;
  int kernel_w_ = 0;
  int kernel_h_ = 0;
  int stride_w_ = 1;
  int stride_h_ = 1;
  int pad_x_ = 0;  // below 1: no border
  int pad_y_ = 0;
  int dilate_ = 1;  // of both directions; 0 when the description gives them one by one
  int dilate_x_ = 1;
  int dilate_y_ = 1;
  int group_ = 1;
  bool has_bias_ = false;
  mutable std::shared_ptr<float> weight_;
  bool weight_reordered_ = false;  // another form of the layer has it in an order of its own
  std::shared_ptr<float> reshape_ipt_;
  std::shared_ptr<float> bias_;
  int weight_data_size_ = 0;
  int bias_data_size_ = 0;
  std::shared_ptr<ZEMTensor> pad_tensor_;  // the input with its border

 private:
  void ReadDilation(ParamReader& reader);
  bool has_border() const { return pad_x_ > 0 || pad_y_ > 0; }
  uint64_t WeightsPerOutput(int input_channels) const;
  // As a floating-point number: sizes from a file may be anything.
  double WeightsFor(int input_channels) const;
  ZEMBlobDimension_ BorderedSize(const ZEMBlobDimension_& input) const;
  ZEMBlobDimension_ OutputSize(const ZEMBlobDimension_& input) const;
};

}  // namespace zem
