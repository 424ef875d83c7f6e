#pragma once

#include <algorithm>
#include <string>
#include <vector>

namespace plat {

/// Returns the arguments in the form in which the system takes them to start a program: as a list of pointers
/// that ends with null. The pointers point into `arguments`, which therefore has to stay as it is.
inline std::vector<char*> argument_list(std::vector<std::string>& arguments) {
  std::vector<char*> list(arguments.size() + 1);
  std::ranges::transform(arguments, list.begin(), [](std::string& argument) { return argument.data(); });
  return list;
}

}  // namespace plat
