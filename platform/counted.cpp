#include "platform/counted.h"

namespace zem {

// Not inline: g++ would take the second of two releases for a use after the first one's delete.
void Counted::Release() const {
  if (holders_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

}  // namespace zem
