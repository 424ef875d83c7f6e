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
/// the clock of platform/clock.h. Any thread may call.
///
/// The drive has a mode for positioning (1), one for turning at a speed (3) and one for homing (6). Drives of
/// some brands also have a torque mode (4). A positioning or a homing shows as running for at least 100 ms.
///
/// - The homing methods 1, 2, 17 and 18 look for a limit switch, and 3 to 14 and 19 to 30 for the home
///   switch. With 35 and 37 the place where the motor stands becomes the reference. With any other method no
///   homing begins, and the status shows its error bit.
/// - A homing that reaches the negative limit switch before it has found the home switch is a fault. In all
///   other modes a limit switch stops the motor, which is a fault for some brands only.
/// - A drive that has lost its master stops the motor quickly and then switches the power off. It has lost
///   its master when its node is no longer in the state `operational`, or when its cable has been pulled for
///   2.1 s (see Node::keeps_orders).
/// - A motor that loses its power while it turns runs out slowly, unless the brand has a brake, or its load
///   goes on turning it.
///
/// The drive does no more for its master than the profile promises. By default it obeys its orders, and shows
/// its state, at once. sim::set_pace() can make it as slow as a real drive, which looks at its orders only
/// every few milliseconds.
///
/// - The drive takes a set-point (a new target position) or begins a homing when bit 4 of the control word is
///   on at a look and was off at the look before. It uses the target that the master has sent by then.
/// - A set-point may have to wait until the motor has reached the previous one. Meanwhile bit 12 of the
///   status stays on, and the drive takes no further set-point.
/// - In position mode bit 12 shows that a set-point was taken. At some paces this bit comes while the status
///   still shows "target reached" for the motion before, at others only when the motor already turns.
/// - During a motion the drive refuses every transfer that writes the scaling or the homing method, or that
///   would change the mode. A new mode that comes with the process data has to wait until the motion is over.
/// - In homing mode bit 12 shows that the last homing has succeeded. This stays so until the next homing or
///   restart.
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
  /// Puts the motor at this place of its way, and drops a positioning that is under way. The motor of a new
  /// drive is at revolution 10. Until a homing changes that, the drive's position reads 0 at revolution 0.
  void put_at(double revolutions);

  /// Returns the place of the motor on its way.
  [[nodiscard]] double revolutions() const;
  [[nodiscard]] double rpm() const;
  /// Returns the motor's position as the drive counts it, in the drive's own units. The counter of an
  /// Lxm32Drive runs over after 32,768 revolutions.
  [[nodiscard]] std::int32_t position() const;
  /// Returns true while the motor has power, also during a quick stop.
  [[nodiscard]] bool is_enabled() const;
  /// Returns how often the drive's master has taken the power from a motor that still turned. Such a motor
  /// runs out, or only its brake stops it. So a master that does all as it should leaves this at 0.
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
  /// Makes the drive stop the motor quickly because of an error that is no fault. Drives of some brands have
  /// such an error when the motor reaches a limit switch. An enabled drive keeps its power, but moves nothing
  /// until the master resets the error.
  void stop_itself(std::uint16_t error_code);
  /// Makes the status show its error bit (13), without a fault or an error code.
  void show_error(bool shown);
  /// Blocks the motor, or frees it again. The drive tries to turn a blocked motor. It stops with a fault when
  /// the motor is more than a revolution behind the place where it should be.
  void jam(bool jammed);
  /// Makes the drive try for ever to turn a blocked motor, as a drive does that is set up so.
  void tolerate_lag(bool tolerated);
  /// Makes the positionings that begin from now on end so many units beside their target.
  void miss_targets_by(std::int32_t units);
  /// Cuts the mains of the drive, or gives them back. If the motor has power, a cut is a fault. Otherwise the
  /// drive shows "switch on disabled" and cannot be enabled. The drive stays on the bus.
  void cut_supply(bool cut);
  /// Cuts the torque of the motor, as the drive's safety inputs do, or gives it back. A cut is a fault if the
  /// motor has power, and otherwise keeps the drive from being enabled. Drives of some brands also fail when
  /// the master then asks for power. No fault can be reset while the torque is cut.
  void cut_torque(bool cut);
  /// Switches the drive off and on again. The drive boots without its reference. What a drive of its brand
  /// keeps only when the master saves it, such as the name of the dictionary, goes back to what was saved
  /// last. All other parameters stay.
  void power_cycle();

  /// What a master can demand of the drive. Each comment says what happens when the drive ignores the demand.
  enum class Demand {
    ready,        ///< the drive shows "switch on disabled", and cannot be enabled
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

  /// Describes what is different in each brand of drive.
  struct Make {
    profile::Power switched_off;  ///< the state that the drive shows while its master wants no power
    bool holds_quick_stop;        ///< the motor keeps its power when it stands after a quick stop
    bool has_brake;               ///< a brake stops and holds the motor while it has no power
    bool has_torque_mode;
    bool keeps_power_at_limit;  ///< a limit switch stops the motor, but is no fault and leaves the power on
    /// The revolutions after which the counter of the position runs over. With 0 the counter uses all of its
    /// 32 bits.
    double counted_turns;
    /// Bits of the control word. While the torque is cut, any of these bits makes the drive fail, even if its
    /// motor has no power.
    std::uint16_t torque_cut_fails_on;
    /// The error codes that the drive shows for these reasons to stop. A following error means that the motor
    /// is too far behind the place where it should be.
    std::uint16_t torque_cut, supply_cut, positive_limit, negative_limit, homing_failed, following_error;
    /// The objects by which a master sets how many units are a revolution: one index, and its sub-indexes
    /// `first` to `last`. A master cannot write them during a motion.
    struct {
      std::uint16_t index;
      std::uint8_t first, last;
    } scaling;
  };
  /// Defines the objects of the profile. `id` is the drive's node number on its bus.
  Drive(int id, const Make& make);

  /// Says how the drive's units relate to the motor.
  struct Scale {
    double units_per_revolution;
    /// How many revolutions per minute are one unit of speed. The master gives the ramps in this unit per
    /// second.
    double rpm_per_speed_unit;
  };
  /// The state that the drive shows its master. Each brand puts it into objects of its own.
  struct Report {
    std::uint16_t status;  ///< the status word with the profile's bits. tell_own() adds those of the brand
    std::int32_t position, velocity;  ///< in the drive's units
    std::uint16_t inputs;             ///< the digital inputs, the first in bit 0
    bool home_switch, positive_limit, negative_limit;
    bool halted, motion_ended, referenced, supply_cut, torque_cut;

    friend bool operator==(const Report&, const Report&) = default;
  };

  // The drive calls these functions while it is locked. So they may use the objects of Node, but neither the
  // public functions of Drive nor torque() and set_load_rpm(): those would wait for the same lock.
  [[nodiscard]] virtual Scale scale() const = 0;
  /// Returns the position, in units, that the place of the motor gets at the end of a homing.
  [[nodiscard]] virtual std::int32_t home_position() const = 0;
  /// Puts the report into the objects that only this brand has. Returns the status word with the brand's own
  /// bits added.
  [[nodiscard]] virtual std::uint16_t tell_own(const Report& report) = 0;
  /// Returns the emergency message that the drive sends for this error code.
  [[nodiscard]] virtual Emergency emergency_of(std::uint16_t error_code) const;
  /// Forgets what a loss of power takes from the drive. What the drive keeps only when its master saves it
  /// gets its saved value back. power_cycle() calls this function.
  virtual void forget() = 0;

  // These functions are for a brand with a torque mode.

  /// Returns the target torque (0x6071) while the drive obeys it, else 0. The unit is 0.1 % of what the motor
  /// can give.
  [[nodiscard]] int torque() const;
  /// Sets the speed, in revolutions per minute, at which the load turns the motor in torque mode, and while
  /// the motor has neither power nor a brake. 0 at first.
  void set_load_rpm(double rpm);

 private:
  /// The steps of a homing: the motor goes to the switch, then off the switch again, and then has its
  /// reference.
  enum class Homing { idle, searching, leaving, arrived };
  enum class Switch { home, positive_limit, negative_limit };

  /// What the master has set for the motions, in revolutions and seconds. A homing goes to its switch at
  /// `search_speed`, and off the switch again at `leave_speed`.
  struct Settings {
    Motor::Ramps ramps;
    double profile_speed, target_speed, search_speed, leave_speed;
  };

  void work() override;
  void reset() override;
  [[nodiscard]] Abort admit(const Transfer& transfer) override;

  /// Notes the control word that the master has written. The drive obeys it at its next look at its orders,
  /// or at once if its pace leaves no time between two looks.
  void order_control(std::uint16_t control);
  /// Notes the operating mode that the master has written, or refuses a mode that the drive does not have.
  /// The drive changes to this mode at its next look at its orders, or at the first look after the present
  /// motion. The next look comes at once, unless the drive is made slow.
  [[nodiscard]] Abort order_mode(Mode mode);

  // All functions from here on may only be called with state_mutex_ held.

  /// Stops the motor when the drive has lost its master, and switches the power off once the motor stands.
  /// For that the drive gives itself the control words that a master would send.
  void mind_master();
  /// Obeys a new order at once if the drive's pace leaves no time between two looks (Pace::look is 0).
  /// Otherwise does nothing, because work() looks at the orders later.
  void look_at_once();
  /// Obeys the mode and the control word that the master has sent last.
  void look();
  /// Obeys this control word: resets an error, changes the power state, and begins a positioning or a homing.
  void take_control_word(std::uint16_t control);
  /// Returns true while a test makes the drive ignore this demand of its master, see ignore().
  [[nodiscard]] bool ignores(Demand demand) const;
  /// Returns true while an enabled drive obeys the halt bit of its control word.
  [[nodiscard]] bool is_halted() const;
  /// Returns true while a motion is under way, in which the mode and the scaling must not change.
  [[nodiscard]] bool is_in_motion() const;
  /// Returns the power state that the control word and the drive's own condition allow now.
  [[nodiscard]] profile::Power allowed_power() const;
  /// Brings a drive without a fault into the power state that is allowed now. The way to `enabled` takes the
  /// time that the Pace gives it. In any other state the present motion is dropped. The drive fails instead
  /// when it needs a supply or a torque that is cut.
  void follow_control_word();
  /// Returns true when the time is over that the motor needs to power up. The first call begins this time.
  [[nodiscard]] bool has_powered_up();
  /// Returns the state that the drive shows at this moment of its power-up.
  [[nodiscard]] profile::Power power_on_the_way() const;
  /// Forgets the targets and the homing. The motor keeps its speed for now.
  void drop_motion();
  /// Leaves the motor without power: a brake stops it, and without a brake it runs out.
  void let_go();
  /// Puts the drive into the state `fault`, ends its motion and reports this error code.
  void stop_with(std::uint16_t error_code);
  /// Stops the motor at a limit switch, with a fault or without. That depends on the brand of the drive.
  void stop_at_limit(std::uint16_t error_code);
  /// Sends the emergency message that the brand has for this error code, and shows the message's code as the
  /// present error. With the code 0 no message is sent.
  void report(std::uint16_t error_code);
  /// Takes the target position that the master has written as a new set-point. The motor goes there at once,
  /// or only when it has reached the previous set-point, as the control word says.
  void start_positioning();
  /// Begins a homing by the method that the master has chosen. The comment of this class lists the methods.
  void start_homing();
  /// Returns the speeds and ramps that the master has written, converted from the drive's own units.
  [[nodiscard]] Settings settings() const;
  /// Moves the motor on by one millisecond, as the drive's state, its mode and its orders demand. Then looks
  /// for reasons to stop the motor: it is too far behind, or has reached a limit switch.
  void step(const Settings& settings);
  /// Moves the motor on by one millisecond of a positioning.
  void step_positioning(const Settings& settings);
  /// Moves the motor on by one millisecond of a homing. The motor goes to the switch fast, and then slowly
  /// off the switch again, because the switch's edge is the reference.
  void step_homing(const Settings& settings);
  [[nodiscard]] bool is_on(Switch which) const;
  /// Returns the motor's position in units. Unlike the drive's position counter it never runs over.
  [[nodiscard]] std::int64_t units() const;
  /// Returns what the position counter shows for this position. The counter runs over at the end of its
  /// range.
  [[nodiscard]] std::int32_t counted(std::int64_t units) const;
  /// Returns how many units the motor is beside its target while it settles there.
  [[nodiscard]] int swing() const;
  /// Returns bit 10 of the status word, "target reached". It shows that the motor stands at its target
  /// (position mode), turns at the target speed (velocity mode), or that no homing is under way (homing
  /// mode). During a halt, and in torque mode, it shows that the motor stands.
  [[nodiscard]] bool has_reached_target() const;
  /// Returns bit 12 of the status word. It shows that the drive has taken a set-point (position mode), that
  /// the motor stands (velocity mode), or that the last homing has succeeded (homing mode).
  [[nodiscard]] bool bit_12() const;
  /// Puts the drive's state into the objects that the master reads. The pace says how late the state shows.
  void tell();

  const Make make_;
  const Pace pace_ = pace();

  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  Steps steps_;                     ///< the time that has passed since the motor was moved last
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

  /// The mode and the control word that the master has sent last. The drive still obeys `mode_` and
  /// `control_` until it looks at these orders. A new mode also has to wait for the end of a motion.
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
  std::int64_t acknowledged_at_ms_ = 0;  ///< when bit 12 of the status begins to show `acknowledged_`

  Homing homing_ = Homing::idle;
  Switch homing_switch_ = Switch::home;
  bool homing_attained_ = false;  ///< the last homing has succeeded
  bool homing_refused_ = false;   ///< the drive does not know the homing method that was asked for
  bool referenced_ = false;

  // What the master sees of the drive's state and mode, some time after they have changed.
  Late<Report> report_{pace_.tell};
  Late<Mode> shown_mode_{pace_.tell_mode};
};

}  // namespace sim
