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

/// A handshake that a unit has not answered raises an error with this first sub-code, and a LegacyHandshake
/// as the second.
inline constexpr int legacyHandshakeError = 100;
enum LegacyHandshake {
  handshakeResetError = 1,
  handshakeEncoderNotReady = 2,
  handshakeEncoderStaysReady = 3
};

/// What the two PLC units of the legacy machines share: four process-data objects in each direction, a status
/// object with the firmware's version, the update by the flash tool, and the acknowledgement of an error.
/// Nothing is bound to them: their drivers read and write the machine's words themselves.
///
/// Making one sets the automation and the CANopen interface to the units' pace.
class LegacyUnit : public FieldDriver {
 public:
  int InitDevice() final;

  // Bits of the image; see process_image.h.
  [[nodiscard]] bool In(int bit) const { return LEGACY_DevInBit(*device, bit) != 0; }
  void Out(int bit, bool on) { LEGACY_DevOutBit(*device, bit, on); }
  [[nodiscard]] bool HasErrorFlag() const { return In(errorFlag); }

 protected:
  struct Model {
    std::string_view statusPattern;  ///< as for ACC_DEV::ReadSdo
    BlockField version;              ///< in the status: major * 100 + minor
    const char* updateText;
    LegacySlot resetDelay, resetAnswer;
  };
  /// `model` outlives it. `package`: the name of its firmware's files.
  LegacyUnit(const Model& model, std::string_view package, std::string_view name, int id,
             std::string_view address);

  struct UnitStatus {
    std::array<std::uint8_t, 40> bytes{};
    /// A field of 4 bytes has a sign.
    [[nodiscard]] int Get(BlockField field) const;
  };
  /// Waits for the unit. A failure is the pending bus error.
  [[nodiscard]] std::optional<UnitStatus> ReadUnitStatus() const;

  /// The rest of InitDevice, for a unit with the right firmware. False when it failed.
  [[nodiscard]] virtual bool SetUp(const UnitStatus& status) = 0;

  /// Polls for the cycle's answer. False also when the time is over, or no cycle runs. Not on the cycle.
  [[nodiscard]] bool Await(const Errand& errand, Errand::Ticket ticket, int pollMs, int polls) const;
  [[nodiscard]] bool AwaitBlock(const ParameterBlock& block, Errand::Ticket ticket) const;

  /// A bit of the image and the machine's word for it.
  struct Wire {
    int bit;
    TWFflag& word;
  };
  void ReadWires(std::span<const Wire> wires) const;
  void WriteWires(std::span<const Wire> wires);

  /// Acknowledges the unit's error 1.6 s after `request` was set, and clears that when the unit has answered
  /// or not. In every cycle.
  enum class Reset { idle, waitToSet, waitForAnswer };
  Reset RunErrorReset(TWFflag& request);

 private:
  static constexpr int errorFlag = 30, resetError = 16;

  const Model& model_;
  ACC_DEV_SDO status_;
  Reset reset_ = Reset::idle;
};
