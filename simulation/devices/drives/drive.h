#pragma once

#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>

#include "simulation/bus/node.h"
#include "simulation/bus/pace.h"
#include "simulation/devices/drives/drive_profile.h"
#include "simulation/devices/motor.h"

namespace sim {

/// A servo drive with the CiA 402 profile, its motor and the way that the motor moves something along: what
/// Lxm32Drive and MktDrive have in common. The motor turns on plat::clock. Any thread may call.
///
/// It positions (mode 1), turns at a speed (3) and homes (6). A positioning or a homing shows as running for
/// 100 ms at least. Homing methods 1, 2, 17 and 18 look for a limit switch, 3 to 14 and 19 to 30 for the home
/// switch, and 35 and 37 take the place where the motor stands; with any other the status shows its error
/// bit. A homing that finds no switch is a fault, and so is a limit switch that is reached outside a homing,
/// unless the make only stops there. A drive that is not operational, or silent, stops quickly and then
/// switches its power off. One that loses its power while the motor turns lets it run out, unless it has a
/// brake.
///
/// It does no more for its master than the profile says. How slow it is beyond that tells the Pace.
/// - A set-point or a homing is taken at the rising edge of bit 4 that a look at the control word finds, with
///   the target of that moment. One that waits for the end of another keeps bit 12 on, and no third is taken.
/// - Bit 12 shows a set-point as taken one look before "target reached" goes off, or when the motor has long
///   begun to turn.
/// - The scaling, the homing method and the mode are refused during a motion; a mode that comes with process
///   data is taken when the motor stands.
/// - "Homing attained" stays until the next homing.
///
/// From Node come go_silent() for a pulled cable, get() and set() for an object, refuse() to make one fail,
/// and take_writes() for what the master wrote.
class Drive : public Node {
 public:
  // The motor and its way.

  /// In revolutions. Limit switches are on from the ends outwards, the home switch below `home`.
  struct Way {
    double from = -100;
    double to = 100;
    double home = 0;
  };
  /// For a belt or a roll: no switch is ever on.
  static constexpr Way endless{.from = -std::numeric_limits<double>::infinity(),
                               .to = std::numeric_limits<double>::infinity(),
                               .home = -std::numeric_limits<double>::infinity()};
  void set_way(const Way& way);
  /// Puts the motor somewhere on its way; it begins at 10. Until a homing, position 0 is revolution 0.
  void put_at(double revolutions);

  [[nodiscard]] double revolutions() const;
  [[nodiscard]] double rpm() const;
  /// In units, as the drive reports it: the counter of a Lexium runs over after 32,768 revolutions.
  [[nodiscard]] std::int32_t position() const;
  /// The motor has power.
  [[nodiscard]] bool is_enabled() const;
  /// How often its master has taken the power from a turning motor, which only a brake stops then.
  [[nodiscard]] int times_let_go() const;
  [[nodiscard]] bool is_homing() const;
  [[nodiscard]] bool is_referenced() const;
  [[nodiscard]] bool has_fault() const;

  /// A digital input, 1 to 16. They rest at 0.
  void set_input(int channel, bool on);

  // What goes wrong.

  /// The drive stops with this error code, which may be 0, and an emergency message, until its fault is
  /// reset.
  void fail(std::uint16_t error_code);
  /// The same for an error that leaves an enabled drive its power: a quick stop, and no fault.
  void stop_itself(std::uint16_t error_code);
  /// The status shows its error bit (13), but no fault and no error code.
  void show_error(bool shown);
  /// The motor cannot turn. The drive goes on trying until it is a revolution behind, which is a fault.
  void jam(bool jammed);
  /// As a drive that is set up to go on trying for ever.
  void tolerate_lag(bool tolerated);
  /// Positionings that begin from now on end so many units beside their target.
  void miss_targets_by(std::int32_t units);
  /// Without mains, or with its torque taken by the safety inputs, the drive shows "switch on disabled" and
  /// cannot be enabled; one that is enabled fails. It stays on the bus. No fault can be reset without torque.
  void cut_supply(bool cut);
  void cut_torque(bool cut);
  /// Off and on again: the drive boots without its reference, and without a dictionary name that was not
  /// saved. Other parameters stay.
  void power_cycle();

  enum class Demand {
    ready,        ///< it stays in "switch on disabled"
    enable,       ///< it gets no further than "ready to switch on"
    disable,      ///< once enabled, it stays so
    mode,         ///< it keeps its operating mode
    start,        ///< no set-point is acknowledged, no homing begins
    slow_down,    ///< the motor keeps its speed for as long as it has power
    halt,         ///< neither done nor shown
    quick_stop,   ///< neither done nor shown
    fault_reset,  ///< the fault stays
  };
  /// The drive does not answer this demand of its master.
  void ignore(Demand demand, bool ignored = true);

 protected:
  enum class Mode : std::uint8_t { none = 0, position = 1, velocity = 3, torque = 4, homing = 6 };

  /// Where the makes differ.
  struct Make {
    profile::Power switched_off;  ///< what it shows when its master wants no power
    bool holds_quick_stop;        ///< else it switches off when the motor stands
    bool has_brake;               ///< which holds the motor without power
    bool has_torque_mode;
    bool keeps_power_at_limit;          ///< a limit switch only stops the motor
    double counted_turns;               ///< until its position runs over; 0: when its 32 bits do
    std::uint16_t torque_cut_fails_on;  ///< the control bits with which it fails also while not enabled
    /// Error codes.
    std::uint16_t torque_cut, supply_cut, positive_limit, negative_limit, homing_failed, following_error;
    struct {
      std::uint16_t index;
      std::uint8_t first, last;  ///< sub-indexes
    } scaling;
  };
  Drive(int id, const Make& make);

