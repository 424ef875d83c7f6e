#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "drivers/field_driver.h"

/// What the drivers of frequency inverters share. The motor is axis 0 and can only jog: other motions end at
/// once. Whoever waits for a jog waits until it has been released and the motor stands.
class InverterDrive : public FieldDriver {
 public:
  void Unload() override;

 protected:
  /// Declares the process data: `received_` and `sent_` are the objects 1 and 2.
  InverterDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions);

  /// Raises the inverter's emergency, once.
  void RaiseEmergency();

  /// What the log says of a bit of the status word.
  struct BitTexts {
    std::string_view set, clear{};
  };
  /// Logs the status word when it has changed. `texts`: from bit 0 on.
  void LogStatus(const char* title, unsigned word, std::span<const BitTexts> texts);

  // The jog, in `jog_`.
  /// Takes the next request for a jog into `jog_`, and refuses other motions. False when there is none. Only
  /// while no jog is under way.
  [[nodiscard]] bool NextJog();
  [[nodiscard]] bool IsJogHeld();
  [[nodiscard]] bool IsForward() const { return axes[0].jogDirection != directionReverse; }
  void LogJogRequest(int speed) const;
  /// `code`: the error that it has failed with.
  void EndJog(int code = 0);
  /// How long a released motor may take to stand. After that it loses its power, and the jog fails.
  static constexpr int longestStopMs = 30'000;

  /// The nearest speed that a speed word can hold: the low bits of a larger one might mean the other
  /// direction.
  [[nodiscard]] static std::int16_t SpeedWord(std::int64_t speed);

  std::array<ACC_IMAGE, 2> received_, sent_;

 private:
  Request jog_{TWFmotion::jog};
  unsigned loggedStatus_ = 0;
};
