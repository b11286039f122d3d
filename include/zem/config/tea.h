#pragma once

#include <cstdint>
#include <sstream>
#include <string>

#include "zem_core.h"

namespace zem {

// The cipher of .en and .en2 files and of usage reports: TEA with 16 rounds, chained, in a frame
// that tells a damaged message from a sound one. Keys are 16 bytes.
inline constexpr int kTeaRounds = 16;
void teaEncryptBlock(const uint8_t* in, const uint8_t* key, uint8_t* out, int rounds = kTeaRounds);
void teaDecryptBlock(const uint8_t* in, const uint8_t* key, uint8_t* out, int rounds = kTeaRounds);
// Writes length + 10 bytes, rounded up to a multiple of 8.
void teaEncrypt(const uint8_t* in, int64_t length, uint8_t* out, int64_t* out_length,
                const uint8_t* key);
std::string teaEncrypt(const std::string& plain, const uint8_t* key);
// *out_length holds the room at `out` and receives the plain length. False for a damaged message.
bool teaDecrypt(const uint8_t* in, int64_t length, uint8_t* out, int64_t* out_length,
                const uint8_t* key);
// Replaces the source of a frame's random bytes; null restores it.
void SetTeaRandomForTest(uint8_t (*random_byte)());

ZEM_API void encryptFile(const char* input, const char* output);
ZEM_API void encryptFileTwice(const char* input, const char* output);
// False, with nothing written, when the file can't be read or is damaged.
ZEM_API bool decryptFile(const char* input, const char* output);
ZEM_API bool decryptFileTwice(const char* input, const char* output);
ZEM_API bool decryptFileToStream(const char* path, std::stringstream& stream);
ZEM_API bool decryptFileTwiceToStream(const char* path, std::stringstream& stream);
// As the extension says: en, en2, or a plain file.
ZEM_API bool decryptFileByExeNameToStream(const char* path, std::stringstream& stream);

}  // namespace zem
