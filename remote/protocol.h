#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/message_channel.h"
#include "zem/core/zemremotecalc.h"

// What the client library and the process that it starts say to each other. The process speaks
// first, an answer of 0. Then the client sends one command at a time, each of which gets one
// answer; log lines and reports may come at any moment before it.
namespace zem::remote {

// What the host gets besides the codes of the library that the process works with.
inline constexpr int kNoMemory = 1;
inline constexpr int kNotStarted = 2;  // also for whatever can't be asked for
inline constexpr int kTimedOut = 8;
inline constexpr int kDied = -1;

enum class Kind : int32_t {
  // From the process.
  kAnswer,  // value: the code
  kLog,     // value: the level
  kReport,  // value: how many pairs; body: the event and the pairs, as PackTexts joins them
  // Commands.
  kStart,         // body: a _ZEMRCParam
  kMemory,        // body: a _ZEMRCMemInfo; the memory comes with it
  kDoProcess,     // value: custom_param
  kRuntimeParam,  // body: the content
  kEnd,           // release everything; the process ends after its answer
};

inline constexpr size_t kMaxBody = platform::MessageChannel::kMaxSize - 2 * sizeof(int32_t);

struct Message {
  Kind kind = Kind::kAnswer;
  int32_t value = 0;
  std::string body;
};

// False when the other side is gone.
bool Send(const platform::MessageChannel& channel, Kind kind, int32_t value,
          std::string_view body = {}, const platform::SharedMemory* memory = nullptr);
platform::Arrival Receive(const platform::MessageChannel& channel, platform::Deadline deadline,
                          Message& message, platform::SharedMemory* memory = nullptr);

// A record as a body, and back; false when the body is of another size.
template <typename Record>
std::string_view AsBody(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof(record)};
}
template <typename Record>
bool FromBody(const std::string& body, Record& record) {
  return body.size() == sizeof(record) &&
         body.copy(reinterpret_cast<char*>(&record), sizeof(record));
}

// Texts one after the other, each with its end mark.
std::string PackTexts(const std::vector<std::string_view>& texts);
std::vector<const char*> UnpackTexts(const std::string& body);

// Everything that a record places lies inside the memory that it asks for.
bool IsSound(const _ZEMRCMemInfo& info);

}  // namespace zem::remote
