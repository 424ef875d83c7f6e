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

/// The base of the simulated servo drives Lxm32Drive and MktDrive. It plays a drive with the CiA 402 profile,
/// its motor, and the way along which the motor moves something. The motor turns as time passes on
/// plat::clock. Any thread may call.
///
/// The drive has a mode for positioning (1), one for turning at a speed (3) and one for homing (6). Some
/// makes also have a torque mode (4). A positioning or a homing shows as running for at least 100 ms.
///
/// - The homing methods 1, 2, 17 and 18 look for a limit switch, and 3 to 14 and 19 to 30 for the home
///   switch. With 35 and 37 the place where the motor stands becomes the reference. With any other method no
///   homing begins, and the status shows its error bit.
/// - A homing that reaches the negative limit switch before it has found the home switch is a fault. In all
///   other modes a limit switch stops the motor, which is a fault for some makes only.
/// - When the drive is no longer operational, or its cable has been pulled for 2.1 s, it stops the motor
///   quickly and then switches the power off.
/// - A motor that loses its power while it turns runs out slowly, unless the make has a brake.
///
/// The drive does no more for its master than the profile promises. The Pace says how long the drive takes to
/// look at its orders and to show its state.
///
/// - The drive takes a set-point or begins a homing when bit 4 of the control word is on at a look and was
///   off at the look before. It uses the target that the master has sent by then.
/// - A set-point may have to wait until the one before is reached. Meanwhile bit 12 of the status stays on,
///   and the drive takes no further set-point.
/// - In position mode bit 12 shows that a set-point was taken. At some paces this bit comes while the status
///   still shows "target reached" for the motion before, at others only when the motor already turns.
/// - During a motion the drive refuses every transfer that would change the scaling, the homing method or the
///   mode. A new mode that comes with the process data has to wait until the motion is over.
/// - In homing mode bit 12 shows that the last homing has succeeded. This stays so until the next homing.
///
/// Tests also use functions of the base Node: go_silent() pulls the drive's cable, get() and set() reach an
/// object, refuse() makes the transfers of an object fail, and take_writes() returns what the master has
/// written.
class Drive : public Node {
 public:
  // The motor and its way.

  /// The ends of the way and the place of the home switch, in revolutions of the motor. A limit switch is on
  /// at its end of the way and beyond. The home switch is on below `home`.
  struct Way {
    double from = -100;
    double to = 100;
    double home = 0;
  };
  /// The way of a belt or a roll, on which no switch is ever on.
  static constexpr Way endless{.from = -std::numeric_limits<double>::infinity(),
                               .to = std::numeric_limits<double>::infinity(),
                               .home = -std::numeric_limits<double>::infinity()};
  void set_way(const Way& way);
  /// Puts the motor at this place of its way, and drops a positioning. The motor of a new drive is at
  /// revolution 10. Position 0 is at revolution 0 until a homing moves it.
  void put_at(double revolutions);

  /// Returns the place of the motor on its way.
  [[nodiscard]] double revolutions() const;
  [[nodiscard]] double rpm() const;
  /// Returns the motor's position in units, as the drive counts it. The counter of a Lexium runs over after
  /// 32,768 revolutions.
  [[nodiscard]] std::int32_t position() const;
  /// Returns true while the motor has power, also during a quick stop.
  [[nodiscard]] bool is_enabled() const;
  /// Returns how often the drive's master has taken the power from a motor that still turned. The drive
  /// can't slow such a motor down any more, so a master that does all as it should leaves this at 0.
  [[nodiscard]] int times_let_go() const;
  [[nodiscard]] bool is_homing() const;
  /// Returns true when a homing has succeeded. Another homing and power_cycle() take the reference away.
  [[nodiscard]] bool is_referenced() const;
  [[nodiscard]] bool has_fault() const;

  /// Sets a digital input, 1 to 16. All inputs are off at first.
  void set_input(int channel, bool on);

  // These functions make the drive fail, or behave in other ways that a master has to cope with.

  /// Stops the drive with a fault, which stays until the master resets it. The drive also sends an emergency
  /// message, unless the code is 0.
  void fail(std::uint16_t error_code);
  /// Has the drive stop the motor quickly because of an error that is no fault, as a limit switch can be. An
  /// enabled drive keeps its power, but moves nothing until the master resets the error.
  void stop_itself(std::uint16_t error_code);
  /// Makes the status show its error bit (13), without a fault or an error code.
  void show_error(bool shown);
  /// Blocks the motor, or frees it again. The drive tries to turn a blocked motor until the motor is a
  /// revolution behind, which is a fault.
  void jam(bool jammed);
  /// Makes the drive try for ever to turn a blocked motor, as a drive does that is set up so.
  void tolerate_lag(bool tolerated);
  /// Makes the positionings that begin from now on end so many units beside their target.
  void miss_targets_by(std::int32_t units);
  /// Cuts the mains, or the torque as the safety inputs do, or gives it back. A drive whose motor has power
  /// fails with a fault. Any other drive shows "switch on disabled" and cannot be enabled. Without torque
  /// some makes also fail when the master tries to enable them, and no fault can be reset. The drive stays on
  /// the bus.
  void cut_supply(bool cut);
  void cut_torque(bool cut);
  /// Switches the drive off and on again. It boots without its reference, and loses what its make keeps only
  /// when it is saved, such as the name of the dictionary. All other parameters stay.
  void power_cycle();

