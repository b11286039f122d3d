#define ZEM_LOG_FILE "zemmodelengineimpl"

#include "engine/perf_dump_file.h"

#include <cstdio>

#include <json/writer.h>

#include "zem/core/zemlog.h"
#include "zem/core/zempath.h"
#include "zem/core/zemperfdump.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zemcontext.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMModelEngineImpl";

std::string ModelName(const ZEMModelEngineParamInner& param) {
  const std::string name = FileNameWithoutExt(GetFileName(param.param_file));
  if (!name.empty()) return name;
  return param.data_report_tag.empty() ? "unknown." : param.data_report_tag;
}

}  // namespace

void WritePerfDump(const ZEMModelEngine& engine, ZEMPerfCounter& perf) {
  Json::Value document;
  GeneratePerfDumpJson(TakePerfRecord(perf), document);
  const std::string text = Json::StyledWriter().write(document);
  const std::string directory = GetPerfDumpDir();
  if (directory.empty()) {
    ZEM_LOG(kLogInfo, kTag,
            "~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~ perfdump ~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~");
    ZEM_LOG(kLogInfo, kTag, "%s", text.c_str());
    return;
  }
  const int level = IsEnablePerfDump();
  if (level != 1 && level != 2) return;
  const ZEMModelEngineParamInner& param = engine.inner_engine_param();
  const std::string folder = directory + "/" + GetRunningModeIdentifier(param.running_mode);
  ConfirmDir(folder);
  const std::string path = folder + "/" + ModelName(param) + "@" +
                           std::to_string(ThreadCount(engine.ctx()->init_param())) + "@" +
                           std::to_string(GetTickCountUS()) +
                           (level == 1 ? "@simple.json" : "@detail.json");
  std::FILE* file = OpenFileUtf8(path, "wb");
  if (!file) return;
  std::fwrite(text.data(), 1, text.size(), file);
  std::fclose(file);
}

}  // namespace zem
