#pragma once

#include <array>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "simulation/plant/ink.h"
#include "simulation/plant/parts.h"
#include "simulation/plant/web.h"

namespace sim {

/// The simulated plant: all that the devices of a machine move and measure, such as axes, web, air, ink and
/// heat. The plant knows no device and no protocol. Its constructor makes what every model has. The wiring of
/// the machine adds the other parts, and copies values between the parts and the devices. The plant has no
/// lock, so its owner has to lock it.
class Plant {
 public:
  static constexpr std::size_t colours = 8;
  /// The place of the carriage and the height of the heads at which the heads sit on the capping, in mm. The
  /// heads are there at first.
  static constexpr double capping_x = 49.39;
  static constexpr double capping_z = -12;

  Plant();
  Plant(const Plant&) = delete;
  Plant& operator=(const Plant&) = delete;

  /// Lets the given time pass, and works out what follows from what the devices do now.
  void advance(double seconds);

  bool emergency = false;
  bool cover = false;  ///< the machine's cover is open
  /// Tells which safety relay the machine has. A quick one takes the torque from the motors at once, in an
  /// emergency and while the cover is open. The other one takes the torque only in an emergency, one second
  /// after the emergency has begun.
  bool quick_relay = false;
  bool torque_off = false;  ///< the safety relay has taken the torque from the motors
  bool media = true;        ///< there is media before the belt
  // The carriage, the height of the heads, and the belt.
  Axis x{.from = -60, .to = 3000, .place = capping_x};
  Axis z{.from = -18, .to = 50, .place = capping_z};
  Axis belt;
  Air air;
  std::array<Ink, colours> inks;
  /// The tanks on the carriage, one for each colour. The tanks of a second carriage come after those of the
  /// first.
  std::deque<Tank> tanks;

  // Each of these functions adds a part that only some models have. The values of the part get names, by
  // which find() finds them. The returned references stay valid for as long as the plant exists.

  /// Adds the ink tanks of one carriage. The constructor has already added those of the first carriage.
  void add_carriage();
  /// Adds a second motor for the height of the heads. The two motors lift the beam that carries the
  /// carriages, one at each end.
  Axis& add_second_z();
  Axis& add_moving_roll();
  Wiper& add_wiper();
  /// Adds a capping that rises to the heads. Without this call the capping does not move, and the heads are
  /// lowered onto it.
  Cylinder& add_capping();
  /// Adds the washer, which a cylinder raises against the belt.
  Cylinder& add_washer();
  Cylinder& add_cylinder(const std::string& name, double stroke_seconds = 1);
  Heater& add_heater(const std::string& name);
  /// Adds a loop, which is the part of the web between the belt and a roll, or between two rolls. A loop that
  /// another one names in `fed_by` has to be added before that other loop. advance() moves the loops in the
  /// order in which they were added, so the other loop gets what the roller between them has just passed on.
  Loop& add_loop(const std::string& name, Loop::Side side);
  Roll& add_roll(const std::string& name, Loop& loop, double diameter);
  /// Adds something that no device changes, such as a key, a further cover or a sensor. Users of the
  /// simulator and tests switch it on and off.
  bool& add_switch(const std::string& name, bool on = false);
  /// Adds something that a device switches and from which nothing follows, such as a lamp, a fan or a valve.
  bool& add_load(const std::string& name);
  /// Adds a speed that a device sets and from which nothing follows.
  double& add_speed(const std::string& name, const char* unit);

  // All values can be found by their names. In a value that is on or off, 0 stands for off and 1 for on.

  struct Range {
    double least = 0;
    double most = 1;
  };
  /// A value with its name. `place` is the variable that holds it.
  struct Value {
    [[nodiscard]] double get() const;
    void set(double number) const;

    std::string name;
    std::variant<bool*, double*> place;
    const char* unit = "";
    /// The numbers that a user of the simulator may type for this value. Nothing when the value can't be
    /// typed, because a device or the plant works it out.
    std::optional<Range> range{};
  };
  [[nodiscard]] const std::vector<Value>& values() const { return values_; }
  /// Returns the value with this name, or null when this machine has none.
  [[nodiscard]] const Value* find(std::string_view name) const;

  /// Returns what would have harmed a real machine. Each kind of damage is there once, in the order in which
  /// it happened.
  [[nodiscard]] const std::vector<std::string>& damage() const { return damage_; }

 private:
  template <class Part>
  struct Named {
    std::string name;
    Part* part;
  };

  /// Gives an axis its name, and names its place and speed as values.
  void name_axis(const std::string& name, Axis& axis);
  /// Moves the web after the belt has moved by `travel` mm.
  void move_web(double travel);
  /// Works out how far the belt has run back against the washer, after the belt has moved by `travel` mm.
  void wash_belt(double travel);
  /// Adds to damage() what would harm a real machine in the present state.
  void look_for_damage();
  /// Adds a text to damage(), unless damage() already has this text.
  void note_damage(std::string text);

  double emergency_seconds_ = 0;  ///< for how long the present emergency has lasted
  double belt_before_ = 0;        ///< where the belt was at the last call of advance()
  bool capped_ = true;            ///< the heads sit on the capping
  /// How many mm the belt has run back against the raised washer. The way forward is taken off again, as far
  /// as there was a way back.
  double washed_back_ = 0;

  std::optional<Axis> second_z_;
  std::optional<Axis> moving_roll_;
  std::optional<Wiper> wiper_;
  const Cylinder* capping_ = nullptr;  ///< the capping that rises; null when there is none
  const Cylinder* washer_ = nullptr;   ///< null when there is none
  std::deque<Cylinder> cylinders_;
  std::deque<Heater> heaters_;
  std::deque<Loop> loops_;
  std::deque<bool> flags_;     ///< the switches and loads
  std::deque<double> speeds_;  ///< the speeds from which nothing follows

  std::vector<Named<Axis>> named_axes_;
  std::vector<Named<Loop>> named_loops_;
  std::vector<Value> values_;
  std::vector<std::string> damage_;
};

}  // namespace sim
