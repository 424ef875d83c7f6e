#pragma once

#include <cstdint>
#include <mutex>

#include "simulation/bus/node.h"

namespace sim {

/// A servo drive with the CiA 402 profile, its motor and the way that the motor moves something along. The
/// motor turns on plat::clock. Speeds are in revolutions per minute, ramps in the same per second, positions
/// in units, of which a revolution has as many as 0x3006 says (sub-index 7 by sub-index 8).
///
/// At the ends of the way are limit switches and somewhere between them a home switch; 0x3007 says which
/// digital input each is wired to.
class Drive : public Node {
 public:
  explicit Drive(int id);

  /// In revolutions. The home switch is on from the negative end up to `home`.
  struct Way {
    double from = -100;
    double to = 100;
    double home = 0;
  };
  void set_way(const Way& way);
  /// Puts the motor somewhere on its way, in revolutions.
  void put_at(double revolutions);
  [[nodiscard]] double revolutions() const;

  /// The drive stops with this error code, until its fault is reset.
  void fail(std::uint16_t error_code);
  /// The motor cannot turn; the drive goes on trying.
  void jam(bool jammed);

 private:
  enum class Power { disabled, ready, switched_on, enabled, quick_stop, fault };
  enum class Mode : std::uint8_t { none = 0, position = 1, velocity = 3, torque = 4, homing = 6 };
  enum class Homing { idle, searching, leaving };

  void work() override;
  void reset() override;

  [[nodiscard]] Abort take_control_word(const Bytes& value);
  [[nodiscard]] Abort take_mode(const Bytes& value);

  // These want state_mutex_ held.
  void set_power(std::uint16_t control);
  void start_positioning(std::uint16_t control);
  void start_homing();
  void finish_homing();
  void move(double seconds);
  [[nodiscard]] double wanted_speed();
  [[nodiscard]] double homing_speed();
  void check_limits();
  void stop_with(std::uint16_t error_code);
  void tell();
  [[nodiscard]] std::uint16_t status() const;
  [[nodiscard]] bool is_on(int input_function) const;
  [[nodiscard]] double units_per_revolution() const;
  [[nodiscard]] double position() const;  ///< in units

  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  Way way_;
  double revolutions_ = 10;  ///< where the motor is
  double zero_ = 0;          ///< where its position reads 0, in revolutions
  double speed_ = 0;         ///< revolutions per minute
  bool jammed_ = false;
  std::int64_t moved_at_ = 0;  ///< on plat::ticks()

  Power power_ = Power::disabled;
  Mode mode_ = Mode::none;
  std::uint16_t control_ = 0;
  double target_ = 0;  ///< in units
  double profile_speed_ = 0;
  bool has_target_ = false;
  bool acknowledged_ = false;  ///< the set-point handshake
  bool referenced_ = false;
  Homing homing_ = Homing::idle;
  double search_direction_ = 1;
  int homing_switch_ = 0;
  bool turned_back_ = false;
  bool was_operational_ = false;
  bool homing_attained_ = false;
  bool homing_failed_ = false;
};

}  // namespace sim
