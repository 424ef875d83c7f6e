#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "drivers/field_driver.h"

/// Holds what the drivers of frequency inverters have in common. An inverter turns one motor, which is axis 0
/// of its driver. The motor can only jog, so a request for any other motion ends at once with an error.
/// Whoever waits for a jog waits until the jog has been released and the motor stands, or until an error
/// comes.
class InverterDrive : public FieldDriver {
 public:
  /// Sets speed, control word and all outputs to 0 when the automation cycle has ended. Otherwise the
  /// inverter's relays would stay as they are without a master, and a wiper, a pump or a heater would go on.
  void Unload() override;

 protected:
  /// Declares the process data: two received and two sent objects. `nodeOptions` are those of
  /// ACC_DEV::Option.
  InverterDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions);

  /// Raises an error when the inverter has sent an emergency message. Each message is raised only once.
  void RaiseEmergency();

  /// The texts that the log shows for a bit of the status word: one while the bit is set, the other while it
  /// is clear.
  struct BitTexts {
    std::string_view set, clear{};
  };
  /// Logs the status word when it has changed. `texts` has a row for each bit, from bit 0 on. `title` stands
  /// in front of the word.
  void LogStatus(const char* title, unsigned word, std::span<const BitTexts> texts);

  // The following functions serve the jog that the driver carries out. Its request is kept in `jog_`.
  /// Takes the request for a jog into `jog_` and returns true, if there is one. Ends a request for any other
  /// motion with an error, and requests that were withdrawn. To be called in each cycle in which the driver
  /// carries out no jog.
  [[nodiscard]] bool NextJog();
  /// Returns true while the jog is held. If the jog was released and is requested again, the driver goes on
  /// with the newer request.
  [[nodiscard]] bool IsJogHeld();
  [[nodiscard]] bool IsForward() const { return axes[0].jogDirection != directionReverse; }
  /// Logs the beginning of a jog. `speed` is the speed word that the inverter gets.
  void LogJogRequest(int speed) const;
  /// Ends the jog and lets those go who wait for its end. A `code` other than 0 is the error with which the
  /// jog has failed, and is raised here.
  void EndJog(int code = 0);
  /// The longest time in ms that a motor may take to stand after its jog was released. A motor that still
  /// turns then loses its power, and the jog fails.
  static constexpr int longestStopMs = 30'000;

  /// Returns the speed as the 16 bits of a speed word. A speed that is too high for them becomes the highest
  /// that they can hold, because the low bits alone might mean the other direction.
  [[nodiscard]] static std::int16_t SpeedWord(std::int64_t speed);

  /// The process data, in the order in which the driver has declared them.
  std::array<ACC_IMAGE, 2> received_, sent_;

 private:
  Request jog_{TWFmotion::jog};
  unsigned loggedStatus_ = 0;  ///< the status word that was logged last
};
