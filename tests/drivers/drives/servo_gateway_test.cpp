// The servo drives over real sockets.

#include <gmock/gmock.h>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/mkt.h"
#include "frameworklib/automation/automation.h"
#include "platform/clock.h"
#include "platform/settings.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/drives/mkt_drive.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"
#include "support/machine_network.h"
#include "support/test_app.h"
#include "support/while_time_passes.h"

namespace {

constexpr int node = 11;
constexpr const char* address = "tarn_iob:1->can0:11";

struct ServoBehindGateway : testing::Test {
  /// Brings it up with a dictionary, and has it home, move, follow an input and fail.
  template <class Model>
  void Run(const std::shared_ptr<Model>& drive, const TWFdrvPtr& driver, const char* faultText) {
    folder.write("Configs/Axis-01.ccr", "0x605D,  0, 2,01,00\n");
    driver->SetConfig("ConfigFile", {"Configs/Axis-01.ccr"});
    driver->SetConfig("EncoderScaling", {1, 1200});
    driver->BindDigitalIn(4, input);
    driver->axes[0].homeAcc = driver->axes[0].homeDec = 20'000;
    drive->put_at(1);
    gateway.attach(0, drive);
    ASSERT_TRUE(gateway.power_on());
    automation.AddDriver(driver);
    ASSERT_TRUE(Start()) << testing::PrintToString(app.errors());
    EXPECT_EQ(drive->dictionary_name().text(), "Axis-01");

    drive->set_input(4, true);
    EXPECT_TRUE(Eventually([&] { return Cycle(true) && input != 0; }));
    driver->Home(0, 300, 600);
    EXPECT_EQ(OutcomeOf(*driver), 0);
    driver->Move(moveAbsolute, 3000, 600, 20'000, 20'000, 0);
    EXPECT_EQ(OutcomeOf(*driver), 0);
    EXPECT_EQ(drive->position(), 3000);
    EXPECT_THAT(app.errors(), testing::IsEmpty());

    drive->fail(0x2300);
    EXPECT_TRUE(Eventually([&] { return Cycle(false) && TWFdrv_ErrorText(driver.get()) == faultText; }));
  }

  bool Start() {
    return WhileTimePasses(clock, [&] { return automation.Start(TWFauto::Pace::stepped); });
  }

  void TearDown() override {
    WhileTimePasses(clock, [&] { automation.Stop(); });
  }

  bool Cycle(bool takesTime) {
    if (takesTime) clock.advance_ms(10);
    return automation.Step();
  }

  /// Time passes only while the motor is under way, so a slow computer causes no time-out.
  std::optional<int> OutcomeOf(const TWFdrv& driver) {
    std::ignore = Eventually([&] {
      const std::string state = TWFstateList::CopyAt(0)->current;
      return Cycle(state == "HOME_WAIT_END" || state == "MOVE_WAIT") && driver.Outcome(0);
    });
    return driver.Outcome(0);
  }

  const TemporaryFolder folder;
  plat::TestClock clock;
  const MachineNetwork network;
  TestApp app;
  TWFflag input;
  sim::Gateway gateway{1};
  TWFauto automation;
};

}  // namespace

TEST_F(ServoBehindGateway, Lxm32) {
  const plat::SettingOverride accessCode("servo_access_code", "SIMU");
  const auto drive = std::make_shared<sim::Lxm32Drive>(node, sim::Lxm32Drive::Model::a);
  drive->ask_for_restart(true);
  Run(drive, LXM32::CreateLXM32A("Axis", 1, address, "EnableAnticipation"), "E2300 Power stage overcurrent");
  EXPECT_EQ(app.logged("Execute warmstart").size(), 1u);
}

TEST_F(ServoBehindGateway, Mkt) {
  const auto driver = MKT::Create("Axis", 1, address);
  driver->SetConfig("HomingMethod", {10});
  Run(std::make_shared<sim::MktDrive>(node), driver, "I2t drive");
}
