#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "platform/settings.h"
#include "support/host/system_commands.h"
#include "support/host/temporary_folder.h"
#include "upgrade/upgradelib.h"

/// The library as its callers see it, in an empty drive C:, with stand-ins for all that it starts.
class UpgradeFixture : public testing::Test {
 protected:
  using Kind = tw_upgradelib_kind;
  using Lines = std::vector<std::string>;

  void TearDown() override {
    tw_upgradelib_cleanup();
    lines_.clear();
  }

  static int init(Kind kind) {
    const tw_upgradelib_config config{
        kind, [](const char* text, int level) {
          lines_.push_back(tw_upgradelib_level_name(level) + (": " + std::string(text)));
        }};
    return tw_upgradelib_init(&config);
  }
  /// What the callback was told since the last call, as "Level: text".
  static Lines told() { return std::exchange(lines_, {}); }

  /// That an entry point succeeded and told these lines, or failed for one of the library's own reasons.
  static void expect_success(int result, const Lines& lines) {
    EXPECT_EQ(told(), lines);
    EXPECT_EQ(result, 0) << testing::PrintToString(lines);
  }
  static void expect_refusal(int result, const std::string& reason) {
    EXPECT_EQ(told(), Lines{"Error: upgradelib: " + reason});
    EXPECT_EQ(result, -1) << reason;
  }

  void configure(const std::string& sections) const {
    c.write("upgrade_configuration.json", '{' + sections + '}');
  }
  /// From now on that stand-in ends with `code`, after the shell commands `work`.
  void let_end(const std::string& program, unsigned code, const std::string& work = {}) const {
    c.write(program + ".does", work + "\necho " + std::to_string(code) + " >&$ELKFW_EXIT_FD\n");
  }
  /// The stand-ins' calls since the last time: a line each, every argument in brackets, the drive's folder as
  /// "C:".
  [[nodiscard]] std::string started() const {
    std::string calls = c.read("started");
    c.write("started", "");
    const std::string folder = c.path();
    for (std::size_t at; (at = calls.find(folder)) != std::string::npos;)
      calls.replace(at, folder.size(), "C:");
    return calls;
  }

  static constexpr const char* stand_in = R"(
      { printf '[%s]' "${0##*/}" "$@"; echo; } >>started
      if [ -f "${0##*/}.does" ]; then . "./${0##*/}.does"; fi)";
  static inline const std::string configuration = R"(C:\upgrade_configuration.json)";

 private:
  static inline Lines lines_;
  const SystemCommands commands_{{"msiexec", stand_in}, {"pnputil", stand_in}, {"launcher", stand_in}};
  const plat::SettingOverride launcher_{"setup_launcher", "launcher"};

 protected:
  const TemporaryFolder c;
};
