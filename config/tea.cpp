/*
 * Encrypts and decrypts byte strings and files with the TEA block cipher, chaining the 8-byte
 * blocks. teaEncrypt lays out a frame around the data and enciphers it in place; teaDecrypt undoes
 * the chain and checks the frame before it hands out data. The file functions add or remove one
 * such layer for each key, so decryption has to name the keys in the reverse order of encryption.
 * The source of random bytes is the only state that calls share.
 */
#include "zem/config/tea.h"

#include <algorithm>
#include <atomic>
#include <initializer_list>
#include <random>
#include <vector>

#include "build_settings.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempath.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.tea";

constexpr uint32_t kDelta = 0x9E3779B9;
constexpr int kBlock = 8;

// A frame: one byte whose low three bits count the padding, the padding, two random bytes, the
// data, seven zero bytes. Its length is a multiple of the block's.
constexpr int kSalt = 2;
constexpr int kZeros = 7;
// Comes to 10 bytes, the part of a frame that is there whatever the padding.
constexpr int kOverhead = 1 + kSalt + kZeros;

// The size of a string literal includes its ending zero, hence more than 16. Key reads the first
// 16 bytes and ignores the rest.
static_assert(sizeof(ZEM_FILE_KEY) > 16 && sizeof(ZEM_FILE_KEY_OUTER) > 16, "keys have 16 bytes");

int64_t MessageLength(int64_t length) {
  // Rounds up to whole blocks: 0 to 6 bytes of data give 16, and 7 give 24.
  return (length + kOverhead + kBlock - 1) / kBlock * kBlock;
}

// Works the same whatever the byte order of the machine. A count above 8 would push the first
// bytes out of the value.
uint64_t LoadBigEndian(const uint8_t* bytes, int count) {
  uint64_t value = 0;
  for (int i = 0; i < count; ++i) value = value << 8 | bytes[i];
  return value;
}

void StoreBlock(uint64_t block, uint8_t* bytes) {
  for (int i = kBlock - 1; i >= 0; --i, block >>= 8) bytes[i] = static_cast<uint8_t>(block);
}

struct Key {
  explicit Key(const uint8_t* bytes) {
    for (int i = 0; i < 4; ++i) words[i] = static_cast<uint32_t>(LoadBigEndian(bytes + 4 * i, 4));
  }
  uint32_t words[4];
};

// What one half of the block gives the other in a round, with one half of the key.
uint32_t Mix(uint32_t half, uint32_t sum, const uint32_t* key) {
  // Needn't be reversible itself: Decipher computes the same value again and subtracts what
  // Encipher added. Overflow wraps around, as unsigned arithmetic does, and the cipher relies on
  // that.
  return ((half << 4) + key[0]) ^ (half + sum) ^ ((half >> 5) + key[1]);
}

uint64_t Encipher(uint64_t block, const Key& key, int rounds = kTeaRounds) {
  auto left = static_cast<uint32_t>(block >> 32);
  auto right = static_cast<uint32_t>(block);
  for (int round = 1; round <= rounds; ++round) {
    // The sum is worked out from the round number instead of being carried along, so Decipher can
    // begin at the last round without a starting sum of its own.
    left += Mix(right, kDelta * round, key.words);
    // Uses the left half just changed, with the other two words of the key.
    right += Mix(left, kDelta * round, key.words + 2);
  }
  return static_cast<uint64_t>(left) << 32 | right;
}

uint64_t Decipher(uint64_t block, const Key& key, int rounds = kTeaRounds) {
  auto left = static_cast<uint32_t>(block >> 32);
  auto right = static_cast<uint32_t>(block);
  for (int round = rounds; round >= 1; --round) {
    // The right half was changed last, so it must be restored first, while the left half still has
    // the value that Mix saw.
    right -= Mix(left, kDelta * round, key.words + 2);
    left -= Mix(right, kDelta * round, key.words);
  }
  return static_cast<uint64_t>(left) << 32 | right;
}

// The random bytes only keep equal texts from looking equal; nobody reads them back.
uint8_t PseudoRandomByte() {
  // The clock sets only the first seed. Each call then takes the next number in one atomic step,
  // so threads share no generator and don't draw the same seed until the counter wraps.
  static std::atomic<uint32_t> seed = static_cast<uint32_t>(GetTickCountUS());
  return static_cast<uint8_t>(std::mt19937(seed++)());
}

