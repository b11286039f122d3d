#pragma once

#include <cstdint>
#include <memory>

#include "zem/engine/zemengine.h"
#include "zem_core.h"

// What contexts and the C interface get from rooms of their own. On failure the result stays empty.
namespace zem {

class ZEMContextInterface;
class ZEMRTResourceMgr;

std::shared_ptr<ZEMRTResourceMgr> MakeD3DResourceMgr(ZEMContextInterface* ctx);

// Engines for one model. One whose initialisation failed is still given; model_desc and extra_param
// are the host's only as long as there is none.
ZEMErrorCode_ MakeOpenVINOEngine(ZEMContextInterface* ctx, ZEMModelEngineParam_* param,
                                 std::unique_ptr<ZEMEngine>& engine);
ZEMErrorCode_ MakeRemoteEngine(ZEMContextInterface* ctx, ZEMModelEngineParam_* param,
                               std::unique_ptr<ZEMEngine>& engine);

ZEMErrorCode_ MakeLowlightEngine(ZEMContextInterface* ctx, const ZEMBlobDimension_& frame,
                                 int setting_a, int setting_b, ZEMRunningMode_ mode,
                                 std::unique_ptr<ZEMEngine>& engine);
ZEMErrorCode_ MakeVideoDenoiseEngine(ZEMContextInterface* ctx, int width, int height, int level,
                                     ZEMRunningMode_ mode, bool use_v2,
                                     std::unique_ptr<ZEMEngine>& engine);

}  // namespace zem
