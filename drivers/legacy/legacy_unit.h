#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "drivers/field_driver.h"
#include "drivers/legacy/errand.h"
#include "drivers/legacy/parameter_block.h"
#include "drivers/legacy/process_image.h"
#include "drivers/legacy/timer_slots.h"

/// The error that a driver raises when its unit does not answer a handshake, in which the program sets one
/// bit and the unit answers with another. This number is the first sub-code of `errorDriver`, and a
/// LegacyHandshake is the second.
inline constexpr int legacyHandshakeError = 100;
enum LegacyHandshake {
  handshakeResetError = 1,         ///< the unit was told to reset its error, and still shows the error
  handshakeEncoderNotReady = 2,    ///< the unit was asked for its encoders, and does not answer
  handshakeEncoderStaysReady = 3,  ///< the unit does not take its answer back, so it can't be asked anew
};

/// The base of the drivers of the two legacy units: the motion unit and the ink unit. Both exchange four
/// process-data objects with the program in each direction. Both tell their status and their firmware's
/// version in one more object, get new firmware from the flash tool, and show an error until the program
/// tells them to reset it. No variables are bound to these drivers, because they read and write the machine's
/// words (`Plotter`) themselves.
///
/// The constructor also sets the cycle and the CANopen interface to the pace of these units.
class LegacyUnit : public FieldDriver {
 public:
  /// Has new firmware installed if there is a package with another version than the unit has. After a good
  /// installation the buses connect again, and this function is called once more. When there is nothing to
  /// install, the derived class sets the unit up.
  int InitDevice() final;

  // These functions read a bit that the unit has sent, and write one that the unit gets. Bits are numbered as
  // in process_image.h.
  [[nodiscard]] bool In(int bit) const { return LEGACY_DevInBit(*device, bit) != 0; }
  void Out(int bit, bool on) { LEGACY_DevOutBit(*device, bit, on); }
  /// Returns true while the unit shows an error or a warning.
  [[nodiscard]] bool HasErrorFlag() const { return In(errorFlag); }

 protected:
  /// What differs between the two units.
  struct Model {
    std::string_view statusPattern;  ///< the lengths of the status's fields, for ACC_DEV::ReadSdo
    BlockField version;              ///< lies in the status, and holds major * 100 + minor
    const char* updateText;          ///< what the operator reads while the unit gets new firmware
    /// The timers for RunErrorReset. The first runs until the unit is told to reset its error. The second
    /// limits how long the unit may take for that.
    LegacySlot resetDelay, resetAnswer;
  };
  /// `model` must outlive the driver. `package` is the first part of the names of the unit's firmware
  /// packages.
  LegacyUnit(const Model& model, std::string_view package, std::string_view name, int id,
             std::string_view address);

  /// The content of the unit's status object.
  struct UnitStatus {
    std::array<std::uint8_t, 40> bytes{};
    /// Returns the number in this field. A field of 4 bytes has a sign.
    [[nodiscard]] int Get(BlockField field) const;
  };
  /// Reads the status object, and waits for the unit meanwhile. Returns nothing when that has failed. The
  /// pending bus error then tells why.
  [[nodiscard]] std::optional<UnitStatus> ReadUnitStatus() const;

  /// Does what else the unit needs at its start, after the check of its firmware. Returns false when that has
  /// failed.
  [[nodiscard]] virtual bool SetUp(const UnitStatus& status) = 0;

  /// Waits until the cycle has done the errand, and returns true when that has succeeded. Gives up and
  /// returns false after `polls` looks that are `pollMs` apart, or when no cycle runs. The cycle's thread
  /// must not call this, because it would wait for itself.
  [[nodiscard]] bool Await(const Errand& errand, Errand::Ticket ticket, int pollMs, int polls) const;
  /// Waits until the cycle has sent a parameter block, for 1 s at most. Returns true when the unit has got
  /// the block. The cycle's thread must not call this.
  [[nodiscard]] bool AwaitBlock(const ParameterBlock& block, Errand::Ticket ticket) const;

  /// A bit of the process data, and the variable of the machine that goes with it.
  struct Wire {
    int bit;
    TWFflag& word;
  };
  /// Copies bits that the unit has sent into their variables.
  void ReadWires(std::span<const Wire> wires) const;
  /// Copies variables into their bits, which the unit gets.
  void WriteWires(std::span<const Wire> wires);

  /// The steps of the reset of the unit's error: `waitToSet` leaves the error standing for a while, and
  /// `waitForAnswer` waits until the unit has reset it.
  enum class Reset { idle, waitToSet, waitForAnswer };
  /// Carries on with the reset of the unit's error, and returns the step that the reset is in. The reset
  /// begins when `request` is set. After 1.6 s the unit is told to reset its error. Once the error is gone,
  /// or after 1 s more, `request` is cleared. If the error is still there by then, this function raises an
  /// error of the driver. To be called in each cycle.
  Reset RunErrorReset(TWFflag& request);

 private:
  /// The bit that the unit shows its error with, and the bit that tells the unit to reset the error.
  static constexpr int errorFlag = 30, resetError = 16;

  const Model& model_;
  ACC_DEV_SDO status_;  ///< the unit's status object
  Reset reset_ = Reset::idle;
};
