/*
 * Checks for several makes of drive that driver and drive agree on the layout of their process
 * data. The table pairs each simulated drive with the driver made for it, and each test runs once
 * per row. The fixture attaches the drive, then adds the driver; a test may make the drive refuse
 * something before Start sets it up.
 */
#include <gmock/gmock.h>

#include "drivers/drives/atv312.h"
#include "drivers/drives/lxm32.h"
#include "drivers/drives/m200.h"
#include "drivers/drives/mkt.h"
#include "simulation/devices/drives/atv312_inverter.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/drives/m200_inverter.h"
#include "simulation/devices/drives/mkt_drive.h"
#include "support/rig.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr const char* address = "ixxat_can:11";
constexpr int node = 11;

struct Make {
  const char* name;
  // Functions, not finished objects, so that each test gets a new drive and a new driver.
  std::shared_ptr<sim::Node> (*makeDrive)();
  TWFdrvPtr (*makeDriver)();
  int mapping;  ///< one that its driver sets
};

// Google Test takes the test's suffix from this text, so names must be unique and hold letters,
// digits or underscores only.
void PrintTo(const Make& make, std::ostream* stream) {
  *stream << make.name;
}

// The constructor's further arguments are template arguments, so each instance is a plain function
// that fits makeDrive, as with the model of the LXM32M.
template <class Model, auto... arguments>
std::shared_ptr<sim::Node> Simulate() {
  return std::make_shared<Model>(node, arguments...);
}

const Make makes[] = {
    {"LXM32i", Simulate<sim::Lxm32Drive>,
     []() -> TWFdrvPtr { return LXM32::CreateLXM32i("Drive", node, address); }, 0x1600},
    {"LXM32M", Simulate<sim::Lxm32Drive, sim::Lxm32Drive::Model::m>,
     []() -> TWFdrvPtr { return LXM32::CreateLXM32M("Drive", node, address); }, 0x1A03},
    {"MKT", Simulate<sim::MktDrive>, []() -> TWFdrvPtr { return MKT::Create("Drive", node, address); },
     0x1602},
    {"ATV312", Simulate<sim::Atv312Inverter>,
     []() -> TWFdrvPtr { return ATV312::Create("Drive", node, address); }, 0x1605},
    {"M200", Simulate<sim::M200Inverter>, []() -> TWFdrvPtr { return M200::Create("Drive", node, address); },
     0x1A02},
};

/// The process data of drives that let themselves be set up as the standard has it, and in no other way.
struct DriveProcessData : testing::TestWithParam<Make>, Rig {
  std::shared_ptr<sim::Node> drive = Attach(address, GetParam().makeDrive());
  TWFdrvPtr driver = Add(GetParam().makeDriver());
};
INSTANTIATE_TEST_SUITE_P(Makes, DriveProcessData, testing::ValuesIn(makes),
                         testing::PrintToStringParamName());

}  // namespace

TEST_P(DriveProcessData, FitTheirMapping) {
  ASSERT_TRUE(Start());
  RunFor(100);
  // Without this the test would also pass if nothing had been sent.
  EXPECT_NE(driver->device->txMessages, 0u);
  EXPECT_EQ(drive->get<int>(0x1001), 0) << "no message was too long or too short for the drive";
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_P(DriveProcessData, AreExchangedWithADriveThatKnowsNoRemoteRequests) {
  // The driver must get its data without asking for it by remote frames.
  drive->refuse_remote_requests();
  ASSERT_TRUE(Start());
  RunFor(100);
  EXPECT_NE(driver->device->rxMessages, 0u);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_P(DriveProcessData, AreNotExchangedWhenTheDriveRefusesThem) {
  // Subindex 1 holds the first mapped object, so the refusal comes while the mapping is written,
  // and Start has to fail.
  drive->refuse(static_cast<std::uint16_t>(GetParam().mapping), 1);
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("428"));
}
