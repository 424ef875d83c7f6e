/*
 * Upgrades products that consist of plain files and compares the whole install folder before and
 * after. The tests make the replacement fail through a missing file, a full disk, a blocked name
 * or a kill before a chosen rename, and expect either the former state or one that a later run can
 * complete. A replaced file stays beside the new one with the ending .old. The order is init,
 * check, upgrade, and a finished upgrade needs a new check before the next.
 */
#include <filesystem>
#include <map>

#include "platform/files/files.h"
#include "support/host/full_disk.h"
#include "support/host/kill_at_stop.h"
#include "support/host/protected_disk.h"
#include "upgrade_fixture.h"

namespace {

namespace fs = std::filesystem;

class FileUpgrade : public UpgradeFixture {
 protected:
  using Files = std::map<std::string, std::string>;

  /// A project of three files, of which the second is new, ready to be upgraded.
  void check_project() {
    // APP repeats app in other letters. It must count as the same file: replacing it twice would
    // leave V 1.1 in app.old instead of V 1.0.
    configure(
        R"("plc_upgrade": {"install_path": "C:\\Plc", "update_path": "C:\\New", "version_name_tag": "V ",
        "files_to_update": ["app", "visu\\page", "crc", "APP"], "service_name": "s", "process_name": "p"})");
    for (const auto& [name, content] : before) c.write("Plc/" + name, content);
    c.write("New/app", "V 1.1");
    c.write("New/visu/page", "page");
    c.write("New/crc", large);
    expect_success(init(Kind::PLC), {});
    expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for PLC 1.0"});
  }

  // Temporary files left behind show up here too, so comparing with `before` also proves that a
  // failed run has tidied up. Empty folders do not show.
  [[nodiscard]] Files files_in(const fs::path& folder) const {
    Files files;
    for (const fs::path& file : fs::recursive_directory_iterator(folder)) {
      if (fs::is_regular_file(file)) files[file.lexically_relative(folder)] = c.read(file.string());
    }
    return files;
  }

  // Far larger than the other new files, so that a disk with room for 100 bytes fails at crc and
  // not at app or visu/page.
  const std::string large = std::string(200, 'x');
  const Files before = {{"app", "V 1.0"}, {"app.old", "V 0.9"}, {"crc", "sum"}};
  // The older app.old with V 0.9 gives way to V 1.0, and visu/page has no .old because nothing
  // stood there before.
  const Files after = {
      {"app", "V 1.1"}, {"app.old", "V 1.0"}, {"crc", large}, {"crc.old", "sum"}, {"visu/page", "page"}};
};

TEST_F(FileUpgrade, ReplacesAllFilesAndKeepsTheFormerOnes) {
  check_project();
  expect_success(tw_upgradelib_upgrade(), {"Info: PLC 1.1 updated successfully"});
  expect_refusal(tw_upgradelib_upgrade(), "PLC is not upgradable");
  EXPECT_EQ(files_in("Plc"), after);
}

TEST_F(FileUpgrade, TouchesNothingWhenANewFileIsMissing) {
  check_project();
  fs::remove("New/crc");
  expect_refusal(tw_upgradelib_upgrade(), R"(PLC, file C:\New\crc not exist)");
  EXPECT_EQ(files_in("Plc"), before);
}

TEST_F(FileUpgrade, TouchesNothingOnAFullDisk) {
  check_project();
  // The temporary FullDisk lives until the end of the whole expression, so the disk is full during
  // the upgrade and free again for the next line.
  const int result = (FullDisk(large.size() / 2), tw_upgradelib_upgrade());
  expect_refusal(result, R"(PLC update failed. Error: File 'C:\Plc\crc' could not be replaced.)");
  EXPECT_EQ(files_in("Plc"), before);

  // A failed upgrade stays due, so it can be repeated without another check.
  EXPECT_EQ(tw_upgradelib_upgrade(), 0);
  EXPECT_EQ(files_in("Plc"), after);
}

TEST_F(FileUpgrade, KeepsFilesThatAnotherOneBrokenOffBeforeDidNotKnow) {
  check_project();
  // This is what a run that was cut off may leave. The failing upgrade must remove it, and the
  // succeeding one below must get past it.
  c.write("Plc/app.upgrading", "V 1.1");
  EXPECT_EQ((FullDisk(large.size() / 2), tw_upgradelib_upgrade()), -1);
  EXPECT_EQ(files_in("Plc"), before);

  c.write("Plc/app.upgrading", "V 1.1");
  EXPECT_EQ(tw_upgradelib_upgrade(), 0);
  EXPECT_EQ(files_in("Plc"), after);
  told();
}

