#pragma once

#include <initializer_list>
#include <source_location>
#include <string>
#include <utility>

#include "platform/device.h"
#include "zem_core.h"

namespace zem {

class ZEMRTResourceD3D;

// Where a layer's program comes from.
struct ShaderInfo {
  static constexpr int32_t kBuiltIn = 2;

  // The program must last as long as the library.
  constexpr ShaderInfo(const Program& program) : bytecode(&program), size(sizeof(program)) {}

  int32_t kind = kBuiltIn;  // any other: a source file, which nothing here compiles
  const char* name = "";    // of that file
  const void* bytecode;
  uint32_t size;
};

// "forword" is the program of a pass with an output of its own, "forword_inplace" that of one in
// place. Layers that choose by themselves have other names.
//
// Tables are constants without a destructor: loopers still run nets while the process ends.
struct ShaderTable {
  std::initializer_list<std::pair<const char*, ShaderInfo>> entries;
  // The layer's log lines bear the name of this file.
  std::source_location where = std::source_location::current();
};

// Where source files would lie.
std::string GetD3DKernelDir();

struct ShaderLoader {
  // Null on failure.
  Ref<ID3D11ComputeShader> LoadShaderFromInfo(const ZEMRTResourceD3D& rt,
                                              const ShaderInfo& info) const;
};

}  // namespace zem
