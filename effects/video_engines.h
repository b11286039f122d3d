#pragma once

#include <memory>

#include "zem/core/zemlog.h"
#include "zem_core.h"

// What the two video engines and their C functions share.
namespace zem {

class ZEMContextInterface;
class ZEMEngineComplex;
class ZEMRTResource;

// 2 for a side below 1, or a frame whose bytes, chroma included, no int32 can count.
ZEMErrorCode_ CheckFrameSize(LogPlace place, int width, int height);
// Empty on scheduler and complex contexts, whose inner contexts have one each.
std::shared_ptr<ZEMRTResource> ResourceOf(ZEMContextInterface* ctx);
// -1 becomes the context's default; no other family's default is known here.
ZEMRunningMode_ ResolveRunningMode(ZEMContextInterface* ctx, ZEMRunningMode_ mode);

// 18 when a complex context has no direct side.
ZEMErrorCode_ CheckDirectSide(LogPlace place, ZEMContextInterface* complex_ctx);
// Initialises an engine that was just made, and takes it over: it goes to the host or is destroyed.
ZEMErrorCode_ StartComplexEngine(ZEMEngineComplex* made, void** handle);
ZEMErrorCode_ DestroyVideoEngine(void* handle);

}  // namespace zem
