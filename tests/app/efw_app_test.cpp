#include "app/efw_app.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <thread>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/panel.h"
#include "frameworklib/ui/window/display.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "model/machine_model.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/settings.h"
#include "platform/socket.h"
#include "support/eventually.h"
#include "support/reserved_port.h"
#include "support/temporary_folder.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

TEST(Program, RunsOnceUntilItIsAskedToEnd) {
  const TemporaryFolder folder;
  const ReservedPort port;
  folder.write("host.conf", "port.51667 = 0\nport.9201 = 0\nport.80 = " + std::to_string(port.number()));
  setenv("ELKFW_HOST_CONF", (folder.path() / "host.conf").c_str(), 1);
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  // A copy, as no other test's program may count as the first instance.
  fs::copy_file(fs::path(plat::program_path()).parent_path() / "ELKfw", "ELKfw");

  auto why = plat::RunResult::Outcome::running;
  std::string said;
  plat::RunOptions options;
  options.output = [&](char c) { said += c; };
  const auto first = plat::Child::start({"./ELKfw", "-run_once"}, options, why);
  ASSERT_TRUE(first);
  EXPECT_TRUE(Eventually([&] {
    return plat::TcpSocket().connect(*plat::Endpoint::parse("127.0.0.1", port.number()), 1000) == 0;
  }));
  EXPECT_TRUE(plat::run({"./ELKfw", "-run_once"}).succeeded());

  kill(first->id(), SIGTERM);
  EXPECT_TRUE(first->wait()->succeeded());
  EXPECT_EQ(said,
            "No display: the panel is at http://localhost:" + std::to_string(port.number()) + "/remote\n");
  const auto logs = plat::list_files("Logs/*.log");
  ASSERT_THAT(logs, SizeIs(1));
  EXPECT_THAT(folder.read("Logs/" + logs[0].name), HasSubstr("MainApp:  Booting Version 7.84.11\r\n"));
  EXPECT_THAT(folder.read("Settings.par"), HasSubstr("Settings.LanguageString=<English>\r\n"));
  EXPECT_TRUE(plat::file_exists("admins.dat") && plat::file_exists("users.dat"));
}

class RunningApp : public testing::Test {
 protected:
  RunningApp() {
    folder.write("Languages.csv", "English,Italian\nEnglish,Italiano\nNo ink,Manca inchiostro\n");
    folder.write("Settings.par", "Settings.LanguageString=<Italian>\r\n");
    app.LoadLanguages();
  }

  static bool IsBoxOpen() {
    bool open = false;
    plat::Event looked;
    UI_Post([&] {
      open = TWFpanel::Instance().GetTopModalBox() != nullptr;
      looked.set();
    });
    looked.wait();
    return open;
  }

  /// The program's run, with `operation` on another thread once it has booted.
  void RunDuring(const std::function<void()>& operation) {
    std::thread other([&] {
      EXPECT_TRUE(Eventually([this] { return app.Language() == 1; }));
      operation();
      termination_.set();
    });
    EXPECT_EQ(app.Run(), 0);
    other.join();
    TWFlogger::Instance().Stop();
  }

  static bool LogHolds(std::string_view text) {
    const TWFlogger& logger = TWFlogger::Instance();
    TWFlogLine line;
    for (std::uint32_t i = 0; i < logger.LineCount(); ++i) {
      if (logger.ReadLine(i, line) && std::string_view(line.text + 1) == text) return true;
    }
    return false;
  }

  const TemporaryFolder folder;

 private:
  const ReservedPort exchange_;
  const plat::SettingOverride exchangePort_{"port.51667", std::to_string(exchange_.number())};
  const plat::SettingOverride webPort_{"port.80", "0"};
  const plat::SettingOverride remotePanelPort_{"port.9201", "0"};
  const bool inMemory_ = setenv("QT_QPA_PLATFORM", "offscreen", 1) == 0;
  const TWFdisplay display_;
  plat::Event termination_{plat::Event::Reset::manual};

 protected:
  EfwApp app{termination_};
};

