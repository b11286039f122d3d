#define ZEM_LOG_FILE "zemmodelengineimpl"

#include "engine/perf_dump_file.h"

#include <cstdio>
#include <string_view>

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

// A log line holds 10 KB, so a long text takes several, each with whole lines of it.
void LogInParts(std::string_view text) {
  constexpr size_t kLongestPart = 10000;
  while (!text.empty()) {
    std::string_view part = text.substr(0, kLongestPart);
    const size_t line_end = part.rfind('\n');
    if (line_end != std::string_view::npos) part = part.substr(0, line_end + 1);
    ZEM_LOG(kLogInfo, kTag, "%.*s", static_cast<int>(part.size()), part.data());
    text.remove_prefix(part.size());
  }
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
    LogInParts(text);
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
