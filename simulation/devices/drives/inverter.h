#pragma once

#include <cstdint>
#include <mutex>

#include "simulation/bus/node.h"
#include "simulation/bus/pace.h"
#include "simulation/devices/motor.h"

namespace sim {

/// The base of the simulated frequency inverters Atv312Inverter and M200Inverter. It plays the inverter and
/// its motor, which turns as time passes on the clock of platform/clock.h. In a second the motor gains 6000
/// revolutions per minute, and it brakes five times as hard. By default the inverter obeys each control word
/// at once. sim::set_pace() can make it look at the word only every few milliseconds, like a real inverter.
/// An inverter that has lost its master stops the motor. It has lost its master when its node is no longer in
/// the state `operational`, or its cable has been pulled for 2.1 s (see Node::keeps_orders). Any thread may
/// call.
///
/// Tests also use functions of the base Node: go_silent() pulls the inverter's cable, get() and set() reach
/// an object, refuse() makes the transfers of an object fail, and take_writes() returns what the master has
/// written.
class Inverter : public Node {
 public:
  [[nodiscard]] double rpm() const;
  /// Returns how far the motor has turned since the inverter was made. Turns in reverse count down.
  [[nodiscard]] double revolutions() const;
  [[nodiscard]] bool has_fault() const;

  // These functions set the inverter's inputs and read its outputs. The channels count from 1, and all inputs
  // are off at first. An analog value is the number that the master reads or writes.
  void set_input(int channel, bool on);
  virtual void set_analog_input(int channel, std::int16_t value) = 0;
  [[nodiscard]] virtual bool output(int channel) const = 0;
  /// Returns the value of the only analog output.
  [[nodiscard]] virtual std::int16_t analog_output() const = 0;

  // These functions make the inverter fail, or behave in other ways that a master has to cope with.

  /// Stops the motor with a fault, which stays until the master resets it. The inverter also sends an
  /// emergency message with these two numbers, unless the code is 0.
  void fail(std::uint16_t error_code, std::uint8_t error_register = 1);
  /// Blocks the motor, whose speed then reads 0, or frees it again.
  void jam(bool jammed);
  /// Cuts the mains or gives them back. Without mains the inverter is not ready and the motor stops. The
  /// inverter stays on the bus.
  void cut_supply(bool cut);

  /// What a master can demand of the inverter. Each comment says what happens when the inverter ignores the
  /// demand.
  enum class Demand {
    slow_down,    ///< the motor keeps its speed
    fault_reset,  ///< the fault stays
  };
  /// Makes the inverter ignore this demand of its master, or obey it again.
  void ignore(Demand demand, bool ignored = true);

 protected:
  /// Defines the object of the control word, which has this index and sub-index. The master resets a fault by
  /// switching the bit `reset_bit` of this word on.
  Inverter(int id, std::uint16_t control_index, std::uint8_t control_sub_index, int reset_bit);

  /// The state of the inverter, which decides how the motor turns.
  struct Condition {
    std::uint16_t control = 0;  ///< the control word that the inverter obeys
    std::uint16_t inputs = 0;   ///< the digital inputs, channel 1 in bit 0
    bool fault = false;
    bool supply_cut = false;
  };
  // The inverter calls these functions while it is locked. So they may use the objects of Node, but no public
  // function of Inverter: that would wait for the same lock.

  /// Returns the speed, in revolutions per minute, that the motor is to have if there is neither a fault nor
  /// a lack of mains.
  [[nodiscard]] virtual double wanted_rpm(const Condition& condition) const = 0;
  /// Puts the state of the inverter, and the present speed of its motor, into the objects of this brand.
  virtual void tell(const Condition& condition, double rpm) = 0;

 private:
  void work() override;
  /// Obeys the control word that the master has sent last, which may reset a fault. To be called with
  /// state_mutex_ held.
  void take_control_word();

  const int reset_bit_;
  mutable std::mutex state_mutex_;  ///< taken before the node's own lock, never after it
  Looks looks_;                     ///< tells a slow inverter when to look at its control word
  const bool is_slow_;  ///< the inverter looks at its control word only from time to time, see Pace::look
  std::uint16_t last_order_ = 0;  ///< the control word that the master has sent last
  Steps steps_;
  Motor motor_;  ///< in revolutions
  Condition condition_;
  std::uint8_t ignored_ = 0;  ///< a bit for each Demand
  bool had_master_ = false;   ///< the inverter had its master in the last work()
};

}  // namespace sim
