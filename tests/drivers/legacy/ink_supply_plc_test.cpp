#include <gmock/gmock.h>

#include "../objects.h"
#include "units.h"

using testing::ElementsAre;
using testing::IsEmpty;
using InkOutput = sim::InkUnit::InkOutput;
using Output = sim::InkUnit::Output;

namespace {

struct LegacyInk : LegacyRig {
  const std::shared_ptr<sim::InkUnit> unit = Attach(inkAddress, std::make_shared<sim::InkUnit>(104));
  std::shared_ptr<Legacy_InkSupply_PLC> driver = AddInk(automation);
};

/// "1" for each flag that is set.
std::string Marks(std::span<const TWFflag> flags) {
  std::string marks;
  for (const TWFflag& flag : flags.first(8)) marks += flag != 0 ? '1' : '.';
  return marks;
}

}  // namespace

TEST_F(LegacyInk, TellsItsHardwareAndTakesItsParameters) {
  unit->set_kind(9);
  Plotter.inkUnit.meniscusSetPoint[7] = 200;
  StartAndSettle();
  EXPECT_EQ(driver->version.get(), "IOB801 V1.10");
  EXPECT_TRUE(Plotter.inkSupply.ready);
  EXPECT_EQ(Plotter.inkSupply.hardwareKind, 2);
  EXPECT_THAT((std::array{unit->parameter(58, 2), unit->parameter(85, 1), unit->meniscus_set_point(8)}),
              ElementsAre(1600, 1, 200));

  (void)unit->take_writes();
  EXPECT_TRUE(driver->UpdateOutputs());
  EXPECT_THAT(unit->take_writes(), IsEmpty());
  Plotter.inkUnit.meniscusSetPoint[0] = 35;
  Plotter.uvLamps.power = 50;
  Plotter.uvLamps.leftStart = -1;
  Plotter.uvLamps.leftEnd = 200'000;
  Plotter.uvLamps.rightStart = 3;
  Plotter.uvLamps.rightEnd = 400'000;
  EXPECT_TRUE(driver->UpdateOutputs());
  EXPECT_THAT((std::array{unit->meniscus_set_point(1), unit->parameter(60, 2), unit->parameter(8, 4),
                          unit->parameter(12, 4), unit->parameter(16, 4), unit->parameter(20, 4)}),
              ElementsAre(35, 2047, -1, 200'000, 3, 400'000));

  Stop();
  unit->set_kind(7);
  unit->refuse(parameterObject, 0);
  driver = AddInk(automation);
  EXPECT_FALSE(Start());
  EXPECT_EQ(Plotter.inkSupply.hardwareKind, 2);
  EXPECT_THAT(Errors(), ElementsAre("428"));
}

TEST_F(LegacyInk, GivesUpOnARefusedBlockAfterFourTries) {
  StartAndSettle();
  (void)unit->take_writes();
  unit->refuse(parameterObject, 0);
  Plotter.uvLamps.power = 100;
  for (int i = 0; i < 2; ++i) {
    const std::int64_t begin = Now();
    EXPECT_FALSE(driver->UpdateOutputs());
    EXPECT_NEAR(Now() - begin, 175, 25);
    RunFor(500);
    EXPECT_EQ(unit->take_writes().size(), 4);
  }
  After(80, [&] { unit->refuse(parameterObject, 0, false); });
  EXPECT_TRUE(driver->UpdateOutputs());
  EXPECT_EQ(unit->parameter(60, 2), 4095);
  EXPECT_THAT(Errors(), ElementsAre("414", "414"));
}

