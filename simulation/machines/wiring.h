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

/// Where a device is plugged in, and what "show" calls it.
struct Slot {
  Line line;
  int node = 0;
  std::string role;
};

/// What a wire carries: a value of the plant as it is at the time, a constant, or what a function makes.
class Source {
 public:
  Source(const bool& flag) : read_([&flag] { return flag; }) {}
  Source(const double& number) : read_([&number] { return number; }) {}
  Source(int constant) : read_([constant] { return constant; }) {}
  Source(std::invocable auto function) : read_(std::move(function)) {}
  Source(bool&&) = delete;
  Source(double&&) = delete;

  [[nodiscard]] double read() const { return read_(); }

 private:
  std::function<double()> read_;
};

inline constexpr int always_on = 1;
[[nodiscard]] Source inverted(const bool& flag);

/// Two points of a sensor's straight line.
struct Scale {
  double value_1, raw_1;
  double value_2, raw_2;
};
/// What the sensor reads for `value`; never less than 0.
[[nodiscard]] Source scaled(const double& value, Scale scale);

/// The devices of a machine, and the wires between them and its plant. The families fill it from their
/// tables, a row for each wire; the channels are the devices' own numbers. Its owner locks it.
class Wiring {
 public:
  template <std::derived_from<Node> Device, class... Arguments>
  Device& add(const Slot& slot, Arguments&&... arguments) {
    const auto device = std::make_shared<Device>(slot.node, std::forward<Arguments>(arguments)...);
    stations_.push_back({slot.line, device, slot.role});
    return *device;
  }
  [[nodiscard]] const std::vector<Station>& stations() const { return stations_; }

  struct PlcStation {
    std::unique_ptr<Plc> plc;
    std::string role;
  };
  Plc& add_plc(int node, const std::string& role);
  /// By their places, which are their nodes.
  using Plcs = std::map<std::string, PlcStation, std::less<>>;
  [[nodiscard]] const Plcs& plcs() const { return plcs_; }

  // From the devices to the plant.

  void to_plant(bool& flag, Source source) { outputs_.push_back({&flag, std::move(source)}); }
  void to_plant(double& number, Source source) { outputs_.push_back({&number, std::move(source)}); }

  template <class Channel>
  struct Output {
    Channel channel;
    bool& flag;
  };
  template <class Channel = int>
  void outputs(auto& device, std::initializer_list<Output<Channel>> rows) {
    for (const auto& row : rows) {
      to_plant(row.flag, [&device, channel = row.channel] { return device.output(channel); });
    }
  }

  // From the plant to the devices. A wire speaks only when its value has changed, so a test may set the same
  // input on the device itself.

  void to_device(Source source, std::function<void(double)> terminal) {
    inputs_.push_back({std::move(source), std::move(terminal)});
  }

  template <class Channel>
  struct Input {
    Channel channel;
    Source source;
  };
  template <class Channel = int>
  void inputs(auto& device, std::initializer_list<Input<Channel>> rows) {
    for (const auto& row : rows) {
      to_device(row.source,
                [&device, channel = row.channel](double on) { device.set_input(channel, on != 0); });
    }
  }
  /// `Raw` is the type of the device's readings.
  template <std::integral Raw>
  void analog_inputs(auto& device, std::initializer_list<Input<int>> rows) {
    for (const auto& row : rows) {
      to_device(row.source, [&device, channel = row.channel](double raw) {
        device.set_analog_input(channel, static_cast<Raw>(std::lround(raw)));
      });
    }
  }
  /// By the names of the node's table.
  void signals(PlainNode& node, std::initializer_list<Input<std::string>> rows);

  /// Takes what the devices do to the plant, lets it work for so long, and takes what follows to the devices.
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
    std::optional<double> told{};
  };

  std::vector<Station> stations_;
  Plcs plcs_;
  std::vector<OutputWire> outputs_;
  std::vector<InputWire> inputs_;
};

}  // namespace sim
