#pragma once

#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>

#include "simulation/bus/pace.h"
#include "simulation/devices/boards/board.h"

namespace sim {

/// A stepper motor board, its motor and the way that the motor moves something along. Places are in encoder
/// counts, and the motor runs on plat::clock. See Board for name, version, written objects and more faults. A
/// dictionary may write any sub-index of 0x2071.
///
/// - The board looks at its commands and tells its status at sim::pace(); of several messages between two
///   looks the last counts.
/// - A motion begins when its command bit comes on, and takes the place of one that still runs. Taking the
///   bit back ends nothing. It needs "Run" and ends without an error when that goes off, on "Abort op", or
///   when the master is lost. A jog also ends on "Stop Jog".
/// - Only the end of a jog has a ramp: the motor runs out by the deceleration, 0x2071 sub-index 8. That takes
///   half a second from a speed of the same number. A motion that is ordered meanwhile is lost.
/// - A homing runs at 0x2071 sub-index 12 to place 0, where the encoder then reads 0 and "Ref.Done" comes on.
///   Wherever a speed is 0, sub-index 5 counts.
/// - "Execute" is on for 100 ms at least, and until the motor stands.
/// - While the motor runs, the encoder is sent every 25 ms and with each change of the status.
/// - An error stops the motor and is shown until "Reset Error". Motions are ignored meanwhile.
class MotorBoard : public Board {
 public:
  enum class Kind {
    iob183,  ///< "IO183": level sensors, valves, limit switches and an environment sensor
    iob196,  ///< "IO196": "Set encoder" takes "Target Pos." and gives "Execute" while it is on
  };
  MotorBoard(int id, Kind kind);

  // The way and the motor.

  static constexpr double endless = std::numeric_limits<double>::infinity();
  struct Way {
    double from = -endless;  ///< the limit switches
    double to = endless;
    double home_from = -endless;  ///< the home switch is on from here to below `home_to`
    double home_to = 0;
    /// Counts of one turn of a rotating axis, else 0. The home switch comes again in each turn, and a homing
    /// goes the short way.
    double turn = 0;
    double counts_per_second = 10'000;  ///< at the speed 1000
  };
  void set_way(const Way& way);
  /// Moves the motor by hand; the encoder counts along. At first both are at 1000, not referenced.
  void put_at(double place);
  /// True: the axis is as after a homing, wherever the motor stands, and the encoder reads the place.
  void set_referenced(bool referenced);

  [[nodiscard]] double place() const;
  [[nodiscard]] std::int32_t encoder() const;
  /// Counts per second, signed; 0 while the motor stands or is blocked.
  [[nodiscard]] double speed() const;
  [[nodiscard]] bool is_referenced() const;
  enum class Motion { none, move, jog, homing };
  [[nodiscard]] Motion motion() const;
  /// The command word that the board obeys: bit 5 "Unlock Brake", bit 6 "Run" and so on.
  [[nodiscard]] std::uint16_t commands() const;

  // The wires. Channels count from 1.

  /// IOB183: 1 to 16 the level sensors, 17 "Aux In", 19 "Limit H", 20 "Limit L", 24 "Mot.Pwr.Supply".
  /// IOB196: 1 to 3. Both: 18 "Home", 21 "Dout Failure". Home and limits are also on where the way has their
  /// switches; a limit that is on stops every motion towards it.
  void set_input(int channel, bool on);
  /// IOB183: the valves 1 to 16. IOB196: 1 and 2.
  [[nodiscard]] bool output(int channel) const;
  /// The "Ready" input, on at first. It is channel 22; in an IOB183 with firmware before 104, or 9999, it
  /// takes the place of channel 17.
  void set_ready(bool ready);
  /// IOB183 only.
  void set_environment(std::uint8_t temperature, std::uint8_t humidity, std::uint16_t ptc = 0);

  // What goes wrong.

