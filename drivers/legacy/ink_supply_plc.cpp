#include "drivers/legacy/ink_supply_plc.h"

#include <algorithm>

#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "platform/number.h"

namespace {

constexpr int inks = inkChannelLimit;

// The process data that the unit sends. Where there is a bit or byte for each ink, the number is that of ink
// 1, and the other inks count down from it.
constexpr int mainTankLowBit = 24, secondaryTankLowBit = 55, secondaryTankMaxBit = 63;
constexpr int negativePressureByte = 15, temperatureByte = 16, humidityByte = 17;

// The process data that the unit gets. `mainTankPresentBit` is the bit of ink 1, from which the other inks
// count down.
constexpr int resetEncoderBit = 12, leftLampBit = 13, rightLampBit = 14, wiperWaterBit = 15;
constexpr int mainTankPresentBit = 24, saveConfigurationBit = 27, recirculationBit = 79;
/// Has the unit make the ink's vacuum with a pump, and not with a Venturi nozzle. The monitors call this
/// bit "Printing ON".
constexpr int vacuumByPumpBit = 25;
constexpr int loadingByte = 10;
/// A byte that the unit gets with a bit for each ink. Ink 1 always has bit 7. But the monitors' names for the
/// bits of the bytes 10 and 11 run the other way round, so the monitors show ink 1 under the name of ink 8.
struct InkByte {
  int number;
  const PlotterWords::PerInk<TWFflag>& flags;
};
constexpr InkByte inkBytes[] = {
    {0, Plotter.inkSupply.positiveValve}, {4, Plotter.inkSupply.atmosphericValve},
    {5, Plotter.inkSupply.negativeValve}, {6, Plotter.inkSupply.valveA},
    {7, Plotter.inkSupply.valveB},        {11, Plotter.inkSupply.purge},
};

// clang-format off
/// The unit's process data under the names that the monitors show. The driver reads the pressures of all inks
/// with a sign, but the monitors show only that of ink 1 with its sign. The names "Ink n loading" count the
/// inks from the other end, so "Ink 8 loading" is the bit that tells of the pump of ink 1.
constexpr io::Row ioRows[] = {
    io::Title("Status"), io::Received(1),
    io::Bit("Ink 8 loading"), io::Skip(1), io::Bit("Ink 7 loading"), io::Skip(1),
    io::Bit("Ink 6 loading"), io::Skip(1), io::Bit("Ink 5 loading"), io::Skip(1),
    io::Bit("Ink 4 loading"), io::Skip(1), io::Bit("Ink 3 loading"), io::Skip(1),
    io::Bit("Ink 2 loading"), io::Skip(1), io::Bit("Ink 1 loading"), io::Skip(2),
    io::RunDown(inks, io::Bit("MainTank {} low")),
    io::Skip(5),
    io::Bit("Error flag"),

    io::Title("Status"), io::Received(1),
    io::Skip(48),
    io::RunDown(inks, io::Bit("2ndTank {} low")),
    io::RunDown(inks, io::Bit("2ndTank {} max")),

    io::Title("Status"), io::Received(2),
    io::Unsigned(8, "Neg. Press. 8"), io::Unsigned(8, "Neg. Press. 7"), io::Unsigned(8, "Neg. Press. 6"),
    io::Unsigned(8, "Neg. Press. 5"), io::Unsigned(8, "Neg. Press. 4"), io::Unsigned(8, "Neg. Press. 3"),
    io::Unsigned(8, "Neg. Press. 2"), io::Signed(8, "Neg. Press. 1"),
    io::Received(3),
    io::Unsigned(8, "Temperature"), io::Unsigned(8, "Humidity"), io::Unsigned(16, "Unused?"),
    io::Signed(32, "Encoder"),
    io::Received(4),
    io::Unsigned(32, "last error"),

    io::Title("Cmds"), io::Sent(1),
    io::RunDown(inks, io::Bit("Ink {} Vp")),
    io::Skip(4),
    io::Bit("Reset encoder"), io::Bit("UV lamp SX"), io::Bit("UV lamp DX"), io::Bit("Wiper water"),
    io::Bit("Reset error"),
    io::RunDown(inks, io::Bit("MainTank {} pres")),
    io::Bit("Printing ON"), io::Skip(1), io::Bit("Save config."),

    io::Title("Valves"), io::Sent(1),
    io::Skip(32),
    io::RunDown(inks, io::Bit("Ink {} Vd")),
    io::RunDown(inks, io::Bit("Ink {} Vn")),

    io::Title("Valves"), io::Sent(1),
    io::Skip(48),
    io::RunDown(inks, io::Bit("Ink {} Vi")),
    io::RunDown(inks, io::Bit("Ink {} Vr")),

    io::Title("Cmds"), io::Sent(2),
    io::Skip(16),
    io::Run(inks, io::Bit("Ink {} load")),
    io::Run(inks, io::Bit("Ink {} cap.pump")),
};
// clang-format on

constexpr BlockField kindCodeField{23, 1};  ///< the byte of the status object with the kind of ink supply
/// A kind of ink supply. From the kind the machine's start concludes, for example, which valves the inks
/// share.
struct HardwareKind {
  int code;           ///< the unit's number for this kind
  std::uint8_t kind;  ///< the machine's number for this kind, `Plotter.inkSupply.hardwareKind`
};
constexpr HardwareKind hardwareKinds[] = {{0, 6}, {4, 5}, {5, 4}, {6, 3}, {9, 2}, {10, 1}};

// The unit gets all its parameters together in one block. `blockKind` describes this block. Its pattern has a
// digit for each number in the block, which is the number's length in bytes. The fields tell where each
// parameter lies: the place of its first byte in the block, and its length in bytes.
constexpr ParameterBlock::Kind blockKind{.name = "TransmitInkSupplyParameters",
                                         .pattern = "444444222222222222222222211111111111111111111111111",
                                         .retryMs = 50};
constexpr BlockField leftLampStart{8, 4}, leftLampEnd{12, 4}, rightLampStart{16, 4}, rightLampEnd{20, 4};
constexpr BlockField lampPower{60, 2};
constexpr int fullLampPower = 4095;  ///< what the unit takes for 100 %
constexpr BlockField setPoints{62, inks};
/// Two values that are always the same. The unit gets them with every block, and what they do is up to its
/// firmware.
constexpr ParameterBlock::Value fixedWord{{58, 2}, 1600}, fixedByte{{85, 1}, 1};

/// Returns the set points for the meniscus of all inks as one value, with a byte for each ink. The lowest
/// byte is that of ink 1.
[[nodiscard]] ParameterBlock::Value SetPoints() {
  std::uint64_t bytes = 0;
  for (int k = 0; k < inks; ++k) bytes |= std::uint64_t{Plotter.inkUnit.meniscusSetPoint[k]} << 8 * k;
  return {setPoints, static_cast<std::int64_t>(bytes)};
}

/// Returns the flags as one byte, with ink 1 in bit 7.
[[nodiscard]] int Packed(const PlotterWords::PerInk<TWFflag>& flags) {
  int byte = 0;
  for (const TWFflag& flag : flags) byte = byte << 1 | (flag != 0);
  return byte;
}

/// Returns the whole number that is nearest to `value`, which must not be below 0.
[[nodiscard]] int Rounded(double value) {
  return plat::clamp_to_integer<int>(value + 0.5);
}

}  // namespace

