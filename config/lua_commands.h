#pragma once

#include <list>
#include <optional>
#include <string>
#include <vector>

namespace zem {

// Runs one of the commands that every script may use; empty for a name that is none of them.
std::optional<std::list<std::string>> RunBuiltInCommand(const std::string& command,
                                                        const std::vector<std::string>& params);

}  // namespace zem
