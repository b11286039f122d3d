#pragma once

#include <climits>
#include <initializer_list>
#include <list>
#include <span>
#include <string>
#include <vector>

#include <json/forwards.h>

#include "zem/core/zemlog.h"
#include "zem_core.h"

namespace zem {

// Reads a layer's parameters, in the order of the calls from the tokens of a text line, or by key
// from "layer_param" of its JSON object, so that a layer writes its list once:
//
//   ZEMErrorCode_ ZEMFoo::ReadParams(ParamReader& reader) {
//     return reader.Int("num_output", num_output_, 1).Float("slope", slope_).code();
//   }
//
// A missing token or required key, or a number below `least`, gives 8; after the first failure
// nothing more is read. In JSON an absent optional key keeps the value; in text every token counts.
class ParamReader {
 public:
  explicit ParamReader(std::list<std::string>& tokens) : tokens_(&tokens) {}
  explicit ParamReader(Json::Value& layer);

  ParamReader& Int(const char* key, int& value, int least = INT_MIN);
  ParamReader& OptionalInt(const char* key, int& value, int least = INT_MIN);
  // As many numbers as `values` has: tokens in text, a list in JSON.
  ParamReader& Ints(const char* key, std::span<int> values, int least = INT_MIN);
  // Two sides that mostly agree: one token in text; in JSON one key for both or one for each.
  ParamReader& IntPair(const char* key, const char* first_key, int& first, const char* second_key,
                       int& second, int least = INT_MIN);
  ParamReader& Float(const char* key, float& value);
  ParamReader& OptionalFloat(const char* key, float& value);
  // True only for the number 1, however it is written.
  ParamReader& Flag(const char* key, bool& value);
  ParamReader& OptionalFlag(const char* key, bool& value);
  ParamReader& Text(const char* key, std::string& value);
  ParamReader& OptionalText(const char* key, std::string& value);

  // Fails with 3 for a layer that text lines can't describe.
  ParamReader& ExpectJson(LogPlace place);
  // Fails when a text line has another number of tokens left, with a log line that takes it.
  ParamReader& ExpectTokens(size_t count);
  ParamReader& ExpectTokens(size_t count, LogPlace place,
                            const char* text = "param_tokens.size() is %d");

  // For what is peculiar to one layer.
  bool is_text() const { return tokens_ != nullptr; }
  bool Has(const char* key) const;  // always in text
  // Whether a JSON list has these whole numbers and nothing else.
  bool HasList(const char* key, std::initializer_list<int> numbers) const;
  size_t tokens_left() const { return tokens_ ? tokens_->size() : 0; }
  const Json::Value& json() const { return *json_; }  // the object under "layer_param"
  void Fail(ZEMErrorCode_ code = ZEM_PARAM_FAILED) { code_ = code; }
  void Refuse(const char* key);  // fails with a log line, unless something has failed before

  ZEMErrorCode_ code() const { return code_; }

 private:
  // False when there was nothing to read, which is a failure unless it is an absent optional key.
  template <typename T>
  bool Read(const char* key, bool required, T& value);
  ParamReader& ReadInt(const char* key, bool required, int& value, int least);

  std::list<std::string>* tokens_ = nullptr;
  const Json::Value* json_ = nullptr;
  ZEMErrorCode_ code_ = ZEM_OK;
};

}  // namespace zem
