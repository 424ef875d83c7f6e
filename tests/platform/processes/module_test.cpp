/*
 * Checks where modules are looked up: among the built-in ones and in the program's own folder.
 * TemporaryFolder moves the working folder elsewhere, so a module found there would give a wrong
 * search away.
 */
#include "platform/processes/module.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/processes/program.h"
#include "support/host/temporary_folder.h"

namespace {

int builtin_answer() {
  return 7;
}

}  // namespace

TEST(Module, IsBuiltInOrBesideTheProgram) {
  const TemporaryFolder elsewhere;
  const auto beside = plat::Module::open("probe_module.so");
  ASSERT_TRUE(beside);
  EXPECT_EQ(beside->function<int()>("probe_answer")(), 42);
  EXPECT_FALSE(beside->function<int()>("other"));

  // From here on the built-in module hides the file of the same name, whatever the case of the
  // letters; probe_answer is therefore no longer found.
  plat::Module::add_builtin("Probe_Module.so", {{"answer", reinterpret_cast<void*>(builtin_answer)}});
  const auto builtin = plat::Module::open("probe_module.SO");
  ASSERT_TRUE(builtin);
  EXPECT_EQ(builtin->function<int()>("answer")(), 7);
  EXPECT_FALSE(builtin->function<int()>("probe_answer"));
}

TEST(Module, IsFoundNowhereElse) {
  const TemporaryFolder working;
  const auto program_folder = std::filesystem::path(plat::program_path()).parent_path();
  std::filesystem::copy_file(program_folder / "probe_module.so", "here.so");
  // The very file that opens by its bare name is refused by its full path.
  const std::string outside = program_folder / "probe_module.so";
  for (const char* name : {"here.so", "./here.so", outside.c_str(), "libc.so.6", "platform_tests", "..", ""})
    EXPECT_FALSE(plat::Module::open(name)) << name;
}
