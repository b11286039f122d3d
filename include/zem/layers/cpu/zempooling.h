#pragma once

#include "zem/core/zembuff_proxy.h"
#include "zem/net/zemlayer.h"

namespace zem {

struct Window;
struct WindowGrid;

// The largest element or the average of every window, or of every whole plane. An average divides
// by the full window, border included.
class ZEM_API ZEMPooling : public ZEMLayer {
 public:
  ZEMPooling() { follows_blocks_ = true; }

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  bool averages() const { return pooling_type_ == kAverage; }

  // Forward calls one of these; other forms of the layer replace them.
  virtual ZEMErrorCode_ PoolingGlobal(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs);
  virtual ZEMErrorCode_ PoolingCommon(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs);

 protected:
  enum PoolingType { kMax = 0, kAverage = 1 };
  enum class Borders { kCopied, kLeftOut };

  // One direction of the windowed form.
  struct Axis {
    int bordered;  // the input's size with its border
    int extended;  // and with the repeated rows or columns that the last window needs
    int count;     // of windows
  };

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  // Whose name the log lines bear.
  virtual LogPlace log_place() const;

  // All that either form does before it computes: checks the input, sizes the output, adds the
  // borders, unless the form sees to them itself, and, unless shape_only, gives the buffers.
  ZEMErrorCode_ PreparePooling(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                               Tensors& outputs, std::shared_ptr<ZEMBuff>& in_buff,
                               std::shared_ptr<ZEMBuff>& out_buff, LogPlace place,
                               Borders borders = Borders::kCopied);
  ZEMErrorCode_ CheckInput(const ZEMBlobDimension_& dim) const;
  // Either form in a channel-blocked type, which UseBlocks allows. It needs no borders.
  ZEMErrorCode_ PoolInBlocks(ZEMDataType_ type, const std::shared_ptr<ZEMRTResource>& rt,
                             bool shape_only, Tensors& inputs, Tensors& outputs, LogPlace place);
  Axis Rows(const ZEMBlobDimension_& input) const;
  Axis Columns(const ZEMBlobDimension_& input) const;

  int pooling_type_ = kMax;
  int kernel_w_ = 0;
  int kernel_h_ = 0;
  int stride_w_ = 1;
  int stride_h_ = 1;
  int pad_h_begin_ = 0;
  int pad_w_begin_ = 0;
  int pad_h_end_ = 0;
  int pad_w_end_ = 0;
  bool global_pooling_ = false;
  std::shared_ptr<ZEMTensor> pad_tensor_;       // the input with its border
  std::shared_ptr<ZEMTensor> ceil_pad_tensor_;  // and with its last rows and columns repeated

 private:
  Axis MeasureAxis(int size, int pad_begin, int pad_end, int kernel, int stride) const;
  bool has_border() const;
  ZEMErrorCode_ AddBorders(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                           std::shared_ptr<ZEMTensor>& source);
  void Pool(const Window& window, const WindowGrid& grid, const float* src, float* dst) const;
};

}  // namespace zem
