#include "platform/decimal_points.h"

namespace zem::platform {

DecimalPoints::DecimalPoints()
    : own_(newlocale(LC_NUMERIC_MASK, "C", duplocale(uselocale(nullptr)))),
      host_(uselocale(own_)) {}

DecimalPoints::~DecimalPoints() {
  uselocale(host_);
  if (own_) freelocale(own_);
}

}  // namespace zem::platform