TEST_F(FileUpgrade, PutsBackWhatWasReplacedBeforeAFailure) {
  check_project();
  // A folder that is not empty takes the name app.old, so the former app cannot be moved there.
  // Neither crc.old nor visu/page may remain afterwards.
  fs::remove("Plc/app.old");
  c.write("Plc/app.old/in the way", "");
  expect_refusal(tw_upgradelib_upgrade(),
                 R"(PLC update failed. Error: File 'C:\Plc\app' could not be replaced.)");
  EXPECT_EQ(files_in("Plc"), (Files{{"app", "V 1.0"}, {"app.old/in the way", ""}, {"crc", "sum"}}));
}

TEST_F(FileUpgrade, LeavesAWorkingProjectWhereverAPowerCutBreaksItOff) {
  check_project();
  int broken_off = 0;
  End end = End::killed;
  // Each round lets one more rename happen before the kill, starting with none, until the upgrade
  // gets through. It runs in a child process, so this process still holds the result of its own
  // check.
  for (int changes = 0; end == End::killed; ++changes) {
    fs::remove_all("Plc");
    for (const auto& [name, content] : before) c.write("Plc/" + name, content);
    ASSERT_EQ(tw_upgradelib_check(), 0);
    end = kill_before_renaming(changes, [] { return tw_upgradelib_upgrade() == 0; });
    if (end == End::untraceable) GTEST_SKIP() << "child processes cannot be traced here";

    const Files left = files_in("Plc");
    ASSERT_TRUE(left.contains("app") && left.contains("crc")) << "killed before change " << changes;
    // The file with the version must change last: once app is new, the rest has to be complete,
    // because a check would find nothing more to do.
    if (left.at("app") == "V 1.1") {
      ASSERT_EQ(left, after);
      continue;
    }
    ++broken_off;
    ASSERT_EQ(tw_upgradelib_check(), 0) << "it is due again";
    // The repeated run is cut off as well, before its fifth rename, since recovery itself must
    // survive a power cut.
    constexpr int among_the_copies = 4;
    const bool is_cut_again =
        kill_before_renaming(among_the_copies, [] { return tw_upgradelib_upgrade() == 0; }) == End::killed;
    // If the check finds nothing due, the second run had already put the new app in place and
    // there is nothing left to finish.
    if (is_cut_again && tw_upgradelib_check() == 0) {
      ASSERT_EQ(tw_upgradelib_upgrade(), 0);
    }
    // If crc was already new at the cut, a careless second run would save the 200 x as crc.old and
    // lose "sum".
    ASSERT_EQ(files_in("Plc"), after) << "with all former versions, killed before change " << changes;
  }
  told();
  // Guards against a loop that passes because hardly any kill took place.
  EXPECT_GT(broken_off, 10);
}

TEST_F(FileUpgrade, AnotherVersionKeepsTheFilesFromBeforeOneThatWasBrokenOff) {
  check_project();
  // The .old files must come from 1.0, not from the 1.1 that was broken off. visu/page has no .old
  // even if the page of 1.1 had already arrived.
  const Files newer = {{"app", "V 1.2"},
                       {"app.old", "V 1.0"},
                       {"crc", "newer"},
                       {"crc.old", "sum"},
                       {"visu/page", "newer page"}};
  End end = End::killed;
  for (int changes = 0; end == End::killed; ++changes) {
    fs::remove_all("Plc");
    for (const auto& [name, content] : before) c.write("Plc/" + name, content);
    // The round before may have left the files of 1.2 here.
    c.write("New/app", "V 1.1");
    c.write("New/visu/page", "page");
    c.write("New/crc", large);
    ASSERT_EQ(tw_upgradelib_check(), 0);
    end = kill_before_renaming(changes, [] { return tw_upgradelib_upgrade() == 0; });
    if (end == End::untraceable) GTEST_SKIP() << "child processes cannot be traced here";
    // With app at 1.1 that upgrade had come through, so 1.0 would no longer be the former version.
    if (files_in("Plc").at("app") == "V 1.1") continue;

    c.write("New/app", "V 1.2");
    c.write("New/visu/page", "newer page");
    c.write("New/crc", "newer");
    ASSERT_EQ(tw_upgradelib_check(), 0);
    ASSERT_EQ(tw_upgradelib_upgrade(), 0);
    ASSERT_EQ(files_in("Plc"), newer) << "killed before change " << changes;
  }
  told();
}

