#pragma once

#include <cmath>
#include <concepts>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "simulation/devices/boards/plain_node.h"
#include "simulation/devices/controllers/plc.h"
#include "simulation/machines/station.h"
#include "simulation/plant/plant.h"

namespace sim {

/// Where a device is connected, and what the command "show" calls the device (see Machine::command).
struct Slot {
  Line line;
  int node = 0;  ///< the device's number on this line
  std::string role;
};

/// Where a wire gets its value from: a variable of the plant, a constant, or a function that works the value
/// out. The wire keeps a reference to the variable, so the variable has to outlive the wire.
class Source {
 public:
  Source(const bool& flag) : read_([&flag] { return flag; }) {}
  Source(const double& number) : read_([&number] { return number; }) {}
  Source(int constant) : read_([constant] { return constant; }) {}
  Source(std::invocable auto function) : read_(std::move(function)) {}
  // A temporary would be gone before the wire reads it.
  Source(bool&&) = delete;
  Source(double&&) = delete;

  /// Returns the present value. On is 1 and off is 0.
  [[nodiscard]] double read() const { return read_(); }

 private:
  std::function<double()> read_;
};

/// The source of an input that is always on.
inline constexpr int always_on = 1;
/// Returns a source that is on while `flag` is off.
[[nodiscard]] Source inverted(const bool& flag);

/// Two points of the straight line that leads from a value of the plant to a sensor's raw value. The sensor
/// reads `raw_1` at `value_1`, and `raw_2` at `value_2`.
struct Scale {
  double value_1, raw_1;
  double value_2, raw_2;
};
/// Returns a source of the raw value that a sensor with this scale reads for `value`. The raw value is a
/// whole number, and never less than 0.
[[nodiscard]] Source scaled(const double& value, Scale scale);

/// The devices of a machine, its plant, and the wires between them. Each family adds its devices and wires
/// from tables, in which each row is a wire (units.h). A row names a channel of the simulated device by the
/// number or name that the device's class has for this channel. The wiring has no lock of its own, so its
/// owner has to let only one thread at a time use it.
class Wiring {
 public:
  /// Makes a device and connects it to the line of `slot`. `arguments` are those that the device's
  /// constructor takes after the node's number.
  template <std::derived_from<Node> Device, class... Arguments>
  Device& add(const Slot& slot, Arguments&&... arguments) {
    const auto device = std::make_shared<Device>(slot.node, std::forward<Arguments>(arguments)...);
    stations_.push_back({slot.line, device, slot.role});
    return *device;
  }
  /// Returns all devices except the PLCs.
  [[nodiscard]] const std::vector<Station>& stations() const { return stations_; }

  struct PlcStation {
    std::unique_ptr<Plc> plc;
    std::string role;
  };
  /// Adds a PLC, which speaks Modbus/TCP. `node` is the last part of its network address.
  Plc& add_plc(int node, const std::string& role);
  /// The PLCs by their places. A PLC's place is its node as text: "52".
  using Plcs = std::map<std::string, PlcStation, std::less<>>;
  [[nodiscard]] const Plcs& plcs() const { return plcs_; }

  // Wires from the devices to the plant. A wire sets its variable of the plant in each call of work().

  /// Adds a wire that gives the value of `source` to this variable of the plant.
  void to_plant(bool& flag, Source source) { outputs_.push_back({&flag, std::move(source)}); }
  void to_plant(double& number, Source source) { outputs_.push_back({&number, std::move(source)}); }

  /// A wire from a digital output of a device to a flag of the plant.
  template <class Channel>
  struct Output {
    Channel channel;
    bool& flag;
  };
  /// Adds these wires from outputs of `device`.
  template <class Channel = int>
  void outputs(auto& device, std::initializer_list<Output<Channel>> rows) {
    for (const auto& row : rows) {
      to_plant(row.flag, [&device, channel = row.channel] { return device.output(channel); });
    }
  }

  // Wires from the plant to the devices. A wire tells its device only a value that has changed. So a test may
  // set the same input on the device itself, and the input stays so until the plant's value changes.

  /// Adds a wire that calls `terminal` with each new value of `source`.
  void to_device(Source source, std::function<void(double)> terminal) {
    inputs_.push_back({std::move(source), std::move(terminal)});
  }

  /// A wire from the plant to an input of a device.
  template <class Channel>
  struct Input {
    Channel channel;
    Source source;
  };
  /// Adds these wires to digital inputs of `device`.
  template <class Channel = int>
  void inputs(auto& device, std::initializer_list<Input<Channel>> rows) {
    for (const auto& row : rows) {
      to_device(row.source,
                [&device, channel = row.channel](double on) { device.set_input(channel, on != 0); });
    }
  }
  /// Adds these wires to analog inputs of `device`, which takes raw values of the type `Raw`.
  template <std::integral Raw>
  void analog_inputs(auto& device, std::initializer_list<Input<int>> rows) {
    for (const auto& row : rows) {
      to_device(row.source, [&device, channel = row.channel](double raw) {
        device.set_analog_input(channel, static_cast<Raw>(std::lround(raw)));
      });
    }
  }
  /// Adds these wires to inputs of `node`. A wire names its input as the node's table does (plain_tables.h).
  void signals(PlainNode& node, std::initializer_list<Input<std::string>> rows);

  /// Hands the devices' outputs to the plant, lets the plant go on for this time, and hands its new values to
  /// the devices.
  void work(double seconds);

  Plant plant;

 private:
  struct OutputWire {
    std::variant<bool*, double*> target;
    Source source;
  };
  struct InputWire {
    Source source;
    std::function<void(double)> terminal;
    std::optional<double> told{};  ///< the value that `terminal` got last; empty until it has got one
  };

  std::vector<Station> stations_;
  Plcs plcs_;
  std::vector<OutputWire> outputs_;
  std::vector<InputWire> inputs_;
};

}  // namespace sim
