#pragma once

#include <cstdint>
#include <string>
#include <vector>

// What differs between operating systems, as far as all rooms need it. Sockets, processes, shared
// memory and compute devices have files of their own beside this one.
namespace zem::platform {

// Opens a shared library: the name as given, then this platform's form of it ("zem_core.dll" is
// libzem_core.so here), first beside this library, then where the system looks. A name with a
// folder is looked for only there. Null when missing.
void* OpenLibrary(const std::string& name);
void* FindSymbol(void* library, const char* name);
// The platform's name of a program or library that protocols name with .exe or .dll. A folder
// before it stays.
std::string NativeFileName(const std::string& name);
// The folder that really holds this library, without a separator at the end.
std::string OwnDirectory();

uint64_t CurrentThreadId();
// False when the system refuses; names are cut to what it can keep.
bool SetCurrentThreadName(const std::string& name);

int LogicalCpuCount();
int PhysicalCpuCount();       // 0 when unknown
uint64_t TotalMemoryBytes();  // 0 when unknown
// "major.minor.build". Block lists and hosts' scripts compare such numbers, so it is one of their
// kind and not the kernel's.
std::string SystemVersion();
void SetSystemVersionForTest(const std::string& version);  // empty: the true one again
// Manufacturer and product number of the main board; false when either can't be read.
bool BoardName(std::string& manufacturer, std::string& product);
std::vector<std::string> ProcessorNames();  // one for each processor that tells

inline constexpr char kPathSeparator = '/';
inline constexpr char kPathListSeparator = ':';
// A path as this system writes it: backslashes become slashes.
std::string NativePath(const std::string& path);
// Name of the first file in a directory that matches a pattern with * and ?; false when none does.
bool FindFile(const std::string& directory, const std::string& pattern, std::string& name);
bool IsDirectory(const std::string& path);
bool MakeDirectory(const std::string& path);  // one level

}  // namespace zem::platform
