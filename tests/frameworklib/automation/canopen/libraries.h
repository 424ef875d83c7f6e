#pragma once

#include <algorithm>
#include <string_view>
#include <type_traits>
#include <vector>

#include "frameworklib/automation/canopen/cop_calls.h"
#include "platform/can/cop_library.h"

/// The built-in CANopen libraries, for a test that loads or changes one. At its end they are as the program
/// has them at its start: whole, and not loaded.
class CopLibraries {
 public:
  CopLibraries() = default;
  ~CopLibraries() {
    COPLIB_Cleanup();
    // Takes the test's log callback away.
    const CopConfig silent{.generation = 4};
    COPLIB_Init(&silent, nullptr);
    COPLIB_Cleanup();
    for (const auto& [fileName, functions] : plat::cop::libraries())
      plat::Module::add_builtin(fileName, functions);
  }

  // Both count from the next time that the library is loaded.
  void Remove(int generation, std::string_view name) { Put(generation, name, nullptr); }
  template <class Type>
  void Replace(int generation, std::string_view name, std::type_identity_t<Type>* function) {
    Put(generation, name, reinterpret_cast<void*>(function));
  }

 private:
  void Put(int generation, std::string_view name, void* function) {
    auto& [fileName, functions] = libraries_.at(generation - 4);
    std::ranges::find(functions, name, &plat::Module::Function::first)->second = function;
    plat::Module::add_builtin(fileName, functions);
  }

  std::vector<plat::cop::Library> libraries_ = plat::cop::libraries();
};
