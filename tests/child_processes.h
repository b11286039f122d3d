#pragma once

#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

namespace zem::test {

inline int OwnProcess() { return std::stoi(std::filesystem::read_symlink("/proc/self").string()); }

// Those that have ended and that nobody has waited for are among them.
inline std::vector<int> ChildrenOf(int process) {
  std::vector<int> children;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const std::string name = entry.path().filename();
    if (name.find_first_not_of("0123456789") != std::string::npos) continue;
    std::ifstream file(entry.path() / "stat");
    std::string line;
    std::getline(file, line);
    const size_t behind_name = line.rfind(") ");  // then a letter for its state, then its parent
    if (behind_name == std::string::npos) continue;
    if (std::stoi(line.substr(behind_name + 4)) == process) children.push_back(std::stoi(name));
  }
  return children;
}

inline size_t OpenFiles() {
  const std::filesystem::directory_iterator files("/proc/self/fd");
  return std::distance(begin(files), end(files));
}

// False when the condition doesn't come true for a long while.
template <typename Condition>
bool Eventually(Condition condition) {
  for (int i = 0; i < 1000; ++i) {
    if (condition()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return false;
}

}  // namespace zem::test
