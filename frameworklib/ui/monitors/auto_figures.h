#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "frameworklib/automation/control/pid.h"

class IOB_FB;
class TWFdrv;

/// What the automation's monitor tells, on the panel and on its web page, as it was at one time.
struct TWFautoFigures {
  /// Any thread.
  [[nodiscard]] static TWFautoFigures Read();

  struct Figure {
    std::string label, value;
    std::function<void()> reset = {};  ///< sets the figure to 0, where that is possible
  };
  struct Driver {
    std::weak_ptr<TWFdrv> driver;
    std::string name;  ///< with its kind of bus, unless that is CAN
    bool isSoftPlc = false;
    std::string traffic;  ///< empty for the soft PLC, whose traffic is not counted
  };
  struct Block {
    std::weak_ptr<IOB_FB> block;
    std::string name;
  };
  struct Gateway {
    int number = 0;
    std::string name;
    std::vector<Figure> load;
    std::vector<Block> blocks;
  };
  struct Plc {
    int number = 0;
    std::string transmitTimes;  ///< µs
  };

  bool hasRun = false;  ///< no value means anything before the first cycle
  std::vector<Figure> cycle, bus;
  std::vector<TWFpidCopy> pids;
  std::vector<Driver> drivers;  ///< those with a device
  std::vector<Gateway> gateways;

  static constexpr const char* plcTrafficLabel = "Total tx/rx:";
  static constexpr const char* plcTimesLabel = "Tx- Avg / Peak:";
  std::string plcTraffic;
  std::vector<Plc> plcs;
  /// Resets the statistics of the first soft-PLC board alone.
  static void ResetPlcStatistics();
};
