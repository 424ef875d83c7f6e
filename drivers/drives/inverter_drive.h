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
  /// inverter's relays would stay as they are, and a wiper, a pump or a heater behind them would go on.
  void Unload() override;

 protected:
  /// Declares the process data: two objects that the inverter sends, and two that it receives. `nodeOptions`
  /// are flags of ACC_DEV::Option.
  InverterDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions);

  /// Raises an error when the inverter has sent an emergency message, in which it reports a fault of its own.
  /// To be called in each cycle. No message raises its error twice.
  void RaiseEmergency();

  /// The texts that the log shows for a bit of the status word: one while the bit is set, the other while it
  /// is clear.
  struct BitTexts {
    std::string_view set, clear{};
  };
  /// Logs the status word when it has changed. `texts` has a row for each bit that the log shows, from bit 0
  /// on. `title` stands in front of the word.
  void LogStatus(const char* title, unsigned word, std::span<const BitTexts> texts);

  // The following functions serve the jog that the driver carries out. The request for this jog is kept in
  // `jog_`.

  /// Returns true for as long as a jog is requested, and keeps the request in `jog_`. A request for any other
  /// motion ends here with an error, because an inverter can only jog. To be called in each cycle in which
  /// the driver carries out no jog, because this function also ends the requests that were withdrawn.
  [[nodiscard]] bool NextJog();
  /// Returns true until the jog is released. If the jog was released and is requested again, this function
  /// takes the newer request over and returns true again.
  [[nodiscard]] bool IsJogHeld();
  [[nodiscard]] bool IsForward() const { return axes[0].jogDirection != directionReverse; }
  /// Logs the beginning of a jog. `speed` is the speed word that the inverter gets.
  void LogJogRequest(int speed) const;
  /// Ends the jog and lets those go who wait for its end. A `code` other than 0 is the error with which the
  /// jog has failed, and is raised here.
  void EndJog(int code = 0);
  /// The longest time in ms that a motor may take to stop after its jog was released. A motor that turns for
  /// longer loses its power, and the jog fails.
  static constexpr int longestStopMs = 30'000;

  /// Returns the speed as a speed word: the 16 bits with a sign by which the inverter gets its speed. A speed
  /// that does not fit becomes the highest one that does. If it were only cut to 16 bits, the motor might
  /// turn in the other direction.
  [[nodiscard]] static std::int16_t SpeedWord(std::int64_t speed);

  /// The process data. `received_` are the two objects that the inverter sends, and `sent_` the two that it
  /// receives.
  std::array<ACC_IMAGE, 2> received_, sent_;

 private:
  Request jog_{TWFmotion::jog};
  unsigned loggedStatus_ = 0;  ///< the status word that was logged last
};