TEST_F(LegacyInk, SwitchesEachValveOfEachInk) {
  auto& supply = Plotter.inkSupply;
  const std::tuple<InkOutput, PlotterWords::PerInk<TWFflag>&, const char*> outputs[] = {
      {InkOutput::pressure_valve, supply.positiveValve, "Ink 2 Vp"},
      {InkOutput::vent_valve, supply.atmosphericValve, "Ink 2 Vd"},
      {InkOutput::vacuum_valve, supply.negativeValve, "Ink 2 Vn"},
      {InkOutput::valve_a, supply.valveA, "Ink 2 Vi"},
      {InkOutput::valve_b, supply.valveB, "Ink 2 Vr"},
      {InkOutput::main_tank_present, Plotter.inkUnit.mainTankPresent, "MainTank 2 pres"},
      {InkOutput::capping_pump, supply.purge, "Ink 7 cap.pump"},
      {InkOutput::loading_allowed, supply.channelDisabled, "Ink 7 load"},
  };
  StartAndSettle();
  for (const auto& [output, flags, name] : outputs) {
    const bool rest = output == InkOutput::loading_allowed;
    flags[1] = 1;
    Step(2);
    for (int ink = 1; ink <= 8; ++ink) EXPECT_EQ(unit->output(output, ink), (ink == 2) != rest) << name;
    EXPECT_EQ(IoValue(*driver, name), !rest) << name;
    flags[1] = 0;
  }

  Plotter.uvLamps.enable = Plotter.uvLamps.power = 1;
  const std::pair<Output, TWFflag&> wires[] = {
      {Output::reset_encoder, Plotter.inkUnit.resetEncoder},
      {Output::wiper_water, Plotter.waterPump},
      {Output::printing, supply.vacuumByPump},
      {Output::save_configuration, Plotter.inkUnit.startupSignal},
      {Output::recirculation, supply.recirculationPulse},
      {Output::left_uv_lamp, Plotter.uvLamps.left},
      {Output::right_uv_lamp, Plotter.uvLamps.right},
  };
  for (const auto& [output, word] : wires) {
    for (const auto& [other, itsWord] : wires) itsWord = other == output;
    Step(2);
    for (const auto& [other, itsWord] : wires) EXPECT_EQ(unit->output(other), other == output);
  }
  for (TWFflag* condition : {&Plotter.uvLamps.enable, &Plotter.uvLamps.power}) {
    *condition = 0;
    Step(2);
    EXPECT_FALSE(unit->output(Output::right_uv_lamp));
    *condition = 1;
  }
}

TEST_F(LegacyInk, FollowsItsTanksAndSensors) {
  const auto& supply = Plotter.inkSupply;
  Plotter.inkSupply.mainTankEmptyDelay = 1000;
  Parm("InkSupply.NumberOftanks").SetInt(0);
  StartAndSettle();
  unit->set_main_tank(2, false);
  unit->set_main_tank(5, false);
  unit->set_carriage_tank(3, true, false);
  unit->set_carriage_tank(8, false, true);
  unit->set_pressure(1, -35);
  unit->set_pressure(8, 5);
  unit->set_climate(255, 100);
  RunFor(950);
  EXPECT_EQ(Marks(supply.mainTankReserve), ".1..1...");
  EXPECT_EQ(Marks(supply.mainTankEmpty), "........");
  EXPECT_EQ(Marks(supply.levelLow), "..1.....");
  EXPECT_EQ(Marks(supply.pumpActive), "..1.....");
  EXPECT_EQ(Marks(supply.levelFull), ".......1");
  EXPECT_EQ(Plotter.inkUnit.negativePressure[0], 35);
  EXPECT_EQ(Plotter.inkUnit.negativePressure[7], -5);
  EXPECT_EQ(Plotter.carriage.temperature.GetValue(), 110);
  EXPECT_EQ(Plotter.carriage.humidity.GetValue(), 43);
  EXPECT_EQ(IoValue(*driver, "Neg. Press. 1"), -35);
  EXPECT_EQ(IoValue(*driver, "2ndTank 3 low"), 1);
  EXPECT_EQ(IoValue(*driver, "MainTank 2 low"), 0);
  RunFor(100);
  EXPECT_EQ(Marks(supply.mainTankEmpty), ".1..1...");

  Parm("InkSupply.NumberOftanks").SetInt(1);
  Step();
  EXPECT_EQ(Marks(supply.mainTankReserve), ".1....1.");
  EXPECT_EQ(Marks(supply.mainTankEmpty), ".1......");
}

