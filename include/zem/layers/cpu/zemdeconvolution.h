#pragma once

#include <array>

#include "zem/layers/cpu/zemconvolution.h"

namespace zem {

// Transposed convolution: a convolution, with every kernel turned by 180 degrees, over the canvas,
// on which the input's elements lie a stride apart with zeros between and around them. What the
// border cuts off is then cut off.
//
// A stream may come in chunks along the width or the height. The end of each chunk's canvas then
// begins the next one's; the pictures of one batch follow each other in the same stream.
class ZEM_API ZEMDeconvolution : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ CalcLayerGflops(std::shared_ptr<ZEMRTResource> rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  // Makes the inner convolution with the kernels turned. SyncParamToDev must follow.
  ZEMErrorCode_ GenerateHelperConv(std::shared_ptr<float> weight, std::shared_ptr<float> bias);
  // Makes the input's data and the canvas, unfilled, in one type.
  ZEMErrorCode_ GenPreConvolutionInputData(ZEMDataType_ type, std::shared_ptr<ZEMRTResource> rt,
                                           Tensors& inputs, std::shared_ptr<ZEMTensor>& canvas);

  int num_output() const { return num_output_; }
  void set_num_output(int count) { num_output_ = count; }
  int kernel_size() const { return kernel_size_; }
  void set_kernel_size(int size) { kernel_size_ = size; }
  int kernel_w() const { return kernel_w_; }
  void set_kernel_w(int size) { kernel_w_ = size; }
  int kernel_h() const { return kernel_h_; }
  void set_kernel_h(int size) { kernel_h_ = size; }
  int stride() const { return stride_; }
  void set_stride(int stride) { stride_ = stride; }
  int stride_w() const { return stride_w_; }
  void set_stride_w(int stride) { stride_w_ = stride; }
  int stride_h() const { return stride_h_; }
  void set_stride_h(int stride) { stride_h_ = stride; }
  int pad() const { return pad_; }
  void set_pad(int pad) { pad_ = pad; }
  int pad_x() const { return pad_x_; }
  void set_pad_x(int pad) { pad_x_ = pad; }
  int pad_y() const { return pad_y_; }
  void set_pad_y(int pad) { pad_y_ = pad; }
  int group() const { return group_; }
  void set_group(int group) { group_ = group; }
  bool has_bias() const { return has_bias_; }
  void set_has_bias(bool has_bias) { has_bias_ = has_bias; }
  float* weight() const { return weight_.get(); }
  void set_weight(std::shared_ptr<float> weight) { weight_ = std::move(weight); }
  float* bias() const { return bias_.get(); }
  void set_bias(std::shared_ptr<float> bias) { bias_ = std::move(bias); }
  int weight_data_size() const { return weight_data_size_; }
  void set_weight_data_size(int count) { weight_data_size_ = count; }
  std::shared_ptr<ZEMConvolution> conv() const { return conv_; }

 protected:
  // The steps of Forward, in the order in which other forms of the layer replace them.
  virtual ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv);
  virtual ZEMErrorCode_ PreConvImpl(std::shared_ptr<ZEMRTResource> rt,
                                    std::shared_ptr<ZEMTensor> source,
                                    std::shared_ptr<ZEMTensor> canvas);
  virtual ZEMErrorCode_ DoConvImpl(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                   Tensors& inputs, Tensors& outputs);
  virtual ZEMDataType_ calc_data_type();
  virtual ZEMErrorCode_ CutConvolutionOutput(std::shared_ptr<ZEMRTResource> rt,
                                             std::shared_ptr<ZEMTensor> uncut,
                                             std::shared_ptr<ZEMTensor> output);

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  // Whether the layer is loaded and the input fits its parameters.
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const;
  int deconv_pad() const { return kernel_size_ - 1; }
  int deconv_pad_w() const { return kernel_w_ - 1; }
  int deconv_pad_h() const { return kernel_h_ - 1; }

  int num_output_ = 0;
  int kernel_size_ = 0;  // this one, stride_ and pad_ only when both sides are described as one
  int kernel_w_ = 0;
  int kernel_h_ = 0;
  int stride_ = 1;
  int stride_w_ = 1;
  int stride_h_ = 1;
  int pad_ = 0;
  int pad_x_ = 0;
  int pad_y_ = 0;
  int group_ = 1;
  bool has_bias_ = false;
  bool cache_on_w_ = false;
  bool cache_on_h_ = false;
  int weight_data_size_ = 0;
  std::shared_ptr<float> weight_;  // in a convolution's order
  std::shared_ptr<float> bias_;
  std::shared_ptr<ZEMConvolution> conv_;

 private:
  ZEMBlobDimension_ CanvasSize(const ZEMBlobDimension_& input) const;
  ZEMBlobDimension_ OutputSize(const ZEMBlobDimension_& input) const;
  bool has_cut() const { return pad_x_ > 0 || pad_y_ > 0; }
  // Then it can't run, but its size and its work can be asked for.
  bool only_lacks_weights() const { return !conv_ && kernel_w_ > 0; }
  void ContinueStream(const ZEMBlobDimension_& input, const ZEMBuffFp32Proxy& canvas);

  Tensors canvas_;  // one tensor each
  Tensors uncut_;
  std::vector<float> stream_;  // what the last chunk leaves for the next
  std::array<int64_t, 3> stream_shape_ = {};
};

}  // namespace zem
