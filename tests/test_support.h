#pragma once

#include <locale.h>
#include <xmmintrin.h>

#include <algorithm>
#include <array>
#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <locale>
#include <stdexcept>
#include <string>
#include <vector>

#include "zem/config/instruction_sets.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem_core.h"

namespace zem::test {

// Collects the log lines of one test, without their line ends.
class LogLines {
 public:
  LogLines() : previous_(ZEMGetLogFuncSimple()) {
    Lines().clear();
    ZEMSetLogFuncSimple([](int level, const char* line) {
      std::string text = line;
      while (!text.empty() && (text.back() == '\n' || text.back() == '\r')) text.pop_back();
      Lines().push_back({level, text});
    });
  }
  ~LogLines() { ZEMSetLogFuncSimple(previous_); }

  // How many lines hold the text.
  int Count(const std::string& text) const {
    int count = 0;
    for (const Line& line : Lines()) count += line.text.find(text) != std::string::npos;
    return count;
  }
  bool Has(const std::string& text) const { return Count(text) > 0; }

  struct Line {
    int level;
    std::string text;
  };
  static std::vector<Line>& Lines() {
    static std::vector<Line> lines;
    return lines;
  }

 private:
  ZEMLogFuncSimple previous_;
};

// How this thread calculates, without the flags of what has happened in it.
inline unsigned ArithmeticSettings() { return _mm_getcsr() & ~_MM_EXCEPT_MASK; }
inline constexpr unsigned kTinyNumbersAreZero = 0x8040;  // among these, as results and as operands

// A folder that goes with the test.
class TempFolder {
 public:
  TempFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "zem_test_XXXXXX").string();
    path_ = mkdtemp(name.data());
  }
  ~TempFolder() { std::filesystem::remove_all(path_); }

  std::string path() const { return path_; }
  // Writes a file and gives its path.
  std::string Write(const std::string& name, const std::string& content) const {
    const std::string file = path_ + "/" + name;
    std::ofstream(file, std::ios::binary) << content;
    return file;
  }

 private:
  std::string path_;
};

// A key of the process-wide configuration, for one test.
class KVConfig {
 public:
  KVConfig(const char* key, const char* value, const char* afterwards = "")
      : key_(key), afterwards_(afterwards) {
    ZEMSetKVConfig(key, value);
  }
  ~KVConfig() { ZEMSetKVConfig(key_, afterwards_); }

 private:
  const char* key_;
  const char* afterwards_;
};

// The host writes 1.234,5, for one test, with C's functions as with C++'s.
class GermanHost {
 public:
  GermanHost() {
    // A kind of file, the number of its values, where each begins, and the values.
    const int32_t words[] = {0x20031114, 6, 32, 34, 36, 40, 44, 48};
    std::string rules(reinterpret_cast<const char*>(words), sizeof(words));
    rules.append(",\0.\0\3\0\0\0,\0\0\0.\0\0\0", 17);
    std::filesystem::create_directory(rules_.path() + "/zem");
    rules_.Write("zem/LC_NUMERIC", rules);
    setenv("LOCPATH", rules_.path().c_str(), 1);
    if (!setlocale(LC_NUMERIC, "zem")) throw std::runtime_error("the host can't write commas");
  }
  ~GermanHost() {
    setlocale(LC_NUMERIC, "C");
    unsetenv("LOCPATH");
    std::locale::global(previous_);
  }

 private:
  struct Punctuation : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };
  const TempFolder rules_;
  std::locale previous_ = std::locale::global(std::locale(std::locale(), new Punctuation));
};

// The host's "I" isn't the capital of "i", for one test, with C's tables as with C++'s functions.
// Its \xFD is a letter.
class TurkishHost {
 public:
  TurkishHost() {
    std::copy_n(rules_.__ctype_tolower - 128, small_.size(), small_.begin());
    std::copy_n(rules_.__ctype_toupper - 128, large_.size(), large_.begin());
    small_[128 + 'I'] = 'I';
    large_[128 + 'i'] = 'i';
    std::copy_n(rules_.__ctype_b - 128, kinds_.size(), kinds_.begin());
    kinds_[128 + 0xFD] = kinds_[128 + 'i'];
    rules_.__ctype_b = kinds_.data() + 128;
    rules_.__ctype_tolower = small_.data() + 128;
    rules_.__ctype_toupper = large_.data() + 128;
    uselocale(&rules_);
  }
  ~TurkishHost() {
    uselocale(LC_GLOBAL_LOCALE);
    std::locale::global(previous_);
  }

 private:
  struct Letters : std::ctype<char> {
    char do_tolower(char c) const override { return c == 'I' ? c : ctype::do_tolower(c); }
    const char* do_tolower(char* text, const char* end) const override {
      for (; text != end; ++text) *text = do_tolower(*text);
      return end;
    }
  };
  __locale_struct rules_ = *newlocale(LC_ALL_MASK, "C", nullptr);
  std::array<int, 384> small_, large_;  // for -128 to 255
  std::array<unsigned short, 384> kinds_;
  std::locale previous_ = std::locale::global(std::locale(std::locale(), new Letters));
};

// A core configuration file that marks running modes as unsupported, for one test: 2 sends layers
// down their plain roads, 46 holds them to 8 lanes. It empties the keys of KVConfig.
class RuledOut {
 public:
  explicit RuledOut(std::initializer_list<int> modes) {
    std::string script;
    for (const int mode : modes) {
      script += "Lua2C('kLuaCmdSetRunningModeSupportCode', " + std::to_string(mode) + ", 5)\n";
    }
    GetGlobalInstance()->core_config().SetConfigFile(folder_.Write("modes.lua", script));
  }
  ~RuledOut() { GetGlobalInstance()->core_config().SetConfigFile(""); }

 private:
  TempFolder folder_;
};

// The processor seems to lack fused multiply-add, and with it 16 lanes.
class WithoutFma {
 public:
  WithoutFma() : had_(ZEMDevInfo::IsSupportFMAInner()) { ZEMDevInfo::_support_fma = false; }
  ~WithoutFma() { ZEMDevInfo::_support_fma = had_; }

 private:
  bool had_;
};

// The processor seems to lack dot products of bytes.
class WithoutVnni {
 public:
  WithoutVnni() { ZEMDevInfo::_support_avx_vnni = ZEMDevInfo::_support_avx512_vnni = false; }
  ~WithoutVnni() {
    ZEMDevInfo::_support_avx_vnni = had_;
    ZEMDevInfo::_support_avx512_vnni = had_wide_;
  }

 private:
  bool had_ = ZEMDevInfo::IsSupportAVXVNNIInner();
  bool had_wide_ = ZEMDevInfo::IsSupportAVX512VNNIInner();
};

// Calls work(name) with each vector type that mode 2's kernels have on this processor.
template <typename Work>
void WithEachVectorType(Work work) {
  work("the widest lanes");
  if (UseAvx512()) {
    const RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
    work("8 lanes");
  }
  const WithoutFma unfused;
  const WithoutVnni no_dot_products;
  work("8 lanes, not fused");
}

}  // namespace zem::test
