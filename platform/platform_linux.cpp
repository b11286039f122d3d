/*
 * Answers questions about a Linux system and its files from libc calls, /proc and /sys. Most
 * functions stand alone and report failure by null, 0, false or an empty text. Two things are
 * shared: the path of this code's own file, written while the library loads and read by
 * OwnDirectory, through which OpenLibrary finds its neighbours, and the version set for tests,
 * which a mutex guards.
 */
#include <dirent.h>
#include <dlfcn.h>
#include <fnmatch.h>
#include <link.h>
#include <pthread.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <mutex>
#include <set>
#include <utility>

#include "platform/platform.h"

namespace zem::platform {
namespace {

// The sizes are compared first because the subtraction would wrap for a text shorter than `end`,
// and compare would throw.
bool EndsWith(const std::string& text, const std::string& end) {
  return text.size() >= end.size() && text.compare(text.size() - end.size(), end.size(), end) == 0;
}

// A file that is missing or can't be read gives an empty line, which BoardName takes as unknown.
std::string FirstLine(const std::string& path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// The value of "key   : value" lines in /proc/cpuinfo, in file order.
std::vector<std::string> CpuInfoValues(const std::string& key) {
  std::vector<std::string> values;
  std::ifstream file("/proc/cpuinfo");
  for (std::string line; std::getline(file, line);) {
    const size_t colon = line.find(':');
    // The key is compared as a prefix, since tabs may follow it before the colon. "model name"
    // therefore skips the "model" lines, but a short key would also take longer ones that begin
    // with it.
    if (line.compare(0, key.size(), key) != 0 || colon == std::string::npos) continue;
    const size_t start = line.find_first_not_of(' ', colon + 1);
    // A key without a value still adds an entry, so that lists for different keys stay in step.
    values.push_back(start == std::string::npos ? "" : line.substr(start));
  }
  return values;
}

// The file that holds this code, behind all symbolic links. It is found while the library loads:
// the loader's path may be relative to a folder that the host leaves afterwards.
char g_own_path[PATH_MAX];

// Priority 101 runs before this library's ordinary static initializers, so these may already ask
// for the path. The plain array needs no constructor that could run later and wipe it.
[[gnu::constructor(101)]] void FindOwnPath() {
  Dl_info info{};
  void* found = nullptr;
  const int known = dladdr1(reinterpret_cast<void*>(&FindOwnPath), &info, &found, RTLD_DL_LINKMAP);
  const char* const library = known ? static_cast<const link_map*>(found)->l_name : "";
  const char* const path = *library ? library : "/proc/self/exe";  // a program has no name there
  // A failed realpath may leave part of a path behind, which this overwrites. For a program the
  // text is then empty, and OwnDirectory answers ".".
  if (!realpath(path, g_own_path)) std::snprintf(g_own_path, sizeof(g_own_path), "%s", library);
}

std::mutex g_version_mutex;
// Call it only with g_version_mutex held. The string is never destroyed, so threads that still run
// while the process exits can use it.
std::string& TestVersion() {
  static std::string& version = *new std::string;
  return version;
}

}  // namespace

std::string NativeFileName(const std::string& name) {
  if (EndsWith(name, ".dll")) {
    const size_t file = name.rfind(kPathSeparator) + 1;  // 0 without a folder
    // For "plugins/foo.dll", `file` is 8 and the middle part has 15 - 4 - 8 = 3 characters, which
    // makes "plugins/libfoo.so".
    return name.substr(0, file) + "lib" + name.substr(file, name.size() - 4 - file) + ".so";
  }
  if (EndsWith(name, ".exe")) return name.substr(0, name.size() - 4);
  return name;
}

std::string OwnDirectory() {
  const std::string path = g_own_path;
  const size_t slash = path.rfind('/');
  // For a file in the root this is empty, and adding a separator and a name still gives a right
  // path.
  return slash == std::string::npos ? "." : path.substr(0, slash);
}

void* OpenLibrary(const std::string& name) {
  const std::string native = NativeFileName(name);
  std::vector<std::string> candidates = {name, native};
  if (name.find(kPathSeparator) == std::string::npos) {
    // The place between the two makes the neighbour win over a system library of the same name.
    candidates.insert(candidates.begin() + 1, OwnDirectory() + kPathSeparator + native);
  }
  for (const std::string& candidate : candidates) {
    // RTLD_NOW makes a library with unresolved functions fail here, where the next candidate can
    // be tried, and not at a later call.
    if (void* library = dlopen(candidate.c_str(), RTLD_NOW | RTLD_LOCAL)) return library;
  }
  return nullptr;
}

void* FindSymbol(void* library, const char* name) { return dlsym(library, name); }

uint64_t CurrentThreadId() {
  // Not kept in a thread_local: the loader ends the process when it has no memory for one.
  return static_cast<uint64_t>(syscall(SYS_gettid));
}

bool SetCurrentThreadName(const std::string& name) {
  // The kernel keeps 16 bytes with the final zero. A longer name would be refused as a whole, not
  // cut.
  return pthread_setname_np(pthread_self(), name.substr(0, 15).c_str()) == 0;
}

int LogicalCpuCount() { return static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)); }

