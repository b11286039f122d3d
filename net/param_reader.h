#pragma once

#include <climits>
#include <list>
#include <string>
#include <vector>

#include <json/forwards.h>

#include "zem_core.h"

namespace zem {

// Reads a layer's parameters, in the order of the calls from the tokens of a text line, or by key
// from "layer_param" of its JSON object, so that a layer writes its list once:
//
//   return ParamReader(source).Int("num_output", num_output_, 1).Float("slope", slope_).code();
//
// A missing token or required key, or a number below `least`, gives 8; after the first failure
// nothing more is read. In JSON an absent optional key keeps the value; in text every token counts.
class ParamReader {
 public:
  explicit ParamReader(std::list<std::string>& tokens) : tokens_(&tokens) {}
  explicit ParamReader(Json::Value& layer);

  ParamReader& Int(const char* key, int& value, int least = INT_MIN);
  ParamReader& OptionalInt(const char* key, int& value, int least = INT_MIN);
  ParamReader& Float(const char* key, float& value);
  ParamReader& OptionalFloat(const char* key, float& value);
  // True only for "1" in text and for the number 1 in JSON.
  ParamReader& Flag(const char* key, bool& value);
  ParamReader& OptionalFlag(const char* key, bool& value);
  ParamReader& Text(const char* key, std::string& value);
  ParamReader& OptionalText(const char* key, std::string& value);

  // For what is peculiar to one layer.
  bool is_text() const { return tokens_ != nullptr; }
  size_t tokens_left() const { return tokens_ ? tokens_->size() : 0; }
  const Json::Value& json() const { return *json_; }  // the object under "layer_param"
  void Fail(ZEMErrorCode_ code = ZEM_PARAM_FAILED) { code_ = code; }

  ZEMErrorCode_ code() const { return code_; }

 private:
  bool Token(std::string& token);
  // The key's value; null when it is absent, which is a failure for a required key.
  const Json::Value* Member(const char* key, bool required);

  std::list<std::string>* tokens_ = nullptr;
  const Json::Value* json_ = nullptr;
  ZEMErrorCode_ code_ = ZEM_OK;
};

}  // namespace zem