std::atomic<uint8_t (*)()> g_random_byte = PseudoRandomByte;

using Keys = std::initializer_list<const char*>;

const uint8_t* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }
uint8_t* Bytes(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

bool ReadInput(const char* function, const char* path, std::string& content) {
  if (ReadFile(path, content)) return true;
  ZEM_LOG(kLogError, kTag, "[%s]: Open file(%s) failed.", function, path);
  return false;
}

bool WriteOutput(const char* function, const char* path, const std::string& content) {
  std::FILE* file = OpenFileUtf8(path, "wb");
  // Only noted, not returned at once, because the file has to be closed after a short write too.
  const bool written =
      file && std::fwrite(content.data(), 1, content.size(), file) == content.size();
  // A full disk may show only when the file is closed.
  if (file && std::fclose(file) == 0 && written) return true;
  ZEM_LOG(kLogError, kTag, "[%s]: Write file(%s) failed.", function, path);
  return false;
}

// One layer for each key, the innermost first.
void Encrypt(const char* function, const char* input, const char* output, Keys keys) {
  std::string content;
  if (!ReadInput(function, input, content)) return;
  for (const char* key : keys) content = teaEncrypt(content, Bytes(key));
  WriteOutput(function, output, content);
}

// One layer for each key, the outermost first.
bool Decrypt(const char* function, const char* input, Keys keys, std::string& content) {
  if (!ReadInput(function, input, content)) return false;
  for (const char* key : keys) {
    // Goes in as the room available and comes back as the length of the data, to which the string
    // is then cut. Decrypting in place works because teaDecrypt builds the frame in a buffer of
    // its own.
    int64_t length = content.size();
    if (!teaDecrypt(Bytes(content), length, Bytes(content), &length, Bytes(key))) {
      ZEM_LOG(kLogError, kTag, "[%s]: the file(%s) is damaged.", function, input);
      return false;
    }
    content.resize(length);
  }
  return true;
}

bool DecryptToFile(const char* function, const char* input, const char* output, Keys keys) {
  std::string content;
  return Decrypt(function, input, keys, content) && WriteOutput(function, output, content);
}

bool DecryptToStream(const char* function, const char* path, std::stringstream& stream, Keys keys) {
  std::string content;
  if (!Decrypt(function, path, keys, content)) return false;
  // Reached only when every layer has been removed, so a damaged file adds nothing to the stream.
  stream.write(content.data(), content.size());
  return true;
}

}  // namespace

void SetTeaRandomForTest(uint8_t (*random_byte)()) {
  // A null pointer brings the usual source back.
  g_random_byte = random_byte ? random_byte : PseudoRandomByte;
}

void teaEncryptBlock(const uint8_t* in, const uint8_t* key, uint8_t* out, int rounds) {
  // The block is loaded whole before anything is stored, so in and out may be the same.
  StoreBlock(Encipher(LoadBigEndian(in, kBlock), Key(key), rounds), out);
}

void teaDecryptBlock(const uint8_t* in, const uint8_t* key, uint8_t* out, int rounds) {
  StoreBlock(Decipher(LoadBigEndian(in, kBlock), Key(key), rounds), out);
}

// The caller provides MessageLength(length) bytes at out; out_length is only written, not read as
// a limit. The two buffers mustn't overlap, since the front of out is filled before in is read.
void teaEncrypt(const uint8_t* in, int64_t length, uint8_t* out, int64_t* out_length,
                const uint8_t* key) {
  *out_length = MessageLength(length);
  // Between 0 and 7, so it fits in three bits: 6 bytes of data need no padding, 7 need 7, and none
  // at all need 6.
  const auto padding = static_cast<int>(*out_length - length - kOverhead);
  // Loaded once, so that a whole message draws on one source even if another is set meanwhile.
  const auto random_byte = g_random_byte.load();

  // The frame is laid out where the message goes and enciphered in place.
  uint8_t* data = out + 1 + padding + kSalt;
  std::generate(out, data, random_byte);
  // The upper five bits stay random.
  out[0] = (out[0] & ~7) | padding;
  std::copy_n(in, length, data);
  std::fill_n(data + length, kZeros, 0);

  const Key words(key);
  uint64_t mixed = 0;    // a frame block with the message block before it
  uint64_t message = 0;  // a message block
  for (uint8_t* block = out; block != out + *out_length; block += kBlock) {
    // Kept because the next line overwrites it, and the message block needs the value from the
    // block before. For the first block both chain values are 0.
    const uint64_t mixed_before = mixed;
    mixed = LoadBigEndian(block, kBlock) ^ message;
    message = Encipher(mixed, words) ^ mixed_before;
    StoreBlock(message, block);
  }
}

