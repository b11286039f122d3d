#include "remote/protocol.h"

#include <algorithm>
#include <cstring>

namespace zem::remote {
namespace {

struct Header {
  Kind kind;
  int32_t value;
};

}  // namespace

bool Send(const platform::MessageChannel& channel, Kind kind, int32_t value, std::string_view body,
          const platform::SharedMemory* memory) {
  std::string message(AsBody(Header{kind, value}));
  message += body;
  return channel.Send(message, memory);
}

platform::Arrival Receive(const platform::MessageChannel& channel, platform::Deadline deadline,
                          Message& message, platform::SharedMemory* memory) {
  const platform::Arrival arrival = channel.Receive(message.body, deadline, memory);
  if (arrival != platform::Arrival::kMessage) return arrival;
  Header header;
  if (message.body.size() < sizeof(header)) return platform::Arrival::kClosed;
  std::memcpy(&header, message.body.data(), sizeof(header));
  message.body.erase(0, sizeof(header));
  message.kind = header.kind;
  message.value = header.value;
  return arrival;
}

std::string PackTexts(const std::vector<std::string_view>& texts) {
  std::string body;
  for (const std::string_view text : texts) body.append(text).push_back('\0');
  return body;
}

std::vector<const char*> UnpackTexts(const std::string& body) {
  std::vector<const char*> texts;
  for (size_t at = 0, end; (end = body.find('\0', at)) != std::string::npos; at = end + 1) {
    texts.push_back(body.data() + at);
  }
  return texts;
}

bool IsSound(const _ZEMRCMemInfo& info) {
  const uint64_t total = info.input_bytes + info.output_bytes;
  const auto fits = [total](int32_t count, const uint64_t(&offsets)[8]) {
    return count >= 0 && count <= 8 &&
           std::all_of(offsets, offsets + count, [&](uint64_t offset) { return offset <= total; });
  };
  return total >= info.input_bytes && fits(info.input_count, info.input_offsets) &&
         fits(info.output_count, info.output_offsets);
}

}  // namespace zem::remote
