#pragma once

#include "zem/net/zemlayer.h"

namespace zem {

// A colour lookup table and how strongly it is applied. This class only holds them: the lookup is
// the work of the forms for graphics cards.
class ZEM_API ZEMLut : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  // {"beauty_level": 30, "whitening_level": 5}, either or both.
  ZEMErrorCode_ Config(const char* text) override;

  virtual void set_beauty_level(unsigned int level) { beauty_level_ = level; }
  virtual void set_whitening_level(unsigned int level) { whitening_level_ = level; }

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;

  uint32_t beauty_level_ = 0;
  uint32_t whitening_level_ = 0;
  int table_size_ = 0;
  std::shared_ptr<uint32_t> table_;  // table_size x table_size pixels of 4 bytes
};

}  // namespace zem
