/*
 * Supplies the place under which ZEMReLUINT8 logs its messages.
 */
#include "zem/layers/quant/zemrelu_int8.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMReLUINT8";

}  // namespace

LogPlace ZEMReLUINT8::log_place() const { return kTag; }

}  // namespace zem
