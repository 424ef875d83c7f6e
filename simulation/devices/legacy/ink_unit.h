#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "simulation/devices/legacy/legacy_unit.h"

namespace sim {

/// The simulated ink unit of the legacy machines. The base LegacyUnit has the functions that set the unit's
/// version and make it fail. Inks are numbered from 1 to 8. At first all main tanks are filled, and every
/// other input is 0. Any thread may call.
///
/// The unit pumps by itself. An ink is pumped while its carriage tank is low, and for 1 s after that, if the
/// master allows to load this ink. A full tank ends the pumping.
///
/// The master's monitors number the inks of some bits the other way round. These are the command bits
/// `loading_allowed` and `capping_pump`, and the status bits that show which ink is pumped. So status bit 0
/// belongs to ink 1, but the monitors call it "Ink 8 loading".
class InkUnit : public LegacyUnit {
 public:
  explicit InkUnit(int id);

  /// Sets the code for the unit's kind of hardware, which the object "status" holds. At first it is 0.
  void set_kind(std::uint8_t code);

  /// Sets whether the main tank is filled. The status bit "MainTank n low" is 1 for a filled tank, against
  /// its name.
  void set_main_tank(int ink, bool filled);
  /// Sets what the two level sensors of the ink's carriage tank tell. The status bits "2ndTank n low" and
  /// "2ndTank n max" show it.
  void set_carriage_tank(int ink, bool low, bool full);
  /// Sets the pressure that the status byte "Neg. Press. n" shows. A vacuum is a positive number.
  void set_pressure(int ink, std::int8_t mbar);
  /// Sets the raw values of the sensors for temperature and humidity. 255 stands for 110 °C and for 110 %.
  void set_climate(std::uint8_t temperature, std::uint8_t humidity);
  /// Sets the position of the unit's own encoder, which measures where the carriage is. The master gets the
  /// distance from the position that the encoder had at the last command "Reset encoder".
  void set_encoder(std::int32_t counts);

  /// The command bits that concern no single ink, by their numbers.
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
  /// The names in quotes are those that the master's monitors show.
  enum class InkOutput {
    pressure_valve = 7,      ///< "Vp": puts compressed air on the ink in the carriage tank
    main_tank_present = 24,  ///< "MainTank n pres": the master says that the main tank is present
    vent_valve = 39,         ///< "Vd": opens the carriage tank to the outer air
    vacuum_valve = 47,       ///< "Vn": puts the carriage tank under vacuum
    valve_a = 55,            ///< "Vi": lets ink into the heads
    valve_b = 63,            ///< "Vr": lets ink out of the heads
    loading_allowed = 87,    ///< the unit may pump this ink into its carriage tank
    capping_pump = 95,       ///< sucks this ink out of the capping
  };
  [[nodiscard]] bool output(Output output) const;
  [[nodiscard]] bool output(InkOutput output, int ink) const;
  /// Returns true while the unit pumps this ink into its carriage tank.
  [[nodiscard]] bool is_pumping(int ink) const;

  /// Returns the number that `size` bytes hold, from byte `offset` on, in the parameter block that the master
  /// has written last. Returns 0 as long as no block has come.
  [[nodiscard]] std::int32_t parameter(std::size_t offset, std::size_t size) const;
  /// Returns the vacuum in mbar that the master wants above this ink.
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

  /// Works out which inks the unit pumps after `steps` more milliseconds. Returns the process data that the
  /// unit sends now: its status bits, the pressures of the inks, the other sensors, and the last error.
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
