#include "engine/engine_factories.h"
#include "zem/core/zemlog.h"
#include "zem/engine/zemcontext.h"

// What this build leaves out. Each of these refuses, so that a host learns it at once.
namespace zem {
namespace {

ZEMErrorCode_ Refuse(const char* what) {
  ZEM_LOG(kLogError, "ZEMEngine", "%s is not part of this build", what);
  return ZEM_FAILED;
}

}  // namespace

ZEMErrorCode_ MakeOpenVINOEngine(ZEMContextInterface*, ZEMModelEngineParam_*,
                                 std::unique_ptr<ZEMEngine>&) {
  return Refuse("the OpenVINO engine");
}

}  // namespace zem