int PhysicalCpuCount() {
  const std::vector<std::string> packages = CpuInfoValues("physical id");
  const std::vector<std::string> cores = CpuInfoValues("core id");
  std::set<std::pair<std::string, std::string>> distinct;
  // Each logical processor has its own block, so equal positions belong together. Core numbers
  // repeat between packages, hence the pairs: one package of 4 cores with 2 threads each lists 8
  // pairs, 4 of them distinct.
  for (size_t i = 0; i < std::min(packages.size(), cores.size()); ++i) {
    distinct.emplace(packages[i], cores[i]);
  }
  return static_cast<int>(distinct.size());
}

uint64_t TotalMemoryBytes() {
  const long pages = sysconf(_SC_PHYS_PAGES);
  const long page_size = sysconf(_SC_PAGESIZE);
  return pages < 0 || page_size < 0 ? 0 : static_cast<uint64_t>(pages) * page_size;
}

std::string SystemVersion() {
  std::lock_guard lock(g_version_mutex);
  // The result is copied before the lock is released, so a test may change the version meanwhile.
  return TestVersion().empty() ? "10.0.19045" : TestVersion();
}

void SetSystemVersionForTest(const std::string& version) {
  std::lock_guard lock(g_version_mutex);
  TestVersion() = version;
}

bool BoardName(std::string& manufacturer, std::string& product) {
  manufacturer = FirstLine("/sys/class/dmi/id/board_vendor");
  product = FirstLine("/sys/class/dmi/id/product_sku");
  return !manufacturer.empty() && !product.empty();
}

std::vector<std::string> ProcessorNames() { return CpuInfoValues("model name"); }

std::string NativePath(const std::string& path) {
  std::string native = path;
  std::replace(native.begin(), native.end(), '\\', '/');
  return native;
}

bool FindFile(const std::string& directory, const std::string& pattern, std::string& name) {
  DIR* dir = opendir(NativePath(directory).c_str());
  if (!dir) return false;
  std::set<std::string> matches;
  while (const dirent* entry = readdir(dir)) {
    if (fnmatch(pattern.c_str(), entry->d_name, 0) == 0) matches.insert(entry->d_name);
  }
  closedir(dir);
  if (matches.empty()) return false;
  // readdir has no fixed order. The sorted set makes the answer the first name in byte order, the
  // same on each call while the directory is unchanged.
  name = *matches.begin();
  return true;
}

bool IsDirectory(const std::string& path) {
  struct stat info {};
  return stat(NativePath(path).c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

// Also false when the directory exists already; the process's umask narrows the mode.
bool MakeDirectory(const std::string& path) { return mkdir(NativePath(path).c_str(), 0777) == 0; }

}  // namespace zem::platform
