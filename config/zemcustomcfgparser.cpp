/*
 * Gives C callers a Lua configuration parser behind a void pointer: creating it runs the script at
 * once, and the callback answers commands by adding strings to a result list.
 */
#include <memory>

#include "config/zemcustomcfgparser_impl.h"
#include "core/guarded.h"
#include "zem/core/zemlog.h"

namespace {

constexpr char kTag[] = "zem.ZEMCustomCfgParser";

}  // namespace

ZEMErrorCode_ ZEMLuaConfigParserCreate(const char* path, ZEMLuaConfigCommandFunc callback,
                                       void** parser) {
  if (!path) return ZEM_INVALID_ARGUMENT;
  return zem::Guarded(kTag, [&] {
    auto created = std::make_unique<zem::ZEMCustomLuaConfigParser>();
    const ZEMErrorCode_ result = created->Parse(path, callback);
    if (result != ZEM_OK) {
      ZEM_LOG(zem::kLogError, kTag, "parse the file:%s failed, ret:%d", path, result);
      return result;
    }
    // Ownership passes to the caller only after success; on failure, or with a null parser, the
    // object is destroyed here.
    if (parser) *parser = created.release();
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMLuaConfigParserDestroy(void* parser) {
  delete static_cast<zem::ZEMCustomLuaConfigParser*>(parser);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLuaConfigResultAddString(void* result, const char* text) {
  if (!result || !text) return ZEM_OK;
  return zem::Guarded(kTag, [&] {
    // result is the list that OnLuaCmd hands to the callback, so it is valid only during that
    // call. The text is copied.
    static_cast<std::list<std::string>*>(result)->push_back(text);
    return ZEM_OK;
  });
}
