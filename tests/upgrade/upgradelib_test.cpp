/*
 * Checks the rules of the library's entry points and of its configuration file. Calls must come in
 * the order init, check, upgrade, cleanup, and a refused call returns -1 and tells its reason to
 * the callback. Init looks for the configuration in the current folder, writes it with the
 * defaults of the requested kind if it is missing, and leaves an existing one as it is.
 */
#include "corelib/io/json_manager.h"
#include "upgrade_fixture.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

using UpgradeLibrary = UpgradeFixture;

TEST_F(UpgradeLibrary, RefusesCallsOutOfOrder) {
  expect_success(init(Kind::SHELL), {});
  // The refused init changes nothing: its reason still reaches the first callback, and the next
  // line speaks of SHELL, not HMI.
  const tw_upgradelib_config silent{Kind::HMI, nullptr};
  expect_refusal(tw_upgradelib_init(&silent),
                 "bad api call (called tw_upgradelib_init function more than once)");
  expect_refusal(tw_upgradelib_upgrade(), "SHELL is not upgradable");
  expect_success(tw_upgradelib_cleanup(), {});
  expect_success(tw_upgradelib_cleanup(), {});
  // The callback outlasts the cleanup, or this reason would not be heard.
  expect_refusal(tw_upgradelib_check(), "bad api call (upgradelib library not initialized)");

  // An unknown kind passes init and is refused by the calls after it, cleanup included.
  expect_success(init(Kind{9}), {});
  for (const auto call : {tw_upgradelib_check, tw_upgradelib_upgrade, tw_upgradelib_cleanup}) {
    expect_refusal(call(), "bad api call (upgradelib no implementation instance)");
  }
  // The soft PLC's project with the former callback, and the file has only the shell's section.
  expect_refusal(tw_upgradelib_init(nullptr), "PLC install path is empty. Check file: " + configuration);
}

TEST_F(UpgradeLibrary, LetsNothingOutThatTheCallbackThrows) {
  const tw_upgradelib_config config{Kind::AUTOMATIC, [](const char*, int) { throw 1; }};
  // Telling that the configuration is missing throws. The failed init must leave the library free
  // for the next one, without a cleanup.
  EXPECT_EQ(tw_upgradelib_init(&config), -1);
  EXPECT_EQ(init(Kind::SHELL), 0);
}

TEST_F(UpgradeLibrary, WritesAMissingFileOnceWithOneSection) {
  // Automatic mode has no defaults to write, so the file holds just the PLC section afterwards.
  expect_refusal(init(Kind::AUTOMATIC), "Input json file not exist create it in " + configuration);
  expect_success(init(Kind::PLC), {});
  const tw::io::JsonManager document(configuration);
  EXPECT_EQ(document.root().size(), 1u);
  const Lines files = document.get<Lines>("plc_upgrade.files_to_update").value;
  ASSERT_EQ(files.size(), 89u);
  EXPECT_EQ(files.back(), R"(PlcLogic\visu\write48.bmp)");

  const std::string written = c.read("upgrade_configuration.json");
  tw_upgradelib_cleanup();
  // A section that is missing from an existing file is reported, not added.
  expect_refusal(init(Kind::HMI), "HMI update path is empty. Check file: " + configuration);
  EXPECT_EQ(c.read("upgrade_configuration.json"), written);

  std::filesystem::create_directory("other");
  std::filesystem::current_path("other");
  expect_success(init(Kind::HMI), {});
  EXPECT_NE(c.read("other/upgrade_configuration.json"), "");
}

TEST_F(UpgradeLibrary, NamesTheFirstBadSetting) {
  const std::string folders = R"("install_path": "a", "update_path": "b")";
  // Each string adds one setting to the one before, so that the next missing one is named. The
  // number 5 passes as a tag, whereas a text instead of a list, or a list instead of a text,
  // counts as empty.
  const std::string tagged = folders + R"(, "version_name_tag": 5)";
  const std::string one_file = tagged + R"(, "files_to_update": ["c"])";
  const std::string two_files = tagged + R"(, "files_to_update": ["c", "d"])";
  const struct {
    Kind kind;
    std::string section, keys, reason;
  } cases[] = {
      {Kind::SHELL, "shell", R"("install_path": "a", "update_path": "")",
       "SHELL update path is empty. Check"},
      {Kind::SHELL, "shell", folders, "SHELL version name tag is empty. Check"},
      {Kind::SHELL, "shell", tagged + R"(, "files_to_update": "c")", "SHELL files to update is empty. Check"},
      {Kind::PLC, "plc", one_file, "PLC service name is empty. Check"},
      {Kind::PLC, "plc", one_file + R"(, "service_name": "e")", "PLC process name is empty. Check"},
      {Kind::METEOR, "meteor", R"("install_path": ["a"])", "METEOR install path is empty. Check"},
      {Kind::METEOR, "meteor", two_files,
       "METEOR use only one single installer in files to update. Check json configuration"},
      {Kind::HMI, "hmi", two_files, "One single HMI installer is required. Check"},
      {Kind::RTE, "rte", tagged, "RTE executable name for version check is empty. Check"},
  };
  for (const auto& [kind, section, keys, reason] : cases) {
    configure('"' + section + "_upgrade\": {" + keys + '}');
    // A failed init needs no cleanup before the next case.
    expect_refusal(init(kind), reason + " file: " + configuration);
  }

  configure("no JSON");
  EXPECT_EQ(init(Kind::SHELL), -1);
  EXPECT_THAT(told(), ElementsAre(StartsWith("Error: Error: ")));
}

}  // namespace
