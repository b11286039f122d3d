/*
 * Has a check carried out by another process and reads its answer as JSON. Run raises the time-out
 * to at least 1, gets the text through GetAnswer and accepts it only if it parses to an object or
 * null. GetAnswer needs its order: the process is started first, then given its time-out and
 * shared memory, and only then told to work. Any failing step ends the probe with that step's
 * code.
 */
#include "config/remote_probe.h"

#include <algorithm>

#include <json/json.h>

#include "core/guarded.h"
#include "core/remote_calc.h"

namespace zem {

ZEMErrorCode_ RemoteProbe::Run(const std::string& request, int timeout_ms,
                               Json::Value& answer) const {
  return Guarded(place, [&] {
    std::string text;
    // The client takes 0 for no limit, and a driver may hang for ever.
    const ZEMErrorCode_ code = GetAnswer(request, std::max(timeout_ms, 1), text);
    if (code != ZEM_OK) return code;
    ZEM_LOG_AT(kLogInfo, place, "the result is %s", text.c_str());
    const bool sound = Json::Reader().parse(text, answer);
    if (sound && (answer.isObject() || answer.isNull())) return ZEM_OK;
    ZEM_LOG_AT(kLogError, place, "parse result failed");
    return ZEM_FAILED;
  });
}

ZEMErrorCode_ RemoteProbe::GetAnswer(const std::string& request, int timeout_ms,
                                     std::string& text) const {
  constexpr uint64_t kAnswerSize = 1 << 20;
  // A request exactly as long as the field is refused too, which leaves room for an ending zero.
  if (request.size() >= sizeof(_ZEMRCParam::param_text)) {
    ZEM_LOG_AT(kLogError, place, "the request is too large for a process of its own");
    return ZEM_INVALID_ARGUMENT;
  }
  _ZEMRCParam param = MakeRCParam(module, entry_stem, request);
  SetRecordText(param.entry_set_report, std::string(entry_stem) + "SetReport");
  param.option = timeout_ms;
  RemoteCalcHandle handle;
  ZEMErrorCode_ code = StartRemoteCalc(param, place, handle);
  if (code != ZEM_OK) return code;
  ZEMRemoteCalcSetDoProcessTimeout(handle.get(), timeout_ms);

  _ZEMRCMemInfo info{};
  info.output_count = 1;
  info.output_bytes = kAnswerSize;
  uint8_t* memory = nullptr;
  code = ShareRemoteMemory(handle.get(), info, place, memory);
  if (code != ZEM_OK) return code;
  code = ZEMRemoteCalcDoProcess(handle.get(), 0);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "do process failed, ret:%d", code);
    return code;
  }
  // The answer ends at its first zero byte, or after 1 MiB if there is none, so the search stays
  // inside the shared memory.
  text.assign(memory, std::find(memory, memory + kAnswerSize, '\0'));
  return ZEM_OK;
}

}  // namespace zem
