/*
 * Checks the cipher from the inside out: single blocks against known values, then whole messages,
 * then files, then reading a file into a stream. Message and Decrypt run the message functions on
 * buffers filled with '#', so bytes written beyond the reported length or during a refused
 * decryption show up. The file tests work in a temporary folder and compare contents, log lines
 * and whether an output exists.
 */
#include <filesystem>
#include <sstream>

#include <gtest/gtest.h>

#include "build_settings.h"
#include "tests/test_support.h"
#include "zem/config/tea.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr uint8_t kZeros[16] = {};
constexpr uint8_t kKey[] = "0123456789abcdef";

std::string Hex(const std::string& bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (const char c : bytes) {
    // Without the cast a byte such as 0xea could be negative, and the shift would index before the
    // digits.
    const auto byte = static_cast<uint8_t>(c);
    text += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return text;
}

std::string Message(const std::string& plain) {
  int64_t length = 0;
  // A message grows by at most 17 bytes, reached for example at 7 bytes of text, which become 24.
  std::string message(plain.size() + 17, '#');
  teaEncrypt(reinterpret_cast<const uint8_t*>(plain.data()), plain.size(),
             reinterpret_cast<uint8_t*>(message.data()), &length, kKey);
  EXPECT_EQ(std::string(message.size() - length, '#'), message.substr(length));
  return message.substr(0, length);
}

bool Decrypt(const std::string& message, std::string& plain, size_t room = 64) {
  // length goes in as the room and comes out as the size of the text. A refusal leaves it alone,
  // so plain then holds the whole '#' filling.
  int64_t length = room;
  std::string out(room, '#');
  const bool sound = teaDecrypt(reinterpret_cast<const uint8_t*>(message.data()), message.size(),
                                reinterpret_cast<uint8_t*>(out.data()), &length, kKey);
  plain = out.substr(0, length);
  return sound;
}

std::string Content(const std::string& path) {
  std::string content;
  EXPECT_TRUE(ReadFile(path, content)) << path;
  return content;
}

TEST(Tea, BlocksMatchThePublishedVector) {
  for (const auto& [rounds, expected] :
       {std::pair{32, "41ea3a0a94baa940"}, std::pair{16, "a889f798182d8083"}}) {
    std::string block(8, '\0');
    const auto bytes = reinterpret_cast<uint8_t*>(block.data());
    teaEncryptBlock(bytes, kZeros, bytes, rounds);
    EXPECT_EQ(expected, Hex(block));
    teaDecryptBlock(bytes, kZeros, bytes, rounds);
    EXPECT_EQ(std::string(8, '\0'), block);
  }
}

TEST(Tea, MessagesOfAnyLengthComeBack) {
  const std::string text = "a text that spans several blocks";
  for (size_t n = 0; n <= text.size(); ++n) {
    const std::string plain = text.substr(0, n);
    const std::string message = Message(plain);
    EXPECT_EQ(n <= 6 ? 16 : (n + 17) / 8 * 8, message.size());
    // Random filler goes into a message, so encrypting the same text again must give other bytes.
    EXPECT_NE(message, Message(plain));
    std::string decrypted;
    EXPECT_TRUE(Decrypt(message, decrypted, n));
    EXPECT_EQ(plain, decrypted);
    if (n > 0) {
      EXPECT_FALSE(Decrypt(message, decrypted, n - 1));
    }
  }
}

TEST(Tea, DamagedMessagesAreRefusedAndLeaveTheOutputAlone) {
  const std::string sound = Message("nineteen characters");
  std::string plain;
  // The 19 characters make a message of 32 bytes, so 256 single-bit changes are tried; bit 13, for
  // example, flips 0x20 in byte 1.
  for (size_t bit = 0; bit < sound.size() * 8; ++bit) {
    std::string message = sound;
    message[bit / 8] ^= 1 << bit % 8;
    EXPECT_FALSE(Decrypt(message, plain)) << bit;
    EXPECT_EQ(std::string(64, '#'), plain);
  }
  // 0, 8 and 15 are below the smallest message of 16 bytes, 20 is no multiple of 8, and 24 is a
  // possible size but lacks the last block.
  for (const size_t length : {0, 8, 15, 20, 24}) {
    EXPECT_FALSE(Decrypt(sound.substr(0, length), plain)) << length;
  }
}

TEST(Tea, EncryptedFilesHaveTheirKnownForm) {
  const std::string keys = ZEM_FILE_KEY " " ZEM_FILE_KEY_OUTER;
  // The expected bytes below hold only for these two keys.
  if (keys != "mollusk_ferntide violet_harbour_wicket") GTEST_SKIP() << "a build's own keys";
  const test::TempFolder folder;
  const std::string plain = folder.Write("plain", "abc");
  const std::string once = folder.path() + "/once.en";
  const std::string twice = folder.path() + "/twice.en2";
  // A constant source fixes the filler, so the output can be compared byte for byte. It must be
  // set before encrypting and taken back afterwards, or later tests would use it too.
  SetTeaRandomForTest([] { return uint8_t{0}; });
  encryptFile(plain.c_str(), once.c_str());
  encryptFileTwice(plain.c_str(), twice.c_str());
  SetTeaRandomForTest(nullptr);
  EXPECT_EQ("5a0719b0f67ebd6b3612a6dd4a8878aa", Hex(Content(once)));
  // The second pass takes the 16 bytes of the first as its text and makes 32 of them.
  EXPECT_EQ("c26e3498ebed54d0d18fac1729efee4e4b68d8094ca27e7796c5b1785bd0010e",
            Hex(Content(twice)));

  const std::string out = folder.path() + "/out";
  EXPECT_TRUE(decryptFile(once.c_str(), out.c_str()));
  EXPECT_EQ("abc", Content(out));
  EXPECT_TRUE(decryptFileTwice(twice.c_str(), out.c_str()));
  EXPECT_EQ("abc", Content(out));
}

TEST(Tea, StreamsFollowTheExtension) {
  const test::TempFolder folder;
  const std::string text = "first\r\nsecond";
  const std::string plain = folder.Write("plain", text);
  const std::string once = folder.path() + "/net.param.en";
  encryptFile(plain.c_str(), once.c_str());
  encryptFileTwice(plain.c_str(), (folder.path() + "/net.en2").c_str());
  const std::string cipher = Content(once);

  struct Case {
    std::string path;
    bool read;
    std::string content;
    const char* line;
  };
  // Upper and lower case count in the extension, so net.EN comes out as stored. once.en2 holds a
  // file encrypted once but named for two passes, so it is refused.
  const Case cases[] = {
      {once, true, text, nullptr},
      {folder.path() + "\\net.en2", true, text, nullptr},
      {folder.Write("net.EN", cipher), true, cipher, nullptr},
      {folder.Write("empty", ""), true, "", nullptr},
      {folder.Write("foreign.en", text), false, "", "open and decrypt the "},
      {folder.Write("once.en2", cipher), false, "", "open and twice_decrypt the "},
      {folder.path() + "/missing.en", false, "", "[decryptFileToStream]: Open file("},
      {folder.path() + "/missing", false, "", "open the "},
      {folder.path(), false, "", "open the "},
      {"", false, "", "create custom net without net file"},
  };
  for (const Case& c : cases) {
    const test::LogLines log;
    std::stringstream stream;
    // Text already in the stream must stay, and a failed read must add nothing to it.
    stream << "before,";
    EXPECT_EQ(c.read, decryptFileByExeNameToStream(c.path.c_str(), stream)) << c.path;
    EXPECT_EQ("before," + c.content, stream.str()) << c.path;
    // Inserting an empty stream buffer would set failbit, which the case of the empty file would
    // bring to light.
    EXPECT_TRUE(stream.good());
    EXPECT_EQ(c.line == nullptr, log.Lines().empty()) << c.path;
    if (c.line) {
      EXPECT_TRUE(log.Has(c.line)) << c.path;
    }
  }
}

TEST(Tea, NothingIsWrittenForADamagedFile) {
  const test::TempFolder folder;
  const test::LogLines log;
  // 24 bytes is a possible message size, so it is the content that gets refused, and that must
  // happen before the output file is created.
  const std::string damaged = folder.Write("damaged.en", std::string(24, 'x'));
  const std::string out = folder.path() + "/out";
  EXPECT_FALSE(decryptFile(damaged.c_str(), out.c_str()));
  EXPECT_FALSE(decryptFileTwice(damaged.c_str(), out.c_str()));
  EXPECT_FALSE(std::filesystem::exists(out));
}

}  // namespace
}  // namespace zem