  /// The errors that the board finds by itself.
  enum Error : std::uint8_t {
    positive_limit_switch = 1,
    negative_limit_switch = 2,
    emergency_input = 5,  ///< a motion with Flag::emergency
    // Software limits hold on a referenced axis while bit 7 of 0x2071 sub-index 3 is set. A move beyond them
    // does not begin; a jog stops one count past them.
    target_above_limit = 11,
    target_below_limit = 12,
    jog_above_limit = 17,
    jog_below_limit = 18,
    not_ready = 15,       ///< a motion without "Ready", or begun without "Run"
    not_referenced = 21,  ///< an absolute move
  };
  /// The board stops with this error code, and with this number in "Parm error".
  void fail(std::uint8_t code, std::uint8_t parameter = 0);

  /// Bits of the status word, by their numbers.
  enum class Flag { no_parameters = 4, no_environment_sensor = 11, emergency = 13 };
  void set_flag(Flag flag, bool on);

  /// The motor cannot turn; the board goes on trying and finds no error.
  void jam(bool jammed);

  /// What the board never answers.
  enum class Hang {
    none,
    begin,        ///< motions are ignored: "Execute" does not come
    end,          ///< the motor does as it is told, but "Execute" stays on
    set_encoder,  ///< "Set encoder" is ignored
    reset_error,  ///< an error stays, so the next motion meets it
  };
  void hang(Hang hang);

 private:
  void work() override;
  void reset() override;
  void on_master_lost() override;

  struct Order {
    std::uint16_t new_commands = 0;  ///< the bits that came on
    std::uint16_t speed_word = 0;
    std::int32_t target = 0;
  };
  struct Barrier {
    double place;
    Error error;
  };

  // These want state_mutex_ held.
  [[nodiscard]] Order take_order();
  void obey(const Order& order);
  void begin(Motion motion, double target, int speed);
  /// Ends what may no longer go on.
  void supervise();
  void move(double seconds);
  /// The counts that the motor turns meanwhile.
  [[nodiscard]] double travel(double seconds);
  /// Ends the motion.
  void stand();
  void stop_with(std::uint8_t code, std::uint8_t parameter = 0);
  void tell_status();
  void tell_inputs();
  /// The first thing that stops the motor in that direction.
  [[nodiscard]] Barrier barrier(bool forward) const;
  /// As a place; endless while it does not hold.
  [[nodiscard]] double software_limit(bool forward) const;
  [[nodiscard]] double nearest_home() const;
  [[nodiscard]] std::int32_t count() const;

  const Kind kind_;
  mutable std::mutex state_mutex_;  ///< taken before the locks of board and node, never after them
  Way way_;
  double place_ = 1000;
  double zero_ = 0;  ///< the place where the encoder reads 0
  bool referenced_ = false;
  std::uint32_t wires_ = 0;  ///< bit 0 is channel 1
  bool ready_ = true;
  std::uint16_t flags_ = 0;
  bool jammed_ = false;
  Hang hang_ = Hang::none;

  std::optional<std::uint64_t> message_;  ///< the last since the latest look
  std::uint16_t commands_ = 0;
  Motion motion_ = Motion::none;
  double target_ = 0;   ///< a place; endless for a jog
  double rate_ = 0;     ///< counts per second
  double braking_ = 0;  ///< counts per second, in a second; 0 but while a jog runs out
  bool setting_encoder_ = false;
  std::uint8_t error_ = 0;
  std::uint8_t wrong_parameter_ = 0;
  bool error_shown_ = false;

  Looks looks_;
  struct Report {
    std::uint32_t status = 0;
    std::int32_t encoder = 0;

    friend bool operator==(const Report&, const Report&) = default;
  };
  Late<Report> reports_;

  // On plat::ticks().
  std::int64_t now_;  ///< of the latest pass
  std::int64_t executes_until_ = 0;
  std::int64_t encoder_due_ = 0;
};

}  // namespace sim
