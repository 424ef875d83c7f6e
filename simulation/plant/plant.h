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

/// What a machine's devices move and measure: axes, web, air, ink and heat. It knows no device and no
/// protocol. It begins with what every model has; the wiring adds the rest, and copies between the parts and
/// the devices. Its owner locks it.
class Plant {
 public:
  static constexpr std::size_t colours = 8;
  /// In mm: where the heads sit on the capping, as they do at first.
  static constexpr double capping_x = 49.39;
  static constexpr double capping_z = -12;

  Plant();
  Plant(const Plant&) = delete;
  Plant& operator=(const Plant&) = delete;

  /// Lets everything follow from what the devices do now.
  void advance(double seconds);

  bool emergency = false;
  bool cover = false;  ///< is open
  /// The safety relay takes the torque at once, in an emergency and while the cover is open. Else it does so
  /// only in an emergency, a second after that began.
  bool quick_relay = false;
  bool torque_off = false;
  bool media = true;
  Axis x{.from = -60, .to = 3000, .place = capping_x};
  Axis z{.from = -18, .to = 50, .place = capping_z};
  Axis belt;
  Air air;
  std::array<Ink, colours> inks;
  std::deque<Tank> tanks;  ///< of each carriage one for each colour

  // Further parts, with the names of their values. They stay where they are.

  void add_carriage();
  /// The other end of a beam that two motors lift.
  Axis& add_second_z();
  Axis& add_moving_roll();
  Wiper& add_wiper();
  /// A capping that rises to the heads; without one they are lowered onto it.
  Cylinder& add_capping();
  Cylinder& add_cylinder(const std::string& name, double stroke_seconds = 1);
  Heater& add_heater(const std::string& name);
  /// Loops are added in the order in which they feed each other.
  Loop& add_loop(const std::string& name, Loop::Side side);
  Roll& add_roll(const std::string& name, Loop& loop, double diameter);
  /// A key, another cover, a sensor: only the operator changes it.
  bool& add_switch(const std::string& name, bool on = false);
  /// A lamp, a fan, a valve: a device switches it, and nothing follows.
  bool& add_load(const std::string& name);
  /// A speed that a device sets, and from which nothing follows.
  double& add_speed(const std::string& name, const char* unit);

  // The values by name; 0 and 1 stand for off and on.

  struct Range {
    double least = 0;
    double most = 1;
  };
  struct Value {
    [[nodiscard]] double get() const;
    void set(double number) const;

    std::string name;
    std::variant<bool*, double*> place;
    const char* unit = "";
    std::optional<Range> range{};  ///< in which it may be set; none: it follows from something else
  };
  [[nodiscard]] const std::vector<Value>& values() const { return values_; }
  /// Null when this machine has none of that name.
  [[nodiscard]] const Value* find(std::string_view name) const;

  /// What would have harmed a real machine, each once and in the order in which it happened.
  [[nodiscard]] const std::vector<std::string>& damage() const { return damage_; }

 private:
  template <class Part>
  struct Named {
    std::string name;
    Part* part;
  };

  void name_axis(const std::string& name, Axis& axis);
  void move_web(double travel);
  void look_for_damage();
  void note_damage(std::string text);

  double emergency_seconds_ = 0;
  double belt_before_ = 0;
  bool capped_ = true;

  std::optional<Axis> second_z_;
  std::optional<Axis> moving_roll_;
  std::optional<Wiper> wiper_;
  const Cylinder* capping_ = nullptr;
  std::deque<Cylinder> cylinders_;
  std::deque<Heater> heaters_;
  std::deque<Loop> loops_;
  std::deque<bool> flags_;
  std::deque<double> speeds_;

  std::vector<Named<Axis>> named_axes_;
  std::vector<Named<Loop>> named_loops_;
  std::vector<Value> values_;
  std::vector<std::string> damage_;
};

}  // namespace sim
