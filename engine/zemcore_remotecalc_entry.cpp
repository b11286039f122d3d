#include "zem/engine/zemcore_remotecalc_entry.h"

#include <memory>
#include <sstream>

#include <json/json.h>

#include "core/guarded.h"
#include "net/json_document.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemcore_remotecalc_utils.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zem.ZEMCoreRemoteCaclStub";

template <typename Body>
int32_t WithEntry(void* handle, Body body) {
  return Guarded(kTag, [&] {
    if (handle) return body(*static_cast<ZEMRemoteCalcEntryImpl*>(handle));
    ZEM_LOG(kLogError, kTag, "null handle");
    return ZEM_NOT_INITED;
  });
}

}  // namespace

ZEMRemoteCalcEntryImpl::~ZEMRemoteCalcEntryImpl() {
  if (engine_) ZEMModelEngineDestroy(engine_);
  if (context_) ZEMUninitialize(context_);
}

ZEMErrorCode_ ZEMRemoteCalcEntryImpl::Init(const _ZEMRCParam* block) {
  const std::string text = RecordText(block->param_text);
  ZEM_LOG(kLogInfo, kTag, "init with json:%s", text.c_str());
  Json::Value root;
  if (!Json::Reader().parse(text, root) || !root.isObject()) {
    ZEM_LOG(kLogError, kTag, "parse json failed");
    return ZEM_INVALID_ARGUMENT;
  }
  if (!root["init_param"].isObject()) {
    ZEM_LOG(kLogError, kTag, "no init_param field");
    return ZEM_INVALID_ARGUMENT;
  }
  if (!root["engine_param"].isObject()) {
    ZEM_LOG(kLogError, kTag, "no engine field");
    return ZEM_INVALID_ARGUMENT;
  }
  ZEMInitParam_* made = nullptr;
  ZEMErrorCode_ code = JsonToZEMInitParam(root["init_param"], true, &made);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "json to init_param failed, ret:%d", code);
    return code;
  }
  std::unique_ptr<ZEMInitParam_, decltype(&FreeInitParam)> init_param(made, FreeInitParam);
  ZEMModelEngineParamJsonConverter converter;
  code = converter.Convert(root["engine_param"]);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "json to engine param failed, ret:%d", code);
    return code;
  }
  code = ZEMInitialize(init_param.get(), &context_);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init zem failed, ret:%d", code);
    return code;
  }
  init_param.release();  // the context's now
  code = ZEMModelEngineCreate(context_, converter.param(), &engine_);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "create engine failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMRemoteCalcEntryImpl::DoProcess(int32_t custom_param, void** inputs,
                                                void** outputs) {
  if (!engine_) {
    ZEM_LOG(kLogError, kTag, "doprocess without init");
    return ZEM_NOT_INITED;
  }
  switch (custom_param) {
    case kRemoteClearCache:
      return ZEMModelEngineClearCalcCache(engine_);
    case kRemoteProcess:
      return ZEMModelEngineDoProcess(engine_, inputs, outputs);
    case kRemoteNothing:
      return ZEM_OK;
    default:
      ZEM_LOG(kLogError, kTag, "unknown custom_param:%d", custom_param);
      return ZEM_INVALID_ARGUMENT;
  }
}

ZEMErrorCode_ ZEMRemoteCalcEntryImpl::UpdateRuntimeParam(const char* content) {
  if (!engine_) {
    ZEM_LOG(kLogError, kTag, "update runtime param without init");
    return ZEM_NOT_INITED;
  }
  Json::Value root;
  std::istringstream stream(content);
  if (!ReadJson(stream, root) || !root.isObject()) {
    ZEM_LOG(kLogError, kTag, "parse config failed, content:%s", content);
    return ZEM_FAILED;
  }
  const std::string layer_name = root["config_layer_name"].asString();
  const std::string layer_content = Json::StyledWriter().write(root["config_content"]);
  return ZEMModelEngineConfig(engine_, layer_name.c_str(), layer_content.c_str());
}

int32_t ZEMCore_ZEMRemoteCalcEntryInit(const _ZEMRCParam* block, void** handle) {
  if (!block || !handle) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    auto entry = std::make_unique<ZEMRemoteCalcEntryImpl>();
    const ZEMErrorCode_ code = entry->Init(block);
    if (code == ZEM_OK) *handle = entry.release();
    return code;
  });
}

int32_t ZEMCore_ZEMRemoteCalcEntryDoProcess(void* handle, int32_t custom_param, void** inputs,
                                            void** outputs) {
  return WithEntry(handle, [&](ZEMRemoteCalcEntryImpl& entry) {
    return entry.DoProcess(custom_param, inputs, outputs);
  });
}

int32_t ZEMCore_ZEMRemoteCalcEntryUpdateRuntimeParam(void* handle, const char* content) {
  return WithEntry(handle, [&](ZEMRemoteCalcEntryImpl& entry) {
    return content ? entry.UpdateRuntimeParam(content) : ZEM_INVALID_ARGUMENT;
  });
}

int32_t ZEMCore_ZEMRemoteCalcEntryUninit(void* handle) {
  return Guarded(kTag, [&] {
    ZEM_LOG(kLogInfo, kTag, "stub uninit");
    if (!handle) ZEM_LOG(kLogInfo, kTag, "null handle");
    delete static_cast<ZEMRemoteCalcEntryImpl*>(handle);
    return ZEM_OK;
  });
}

int32_t ZEMCore_ZEMRemoteCalcEntrySetLogCallback(ZEMRCLogFunc function) {
  return ZEMSetLogFuncSimple(function);
}