  /// What a master can demand of the drive. Each comment says what happens when the drive ignores the demand.
  enum class Demand {
    ready,        ///< the drive stays in "switch on disabled"
    enable,       ///< the drive gets no further than "ready to switch on"
    disable,      ///< an enabled drive stays enabled
    mode,         ///< the drive keeps its operating mode
    start,        ///< the drive acknowledges no set-point and begins no homing
    slow_down,    ///< the motor keeps its speed for as long as it has power
    halt,         ///< the motor does not halt, and the status shows no halt
    quick_stop,   ///< the motor does not stop, and the status shows no quick stop
    fault_reset,  ///< the fault stays
  };
  /// Makes the drive ignore this demand of its master, or obey it again.
  void ignore(Demand demand, bool ignored = true);

 protected:
  /// The operating modes, with their numbers in the profile.
  enum class Mode : std::uint8_t { none = 0, position = 1, velocity = 3, torque = 4, homing = 6 };

  /// Describes what is different in each make of drive.
  struct Make {
    profile::Power switched_off;  ///< the state that the drive shows while its master wants no power
    bool holds_quick_stop;        ///< the motor keeps its power when it stands after a quick stop
    bool has_brake;               ///< a brake stops and holds the motor while it has no power
    bool has_torque_mode;
    bool keeps_power_at_limit;  ///< a limit switch stops the motor, but is no fault
    /// The revolutions after which the position runs over. With 0 it runs over when its 32 bits do.
    double counted_turns;
    /// With any of these control bits a cut of the torque is a fault even while the motor has no power.
    std::uint16_t torque_cut_fails_on;
    /// The error codes that the drive shows for its faults.
    std::uint16_t torque_cut, supply_cut, positive_limit, negative_limit, homing_failed, following_error;
    /// The objects that say how many units are a revolution: one index, and its sub-indexes `first` to
    /// `last`.
    struct {
      std::uint16_t index;
      std::uint8_t first, last;
    } scaling;
  };
  Drive(int id, const Make& make);

  /// Says how the drive's units relate to the motor.
  struct Scale {
    double units_per_revolution;
    double rpm_per_speed_unit;  ///< a ramp is in the same unit of speed, per second
  };
  /// The state that the drive shows its master. A make puts it into objects of its own.
  struct Report {
    std::uint16_t status;  ///< the status word with the profile's bits. tell_own() adds those of the make
    std::int32_t position, velocity;  ///< in the drive's units
    std::uint16_t inputs;             ///< the digital inputs, the first in bit 0
    bool home_switch, positive_limit, negative_limit;
    bool halted, motion_ended, referenced, supply_cut, torque_cut;

    friend bool operator==(const Report&, const Report&) = default;
  };

  // The drive calls these functions while it is locked. So they may use the objects of Node, but no public
  // function of Drive: that would wait for the same lock.
  [[nodiscard]] virtual Scale scale() const = 0;
  /// Returns the position, in units, that the place of the motor gets at the end of a homing.
  [[nodiscard]] virtual std::int32_t home_position() const = 0;
  /// Puts the report into the objects that only this make has. Returns the status word with the make's own
  /// bits added.
  [[nodiscard]] virtual std::uint16_t tell_own(const Report& report) = 0;
  /// Returns the emergency message that the drive sends for this error code.
  [[nodiscard]] virtual Emergency emergency_of(std::uint16_t error_code) const;
  /// Puts everything that the drive keeps only when it is saved back to what was saved last. Called when the
  /// drive loses its power.
  virtual void forget() = 0;

  // These functions are for a make with a torque mode.

  /// Returns the target torque (0x6071) while the drive obeys it, else 0.
  [[nodiscard]] int torque() const;
  /// Sets the speed, in revolutions per minute, at which the load turns the motor in torque mode. 0 at first.
  void set_load_rpm(double rpm);

 private:
  /// The steps of a homing: the motor goes to the switch, then off the switch again, and then has its
  /// reference.
  enum class Homing { idle, searching, leaving, arrived };
  enum class Switch { home, positive_limit, negative_limit };

  /// What the master has set for the motions, in revolutions and seconds.
  struct Settings {
    Motor::Ramps ramps;
    double profile_speed, target_speed, search_speed, leave_speed;
  };

  void work() override;
  void reset() override;
  [[nodiscard]] Abort admit(const Transfer& transfer) override;

  // These two take an order of the master. The drive obeys when it next looks at its orders.
  void order_control(std::uint16_t control);
  [[nodiscard]] Abort order_mode(Mode mode);