  struct Scale {
    double units_per_revolution;
    double rpm_per_speed_unit;  ///< ramps are in the same unit, per second
  };
  /// What the drive has to tell in the objects of its make.
  struct Report {
    std::uint16_t status;  ///< the profile's own bits
    std::int32_t position, velocity;
    std::uint16_t inputs;
    bool home_switch, positive_limit, negative_limit;
    bool halted, motion_ended, referenced, supply_cut, torque_cut;

    friend bool operator==(const Report&, const Report&) = default;
  };

  // These are called with the drive locked: they may use the node's objects, and nothing of the above.
  [[nodiscard]] virtual Scale scale() const = 0;
  /// The position that the motor shall have where a homing ends.
  [[nodiscard]] virtual std::int32_t home_position() const = 0;
  /// Returns the status word with the make's own bits.
  [[nodiscard]] virtual std::uint16_t tell_own(const Report& report) = 0;
  [[nodiscard]] virtual Emergency emergency_of(std::uint16_t error_code) const;
  /// Loses what a restart does not keep.
  virtual void forget() = 0;

  // For a make with a torque mode.

  /// The target torque (0x6071) while the motor gives it, else 0.
  [[nodiscard]] int torque() const;
  /// In torque mode the load decides how the motor turns: at this speed. 0 at first.
  void set_load_rpm(double rpm);

 private:
  enum class Homing { idle, searching, leaving, arrived };
  enum class Switch { home, positive_limit, negative_limit };

  /// What the master has set, in revolutions and seconds.
  struct Settings {
    Motor::Ramps ramps;
    double profile_speed, target_speed, search_speed, leave_speed;
  };

  void work() override;
  void reset() override;
  [[nodiscard]] Abort admit(const Transfer& transfer) override;

  void order_control(std::uint16_t control);
  [[nodiscard]] Abort order_mode(Mode mode);

  // These want state_mutex_ held.
  void mind_master();
  void look_at_once();
  void look();
  void take_control_word(std::uint16_t control);
  [[nodiscard]] bool ignores(Demand demand) const;
  [[nodiscard]] bool is_halted() const;
  [[nodiscard]] bool is_in_motion() const;
  [[nodiscard]] profile::Power allowed_power() const;
  void follow_control_word();
  [[nodiscard]] bool has_powered_up();
  [[nodiscard]] profile::Power power_on_the_way() const;
  void drop_motion();
  void let_go();
  void stop_with(std::uint16_t error_code);
  void stop_at_limit(std::uint16_t error_code);
  void report(std::uint16_t error_code);
  void start_positioning();
  void start_homing();
  [[nodiscard]] Settings settings() const;
  void step(const Settings& settings);
  void step_positioning(const Settings& settings);
  void step_homing(const Settings& settings);
  [[nodiscard]] bool is_on(Switch which) const;
  [[nodiscard]] std::int64_t units() const;
  /// As the position counter has it.
  [[nodiscard]] std::int32_t counted(std::int64_t units) const;
  /// By how many units the motor is beside its target while it settles there.
  [[nodiscard]] int swing() const;
  [[nodiscard]] bool has_reached_target() const;
  [[nodiscard]] bool bit_12() const;
  void tell();

  const Make make_;
  const Pace pace_ = pace();

  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  Steps steps_;
  Way way_;
  Motor motor_{.position = 10};  ///< in revolutions
  double zero_ = 0;              ///< where its position reads 0, in revolutions
  double load_speed_ = 0;
  std::uint16_t inputs_ = 0;
  std::uint16_t ignored_ = 0;  ///< a bit for each Demand
  std::int32_t miss_ = 0;
  bool tolerates_lag_ = false;
  bool supply_cut_ = false;
  bool torque_cut_ = false;
  bool shows_error_ = false;
  bool has_stopped_itself_ = false;  ///< and waits for a reset
  int times_let_go_ = 0;

  /// What the master has sent last, and what the drive has seen of it.
  struct Orders {
    Mode mode = Mode::none;
    std::uint16_t control = 0;
  };
  Orders ordered_;
  Looks looks_{pace_.look};
  Mode mode_ = Mode::none;
  std::uint16_t control_ = 0;
  profile::Power power_;
  std::optional<std::int64_t> powered_at_ms_;  ///< while it powers up
  bool kept_orders_ = false;
  bool just_started_ = false;  ///< no run() has told of the motion yet
  int steps_to_show_ = 0;      ///< until the motion may show as done
  int steps_to_settle_ = 0;
  std::int64_t leaves_target_at_ms_ = 0;  ///< until then a new positioning shows the end of the last

  std::optional<double> target_;       ///< in revolutions
  std::optional<double> next_target_;  ///< waits for the end of the present one
  bool acknowledged_ = false;
  std::int64_t acknowledged_at_ms_ = 0;

  Homing homing_ = Homing::idle;
  Switch homing_switch_ = Switch::home;
  bool homing_attained_ = false;
  bool homing_refused_ = false;
  bool referenced_ = false;

  Late<Report> report_{pace_.tell};
  Late<Mode> shown_mode_{pace_.tell_mode};
};

}  // namespace sim