TEST_F(LegacyInk, RaisesEachErrorOnceWithItsText) {
  StartAndSettle();
  periodMs = 20;
  const std::pair<int, const char*> cases[] = {
      {3, "#500,U104,3 <Ink Supply unit>|<Primary tank max level reached>"},
      {30, ""},
      {33, "#500,U104,31,3 <InkSupply unit>|<Secondary tank> 3|<max level reached>"},
      {39, "#500,U104,39 <InkSupply unit>|<Error> #500,U104,39"},
      {58, "#500,U104,51,8 <InkSupply unit>|<Secondary tank> 8|<ink loading failure>"},
      {60, "#500,U104,60,1 <InkSupply unit>|CAN aux error|Board 1 mismatch"},
      {68, "#500,U104,68,1 <Ink Supply unit>|CAN aux reinit phase 1 failed"},
      {71, "#500,U104,68,4 <Ink Supply unit>|CAN aux reinit phase 4 failed"},
      {72, "#500,U104,72 UV Lamps|Left lamp failure"},
  };
  for (const auto& [code, shown] : cases) EXPECT_EQ(Raised(*unit, code), shown);

  ModelIndex = MachineModel::ZO6;
  LEGACY_RegisterInkSupplyErrors(*driver);
  EXPECT_EQ(Raised(*unit, 3), "#500,U104,3 <Ink Supply unit>|<Air pressure low or Venturi failure>");
}

TEST_F(LegacyInk, AcknowledgesAnErrorThatItCannotRead) {
  StartAndSettle();
  unit->refuse(statusObject, 0);
  unit->hold_error(true);
  unit->fail(49);
  RunFor(1000);
  EXPECT_EQ(TWFstateList::CopyAt(0)->title + TWFstateList::CopyAt(0)->current, "Reset InkSupply:ATTESA SET");
  RunFor(1800);
  unit->hold_error(false);
  RunFor(2000);
  EXPECT_FALSE(unit->error() || Plotter.inkUnit.errorResetRequest);
  EXPECT_THAT(Errors(), ElementsAre("413/4/104", "500/100/1"));
}

TEST_F(LegacyInk, AccessorsCountThroughTheWholeImage) {
  ACC_DEV& device = *driver->device;
  device.rxPdos[1].data->Store(0xFFFF'FFFE'0000'0040);
  device.rxPdos[3].data->Store(0x0000'ABCD'0000'0000);
  EXPECT_EQ(LEGACY_InBit(TheBus, 104, 70), 1);
  EXPECT_EQ(LEGACY_InWord(TheBus, 104, 14), 0xABCD);
  EXPECT_EQ(LEGACY_InDword(TheBus, 104, 3), -2);
  LEGACY_OutBit(TheBus, 104, 151, 2);
  LEGACY_OutDword(TheBus, 104, 5, -1);

  for (const int beyond : {-1, 256, 1 << 27, std::numeric_limits<int>::max()}) {
    EXPECT_EQ(LEGACY_DevInBit(device, beyond) | LEGACY_DevInByte(device, beyond) |
                  LEGACY_DevInWord(device, beyond) | LEGACY_DevInDword(device, beyond),
              0);
    for (const auto write : {LEGACY_DevOutBit, LEGACY_DevOutByte, LEGACY_DevOutDword})
      write(device, beyond, 1);
    LEGACY_OutBit(TheBus, beyond, 0, 1);
    EXPECT_FALSE(LEGACY_InBit(TheBus, beyond, 70) || LEGACY_IsNodeConnected(TheBus, beyond));
  }
  for (int i = 0; i < ACC_DEV::maxPdos; ++i) {
    EXPECT_EQ(device.txPdos[i].data->Load(), i == 2 ? 0xFFFF'FFFF'0080'0000 : 0);
  }
}
