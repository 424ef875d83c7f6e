#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "frameworklib/automation/control/pid.h"

class IOB_FB;
class TWFdrv;

/// The figures that the automation's monitor shows, all read at one time. The monitor's window on the panel
/// and its web page show the same figures.
struct TWFautoFigures {
  /// Reads and returns the present figures. Any thread may call.
  [[nodiscard]] static TWFautoFigures Read();

  /// One line of the monitor: a label and the value beside it.
  struct Figure {
    std::string label, value;
    std::function<void()> reset = {};  ///< sets the figure to 0; empty if that is not possible
  };
  /// A driver that has a device.
  struct Driver {
    std::weak_ptr<TWFdrv> driver;
    std::string name;  ///< the driver's name, with the kind of its bus unless that is CAN
    bool isSoftPlc = false;
    /// How many messages with process data were sent to the device and received from it in the last period of
    /// the statistics, which is usually one second long (see TWFauto::Statistics). Empty for a device of the
    /// soft PLC, whose messages are not counted.
    std::string traffic;
  };
  /// A function block of a gateway.
  struct Block {
    std::weak_ptr<IOB_FB> block;
    std::string name;
  };
  struct Gateway {
    int number = 0;
    std::string name;
    std::vector<Figure> load;  ///< the gateway's loop time, and the load of its CAN lines
    std::vector<Block> blocks;
  };
  /// A board of the soft PLC.
  struct Plc {
    int number = 0;
    std::string transmitTimes;  ///< the average and the longest time of a transmission, in µs
  };

  /// True once the automation cycle has run. Before that the values below mean nothing.
  bool hasRun = false;
  /// The times of the automation cycle, and the traffic of all buses together.
  std::vector<Figure> cycle, bus;
  std::vector<TWFpidCopy> pids;
  std::vector<Driver> drivers;
  std::vector<Gateway> gateways;

  /// The labels of `plcTraffic` and of `Plc::transmitTimes`.
  static constexpr const char* plcTrafficLabel = "Total tx/rx:";
  static constexpr const char* plcTimesLabel = "Tx- Avg / Peak:";
  /// Two counts of the last period of the statistics, which is usually one second long. They are not the
  /// whole traffic that the label promises. The first counts the changed outputs that were dropped because
  /// their device was not connected. The second counts the changed inputs that were taken from the soft PLC,
  /// from all its boards together.
  std::string plcTraffic;
  std::vector<Plc> plcs;
  /// Answers a click on the transmit times of a soft-PLC board, and sets those of the first board to 0. They
  /// are 0 already, because nobody measures these times (see PLC::Statistics).
  static void ResetPlcStatistics();
};
