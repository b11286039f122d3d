#include <cstdio>

// The standard streams under the names that our copy of Lua knows: see cmake/private_lua.cmake.
extern "C" {
std::FILE* zem_lua_stdin = stdin;
std::FILE* zem_lua_stdout = stdout;
std::FILE* zem_lua_stderr = stderr;
}