TEST_F(FileUpgrade, TheShellStaysAProgramUnderItsName) {
  expect_success(init(Kind::SHELL), {});
  expect_refusal(tw_upgradelib_check(), R"(SHELL, file C:\Updates\TW-Shell.exe not exist)");
  EXPECT_TRUE(fs::is_directory("Updates"));
  c.write("Updates/TW-Shell.exe", "no tag");
  expect_refusal(tw_upgradelib_check(),
                 R"(SHELL, version tag 'InstallerVersion ' not found in 'C:\Updates\TW-Shell.exe' file.)");

  // The names differ in case from each other, as Windows allows. The installed file must keep its
  // own spelling and its permissions, although the new content comes from a file without them.
  c.write("Updates/TW-Shell.exe", "InstallerVersion 2");
  c.write("TW-Shell/tw-shell.exe", "InstallerVersion 1");
  fs::permissions("TW-Shell/tw-shell.exe", fs::perms::owner_all);
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for SHELL 1"});
  expect_success(tw_upgradelib_upgrade(), {"Info: SHELL 2 updated successfully"});
  EXPECT_EQ(files_in("TW-Shell"),
            (Files{{"tw-shell.exe", "InstallerVersion 2"}, {"tw-shell.exe.old", "InstallerVersion 1"}}));
  EXPECT_EQ(fs::status("TW-Shell/tw-shell.exe").permissions(), fs::perms::owner_all);
}

TEST_F(FileUpgrade, OutlastsTheNextStartOfAProtectedComputer) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(plat::make_folder("Updates"));
  ASSERT_TRUE(plat::replace_file("Updates/TW-Shell.exe", "InstallerVersion 2"));
  EXPECT_EQ(init(Kind::SHELL) + tw_upgradelib_check() + tw_upgradelib_upgrade(), 0);
  ASSERT_TRUE(computer.StartAnew());
  EXPECT_EQ(plat::read_file("TW-Shell/TW-Shell.exe"), "InstallerVersion 2");
  // The folder was made without the upgrade and is gone after the restart, which shows that
  // ordinary writes are dropped and the shell's file was kept on purpose.
  EXPECT_FALSE(plat::folder_exists("Updates"));
}

TEST_F(FileUpgrade, TheShellMustBeNewerAndTheProjectDifferent) {
  const std::string keys = R"({"install_path": "Old", "update_path": "New", "version_name_tag": "V ",
      "files_to_update": ["app"], "service_name": "s", "process_name": "p"})";
  configure(R"("plc_upgrade": )" + keys + R"(, "shell_upgrade": )" + keys);
  const struct {
    std::string offered, installed;
    bool is_newer, is_different;
  } cases[] = {
      {"2.1.0.0", "2.0.9.0", true, true},
      {"1.0.0.4", "1.0.0.5", false, true},
      {"1.16.0.0", "1.0.0.0", true, true},
      {"3.5", "3.5.0.0", false, false},
      {"16.0", "15.0", true, true},
      {"beta", "1.0", false, true},
      {"1.0", "", true, true},
      {"beta", "alpha", false, false},
  };
  for (const Kind kind : {Kind::SHELL, Kind::PLC}) {
    ASSERT_EQ(init(kind), 0);
    for (const auto& [offered, installed, is_newer, is_different] : cases) {
      c.write("New/app", "V " + offered);
      c.write("Old/app", "V " + installed);
      // An empty entry stands for a product not yet installed, not for a file with an empty
      // version.
      if (installed.empty()) fs::remove("Old/app");
      const bool is_due = kind == Kind::SHELL ? is_newer : is_different;
      EXPECT_EQ(tw_upgradelib_check() == 0, is_due) << offered << " over " << installed;
      // What an earlier check has found no longer counts.
      if (!is_due) {
        EXPECT_EQ(tw_upgradelib_upgrade(), -1);
      }
    }
    // Without this, init for the next kind would be refused as a second call.
    tw_upgradelib_cleanup();
  }
}

}  // namespace
