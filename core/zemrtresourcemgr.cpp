/*
 * Owns the net pool and the run-time resource of one context. Initialize makes the pool,
 * GenerateRTResource adds the resource, and Uninitialize clears both.
 */
#include "zem/core/zemlog.h"
#include "zem/core/zemrtresource.h"
#include "zem/net/zemnetpool.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRTResourceMgr";

}  // namespace

ZEMRTResourceMgr::ZEMRTResourceMgr(ZEMContextInterface* ctx)
    : zem_mem_(std::make_shared<ZEMMem>()), ctx_(ctx) {}

ZEMRTResourceMgr::~ZEMRTResourceMgr() = default;

ZEMErrorCode_ ZEMRTResourceMgr::Initialize(ZEMInitParam_*) {
  net_pool_ = std::make_shared<ZEMNetPool>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResourceMgr::Uninitialize() { return ClearAllResource(); }

ZEMErrorCode_ ZEMRTResourceMgr::GenerateRTResource() {
  // Kept local until it is initialized, so a failure leaves the former resource in place.
  std::shared_ptr<ZEMRTResource> made = CreateRTResource(0);
  const ZEMErrorCode_ code = made->Initialize();
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init rtresource failed, ret:%d", code);
    return code;
  }
  rtresource_ = std::move(made);
  return ZEM_OK;
}

bool ZEMRTResourceMgr::check_resource_freed() { return true; }

ZEMErrorCode_ ZEMRTResourceMgr::ClearAllResource() {
  // Nets go while the resource still exists. The null checks allow a call before Initialize or a
  // second one.
  if (net_pool_) net_pool_->Clear();
  if (rtresource_) rtresource_->Clear();
  rtresource_.reset();
  return ZEM_OK;
}

std::shared_ptr<ZEMRTResource> ZEMRTResourceMgr::CreateRTResource(unsigned int) {
  // The manager must already be owned by a shared_ptr.
  return std::make_shared<ZEMRTResource>(shared_from_this());
}

}  // namespace zem
