#include "platform/processes/module.h"

#include <dlfcn.h>

#include <filesystem>
#include <map>
#include <string>

#include "platform/can/cop_library.h"
#include "platform/files/files.h"
#include "platform/processes/program.h"
#include "platform/text.h"
#include "platform/threads/shared.h"

namespace plat {

namespace {

/// The addresses of a module's functions, by their names.
using Functions = std::map<std::string, void*, std::less<>>;

/// The modules that are built into the program, by their file names in lower case.
using Modules = std::map<std::string, Functions>;

/// Returns the modules that are built in from the start.
Modules own_modules() {
  Modules modules;
  for (const auto& [file_name, functions] : cop::libraries()) {
    modules[lower(file_name)] = Functions(functions.begin(), functions.end());
  }
  return modules;
}

Guarded<Modules>& builtin_modules() {
  static Guarded<Modules> modules(own_modules());
  return modules;
}

/// An opened module whose functions are built into the program. The object has its own copy of the table of
/// these functions, so it stays usable when add_builtin() or remove_builtin() changes the list of built-in
/// modules.
class BuiltinModule : public Module {
 public:
  explicit BuiltinModule(Functions functions) : functions_(std::move(functions)) {}

 private:
  void* find(const char* name) const override {
    const auto function = functions_.find(name);
    return function == functions_.end() ? nullptr : function->second;
  }

  Functions functions_;
};

/// A module that is a library file.
class SharedObject : public Module {
 public:
  explicit SharedObject(void* library) : library_(library) {}
  ~SharedObject() override { dlclose(library_); }

 private:
  void* find(const char* name) const override { return dlsym(library_, name); }

  void* library_;
};

}  // namespace

std::unique_ptr<Module> Module::open(std::string_view file_name) {
  if (file_name.empty() || file_name.find_first_of("/\\:") != std::string_view::npos) return nullptr;

  auto builtin = builtin_modules().with([&](auto& modules) -> std::unique_ptr<Module> {
    const auto module = modules.find(lower(file_name));
    return module == modules.end() ? nullptr : std::make_unique<BuiltinModule>(module->second);
  });
  if (builtin) return builtin;

  const auto folder = std::filesystem::path(program_path()).parent_path();
  return open_path((folder / file_name).string());
}

std::unique_ptr<Module> Module::open_path(std::string_view path) {
  // The system gets only an absolute path. It would look for a bare name in its own folders, and take an
  // empty name for the program itself.
  std::error_code no_path;
  const std::filesystem::path file = std::filesystem::absolute(host_path(path), no_path);
  if (file.empty()) return nullptr;
  void* const library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  return library ? std::make_unique<SharedObject>(library) : nullptr;
}

void Module::add_builtin(std::string_view file_name, const std::vector<Function>& functions) {
  Functions table(functions.begin(), functions.end());
  builtin_modules().with([&](auto& modules) { modules[lower(file_name)] = std::move(table); });
}

void Module::remove_builtin(std::string_view file_name) {
  builtin_modules().with([&](auto& modules) { modules.erase(lower(file_name)); });
}

}  // namespace plat
