/*
 * Turns settings from JSON text or a parameter reader into checked values.
 */
#include "layers/cpu/layer_settings.h"

#include <cmath>
#include <sstream>

#include "net/json_document.h"

namespace zem {

Json::Value ReadSettings(const char* text) {
  std::istringstream stream(text ? text : "");
  Json::Value root;
  try {
    ReadJson(stream, root);
  } catch (const Json::Exception&) {  // nested too deeply
    return {};
  }
  // Callers get an object or null, never an array or a bare number; null text is read as empty.
  return root.isObject() ? root : Json::Value();
}

double NumberOf(const Json::Value& value) { return value.isNumeric() ? value.asDouble() : NAN; }

ZEMErrorCode_ ReadBounds(ParamReader& reader, MatteBounds& bounds) {
  MatteBounds parts;
  reader.Float("upper", parts.upper).Float("lower", parts.lower);
  // `bounds` keeps its old values on failure. An upper of 0.5 becomes 127.5.
  if (reader.code() == ZEM_OK) bounds = {255 * parts.upper, 255 * parts.lower};
  return reader.code();
}

}  // namespace zem