std::string teaEncrypt(const std::string& plain, const uint8_t* key) {
  int64_t length = MessageLength(plain.size());
  std::string message(length, '\0');
  teaEncrypt(Bytes(plain.data()), plain.size(), Bytes(message), &length, key);
  return message;
}

bool teaDecrypt(const uint8_t* in, int64_t length, uint8_t* out, int64_t* out_length,
                const uint8_t* key) {
  // Even empty data makes a message of two blocks, so anything shorter, or not made of whole
  // blocks, can't be one.
  if (length < 2 * kBlock || length % kBlock != 0) return false;
  std::vector<uint8_t> frame(length);
  const Key words(key);
  uint64_t mixed = 0;
  uint64_t message = 0;
  for (int64_t i = 0; i < length; i += kBlock) {
    const uint64_t message_before = message;
    message = LoadBigEndian(in + i, kBlock);
    // Encryption applied the previous mixed block after the cipher, so it has to come off before
    // deciphering. The previous message block comes off afterwards.
    mixed = Decipher(message ^ mixed, words);
    StoreBlock(mixed ^ message_before, frame.data() + i);
  }

  const int padding = frame[0] & 7;
  const int64_t data_length = length - padding - kOverhead;
  // Two blocks with a padding of 7 would leave 16 - 7 - 10 = -1 bytes. The upper limit is the room
  // that the caller passed in out_length.
  if (data_length < 0 || data_length > *out_length) return false;
  // The zeros show whether the key fits and the chain is intact. Up to here neither out nor
  // out_length has been written, so a refused message leaves both as they were.
  if (std::any_of(frame.end() - kZeros, frame.end(), [](uint8_t byte) { return byte != 0; })) {
    return false;
  }
  std::copy_n(frame.begin() + 1 + padding + kSalt, data_length, out);
  *out_length = data_length;
  return true;
}

void encryptFile(const char* input, const char* output) {
  Encrypt("encryptFile", input, output, {ZEM_FILE_KEY});
}

void encryptFileTwice(const char* input, const char* output) {
  // ZEM_FILE_KEY makes the inner layer and ZEM_FILE_KEY_OUTER the one around it; decryptFileTwice
  // and decryptFileTwiceToStream list them the other way round.
  Encrypt("encryptFileTwice", input, output, {ZEM_FILE_KEY, ZEM_FILE_KEY_OUTER});
}

bool decryptFile(const char* input, const char* output) {
  return DecryptToFile("decryptFile", input, output, {ZEM_FILE_KEY});
}

bool decryptFileTwice(const char* input, const char* output) {
  return DecryptToFile("decryptFileTwice", input, output, {ZEM_FILE_KEY_OUTER, ZEM_FILE_KEY});
}

bool decryptFileToStream(const char* path, std::stringstream& stream) {
  return DecryptToStream("decryptFileToStream", path, stream, {ZEM_FILE_KEY});
}

bool decryptFileTwiceToStream(const char* path, std::stringstream& stream) {
  return DecryptToStream("decryptFileTwiceToStream", path, stream,
                         {ZEM_FILE_KEY_OUTER, ZEM_FILE_KEY});
}

// Lets the extension choose: "en" has one layer, "en2" has two, and any other file is passed on as
// it is. A null or empty path is logged only as information, but still returns false.
bool decryptFileByExeNameToStream(const char* path, std::stringstream& stream) {
  if (!path || !*path) {
    ZEM_LOG(kLogInfo, kTag, "create custom net without net file");
    return false;
  }
  const std::string extension = GetFileExtName(path);
  if (extension == "en") {
    if (decryptFileToStream(path, stream)) return true;
    ZEM_LOG(kLogError, kTag, "open and decrypt the %s file failed", path);
    return false;
  }
  if (extension == "en2") {
    if (decryptFileTwiceToStream(path, stream)) return true;
    ZEM_LOG(kLogError, kTag, "open and twice_decrypt the %s file failed", path);
    return false;
  }
  std::string content;
  if (!ReadFile(path, content)) {
    ZEM_LOG(kLogError, kTag, "open the %s file failed", path);
    return false;
  }
  stream.write(content.data(), content.size());
  return true;
}

}  // namespace zem
