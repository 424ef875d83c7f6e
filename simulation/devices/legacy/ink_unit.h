#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "simulation/devices/legacy/legacy_unit.h"

namespace sim {

/// The simulated ink unit of the legacy machines. The base LegacyUnit tells of its version and how tests make
/// it fail. Inks are numbered from 1 to 8. At first all main tanks are filled, and every other input is 0.
/// Any thread may call.
///
/// The unit pumps by itself. An ink is pumped while its carriage tank is low, and for 1 s after that, if the
/// master allows to load this ink. A full tank ends the pumping.
///
/// Command bit 87 allows the loading of ink 1, and status bit 0 shows that ink 1 is pumped. The master's
/// monitors name these bits the other way round, with ink 8 in the place of ink 1.
class InkUnit : public LegacyUnit {
 public:
  explicit InkUnit(int id);

  /// Sets the code by which the unit's status tells the kind of its hardware. 0 at first.
  void set_kind(std::uint8_t code);

  /// Sets whether the main tank is filled. The status bit "MainTank n low" is 1 for a filled tank, against
  /// its name.
  void set_main_tank(int ink, bool filled);
  /// Sets the status bits "2ndTank n low" and "2ndTank n max".
  void set_carriage_tank(int ink, bool low, bool full);
  /// Sets the pressure in mbar that the status byte "Neg. Press. n" shows. A vacuum is above 0.
  void set_pressure(int ink, std::int8_t raw);
  /// Sets the raw values of the two sensors.
  void set_climate(std::uint8_t temperature, std::uint8_t humidity);
  /// Sets the position of the encoder. The master sees how far that is from the position at the last "Reset
  /// encoder".
  void set_encoder(std::int32_t counts);

  /// The command bits of the unit, by their numbers.
  enum class Output {
    reset_encoder = 12,
    left_uv_lamp = 13,
    right_uv_lamp = 14,
    wiper_water = 15,
    reset_error = 16,
    printing = 25,
    save_configuration = 27,
    recirculation = 79,
  };
  /// The command bits that each ink has. The number is that of ink 1, and the other inks count down from it.
  enum class InkOutput {
    pressure_valve = 7,  ///< "Vp"
    main_tank_pressure = 24,
    vent_valve = 39,    ///< "Vd"
    vacuum_valve = 47,  ///< "Vn"
    valve_a = 55,       ///< "Vi"
    valve_b = 63,       ///< "Vr"
    loading_allowed = 87,
    capping_pump = 95,
  };
  [[nodiscard]] bool output(Output output) const;
  [[nodiscard]] bool output(InkOutput output, int ink) const;
  /// Returns true while the unit pumps this ink into its carriage tank.
  [[nodiscard]] bool is_pumping(int ink) const;

  /// Returns a number of the parameter block that the master has written last. 0 as long as there is none.
  [[nodiscard]] std::int32_t parameter(std::size_t offset, std::size_t size) const;
  [[nodiscard]] int meniscus_set_point(int ink) const;

 private:
  static constexpr int inks = 8;
  /// The state of one ink. `low` and `full` are the sensors of its carriage tank.
  struct Ink {
    bool main_tank_filled = true;
    bool low = false;
    bool full = false;
    std::int8_t pressure = 0;
    int steps_to_pump = 0;  ///< the milliseconds for which the unit still pumps
  };

  [[nodiscard]] Image live(int steps, std::uint64_t risen) override;
  void take_block(const Block& block) override { block_ = block; }

  /// Returns the ink's place in `inks_`.
  [[nodiscard]] static std::size_t place_of(int ink) { return static_cast<std::size_t>(ink - 1); }

  std::array<Ink, inks> inks_;
  Block block_{};
  std::uint8_t temperature_ = 0;
  std::uint8_t humidity_ = 0;
  std::uint32_t encoder_ = 0;
  std::uint32_t encoder_zero_ = 0;  ///< the encoder's position at the last "Reset encoder"
};

}  // namespace sim
