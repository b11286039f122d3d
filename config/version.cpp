// Answers a host's questions about the build and about time, the first from string literals and
// the second by forwarding to the zem utilities.
#define ZEM_LOG_FILE "zemcommon"

#include "build_settings.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"
#include "zem_core.h"

namespace {

constexpr char kTag[] = "zemcommon";

}  // namespace

const char* ZEMGetVersion(void) {
  ZEM_LOG(zem::kLogInfo, kTag, "ZEM version %d.%d.%s", 1, 0, ZEM_COMMIT_HASH);
  ZEM_LOG(zem::kLogInfo, kTag, "version string:%s", "the zemversion:" ZEM_COMMIT_HASH);
  ZEM_LOG(zem::kLogInfo, kTag, "ZEM TOV job_id=%s,build_id=%s,build_number=%s", ZEM_TOV_JOB_ID,
          ZEM_TOV_BUILD_ID, ZEM_TOV_BUILD_NUMBER);
  // Adjacent literals join at compile time, so ZEM_COMMIT_HASH must itself be a literal; with abc
  // the result is 1.0.abc. The text has static storage and must not be freed.
  return "1.0." ZEM_COMMIT_HASH;
}

const char* ZEMGetCommitHash(void) { return ZEM_COMMIT_HASH; }

const char* ZEMGetTOVJob(void) { return ZEM_TOV_JOB_ID; }

const char* ZEMGetTOVBuild(void) { return ZEM_TOV_BUILD_ID; }

const char* ZEMGetTOVBuildNum(void) { return ZEM_TOV_BUILD_NUMBER; }

uint64_t ZEMGetTickCount(void) { return zem::GetTickCount(); }

uint64_t ZEMGetTickCountUS(void) { return zem::GetTickCountUS(); }

ZEMErrorCode_ ZEMPrintTimeInRecord(void) { return zem::PrintTimeInRecord(); }