std::shared_ptr<Legacy_InkSupply_PLC> Legacy_InkSupply_PLC::Create(std::string_view kind,
                                                                   std::string_view name, int id,
                                                                   std::string_view address) {
  return std::make_shared<Legacy_InkSupply_PLC>(kind, name, id, address);
}

Legacy_InkSupply_PLC::Legacy_InkSupply_PLC(std::string_view kind, std::string_view name, int id,
                                           std::string_view address)
    // There are two kinds of the unit, "InkSupply" and "InkSupply3". Each has firmware of its own, and the
    // names of its firmware packages begin with the kind.
    : LegacyUnit(model, kind.find("InkSupply3") != kind.npos ? "InkSupply3" : "InkSupply", name, id, address),
      parameters_(*this, blockKind) {
  DescribeIo(ioRows);
  // The machine's words outlive the driver, so a request may be left over from before the machine's last
  // stop.
  Plotter.inkUnit.errorResetRequest = 0;
}

bool Legacy_InkSupply_PLC::SetUp(const UnitStatus& status) {
  const auto known = std::ranges::find(hardwareKinds, status.Get(kindCodeField), &HardwareKind::code);
  if (known != std::end(hardwareKinds)) Plotter.inkSupply.hardwareKind = known->kind;
  return TransmitInkSupplyParameters();
}

// Parameters

/// Machine control calls this function when it has carried the settings of the inks into the machine
/// (CTRL_ApplyInkChannels). Each lamp shines between two positions of the carriage, in encoder counts. The
/// lamps' power is in %.
bool Legacy_InkSupply_PLC::UpdateOutputs() {
  const auto& lamps = Plotter.uvLamps;
  const Errand::Ticket ticket = parameters_.Update({
      SetPoints(),
      {lampPower, lamps.power * fullLampPower / 100},
      {leftLampStart, lamps.leftStart},
      {leftLampEnd, lamps.leftEnd},
      {rightLampStart, lamps.rightStart},
      {rightLampEnd, lamps.rightEnd},
  });
  return AwaitBlock(parameters_, ticket);
}

