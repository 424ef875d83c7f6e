#pragma once

#include <algorithm>
#include <string>
#include <vector>

namespace plat {

/// The arguments as the system takes them to start a program. They point into `arguments`.
inline std::vector<char*> argument_list(std::vector<std::string>& arguments) {
  std::vector<char*> list(arguments.size() + 1);
  std::ranges::transform(arguments, list.begin(), [](std::string& argument) { return argument.data(); });
  return list;
}

}  // namespace plat
