#pragma once

#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>

#include "simulation/bus/pace.h"
#include "simulation/devices/boards/board.h"

namespace sim {

/// A simulated motor board with its stepper motor, and the way along which this motor moves something. All
/// places on the way are in encoder counts. The motor moves as time passes on the program's clock
/// (platform/clock.h). A dictionary may write the sub-indexes of object 0x2071, which are the parameters of
/// the axis. The comment of Board names the functions that set versions, tell what the master has written,
/// and cause faults such as a pulled cable.
///
/// In the list below, names in quotes are bits: "Execute" and "Ref.Done" are in the status word, which the
/// board sends, and all others are in the command word, which the master sends.
///
/// - By default the board looks at its commands about once a millisecond, and shows its status at once.
///   sim::set_pace() can make it as slow as a real board. Of several messages between two looks only the last
///   counts.
/// - A motion begins when its command bit goes on, and takes the place of a motion that still runs. When the
///   bit goes off, the motion goes on.
/// - A motion needs "Run". It ends without an error when "Run" goes off, when "Abort op" goes on, or when the
///   board loses its master. A jog also ends with "Stop Jog".
/// - Only a jog that "Stop Jog" ends runs out slowly: its speed falls by the deceleration, which is 0x2071
///   sub-index 8. For example, a jog with the speed 1500 stands after half a second if the deceleration is
///   1500 too. A motion that is ordered meanwhile is lost.
/// - A homing runs to place 0 with the speed in 0x2071 sub-index 12. There the encoder begins to count from
///   0, and "Ref.Done" goes on.
/// - A motion that is ordered with the speed 0 takes the speed in 0x2071 sub-index 5.
/// - "Execute" is on while a motion runs, and for at least 100 ms after it has begun.
/// - While the motor runs, the board sends what the encoder reads every 25 ms, and with each change of the
///   status.
/// - An error stops the motor, takes "Execute" off, and shows until "Reset Error". A motion that is ordered
///   meanwhile is lost.
class MotorBoard : public Board {
 public:
  enum class Kind {
    iob183,  ///< the carriage's board "IO183": level sensors, valves, limit switches, environment sensor
    /// The wiper's board "IO196". It also has the command "Set encoder", which gives the encoder the value in
    /// "Target Pos.". "Execute" is on for as long as this command.
    iob196,
  };
  /// Makes a board of this kind, which keeps the pace that sim::pace() returns now. `id` is its node number
  /// on the bus. The board tells its master the name "IO183" or "IO196", without the "B" of the kind.
  MotorBoard(int id, Kind kind);

  // The way and the motor.

  static constexpr double endless = std::numeric_limits<double>::infinity();
  /// The way along which the motor moves something, with its switches, and the speed of the motor.
  struct Way {
    // The places of the two limit switches.
    double from = -endless;
    double to = endless;
    // The home switch is on from `home_from` to just before `home_to`.
    double home_from = -endless;
    double home_to = 0;
    /// The counts of one turn of a rotating axis; 0 for an axis that does not rotate. On a rotating axis the
    /// home switch comes again in each turn, and a homing runs to the nearest whole turn.
    double turn = 0;
    /// How fast the motor runs when the master asks for the speed 1000.
    double counts_per_second = 10'000;
  };
  void set_way(const Way& way);
  /// Moves the motor by hand to this place, and the encoder counts along. At first the motor is at place
  /// 1000, the encoder reads 1000, and the axis is not referenced.
  void put_at(double place);
  /// Sets whether the axis is referenced, which means that it has been homed. A referenced axis is as after a
  /// homing to place 0: the encoder reads the place at which the motor is.
  void set_referenced(bool referenced);

  /// Returns the place at which the motor is.
  [[nodiscard]] double place() const;
  /// Returns what the encoder reads. This is the place, counted from where the encoder reads 0.
  [[nodiscard]] std::int32_t encoder() const;
  /// Returns the speed in counts per second, negative when the motor runs backwards. Returns 0 while the
  /// motor stands or is blocked.
  [[nodiscard]] double speed() const;
  [[nodiscard]] bool is_referenced() const;
  enum class Motion { none, move, jog, homing };
  [[nodiscard]] Motion motion() const;
  /// Returns the command word that the board obeys at present: bit 5 is "Unlock Brake", bit 6 "Run" and so
  /// on.
  [[nodiscard]] std::uint16_t commands() const;

