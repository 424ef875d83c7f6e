/*
 * Runs the ATV312 and the M200 driver against simulated inverters on a simulated bus. An axis
 * class joins a driver to its model and serves two ends: the shared motion cases, and the fixtures
 * that add a rig, a jog and its release. Typed tests cover what both inverters must do alike, and
 * the rest looks at dictionaries, wiring, speed conversion and resets of one type. Configuration
 * and wires are set before Start, and the time passes only as far as the rig is told to run it.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "drivers/drives/atv312.h"
#include "drivers/drives/m200.h"
#include "drivers/motions.h"
#include "drivers/objects.h"
#include "frameworklib/ui/monitors/io_view.h"
#include "simulation/devices/drives/atv312_inverter.h"
#include "simulation/devices/drives/m200_inverter.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

template <class Driver, class Model>
struct InverterAxis : MotionAdapter {
  static constexpr TWFmotion motions[] = {TWFmotion::jog};
  static constexpr const char* address = "ixxat_can:14";

  explicit InverterAxis(Rig& rig) : inverter(rig.Attach(address, std::make_shared<Model>(14))) {
    driver = rig.Add(Driver::Create("Winder", 14, address));
    speed = 300;
    coastTime = 300;
    // A jog is the single motion here, and a fault during it is the one trouble with an expected
    // result.
    results = {{TWFmotion::jog, Trouble::fault, accDeviceFailure}};
  }

  double Speed() const override { return inverter->rpm(); }
  void Fault() override { inverter->fail(0x2310); }
  void Block(bool blocked) override { inverter->jam(blocked); }
  void PullCable() override { Rig::PullCable(*inverter); }

  const std::shared_ptr<Model> inverter;
};
struct Atv312Axis : InverterAxis<ATV312, sim::Atv312Inverter> {
  // Where the inverter keeps its control word; the typed test reads it there without knowing the
  // type.
  static constexpr int controlIndex = 0x6040, controlSubIndex = 0;
  using InverterAxis::InverterAxis;
};
struct M200Axis : InverterAxis<M200, sim::M200Inverter> {
  static constexpr int controlIndex = 0x2006, controlSubIndex = 42;
  using InverterAxis::InverterAxis;
};

template <class Axis>
struct InverterTest : testing::Test, Rig, Axis {
  // The axis attaches its inverter in its constructor, so Rig has to stand before Axis in the list
  // of bases.
  InverterTest() : Axis(static_cast<Rig&>(*this)) {}

  void Jog(int direction, int rpm) { this->driver->Jog(true, direction, rpm, keepValue, keepValue); }
  // Ends the jog and waits up to 5000 ms for the motor to stand, unlike the driver's own Jog,
  // which returns without waiting.
  TWFaxisResult Release() {
    return TWFauto_Jog(5000, this->driver, 0, false, keepValue, keepValue, keepValue, keepValue);
  }
  long SettledRpm() {
    RunFor(1000);
    return std::lround(this->inverter->rpm());
  }
  /// With a new driver, which has that dictionary.
  [[nodiscard]] bool StartWith(const auto& fresh, const char* file) {
    // Replaces the fixture's driver but not the inverter, which still holds what the former driver
    // wrote. The dictionary must be set before Start.
    this->driver = Add(fresh);
    this->driver->SetConfig("ConfigFile", {file});
    return Start();
  }
};
using Atv312 = InverterTest<Atv312Axis>;
using UnidriveM200 = InverterTest<M200Axis>;

}  // namespace

INSTANTIATE_TEST_SUITE_P(ATV312, Motions, MotionCasesOf<Atv312Axis>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(M200, Motions, MotionCasesOf<M200Axis>(), MotionCaseName);

template <class Axis>
struct ReleasedInverter : InverterTest<Axis> {};
using Inverters = testing::Types<Atv312Axis, M200Axis>;
TYPED_TEST_SUITE(ReleasedInverter, Inverters);

TYPED_TEST(ReleasedInverter, LosesItsPowerWhenItsMotorRunsOn) {
  using Demand = sim::Inverter::Demand;
  ASSERT_TRUE(this->Start());
  this->Jog(directionForward, 300);
  ASSERT_EQ(this->SettledRpm(), 300);
  this->inverter->ignore(Demand::slow_down);
  // The wait itself is unlimited, so it is the driver that gives up on the motor: axisFailed, with
  // error 505.
  EXPECT_EQ(TWFauto_Jog(plat::forever, this->driver, 0, false, keepValue, keepValue, keepValue, keepValue),
            axisFailed);
  EXPECT_THAT(this->Errors(), ElementsAre("505"));
  this->RunFor(10);
  // Bit 0 of the control word is cleared, which takes the power from the motor. The next jog works
  // without a reset.
  EXPECT_EQ(this->inverter->template get<std::uint16_t>(this->controlIndex, this->controlSubIndex) & 1, 0);
  this->inverter->ignore(Demand::slow_down, false);
  this->RunFor(1000);
  this->Jog(directionForward, 450);
  EXPECT_EQ(this->SettledRpm(), 450);
}

TYPED_TEST(ReleasedInverter, SwitchesItsRelayOffWhenAnotherNodeEndsTheCycle) {
  TWFflag relay = 1;
  const auto other = this->Attach("ixxat_can:15", std::make_shared<sim::M200Inverter>(15));
  this->Add(M200::Create("Other", 15, "ixxat_can:15"));
  this->driver->BindDigitalOut(1, relay);
  ASSERT_TRUE(this->Start());
  this->RunFor(50);
  EXPECT_TRUE(this->inverter->output(1));
  // Pulling the other node's cable ends the cycle for both, and the inverter tested here is still
  // reachable to have its relay switched off.
  Rig::PullCable(*other);
  ASSERT_TRUE(this->RunUntil([&] { return !this->IsRunning(); }));
  EXPECT_FALSE(this->inverter->output(1)) << "what hangs on it would go on until the next start";
}

TEST_F(Atv312, ShowsItsProcessDataUnderTheInvertersOwnNumber) {
  ASSERT_TRUE(Start());
  Jog(directionForward, 300);
  ASSERT_EQ(SettledRpm(), 300);
  for (const TWFioGroup& group : UI_ReadIo(*driver)) {
    EXPECT_THAT(group[1].text, testing::ContainsRegex("^[RT]X6: 0x"));
    // The speed is the second 16-bit word of what is sent and the third of what is received, hence
    // a shift of 16 or 32 before the mask.
    EXPECT_EQ(group[1].value >> (group[1].transmitted ? 16 : 32) & 0xFFFF, 300) << group[1].text;
  }
}

TEST_F(Atv312, WritesAndSavesOnlyWhatDiffersFromItsDictionary) {
  // Two entries, of which 203C:3 is already 0 in the inverter. Only 203C:2 is therefore written,
  // with 0x1E as 30, and the write to 2037:5 follows it.
  folder.write("u.ccr", "0x203C,  2, 2,1E,00\n0x203C,  3, 2,00,00\n");
  driver->SetConfig("ConfigFile", {"u.ccr"});
  ASSERT_TRUE(Start());
  const std::string written = Written(*inverter);
  // The control word goes 0, 128, 0 because a fault is reset by the rising edge of bit 7, not by
  // its level.
  EXPECT_THAT(written, testing::StartsWith("6040:0/2=0 6040:0/2=128 6040:0/2=0 "));
  EXPECT_THAT(written, testing::EndsWith(" 203C:2/2=30 2037:5/2=2"));
  EXPECT_EQ(driver->version.get(), "ATV312 V5.1 IE54");

  Stop();
  // The inverter now agrees with the file, so a new driver writes neither the entry nor 2037:5.
  ASSERT_TRUE(StartWith(ATV312::Create("Winder", 14, address), "u.ccr"));
  EXPECT_THAT(Written(*inverter), Not(testing::ContainsRegex("203C|2037")));

  Stop();
  // 0x1F differs from the stored 0x1E, so a write is due, and the inverter rejects it. The error
  // names the object: 8252 is 0x203C.
  folder.write("u.ccr", "0x203C,  2, 2,1F,00\n");
  inverter->on_write(0x203C, 2, [](sim::Bytes&) { return sim::Abort::wrong_value; });
  EXPECT_FALSE(StartWith(ATV312::Create("Winder", 14, address), "u.ccr"));
  EXPECT_THAT(app.errors(), testing::Contains(testing::StartsWith("434,8252,2,")));
}

TEST_F(Atv312, FollowsItsWires) {
  TWFflag input, relay = 1;
  plat::Shared<std::int16_t> in, out = 321;
  driver->BindDigitalIn(6, input);
  driver->BindDigitalOut(2, relay);
  driver->BindAnalogIn(1, in);
  driver->BindAnalogOut(1, out);
  inverter->set_input(6, true);
  inverter->set_analog_input(1, 123);
  ASSERT_TRUE(Start());
  RunFor(50);
  EXPECT_TRUE(input && IoValue(*driver, "D.IN:6"));
  EXPECT_TRUE(inverter->output(2) && !inverter->output(1) && IoValue(*driver, "Relay:2"));
  EXPECT_EQ(in, 123);
  EXPECT_EQ(inverter->analog_output(), 321);
  Stop();
  // Stopping the cycle also takes back the outputs, though the bound variables still hold 1 and
  // 321.
  EXPECT_FALSE(inverter->output(2) || inverter->analog_output() != 0);
}

TEST_F(Atv312, AJogFollowsItsRequestAndTheTerminalsMayTakeOver) {
  ASSERT_TRUE(Start());
  Jog(directionReverse, 600);
  EXPECT_EQ(SettledRpm(), -600);
  EXPECT_EQ(driver->axes[0].speed, -600);
  // More than 16 bits with a sign can hold: 40'000 would turn into -25'536. One step is enough to
  // see the value held at 32'767.
  Jog(directionForward, 40'000);
  Step();
  EXPECT_EQ(IoValue(*driver, "Speed"), 32'767) << "its low bits would mean the other way";
  Jog(directionForward, 450);
  EXPECT_EQ(Release(), axisDone);
  EXPECT_EQ(inverter->rpm(), 0);

  driver->SetConfig("Terminal Control", {1});
  // Handing over to the terminals does not start the motor. Input 1 does, at the 450 of the last
  // jog.
  EXPECT_EQ(SettledRpm(), 0);
  inverter->set_input(1, true);
  EXPECT_EQ(SettledRpm(), 450);
  driver->SetConfig("Terminal Control", {0});
  EXPECT_EQ(SettledRpm(), 0);

  inverter->set_input(1, false);
  Jog(directionForward, 450);
  EXPECT_EQ(SettledRpm(), 450);
  // Releases the jog without waiting, so that the terminals take over while the release is still
  // going on.
  driver->Jog(false, keepValue, keepValue, keepValue, keepValue);
  RunFor(5);  // the motor still turns
  driver->SetConfig("Terminal Control", {1});
  inverter->set_input(1, true);
  // Long enough for any wait of the released jog to run out, which must raise no error while the
  // terminals drive the motor.
  RunFor(40'000);
  driver->SetConfig("Terminal Control", {0});
  EXPECT_EQ(SettledRpm(), 0) << "the jog was released before the terminals took over";
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Atv312, RaisesAnEmergencyOnceAndRunsAgainAfterAReset) {
  ASSERT_TRUE(Start());
  inverter->fail(0x2310, 3);
  // The fault stays for many cycles and is still reported once. The subcode 8976 is 0x2310.
  RunFor(100);
  EXPECT_THAT(Errors(), ElementsAre("418/8976/3"));
  EXPECT_TRUE(driver->axes[0].fault);
  EXPECT_TRUE(driver->ResetFault());
  Jog(directionForward, 300);
  EXPECT_EQ(SettledRpm(), 300);
}

TEST_F(Atv312, GetsItsControlWordAgainAfterAReset) {
  // The inverter has no supply at the start, so the jog turns nothing and yet is released without
  // an error.
  inverter->cut_supply(true);
  ASSERT_TRUE(Start());
  Jog(directionForward, 300);
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_EQ(Release(), axisDone);
  driver->ResetFault();
  inverter->cut_supply(false);
  Jog(directionForward, 300);
  EXPECT_EQ(SettledRpm(), 300) << "its power-up begins with the word that was sent last";

  driver->SetConfig("Terminal Control", {1});
  inverter->set_input(1, true);
  // The release counts as done although the motor goes on turning, because the terminals and not
  // the jog command it.
  EXPECT_EQ(Release(), axisDone);
  driver->ResetFault();
  EXPECT_EQ(SettledRpm(), 300) << "the terminals are still in command";
}

TEST_F(UnidriveM200, TakesItsDictionaryOnceAlsoWhenItLeavesTheBusToSave) {
  folder.write("DeviceConfigs/Ws-06.ccr", "0x2002, 11, 2,1E,00\n");
  driver->SetConfig("ConfigFile", {"DeviceConfigs/Ws-06.ccr"});
  // The request to save gets no answer in time. The driver accepts this, so the start succeeds and
  // no error is raised.
  inverter->refuse_with(0x1010, 1, sim::Abort::timed_out);
  ASSERT_TRUE(Start());
  RunFor(100);
  const std::string written = Written(*inverter);
  EXPECT_THAT(written, testing::StartsWith("2101:14/1=1 2006:42/2=8192 2006:42/2=0 "
                                           "2008:22/2=0 2831:3/4=6042 2831:2/4=2 "));
  // Saving, with the word "save" as a number, comes last and so includes the entry and the
  // dictionary's name.
  EXPECT_THAT(written, testing::ContainsRegex("2002:11/2=30 200B:79.* 1010:1/4=1702257011$"));
  EXPECT_EQ(inverter->dictionary_name().text(), "Ws-06");
  EXPECT_EQ(driver->version.get(), "M200 V01.04.02.06");
  EXPECT_THAT(Errors(), IsEmpty());

  Stop();
  ASSERT_TRUE(StartWith(M200::Create("Winder", 14, address), "DeviceConfigs/Ws-06.ccr"));
  // The stored name matches that of the file, so nothing has to be saved again.
  EXPECT_THAT(Written(*inverter), Not(HasSubstr("1010:1")));
}

TEST_F(UnidriveM200, FollowsItsWires) {
  TWFflag input, output = 1;
  plat::Shared<std::int16_t> in;
  driver->BindDigitalIn(4, input);
  driver->BindDigitalOut(1, output);
  driver->BindAnalogIn(2, in);
  inverter->set_input(4, true);
  inverter->set_analog_input(2, 123);
  ASSERT_TRUE(Start());
  RunFor(50);
  EXPECT_TRUE(input && IoValue(*driver, "D.IN:4") && inverter->output(1));
  EXPECT_EQ(in, 123);
  EXPECT_EQ(inverter->analog_output(), 0x417F);
}

TEST_F(UnidriveM200, ConvertsSpeedsByTheRatingOfItsMotor) {
  const struct {
    int frequency, speed, word;
  } ratings[] = {{0, 0, 2500}, {5000, 10'000, 5000}, {55'000, 330'000, 1666}};
  // The word is rpm x 10 x frequency / speed, cut to a whole number: 1000 x 10 x 55'000 / 330'000
  // gives 1666. Without a rating a ratio of 1 to 4 is used, hence 2500. The word carries no sign,
  // although the motor runs in reverse.
  for (const auto& rating : ratings) {
    inverter->set_rating(rating.frequency, rating.speed);
    ASSERT_TRUE(Start());
    Jog(directionReverse, 1000);
    EXPECT_EQ(SettledRpm(), -1000);
    EXPECT_EQ(IoValue(*driver, "Speed"), rating.word);
    // The cut loses up to one step: 1666 stands for 999.6 rpm, so a difference of 1 is allowed.
    EXPECT_NEAR(std::abs(driver->axes[0].speed), 1000, 1);
    EXPECT_EQ(Release(), axisDone);
    Stop();
    driver = Add(M200::Create("Winder", 14, address));
  }
}

TEST_F(UnidriveM200, IsResetOnlyWhileTheJogIsHeld) {
  ASSERT_TRUE(Start());
  inverter->fail(0);
  inverter->ignore(sim::Inverter::Demand::fault_reset);
  RunFor(50);
  for (const int ms : {50, 150}) {  // released while the reset is on, and between two
    Jog(directionForward, 300);
    RunFor(ms);
    EXPECT_TRUE(driver->IsJogging());
    EXPECT_EQ(Release(), axisDone);
  }
  // The inverter would accept a reset again, but no jog is held. The fault must remain until the
  // next jog clears it.
  inverter->ignore(sim::Inverter::Demand::fault_reset, false);
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_TRUE(inverter->has_fault());

  Jog(directionForward, 300);
  EXPECT_NEAR(SettledRpm(), 300, 1);
}
