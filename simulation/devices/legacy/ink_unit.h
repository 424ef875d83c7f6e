#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "simulation/devices/legacy/legacy_unit.h"

namespace sim {

/// The ink-supply unit of the legacy machines; LegacyUnit tells of its version and how it is made to fail.
/// Inks are 1 to 8. It begins with all main tanks filled and every other input at 0. Any thread may call.
///
/// It pumps by itself: an ink whose loading the master allows is pumped while its carriage tank is low, and
/// for 1 s after that. It does not while the tank is full. The loading bits run against their names, as the
/// master's do: ink 1 is allowed by bit 7 of byte 10 and shows as pumped in status bit 0.
class InkUnit : public LegacyUnit {
 public:
  explicit InkUnit(int id);

  /// Of its hardware, in the status; 0 at first.
  void set_kind(std::uint8_t code);

  /// "MainTank n low" is inverted: 1 for a tank that is filled.
  void set_main_tank(int ink, bool filled);
  /// "2ndTank n low" and "2ndTank n max".
  void set_carriage_tank(int ink, bool low, bool full);
  /// The byte "Neg. Press. n": mbar, above 0 for a vacuum.
  void set_pressure(int ink, std::int8_t raw);
  void set_climate(std::uint8_t temperature, std::uint8_t humidity);
  /// "Encoder" counts from where it was when "Reset encoder" was last on.
  void set_encoder(std::int32_t counts);

  /// With their bit numbers.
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
  /// What each ink has, with the bit number of ink 1; the others count down from it.
  enum class InkOutput {
    pressure_valve = 7,  ///< Vp
    main_tank_pressure = 24,
    vent_valve = 39,    ///< Vd
    vacuum_valve = 47,  ///< Vn
    valve_a = 55,       ///< Vi
    valve_b = 63,       ///< Vr
    loading_allowed = 87,
    capping_pump = 95,
  };
  [[nodiscard]] bool output(Output output) const;
  [[nodiscard]] bool output(InkOutput output, int ink) const;
  [[nodiscard]] bool is_pumping(int ink) const;

  /// A field of the last parameter block, 0 before the first.
  [[nodiscard]] std::int32_t parameter(std::size_t offset, std::size_t size) const;
  [[nodiscard]] int meniscus_set_point(int ink) const;

 private:
  static constexpr int inks = 8;
  struct Ink {
    bool main_tank_filled = true;
    bool low = false;
    bool full = false;
    std::int8_t pressure = 0;
    int steps_to_pump = 0;
  };

  [[nodiscard]] Image live(int steps, std::uint64_t risen) override;
  void take_block(const Block& block) override { block_ = block; }

  [[nodiscard]] static std::size_t place_of(int ink) { return static_cast<std::size_t>(ink - 1); }

  std::array<Ink, inks> inks_;
  Block block_{};
  std::uint8_t temperature_ = 0;
  std::uint8_t humidity_ = 0;
  std::uint32_t encoder_ = 0;
  std::uint32_t encoder_zero_ = 0;
};

}  // namespace sim
