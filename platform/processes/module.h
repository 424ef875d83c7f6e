#pragma once

#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace plat {

/// A library that the program opens at run time, and whose functions it finds by their names. A module is
/// either built into the program under the file name of a library, as the CANopen master is from the start
/// (can/cop_library.h), or it is a real library file (a shared object). Any thread may call.
class Module {
 public:
  /// Opens the built-in module of that name, or else the library file of that name in the program's own
  /// folder. Returns null when there is neither, or when `file_name` is more than a bare name.
  [[nodiscard]] static std::unique_ptr<Module> open(std::string_view file_name);
  /// Opens the library file at `path`. Returns null when that fails.
  [[nodiscard]] static std::unique_ptr<Module> open_path(std::string_view path);
  virtual ~Module() = default;

  /// Returns the module's function of that name, or null when there is none. F is the function's type, which
  /// nobody checks.
  template <class F>
  [[nodiscard]] F* function(const char* name) const {
    return reinterpret_cast<F*>(find(name));
  }

  using Function = std::pair<const char*, void*>;  ///< a function's name and address
  /// Builds a module into the program, made of these functions. It replaces an earlier built-in module of the
  /// same name. Upper and lower case make no difference in the file name.
  static void add_builtin(std::string_view file_name, const std::vector<Function>& functions);
  /// Removes a built-in module, so that it can't be opened any more. Whoever has opened the module before can
  /// go on using it.
  static void remove_builtin(std::string_view file_name);

 protected:
  [[nodiscard]] virtual void* find(const char* name) const = 0;
};

}  // namespace plat