  // These functions may only be called with state_mutex_ held.
  /// Stops a drive that has lost its master, and then switches its power off.
  void mind_master();
  /// Looks at the orders at once if the drive's pace is to do everything at once.
  void look_at_once();
  /// Obeys the mode and the control word that the master has sent last.
  void look();
  void take_control_word(std::uint16_t control);
  [[nodiscard]] bool ignores(Demand demand) const;
  [[nodiscard]] bool is_halted() const;
  /// Returns true while a motion is under way, in which the mode and the scaling must not change.
  [[nodiscard]] bool is_in_motion() const;
  /// Returns the power state that the control word and the drive's own condition allow now.
  [[nodiscard]] profile::Power allowed_power() const;
  /// Goes to the power state that is allowed now. Fails when the motor needs a supply or torque that is cut.
  void follow_control_word();
  /// Returns true when the power-up of the motor has taken its time. The first call begins the power-up.
  [[nodiscard]] bool has_powered_up();
  /// Returns the state that the drive shows at this moment of its power-up.
  [[nodiscard]] profile::Power power_on_the_way() const;
  /// Forgets the targets and the homing. The motor keeps its speed for now.
  void drop_motion();
  /// Leaves the motor without power: a brake stops it, and without a brake it runs out.
  void let_go();
  /// Stops the drive with a fault.
  void stop_with(std::uint16_t error_code);
  /// Stops the motor at a limit switch, with a fault or without, as the make does.
  void stop_at_limit(std::uint16_t error_code);
  /// Shows the error code in its object and sends an emergency message.
  void report(std::uint16_t error_code);
  void start_positioning();
  void start_homing();
  [[nodiscard]] Settings settings() const;
  // These functions move the motor on by one millisecond.
  void step(const Settings& settings);
  void step_positioning(const Settings& settings);
  void step_homing(const Settings& settings);
  [[nodiscard]] bool is_on(Switch which) const;
  /// Returns the motor's position in units, however far the motor has turned.
  [[nodiscard]] std::int64_t units() const;
  /// Returns what the position counter shows for this position. The counter runs over at the end of its
  /// range.
  [[nodiscard]] std::int32_t counted(std::int64_t units) const;
  /// Returns how many units the motor is beside its target while it settles there.
  [[nodiscard]] int swing() const;
  /// Returns the bit "target reached" of the status word (bit 10).
  [[nodiscard]] bool has_reached_target() const;
  /// Returns bit 12 of the status word. It shows that the drive has taken a set-point (position mode), that
  /// the motor stands (velocity mode), or that the last homing has succeeded (homing mode).
  [[nodiscard]] bool bit_12() const;
  /// Puts the drive's state into the objects that the master reads. The pace says how late the state shows.
  void tell();

  const Make make_;
  const Pace pace_ = pace();

  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  Steps steps_;                     ///< the time that the motor has yet to follow
  Way way_;
  Motor motor_{.position = 10};  ///< in revolutions
  double zero_ = 0;              ///< the place on the way where the drive's position reads 0, in revolutions
  double load_speed_ = 0;        ///< the motor's speed in torque mode, in revolutions per second
  std::uint16_t inputs_ = 0;     ///< the digital inputs, the first in bit 0
  std::uint16_t ignored_ = 0;    ///< a bit for each Demand
  std::int32_t miss_ = 0;        ///< how many units beside its target a new positioning ends
  bool tolerates_lag_ = false;
  bool supply_cut_ = false;
  bool torque_cut_ = false;
  bool shows_error_ = false;
  bool has_stopped_itself_ = false;  ///< the drive waits for a reset after an error that is no fault
  int times_let_go_ = 0;

  /// The mode and the control word that the master has sent last. `mode_` and `control_` are those that the
  /// drive obeys: it has seen them when it last looked.
  struct Orders {
    Mode mode = Mode::none;
    std::uint16_t control = 0;
  };
  Orders ordered_;
  Looks looks_{pace_.look};
  Mode mode_ = Mode::none;
  std::uint16_t control_ = 0;
  profile::Power power_;
  std::optional<std::int64_t> powered_at_ms_;  ///< when the power-up that is under way ends
  bool had_master_ = false;                    ///< the drive had its master in the last work()
  bool just_started_ = false;                  ///< a motion has begun since the last work()
  int steps_to_show_ = 0;    ///< the milliseconds for which the motion still has to show as running
  int steps_to_settle_ = 0;  ///< the milliseconds for which the motor still swings around its target
  /// Until this time the status still shows "target reached" for the motion before.
  std::int64_t leaves_target_at_ms_ = 0;

  std::optional<double> target_;       ///< where a positioning takes or has taken the motor, in revolutions
  std::optional<double> next_target_;  ///< a set-point that waits until the motor stands at `target_`
  /// The drive has taken a set-point, and the master has not yet taken the start bit back.
  bool acknowledged_ = false;
  std::int64_t acknowledged_at_ms_ = 0;  ///< when bit 12 begins to show that

  Homing homing_ = Homing::idle;
  Switch homing_switch_ = Switch::home;
  bool homing_attained_ = false;  ///< the last homing has succeeded
  bool homing_refused_ = false;   ///< the drive does not know the homing method that was asked for
  bool referenced_ = false;

  Late<Report> report_{pace_.tell};
  Late<Mode> shown_mode_{pace_.tell_mode};
};

}  // namespace sim
