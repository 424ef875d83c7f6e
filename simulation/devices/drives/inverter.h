#pragma once

#include <cstdint>
#include <mutex>

#include "simulation/bus/node.h"
#include "simulation/bus/pace.h"
#include "simulation/devices/motor.h"

namespace sim {

/// A frequency inverter and its motor: what Atv312Inverter and M200Inverter have in common. The motor follows
/// plat::clock gaining 6000 revolutions per minute in a second and braking five times as hard. An inverter
/// that is not operational, or has been silent for 2.1 s, lets it run down. It looks at its control word at
/// its pace. Any thread may call.
///
/// From Node come go_silent() for a pulled cable, get() and set() for an object, refuse() to make one fail,
/// and take_writes() for what the master wrote.
class Inverter : public Node {
 public:
  [[nodiscard]] double rpm() const;
  /// Since it was made; backwards counts down.
  [[nodiscard]] double revolutions() const;
  [[nodiscard]] bool has_fault() const;

  // The wires; channels count from 1, inputs rest at 0.
  void set_input(int channel, bool on);
  virtual void set_analog_input(int channel, std::int16_t value) = 0;
  [[nodiscard]] virtual bool output(int channel) const = 0;
  /// There is only one.
  [[nodiscard]] virtual std::int16_t analog_output() const = 0;

  // What goes wrong.

  /// The motor stops until the fault is reset. A code other than 0 goes out as an emergency message.
  void fail(std::uint16_t error_code, std::uint8_t error_register = 1);
  /// The motor cannot turn, and its speed reads 0.
  void jam(bool jammed);
  /// Without mains the inverter is not ready and the motor runs down. It stays on the bus.
  void cut_supply(bool cut);

  enum class Demand {
    slow_down,    ///< the motor keeps its speed
    fault_reset,  ///< the fault stays
  };
  /// The inverter does not answer this demand of its master.
  void ignore(Demand demand, bool ignored = true);

 protected:
  /// Defines the control word, in which the rise of `reset_bit` resets a fault.
  Inverter(int id, std::uint16_t control_index, std::uint8_t control_sub_index, int reset_bit);

  struct Condition {
    std::uint16_t control = 0;
    std::uint16_t inputs = 0;  ///< channel 1 in bit 0
    bool fault = false;
    bool supply_cut = false;
  };
  // These are called with the inverter locked: they may use the node's objects, and nothing of the above.
  [[nodiscard]] virtual double wanted_rpm(const Condition& condition) const = 0;
  virtual void tell(const Condition& condition, double rpm) = 0;

 private:
  void work() override;
  void take_control_word();

  const int reset_bit_;
  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  Looks looks_;
  const bool is_slow_;
  std::uint16_t last_order_ = 0;  ///< the control word as the master has sent it last
  Steps steps_;
  Motor motor_;  ///< in revolutions
  Condition condition_;
  std::uint8_t ignored_ = 0;  ///< a bit for each Demand
  bool kept_orders_ = false;  ///< in the last pass
};

}  // namespace sim