  // The wires to the board. Channels count from 1.

  /// Sets a digital input. On both boards channel 18 is "Home", and 21 is "Dout Failure", a failure of the
  /// digital outputs. An IOB183 also has the level sensors as channels 1 to 16, and 17 "Aux In", 19 "Limit
  /// H", 20 "Limit L" and 24 "Mot.Pwr.Supply". An IOB196 also has the inputs 1 to 3.
  ///
  /// The board itself also switches "Home" on while the motor is at the home switch. An IOB183 does the same
  /// with the two limits. A limit input that is set here stops every motion towards its end of the way.
  void set_input(int channel, bool on);
  /// Returns a digital output. An IOB183 has the valves 1 to 16, and an IOB196 has 1 and 2.
  [[nodiscard]] bool output(int channel) const;
  /// Sets the input "Ready", which is on at first. No motion runs while "Ready" is off. "Ready" is channel
  /// 22, but channel 17 on an IOB183 with old firmware. The program takes versions below 104 for old, and
  /// also version 9999.
  void set_ready(bool ready);
  /// Sets what the environment sensor of an IOB183 reads: the temperature in °C, the humidity in %, and the
  /// raw value of a further temperature input.
  void set_environment(std::uint8_t temperature, std::uint8_t humidity, std::uint16_t ptc = 0);

  // What goes wrong.

  /// The error codes with which the board itself stops a motion.
  enum Error : std::uint8_t {
    positive_limit_switch = 1,
    negative_limit_switch = 2,
    emergency_input = 5,  ///< a motion while Flag::emergency is set
    // The software limits are the lowest and the highest encoder count that the axis may reach, which are
    // 0x2071 sub-indexes 17 and 18. They apply while the axis is referenced and bit 7 of 0x2071 sub-index 3
    // is set. A move to a target beyond them does not begin. A jog stops one count past them.
    target_above_limit = 11,
    target_below_limit = 12,
    jog_above_limit = 17,
    jog_below_limit = 18,
    not_ready = 15,       ///< a motion without "Ready", or one that was ordered without "Run"
    not_referenced = 21,  ///< an absolute move of an axis that is not referenced
  };
  /// Stops the motor with this error code. `parameter` is the number of a wrong parameter, which the board
  /// shows in the field "Parm error" of its status; 0 when no parameter is wrong.
  void fail(std::uint8_t code, std::uint8_t parameter = 0);

  /// Flags that a test can set in the status word, with the numbers of their bits. `emergency` tells the
  /// master that the motor has no power.
  enum class Flag { no_parameters = 4, no_environment_sensor = 11, emergency = 13 };
  void set_flag(Flag flag, bool on);

  /// Blocks the motor, or frees it. The board finds no error, and goes on trying to turn a blocked motor.
  void jam(bool jammed);

  /// Ways in which the board fails to answer its master.
  enum class Hang {
    none,
    begin,        ///< ignores orders for a motion, so "Execute" does not go on
    end,          ///< moves the motor as ordered, but leaves "Execute" on afterwards
    set_encoder,  ///< ignores "Set encoder"
    reset_error,  ///< ignores "Reset Error", so the error stays and no motion begins
  };
  /// Has the board hang in this way from now on, and in no other.
  void hang(Hang hang);

 private:
  /// Moves the motor up to the present time, lets the board obey its master, and puts status and inputs into
  /// the process data. Node::run() calls this about once a millisecond.
  void work() override;
  /// Puts the board into its state after a restart: no motion, no error, and an axis that is not referenced.
  void reset() override;
  /// Ends the motion, and forgets all commands of the master.
  void on_master_lost() override;

  /// What a message of the master orders: the commands that have gone on since the message before, and the
  /// speed and target for them.
  struct Order {
    std::uint16_t new_commands = 0;  ///< bits of the command word
    std::uint16_t speed_word = 0;    ///< the speed, and the bit `reverse` for a jog backwards
    std::int32_t target = 0;         ///< in encoder counts
  };
  /// Something that stops the motor: its place, and the error that the board then shows.
  struct Barrier {
    double place;
    Error error;
  };

