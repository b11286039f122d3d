#include <locale.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// What our copy of Lua finds in place of some names of the C library: see cmake/private_lua.cmake.

namespace {

// Always the same object, which nobody has to free.
locale_t PlainLocale() { return newlocale(LC_ALL_MASK, "C", nullptr); }

int Print(char* text, size_t size, const char* format, va_list values) {
  const locale_t host = uselocale(PlainLocale());
  const int count = std::vsnprintf(text, size, format, values);
  uselocale(host);
  return count;
}

}  // namespace

extern "C" {

// Debian compiles Lua for programs, so it can't reach variables of another library.
std::FILE* zem_lua_stdin = stdin;
std::FILE* zem_lua_stdout = stdout;
std::FILE* zem_lua_stderr = stderr;

// Scripts write and read numbers with a decimal point, whatever locale the host has set, or is
// setting meanwhile.

lconv* zem_lua_localeconv() {
  static char point[] = ".";
  static lconv conventions = [] {
    lconv plain{};
    plain.decimal_point = point;
    return plain;
  }();
  return &conventions;
}

double zem_lua_strtod(const char* text, char** end) { return strtod_l(text, end, PlainLocale()); }

int zem_lua_snprintf(char* text, size_t size, const char* format, ...) {
  va_list values;
  va_start(values, format);
  const int count = Print(text, size, format, values);
  va_end(values);
  return count;
}

int zem_lua_snprintf_chk(char* text, size_t size, int, size_t, const char* format, ...) {
  va_list values;
  va_start(values, format);
  const int count = Print(text, size, format, values);
  va_end(values);
  return count;
}

// Letters are those of the plain locale too: a Turkish host's "Intel" has other small letters.

int zem_lua_strcoll(const char* a, const char* b) { return std::strcmp(a, b); }

const unsigned short** zem_lua_ctype_b_loc() {
  static const unsigned short* kinds = PlainLocale()->__ctype_b;
  return &kinds;
}

const int** zem_lua_ctype_tolower_loc() {
  static const int* letters = PlainLocale()->__ctype_tolower;
  return &letters;
}

const int** zem_lua_ctype_toupper_loc() {
  static const int* letters = PlainLocale()->__ctype_toupper;
  return &letters;
}
}