TEST_F(RunningApp, LogsErrorsAndShowsThem) {
  ERR_Register(700, "$m <No ink>", 0);
  ERR_Register(701, "<No ink>", 0x40);
  RunDuring([this] {
    EXPECT_FALSE(IsBoxOpen());
    EXPECT_TRUE(app.RaiseErrorArg(700, 3, "K:"));
    EXPECT_TRUE(Eventually(IsBoxOpen));
    EXPECT_TRUE(app.RaiseErrorText(701, ""));
  });
  EXPECT_TRUE(LogHolds("SetError: #700,3 = K: <No ink>"));
  EXPECT_TRUE(LogHolds("EnterLocalMode due to filtered error #701"));
}

TEST_F(RunningApp, ASimulatedMachineHasTheModelOfItsSettingsAndAnOperator) {
  folder.write("Settings.par", "Settings.LanguageString=<Italian>\r\nSettings.Simulator.Model=12\r\n");
  app.commandLine.Parse({"-simulator", "-vxk2"});
  RunDuring([this] {
    EXPECT_EQ(ModelIndex, MachineModel::Corvina);
    EXPECT_EQ(app.machineName.get(), "Corvina");
    EXPECT_EQ(app.login.get().userLevel, levelAdministrator);
  });
}

TEST_F(RunningApp, OtherProgramsFollowItsSettings) {
  RunDuring([] {
    TWFparm copy("", 10, 50, 100, TWFunbound<int>, 0, "%.0lf");
    TWFshare peer;
    peer.SubscribeParm("Settings.Carriage.SpeedLimit", copy, false);
    peer.StartClient("Peer", 1, true, 0);
    EXPECT_TRUE(Eventually([&] { return copy.GetInt() == 100; }));
    TWFparm& limit = TWFparm::FindByName("Settings.Carriage.SpeedLimit");
    limit.SetInt(64);
    EXPECT_TRUE(Eventually([&] { return copy.GetInt() == 64; }));
    peer.Close();
  });
}

TEST_F(RunningApp, RestoresWhatItBackedUp) {
  app.commandLine.Parse({"-vxk2"});
  RunDuring([this] {
    EXPECT_EQ(app.machineName.get(), "VXK2");
    EXPECT_EQ(ModelIndex, MachineModel::VXK2);
    folder.write("Media/Cotton", "profile");
    folder.write("heads.dat", "heads");
    EXPECT_EQ(app.AddAccount(TWFapp::users, "Anna", "a", "a", levelUser), 0);
    app.backupName.set("17");
    std::string name, extensions, message;
    app.GetBackupName(name, extensions);
    EXPECT_EQ(name, "VXK2-17");
    EXPECT_EQ(extensions, ".vxbk,.vxx");
    EXPECT_TRUE(BACKUP_WriteFile("own.vxbk", app.BackupParameters(false).bytes));
    EXPECT_TRUE(BACKUP_WriteFile("full.vxbk", app.BackupParameters(true).bytes));

    TWFparm& language = TWFparm::GetById(232);
    EXPECT_TRUE(language.SetFromText("<English>"));
    app.SetLanguage(0);
    for (const char* file : {"Media/Cotton", "heads.dat"}) folder.write(file, "changed");
    EXPECT_TRUE(app.RemoveAccount("Anna"));
    EXPECT_TRUE(app.RestoreBackup("own.vxbk", {}, message)) << message;
    EXPECT_EQ(language.GetText(), "<Italian>");
    EXPECT_EQ(app.Language(), 1);
    EXPECT_EQ(folder.read("Media/Cotton"), "profile");
    EXPECT_EQ(folder.read("heads.dat"), "heads");
    EXPECT_FALSE(app.AccountExists("Anna"));
    EXPECT_TRUE(app.RestoreBackup("full.vxbk", {}, message)) << message;
    EXPECT_TRUE(app.AccountExists("Anna"));

    EXPECT_TRUE(app.MayBeRestored("debug.dat") && app.MayBeRestored("events.dat"));
    EXPECT_FALSE(app.RestoreBackup("none.vxbk", {}, message));
    EXPECT_EQ(message, "<Backup file not found>");
  });
}

}  // namespace
