#include "corelib/system/service_manager.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <string>

#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/settings.h"
#include "support/host/system_commands.h"

using ServiceManager = tw::system::ServiceManager<unsigned long>;
using ServiceResult = tw::system::ServiceResult<unsigned long>;

/// A computer whose service manager knows the one unit "plc.service". Its state is in the file "state", what
/// a request makes of it in "becomes". Without a state nobody answers.
class Services : public testing::Test {
 protected:
  static void set_state(const std::string& state, const std::string& becomes = "") {
    ASSERT_TRUE(plat::replace_file("state", state + "\n"));
    ASSERT_TRUE(plat::replace_file("becomes", becomes + "\n"));
  }

  /// Runs a request that sleeps. Returns its message and counts the seconds that it took.
  std::string request(ServiceResult (ServiceManager::*call)(), const std::string& process_name = "") {
    plat::TestClock clock;
    const std::int64_t begin = plat::ticks_ms();
    auto running = std::async(std::launch::async, [&] {
      ServiceManager manager("Soft PLC", process_name);
      return (manager.*call)();
    });
    while (running.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) clock.advance_ms(50);
    seconds_ = (plat::ticks_ms() - begin) / 1000;

    const ServiceResult result = running.get();
    EXPECT_EQ(result.error, result.message.empty() ? 0 : 1);
    EXPECT_EQ(result.value, result.message.empty() ? 1u : 0u);
    return result.message;
  }

  const SystemCommands system_{{"systemctl", R"sh(
read -r state <state || exit 1
case "$*" in
  *" show "*" plc.service") echo LoadState=loaded; echo "ActiveState=$state" ;;
  *" show "*" torn.service") echo LoadState=bad-setting; echo ActiveState=inactive ;;
  *" show "*" silent.service") echo LoadState=loaded ;;
  *" show "*) echo LoadState=not-found; echo ActiveState=inactive ;;
  *) read -r state <becomes; echo "$state" >state ;;
esac
)sh"}};
  plat::SettingOverride plc_{"service.Soft PLC", "plc.service"};
  plat::SettingOverride gone_{"service.Gone", "gone.service"};
  std::int64_t seconds_ = 0;
};

TEST_F(Services, TellTheirState) {
  ServiceManager manager("Soft PLC", "");
  for (const auto& [word, state] :
       {std::pair{"active", 4u}, {"activating", 2}, {"failed", 1}, {"active", 4}}) {
    set_state(word);
    const ServiceResult result = manager.getStatus();
    EXPECT_EQ(result.error, 0);
    EXPECT_EQ(result.value, state);
    EXPECT_EQ(tw::system::ServiceManager<bool>("Soft PLC", "").getStatus().value, state == 4);
  }

  plat::remove_file("state");
  const ServiceResult unanswered = manager.getStatus();
  EXPECT_EQ(unanswered.error, 1);
  EXPECT_EQ(unanswered.value, 4u);
  EXPECT_EQ(unanswered.message, "Failed to open service manager. Error code: 1053");

  set_state("active");
  for (const auto& [unit, message] :
       {std::pair{"torn.service", "Failed to open service 'X'. Error code: 1610"},
        {"silent.service", "Error to get status of service 'X'. Error code: 13"}}) {
    const plat::SettingOverride setting("service.X", unit);
    const auto status = tw::system::ServiceManager<bool>("X", "").getStatus();
    EXPECT_EQ(status.message, message);
    EXPECT_FALSE(status.value);
  }
}

TEST_F(Services, MayNotExist) {
  set_state("active");
  for (const auto& [process, state] : {std::pair{"", 1u}, {"plc", 8}}) {
    ServiceManager gone("Gone", process);
    const ServiceResult status = gone.getStatus();
    EXPECT_EQ(status.error, 1);
    EXPECT_EQ(status.value, state);
    EXPECT_EQ(status.message, "Failed to open the 'Gone'. It does not exist.");
    EXPECT_EQ(gone.start().message, status.message);
    EXPECT_EQ(gone.stop().message, "Failed to stop the 'Gone'. It does not exist.");
  }
}

TEST_F(Services, StartAndStop) {
  struct Case {
    ServiceResult (ServiceManager::*call)();
    const char* state;
    const char* becomes;
    const char* message;
    std::int64_t at_least_seconds;
  };
  const auto start = &ServiceManager::start;
  const auto stop = &ServiceManager::stop;
  for (const Case& c : {
           Case{start, "active", "", "", 0},
           Case{start, "inactive", "active", "", 2},
           Case{start, "inactive", "activating", "Service 'Soft PLC' start timeout.", 22},
           Case{start, "inactive", "failed", "Failed to start service 'Soft PLC'. Error code: 1062", 22},
           Case{stop, "inactive", "", "", 0},
           Case{stop, "active", "inactive", "", 2},
           Case{stop, "active", "deactivating", "Service 'Soft PLC' not stopped in timeout", 22},
           Case{stop, "active", "active", "Service 'Soft PLC' not stopped in timeout", 22},
       }) {
    SCOPED_TRACE(std::string(c.state) + " -> " + c.becomes);
    set_state(c.state, c.becomes);
    EXPECT_EQ(request(c.call), c.message);
    EXPECT_GE(seconds_, c.at_least_seconds);
  }
}

TEST_F(Services, MayBeKnownByTheirProcess) {
  const std::string name = "plc-" + std::to_string(getpid());
  set_state("active");
  ServiceManager manager("Soft PLC", name);
  EXPECT_EQ(manager.getStatus().value, ServiceManager::process_not_running);
  EXPECT_EQ(request(&ServiceManager::start, name), "Service is already running.");
  set_state("inactive", "active");
  EXPECT_EQ(request(&ServiceManager::start, name), "Process '" + name + "' start timeout.");
  set_state("inactive", "activating");
  EXPECT_EQ(request(&ServiceManager::start, name), "Service 'Soft PLC' start timeout.");

  std::filesystem::create_symlink("/bin/sleep", name);
  plat::RunResult::Outcome outcome;
  const auto process = plat::Child::start({"./" + name, "600"}, {}, outcome);
  ASSERT_TRUE(process);
  EXPECT_EQ(manager.getStatus().value, ServiceManager::process_running);
  set_state("inactive", "active");
  EXPECT_EQ(request(&ServiceManager::start, name), "");
  process->kill();
}