bool Legacy_InkSupply_PLC::TransmitInkSupplyParameters() {
  // Each block takes the newest set points along. The settings of the lamps stay as UpdateOutputs has stored
  // them.
  parameters_.Update({fixedWord, fixedByte, SetPoints()});
  return parameters_.Transmit();
}

// The cycle

void Legacy_InkSupply_PLC::Process() {
  static constexpr Wire outputs[] = {
      // The unit follows the carriage by an encoder, and on a UV machine switches the lamps by it.
      {resetEncoderBit, Plotter.inkUnit.resetEncoder},
      {wiperWaterBit, Plotter.waterPump},
      {vacuumByPumpBit, Plotter.inkSupply.vacuumByPump},
      // `startupSignal` tells the unit to save its configuration. CTRL_SignalStartup sets it for 1.2 s.
      {saveConfigurationBit, Plotter.inkUnit.startupSignal},
      {recirculationBit, Plotter.inkSupply.recirculationPulse},
  };
  Plotter.inkSupply.ready = 1;  // the ink supply counts as started once its driver runs in the cycle
  ReadTanks();
  ReadSensors();
  WriteWires(outputs);
  WriteLamps();
  WriteValves();
  // The parameter block is due when UpdateOutputs has changed a setting, or when the unit has refused the
  // last attempt to send the block.
  if (parameters_.IsDue()) TransmitInkSupplyParameters();
  HandleUnitError();
}

void Legacy_InkSupply_PLC::ReadTanks() {
  auto& supply = Plotter.inkSupply;
  // `numberOfTanks` is 0 on a machine with eight main tanks, and 1 on a machine with four. Each of the four
  // serves two inks.
  const bool sharesTanks = supply.numberOfTanks != 0;
  for (int k = 0; k < inks; ++k) {
    // Where two inks share a main tank, the first shares it with the last, the second with the last but one,
    // and so on.
    const int tank = sharesTanks ? std::min(k, inks - 1 - k) : k;
    // Against its name, the bit "MainTank low" is set as long as the tank is not on its reserve.
    // `mainTankLowBit` is the bit of the first tank, from which the other tanks count down.
    const bool isOnReserve = !In(mainTankLowBit - tank);
    supply.mainTankReserve[k] = isOnReserve;
    if (!isOnReserve) {
      supply.mainTankEmpty[k] = 0;
      LEGACY_TimerReset(slotMainTank + k);
    } else if (LEGACY_TimerElapsed(supply.mainTankEmptyDelay, slotMainTank + k)) {
      // The tank has been on reserve for so long that it counts as empty. LEGACY_TimerElapsed has started the
      // timer at its first call.
      supply.mainTankEmpty[k] = 1;
    }

    // Every second bit tells of a pump, beginning with bit 0 for ink 1.
    supply.pumpActive[k] = In(2 * k);
    // These two inputs are of the ink's carriage tank, which the unit calls the secondary tank.
    supply.levelLow[k] = In(secondaryTankLowBit - k);
    supply.levelFull[k] = In(secondaryTankMaxBit - k);
  }
}

void Legacy_InkSupply_PLC::ReadSensors() {
  // The highest value of a byte stands for 110 % of the sensor's range.
  constexpr double fullScale = 255;
  constexpr int rangePercent = 110;
  const int partOfRange = LEGACY_DevInByte(*device, temperatureByte) * rangePercent / 100;  // in 255ths
  const double range = Parm("InkSupply.TempSensorRangeMax").GetDouble();                    // °C
  Plotter.carriage.temperature.SetValue(Rounded(partOfRange * range / fullScale));
  Plotter.carriage.humidity.SetValue(  // %
      Rounded(LEGACY_DevInByte(*device, humidityByte) * rangePercent / fullScale));

  for (int k = 0; k < inks; ++k) {
    // The pressures are in mbar. The unit sends a vacuum as a number above 0. In the machine's word a vacuum
    // is below 0.
    const auto pressure = static_cast<std::int8_t>(LEGACY_DevInByte(*device, negativePressureByte - k));
    Plotter.inkUnit.negativePressure[k] = static_cast<float>(-pressure);
  }
}

void Legacy_InkSupply_PLC::WriteLamps() {
  const auto& lamps = Plotter.uvLamps;
  const bool mayShine = lamps.enable != 0 && lamps.power != 0;
  Out(leftLampBit, mayShine && lamps.left != 0);
  Out(rightLampBit, mayShine && lamps.right != 0);
}

void Legacy_InkSupply_PLC::WriteValves() {
  for (int k = 0; k < inks; ++k) Out(mainTankPresentBit - k, Plotter.inkUnit.mainTankPresent[k] != 0);
  for (const auto& [number, flags] : inkBytes) LEGACY_DevOutByte(*device, number, Packed(flags));
  // In this byte the unit gets 1 for each ink that it may load.
  LEGACY_DevOutByte(*device, loadingByte, ~Packed(Plotter.inkSupply.channelDisabled));
}
