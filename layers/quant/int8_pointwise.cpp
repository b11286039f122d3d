/*
 * Runs int8 layers whose output code depends only on the input code and its channel, by looking
 * codes up in tables. SyncParamToDev builds the tables from the scales and the layer's own Row;
 * Forward and ForwardInplace check the input, prepare the output and leave the codes to Map. The
 * tables must therefore be built before a layer runs, and again after its scales or parameters
 * change. CodeTablesOf gives other code the same tables.
 */
#include "zem/layers/quant/int8_pointwise.h"

#include <typeinfo>

#include "layers/quant/codes.h"
#include "zem/layers/quant/zemprelu_int8.h"
#include "zem/layers/quant/zemrelu_int8.h"
#include "zem/layers/quant/zemscale_int8.h"

namespace zem {
namespace {

// A class that derives from one of them may compute anything.
template <class... Form>
const std::vector<CodeTable>* TablesOfOneOf(const ZEMLayer& layer, const ZEMBlobDimension_& input) {
  // The fold stops at the first form that yields tables. If the matching form has none for this
  // input, the rest can't match the same exact type, and null is returned.
  const std::vector<CodeTable>* tables = nullptr;
  ((typeid(layer) == typeid(Form) &&
    (tables = static_cast<const Form&>(layer).TablesFor(input)) != nullptr) ||
   ...);
  return tables;
}

}  // namespace

template <class Plain>
ZEMErrorCode_ Int8Pointwise<Plain>::SyncParamToDev() {
  // Cleared first, so that an early return leaves no tables of older parameters; Check then
  // refuses to run.
  tables_.clear();
  // What is missing is reported when the layer is to run.
  if (!HasScales(this->input_scale_, 1) || !HasScales(this->output_scale_, 1)) return ZEM_OK;
  // The parameters are tried on a single pixel with one channel for each table, so Row isn't
  // called with parameters that don't fit.
  if (this->CheckInput({1, TableCount(), 1, 1}) != ZEM_OK) return ZEM_OK;
  for (int channel = 0; channel < TableCount(); ++channel) {
    // Row gets the same array as source and destination, so it has to work in place.
    tables_.emplace_back(this->input_scale_[0], this->output_scale_[0], [&](float* values) {
      this->Row(values, values, CodeTable::kSize, channel);
    });
  }
  return ZEM_OK;
}

template <class Plain>
const std::vector<CodeTable>* Int8Pointwise<Plain>::TablesFor(
    const ZEMBlobDimension_& input) const {
  // The pointer leads into this layer, and the next SyncParamToDev changes what it points to.
  return !tables_.empty() && this->CheckInput(input) == ZEM_OK ? &tables_ : nullptr;
}

template <class Plain>
ZEMErrorCode_ Int8Pointwise<Plain>::Check(const ZEMTensor& input) const {
  ZEMErrorCode_ code = RequireInt8Scales(*this, 1, 1, this->log_place());
  if (code != ZEM_OK) return code;
  code = this->CheckInput(input.dim());
  // Scales and shape can fit while the tables are missing, as when the scales were set after the
  // last SyncParamToDev.
  if (code == ZEM_OK && tables_.empty()) code = ZEM_FAILED;
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, this->log_place(),
               "the input does not fit the parameters, layer_name:%s, input:[%d,%d,%d,%d]",
               this->name_.c_str(), input.n(), input.c(), input.h(), input.w());
  }
  return code;
}

template <class Plain>
void Int8Pointwise<Plain>::Map(ZEMRTResource& rt, ZEMBuff& in, ZEMBuff& out) const {
  // ForwardInplace passes one buffer as both, so a row may be mapped onto itself.
  const ZEMBuffInt8Proxy from = Int8View(in);
  const ZEMBuffInt8Proxy to = Int8View(out);
  ForCodeRows(rt, *this, from,
              [&](Band rows) { MapCodes(tables_, RowsOf(from, rows), RowsOf(to, rows)); });
}

template <class Plain>
ZEMErrorCode_ Int8Pointwise<Plain>::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                            Tensors& inputs, Tensors& outputs) {
  // Shapes alone need no tables, so a layer without scales can still be asked for them.
  ZEMErrorCode_ code = shape_only ? ZEM_OK : Check(*inputs[0]);
  if (code != ZEM_OK) return code;
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  code =
      this->GenerateOutputBlobDataForSameShape(rt, shape_only, ZEM_INT8, inputs, outputs, in, out);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, this->log_place(), "gen data failed, ret:%d", code);
  if (code == ZEM_OK && !shape_only) Map(*rt, *in, *out);
  return code;
}

template <class Plain>
ZEMErrorCode_ Int8Pointwise<Plain>::ForwardInplace(std::shared_ptr<ZEMRTResource> rt,
                                                   bool shape_only, Tensors& tensors) {
  ZEMErrorCode_ code = shape_only ? ZEM_OK : Check(*tensors[0]);
  if (code != ZEM_OK) return code;
  std::shared_ptr<ZEMBuff> buff;
  code =
      this->GenerateOutputBlobDataForSameShapeInplaceMode(rt, shape_only, ZEM_INT8, tensors, buff);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, this->log_place(), "gen data failed, layer name:%s ret:%d",
               this->name_.c_str(), code);
  }
  if (code == ZEM_OK && !shape_only) Map(*rt, *buff, *buff);
  return code;
}

// The members are defined in this source file, so a Plain without a line here wouldn't link.
template class Int8Pointwise<ZEMReLU>;
template class Int8Pointwise<ZEMPReLU>;
template class Int8Pointwise<ZEMScale>;

const std::vector<CodeTable>* CodeTablesOf(const ZEMLayer& layer, const ZEMBlobDimension_& input) {
  return TablesOfOneOf<ZEMReLUINT8, ZEMPReLUINT8, ZEMScaleINT8>(layer, input);
}

}  // namespace zem
