#pragma once

#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace plat {

/// A library that is found at run time by its bare file name: first among the modules built into the program,
/// then as a shared object in the program's own folder, nowhere else. The CANopen master is built in
/// from the start (can/cop_library.h). Any thread may call.
class Module {
 public:
  /// None when there is no such module, or when the name holds a folder.
  [[nodiscard]] static std::unique_ptr<Module> open(std::string_view file_name);
  /// Opens the shared object at that path, without searching for it.
  [[nodiscard]] static std::unique_ptr<Module> open_path(std::string_view path);
  virtual ~Module() = default;

  /// The function of that name, or null.
  template <class F>
  [[nodiscard]] F* function(const char* name) const {
    return reinterpret_cast<F*>(find(name));
  }

  using Function = std::pair<const char*, void*>;
  /// Makes a module of functions that are part of the program, in place of one of that name. Case of the file
  /// name is ignored.
  static void add_builtin(std::string_view file_name, const std::vector<Function>& functions);
  /// Whoever has opened the module keeps it.
  static void remove_builtin(std::string_view file_name);

 protected:
  [[nodiscard]] virtual void* find(const char* name) const = 0;
};

}  // namespace plat
