#pragma once

#include <string>

// Where the host keeps the OpenVINO run-time. Paths have the platform's separators.
namespace zem {

// The plug-in directory "openvino", or the working directory.
std::string OpenVINODirectory();
// The run-time's library there, as platform::OpenLibrary takes it.
std::string OpenVINOLibraryPath();
// Whether it can be read, under that name or the platform's own.
bool HasOpenVINOLibrary();

}  // namespace zem
