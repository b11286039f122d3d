/*
 * Applies one elementary function, chosen by the operation number in the parameters, to each value
 * of a row. CheckInput has to accept the number before Row runs, as Row indexes the function table
 * with it unchecked.
 */
#include "zem/layers/cpu/zemesf.h"

#include <cmath>
#include <iterator>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMESF";

// By operation.
constexpr float (*kFunctions[])(float) = {std::cos, std::sin, std::atan, std::log};

}  // namespace

ZEMErrorCode_ ZEMESF::ReadParams(ParamReader& reader) {
  int type = oper_type_;
  reader.Int("op_type", type);
  // Stored without a range test, so an unknown number surfaces in CheckInput and not here.
  oper_type_ = static_cast<ZEMESFOperType>(type);
  return reader.code();
}

LogPlace ZEMESF::log_place() const { return kTag; }

ZEMErrorCode_ ZEMESF::CheckInput(const ZEMBlobDimension_&) const {
  // With four functions, 0 to 3 pass; 1 is the sine.
  if (oper_type_ >= 0 && oper_type_ < static_cast<int>(std::size(kFunctions))) return ZEM_OK;
  LogUnknownOperation();
  return ZEM_NOT_SUPPORTED;
}

void ZEMESF::LogUnknownOperation() const {
  ZEM_LOG(kLogError, kTag, "unknown operation:%d", oper_type_);
}

void ZEMESF::Row(const float* in, float* out, int width, int) const {
  MapRow(in, out, width, kFunctions[oper_type_]);
}

}  // namespace zem
