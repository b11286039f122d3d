// Reads the processor's CPUID registers and brand text, and turns them into feature flags and
// model numbers. Reading and judging are kept apart: FeaturesOf depends on nothing but the
// registers it is given, so it also answers for values that don't come from this machine. The AVX
// and AVX-512 flags need more than their CPUID bits: XCR0 must show that the operating system
// saves their registers.
#define ZEM_LOG_FILE "zemdevinfo"

#include "config/cpu.h"

#include <cpuid.h>

#include <cstdlib>
#include <cstring>

#include "config/bounded_regex.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr uint32_t kXsaveOsxsaveAvx = 7u << 26;
constexpr uint64_t kAvxState = 3u << 1;     // SSE and AVX registers
constexpr uint64_t kAvx512State = 7u << 5;  // mask registers and both halves of the wide ones

uint64_t ReadXcr0() {
  uint32_t low = 0;
  uint32_t high = 0;
  // The instruction takes the register's number in ecx and returns the value in two halves, edx
  // above eax.
  __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return static_cast<uint64_t>(high) << 32 | low;
}

bool FindNumbers(const std::string& brand, const char* pattern, int& first, int& second) {
  // Both compiling the pattern and matching may throw. The numbers are written only after a match,
  // so a failure leaves them as they were.
  try {
    std::smatch match;
    if (!std::regex_search(brand, match, MakeRegex(pattern, std::regex::icase))) return false;
    first = std::atoi(match[1].str().c_str());
    second = std::atoi(match[2].str().c_str());
    return true;
  } catch (const std::regex_error& error) {
    ZEM_LOG(kLogError, "zem.ZEMDevInfo", "regex_error happened, code:[%d], error:[%s]",
            static_cast<int>(error.code()), error.what());
    return false;
  }
}

}  // namespace

CpuRegisters ReadCpuRegisters() {
  CpuRegisters registers;
  uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;
  if (__get_cpuid(1, &eax, &ebx, &ecx, &edx)) {
    registers.ecx1 = ecx;
    registers.edx1 = edx;
  }
  // Without these bits the instruction that reads XCR0 is illegal.
  if ((registers.ecx1 & kXsaveOsxsaveAvx) == kXsaveOsxsaveAvx) registers.xcr0 = ReadXcr0();
  // If the processor lacks this leaf, the fields stay 0 and the features read from them come out
  // false.
  if (__get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx)) {
    registers.ebx7 = ebx;
    registers.ecx7 = ecx;
    // Here eax is the highest subleaf, so it tells whether subleaf 1 exists. That call overwrites
    // ebx and ecx, which is why they are stored first.
    if (eax >= 1 && __get_cpuid_count(7, 1, &eax, &ebx, &ecx, &edx)) registers.eax7_1 = eax;
  }
  return registers;
}

CpuFeatures FeaturesOf(const CpuRegisters& r) {
  const auto bit = [](uint32_t word, int index) { return (word >> index & 1) != 0; };
  const bool avx =
      (r.ecx1 & kXsaveOsxsaveAvx) == kXsaveOsxsaveAvx && (r.xcr0 & kAvxState) == kAvxState;
  // An XCR0 of 0x7 allows AVX alone; 0xe7 allows AVX-512 as well.
  const bool avx512 = avx && (r.xcr0 & kAvx512State) == kAvx512State;
  return {
      .mmx = bit(r.edx1, 23),
      .sse = bit(r.edx1, 25),
      .sse2 = bit(r.edx1, 26),
      .sse3 = bit(r.ecx1, 0),
      .ssse3 = bit(r.ecx1, 9),
      .sse41 = bit(r.ecx1, 19),
      .sse42 = bit(r.ecx1, 20),
      .avx = avx,
      .avx2 = avx && bit(r.ebx7, 5),
      .fma = bit(r.ecx1, 12),
      .avx512f = avx512 && bit(r.ebx7, 16),
      .avx512pf = avx512 && bit(r.ebx7, 26),
      .avx512er = avx512 && bit(r.ebx7, 27),
      .avx512cd = avx512 && bit(r.ebx7, 28),
      .avx_vnni = avx && bit(r.eax7_1, 4),
      .avx512_vnni = avx512 && bit(r.ebx7, 30) && bit(r.ecx7, 11),
      .avx512_vbmi = avx512 && bit(r.ecx7, 1),
  };
}

std::string ReadCpuBrand() {
  std::string brand;
  for (uint32_t leaf = 0x80000002; leaf <= 0x80000004; ++leaf) {
    uint32_t words[4] = {};
    __get_cpuid(leaf, &words[0], &words[1], &words[2], &words[3]);
    char piece[sizeof(words)];
    std::memcpy(piece, words, sizeof(words));
    // The text is padded with zeros, but a full piece of 16 bytes has no terminator, hence the
    // bounded length.
    brand.append(piece, strnlen(piece, sizeof(piece)));
  }
  return brand;
}

bool IsIntelCoreBrand(const std::string& brand, int& core, int& model) {
  // At least two characters must follow the digits: "i7-8700K" at the very end fails, while
  // "i5-1135G7" gives 5 and 1135.
  return FindNumbers(brand, "intel.+core.+i(\\d*)-(\\d*)\\D.+", core, model);
}

bool IsAmdCoreBrand(const std::string& brand, int& series, int& model) {
  return FindNumbers(brand, "amd.+ryzen\\s+(\\d)\\s+(\\d+)\\D.+", series, model);
}

}  // namespace zem