  // Whoever calls the functions below has to hold state_mutex_.

  /// Takes the last message that has come since the latest look, and returns what it asks for. From then on
  /// the board obeys the command word of this message. Returns an empty order when there is no message.
  [[nodiscard]] Order take_order();
  /// Carries out the commands that have just gone on: sets the encoder, or begins a motion. The board begins
  /// no motion while it has an error, or while a jog still runs out.
  void obey(const Order& order);
  /// Begins a motion to the place `target`, or shows an error when "Run" is off. `speed` is the master's
  /// number: 1000 stands for Way::counts_per_second, and 0 for the speed in 0x2071 sub-index 5.
  void begin(Motion motion, double target, int speed);
  /// Stops a motion that may not go on, and begins to slow down a jog that the master has ended.
  void supervise();
  /// Lets the motion under way go on for the given time. The motion ends at its target, at a limit (with an
  /// error), or when a jog has run out.
  void move(double seconds);
  /// Returns how many counts the motor turns in this time. Also lowers its speed while a jog runs out.
  [[nodiscard]] double travel(double seconds);
  /// Ends the motion without an error. The motor stands at once.
  void end_motion();
  /// Ends the motion with this error code. With the code 0 there is no error any more. `parameter` is as in
  /// fail().
  void stop_with(std::uint8_t code, std::uint8_t parameter = 0);
  /// Puts the status word and what the encoder reads into the process data for the master, as late as
  /// sim::pace() says.
  void tell_status();
  /// Puts the digital inputs into the process data for the master: those that set_input() has set, "Ready",
  /// and the switches at which the motor is.
  void tell_inputs();
  /// Returns what stops the motor first when it runs on in this direction: the limit switch or, for a jog,
  /// the software limit.
  [[nodiscard]] Barrier barrier(bool forward) const;
  /// Returns the place of the upper software limit if `forward` is true, else that of the lower. Returns an
  /// endless place while the software limits do not apply.
  [[nodiscard]] double software_limit(bool forward) const;
  /// Returns the place to which a homing runs: 0 or, on a rotating axis, the nearest whole turn.
  [[nodiscard]] double nearest_home() const;
  /// Returns what the encoder reads.
  [[nodiscard]] std::int32_t count() const;

  const Kind kind_;
  mutable std::mutex state_mutex_;  ///< taken before the locks of board and node, never after them
  Way way_;
  double place_ = 1000;
  double zero_ = 0;  ///< the place where the encoder reads 0
  bool referenced_ = false;
  std::uint32_t wires_ = 0;  ///< the inputs that set_input() has set; bit 0 is channel 1
  bool ready_ = true;
  std::uint16_t flags_ = 0;  ///< the bits that set_flag() has set in the status word
  bool jammed_ = false;
  Hang hang_ = Hang::none;

  std::optional<std::uint64_t> message_;  ///< the master's last message since the latest look
  std::uint16_t commands_ = 0;            ///< the command word that the board obeys
  Motion motion_ = Motion::none;
  double target_ = 0;             ///< the place where the motion ends; endless for a jog
  double rate_ = 0;               ///< the speed of the motion in counts per second, never negative
  double braking_ = 0;            ///< by how much `rate_` falls in a second while a jog runs out, else 0
  bool setting_encoder_ = false;  ///< true when "Set encoder" was carried out and is still on
  std::uint8_t error_ = 0;        ///< the error code that the board shows; 0 for none
  std::uint8_t wrong_parameter_ = 0;
  bool error_shown_ = false;  ///< true when the status that the master has got shows the present error

  Looks looks_;  ///< tells when the board looks at its commands
  /// What the board tells its master of its motor.
  struct Report {
    std::uint32_t status = 0;
    std::int32_t encoder = 0;

    friend bool operator==(const Report&, const Report&) = default;
  };
  Late<Report> reports_;  ///< holds each report back for as long as sim::pace() says

  // These are times of plat::ticks().
  std::int64_t now_;                 ///< when the board worked last
  std::int64_t executes_until_ = 0;  ///< until when the status bit "Execute" stays on at least
  std::int64_t encoder_due_ = 0;     ///< when the encoder is sent next while the motor runs
};

}  // namespace sim
