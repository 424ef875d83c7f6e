// The controllers on a CAN bus.

#include <gmock/gmock.h>

#include "drivers/controllers/flexi.h"
#include "drivers/controllers/gfx4.h"
#include "drivers/controllers/impact67.h"
#include "drivers/controllers/msa501.h"
#include "drivers/objects.h"
#include "simulation/devices/boards/plain_tables.h"
#include "support/rig.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// The bases are built before the members, so Attach and Add can already be used in the
// initialisers below. The node is declared before the driver and is therefore on the bus first.
template <class Driver, sim::PlainNode::Table (*table)()>
struct Controller : testing::Test, Rig {
  void Settle() { RunFor(20); }
  [[nodiscard]] bool IsReady() const { return driver->axes[0].ready != 0; }

  static constexpr const char* address = "ixxat_can:7";
  std::shared_ptr<sim::PlainNode> node = Attach(address, std::make_shared<sim::PlainNode>(7, table()));
  std::shared_ptr<Driver> driver = Add(Driver::Create("Unit", 7, address));
};
using Gfx4 = Controller<GFX4, sim::gfx4>;
using Impact67 = Controller<IMPACT67, sim::impact67>;
using Msa501 = Controller<MSA501, sim::msa501>;

struct Flexi : Controller<FLEXI, sim::flexi> {
  void SetChains(int status) {
    for (int chain = 1; chain <= 7; ++chain) node->set_input(fmt::format("FlexiLoop {}", chain), status);
  }
  /// "well" or "not well", then the texts.
  [[nodiscard]] std::vector<std::string> Status() const {
    // The first entry of the answer is a number, 1 for well, and the texts follow from index 1.
    TWFanswer answer;
    EXPECT_TRUE(driver->GetInfo("Status", {}, answer));
    std::vector<std::string> lines{answer.Integer(0) == 1 ? "well" : "not well"};
    for (std::size_t i = 1; i < answer.size(); ++i) lines.emplace_back(answer.Text(i).value_or(""));
    return lines;
  }
};

}  // namespace

TEST_F(Gfx4, TakesItsDictionaryOnce) {
  const char* const file = "DeviceConfigs/Ink-1.ccr";
  // Index, subindex, length and then the bytes, lowest first: 1E,00 is 30 and is expected below as
  // 7450:2/2=30.
  folder.write(file, "0x7450,  2, 2,1E,00\n");
  driver->SetConfig("ConfigFile", {file});
  driver->SetConfig("Alarm_2", {3, 550});
  ASSERT_TRUE(Start());
  // After the alarm and the dictionary comes the file's name without folder and ending, two
  // letters to a number with the first one high: "In" is 0x496E, or 18798. The unused places are
  // filled with zeros.
  EXPECT_EQ(Written(*node),
            "751A:3/2=550 7450:2/2=30 2371:1/2=18798 2372:1/2=27437 2371:2/2=12544 2372:2/2=0 "
            "2371:3/2=0 2372:3/2=0 2371:4/2=0 2372:4/2=0");
  EXPECT_EQ(driver->version.get(), "GFX4 V0110");

  Stop();
  // The node keeps what it was given, so a fresh driver finds the name there and writes nothing.
  // Written returns what has come since its last call, or the first start would show up here
  // again.
  driver = Add(GFX4::Create("Unit", 7, address));
  driver->SetConfig("ConfigFile", {file});
  ASSERT_TRUE(Start());
  EXPECT_EQ(Written(*node), "");
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Gfx4, ServesEachZoneByItself) {
  plat::Shared<std::int16_t> temperature, setPoint = 400;
  driver->BindAnalogIn(2, 0, temperature);
  driver->BindAnalogOut(4, 0, setPoint);
  driver->BindAnalogOut(5, 0, setPoint);
  node->set_input("Temp.:2", 385);
  ASSERT_TRUE(Start());
  // This alarm travels with the process data and is seen as an output of the node, whereas Alarm_2
  // below is written as an object and appears in Written.
  driver->SetConfig("Alarm_1", {3, 450});
  // Zone 1 is asked for twice with the same value and written once; zones 0 and 5 lie outside the
  // unit and reach no object.
  for (const int zone : {1, 1, 0, 5}) driver->SetConfig("Alarm_2", {zone, 500});
  Settle();
  EXPECT_EQ(temperature, 385);
  EXPECT_EQ(node->output("SetPoint:4"), 400);
  EXPECT_EQ(node->output("AL.threshold:3"), 450);
  EXPECT_EQ(Written(*node), "751A:1/2=500");
  EXPECT_THAT(app.logged("no place"), SizeIs(3));
}

