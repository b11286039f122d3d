#pragma once

#include <cstdint>
#include <string>

// What can be said of a processor from its registers and its brand text alone.
namespace zem {

struct CpuRegisters {
  uint32_t ecx1 = 0;  // CPUID leaf 1
  uint32_t edx1 = 0;
  uint32_t ebx7 = 0;  // CPUID leaf 7
  uint64_t xcr0 = 0;  // the register states that the operating system saves
  uint32_t ecx7 = 0;
  uint32_t eax7_1 = 0;  // its first subleaf
};

struct CpuFeatures {
  bool mmx, sse, sse2, sse3, ssse3, sse41, sse42, avx, avx2, fma;
  bool avx512f, avx512pf, avx512er, avx512cd;
  bool avx_vnni, avx512_vnni;  // dot products of bytes; the latter with the other byte instructions
  bool avx512_vbmi;            // tables of bytes
};

CpuRegisters ReadCpuRegisters();
CpuFeatures FeaturesOf(const CpuRegisters& registers);

std::string ReadCpuBrand();
// An Intel Core i7-8700 gives 7 and 8700, an AMD Ryzen 7 5800H 7 and 5800. Something must follow
// the model number's letter. For other brands false, with nothing written.
bool IsIntelCoreBrand(const std::string& brand, int& core, int& model);
bool IsAmdCoreBrand(const std::string& brand, int& series, int& model);

}  // namespace zem
