#pragma once

// A library for calculation processes that does what a test asks for. Its name and entries are
// those of the library that hosts bring for the decoder check.
namespace zem::test {

inline constexpr char kEntries[] = "ZEMHWDecodeCheckEntry";

// custom_param. 0 answers a decoder check: the start's "file_path" is the answer, and "hang" none.
enum ModuleRequest {
  kReverse = 1,  // the bytes of each input into the output of the same number
  kTalk,         // a log line and a report
  kHang,
  kCrash,
  kHostAnother,  // starts a process of its own, and hangs in a call to that
  kAnswer = 100  // anything from here on: the difference
};

// The record's text. Anything else starts well.
inline constexpr char kRefuse[] = "refuse";  // 7
inline constexpr char kHangAtStart[] = "hang";
inline constexpr char kHangAtEnd[] = "stay";

}  // namespace zem::test