TEST_F(Flexi, FollowsItsWires) {
  TWFflag door, operational, dryer, on = 1;
  driver->BindDigitalIn(64, door);
  driver->BindAxisInput("Operational", operational);
  driver->BindAxisInput("Dev5", dryer);
  driver->BindDigitalOut(6, on);
  driver->BindAxisOutput("Media feeding", on);
  node->set_input("D.IN:64", 1);
  node->set_input("Operational", 1);
  // The flag takes over the whole byte, so the dryer is compared with 0xA0 and not just tested for
  // being set.
  node->set_input("Dev5", 0xA0);
  node->set_input("Version", 2);
  ASSERT_TRUE(Start());
  Settle();
  EXPECT_TRUE(door && operational && node->output("D.OUT:6") && node->output("Media feeding"));
  EXPECT_EQ(dryer, 0xA0);
  EXPECT_TRUE(IoValue(*driver, "Dev5 Ready") && IoValue(*driver, "D.IN:64"));
  TWFanswer answer;
  EXPECT_TRUE(driver->GetInfo("Version", {}, answer));
  EXPECT_EQ(answer.Integer(0), 2);
  EXPECT_EQ(driver->version.get(), "FLEXI 0110");

  // Planned before the call, so that the check falls inside the pulse: Teach is still on after 490
  // ms and is off once the bus has settled.
  After(490, [&] { EXPECT_TRUE(node->output("Teach")); });
  driver->SetConfig("Teach", {});
  Settle();
  EXPECT_FALSE(node->output("Teach"));
}

TEST_F(Flexi, ListsWhatIsWrong) {
  // A message is listed while its input is off: input 2 is off and gives "Door 2", input 3 is on
  // and stays silent. Input 65 is never listed.
  for (const int input : {2, 3, 65})
    driver->SetConfig("Input message", {input, fmt::format("Door {}", input)});
  SetChains(1);
  node->set_input("D.IN:3", 1);
  ASSERT_TRUE(Start());
  EXPECT_THAT(Status(), ElementsAre("not well")) << "nothing is known before the first cycle";
  Settle();
  EXPECT_THAT(Status(), ElementsAre("well", "Door 2"));

  // Each set bit of a module gives a line of its own, so 0x06 gives two. For a chain, bit 0 means
  // that it is well: 0x04 clears it and names one failure.
  node->set_input("Module 3", 0x06);
  node->set_input("FlexiLoop 7", 0x04);
  Settle();
  EXPECT_THAT(Status(), ElementsAre("not well", "Module 3 failure", "  > Input error", "  > Output error",
                                    "FlexiLoop 7 chain failure", "  > Node 1 not found", "Door 2"));

  SetChains(0xFE);
  for (int module = 1; module <= 8; ++module) node->set_input(fmt::format("Module {}", module), 0xFF);
  Settle();
  // The state, eight modules with a heading and eight errors each, seven chains with a heading and
  // seven errors each, and "Door 2": 1 + 72 + 56 + 1 = 130 lines.
  EXPECT_THAT(Status(), SizeIs(1 + 8 * 9 + 7 * 8 + 1));
}

TEST_F(Impact67, RaisesALowSupplyOnceWhenItLasts) {
  ASSERT_TRUE(Start());
  EXPECT_EQ(driver->version.get(), "IMPACT67 C DIO8 V0110");
  node->raise({0x3320});
  node->set_input("Status", 4);
  // The warning shows at once, but the error is held back for a while: there is none at 2900 ms
  // and exactly one at 9900 ms. Its subcode 13088 is the emergency 0x3320.
  RunFor(2900);
  EXPECT_EQ(TWFdrv::GetStatusText(driver.get(), 0).text, "Warning: Actuator power supply too low");
  EXPECT_THAT(Errors(), IsEmpty());
  RunFor(7000);
  EXPECT_THAT(Errors(), ElementsAre("500/13088"));

  node->set_input("Status", 0);
  Settle();
  EXPECT_EQ(TWFdrv::GetStatusText(driver.get(), 0).text, "Ready");
}

