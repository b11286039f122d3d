#include "engine/engine_factories.h"
#include "zem/core/zemrtresource.h"
#include "zem/engine/zemcontext.h"

// What this build leaves out.
namespace zem {

std::shared_ptr<ZEMRTResourceMgr> MakeD3DResourceMgr(ZEMContextInterface*) { return nullptr; }

}  // namespace zem