TEST_F(Impact67, RaisesEachEmergencyOnce) {
  ASSERT_TRUE(Start());
  node->set_input("Status", 1);
  // The 0 in between ends the emergency, so that the second 0x2320 (8992) counts as a new one.
  for (const std::uint16_t code : {0x2100, 0x2320, 0, 0x2320}) {
    node->raise({code});
    Settle();
  }
  EXPECT_THAT(Errors(), ElementsAre("500/8448", "500/8992", "500/8992"));
  EXPECT_EQ(TWFdrv_ErrorText(driver.get()), "Output short circuit");
  EXPECT_FALSE(IsReady());
}

TEST_F(Impact67, StartsOnlyWhenItsInputsCanBeRead) {
  // Stays in force for the whole test. The first start copes with it and still gets the input; the
  // second, which also has 0x1805:1 refused, ends with error 428.
  node->refuse_remote_requests();
  TWFflag input;
  driver->BindDigitalIn(3, input);
  node->set_input("D.IN:3", 1);
  ASSERT_TRUE(Start());
  Settle();
  EXPECT_TRUE(input);

  Stop();
  driver = Add(IMPACT67::Create("Unit", 7, address));
  node->refuse(0x1805, 1);
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("428"));
}

TEST_F(Impact67, AModuleWithoutInputsKeepsItsProcessData) {
  // A name without inputs: the start then leaves the objects of the process data unwritten.
  node->set_name("IMPACT67 C DO8");
  ASSERT_TRUE(Start());
  EXPECT_EQ(Written(*node), "");
}

TEST_F(Msa501, ReportsAsOftenAsItIsAskedAndIsPreset) {
  node->set_input("Position:", -70'000);
  node->set_input("Speed (mm/s):", -3);
  driver->SetConfig("Node_ID", {7});
  ASSERT_TRUE(Start());
  // The node already has the number 7, so no new one is written. Without a refresh rate the event
  // timer in 1800:5 is set to 5000.
  EXPECT_EQ(Written(*node), "1800:5/2=5000 1015:0/2=1000");
  EXPECT_EQ(driver->version.get(), "MSA501-001 0110");
  Settle();
  EXPECT_EQ(driver->axes[0].position, -70'000);
  EXPECT_EQ(driver->axes[0].speed, -3);

  // Taken over while the cycle runs: the event timer falls from 5000 to 100, so the 200 ms below
  // are enough for the preset position to be reported back.
  driver->axes[0].encoderRefresh = 10;
  Settle();
  driver->SetConfig("Value", {25});
  RunFor(200);
  EXPECT_EQ(Written(*node), "1800:5/2=100 6003:0/4=25 5115:0/1=1");
  EXPECT_EQ(driver->axes[0].position, 25);
}

TEST_F(Msa501, IsGivenANewIdOnce) {
  driver->SetConfig("Node_ID", {9});
  ASSERT_TRUE(Start());
  // After the new number, 1010:1 receives the word "save" as a number. The two settings are then
  // written a second time, but the number is not.
  EXPECT_EQ(Written(*node),
            "1800:5/2=5000 5F0A:1/1=9 1015:0/2=1000 1010:1/4=1702257011 1800:5/2=5000 1015:0/2=1000");
}

TEST_F(Msa501, AnotherDeviceEndsTheStart) {
  node->set_name("MSA111");
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("435"));
}

TEST_F(Msa501, IsNotReadyUntilASecondAfterItsEmergency) {
  ASSERT_TRUE(Start());
  EXPECT_TRUE(IsReady());
  node->raise({0xFF10});
  RunFor(2000);
  EXPECT_THAT(Errors(), ElementsAre("500/65296"));
  EXPECT_EQ(TWFdrv_ErrorText(driver.get()), "Magnetic tape error");
  node->raise({0});
  // The emergency has ended, but the driver waits for a second: at 990 ms it is not ready, and 20
  // ms later it is.
  RunFor(990);
  EXPECT_FALSE(IsReady());
  Settle();
  EXPECT_EQ(TWFdrv::GetStatusText(driver.get(), 0).text, "Ready");
}
