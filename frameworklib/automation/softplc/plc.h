#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "frameworklib/automation/softplc/plc_records.h"
#include "frameworklib/core/errors.h"
#include "platform/processes/shared_memory.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

class ACC_DEV_PLC;

/// One board of the soft PLC: the link to a PLC program in another process, through six named areas of shared
/// memory. Neither side locks them; each writes what is its own, and shows by a toggle that it lives. All
/// boards use the same six.
///
/// For the thread that connects the buses, unless an operation says otherwise.
class PLC : public TWFerrorUnit {
 public:
  static constexpr std::size_t pdoSize = sizeof(std::uint64_t);

  explicit PLC(int number);

  // Any thread.
  [[nodiscard]] int Number() const { return number_; }
  /// Shown and reset by the monitors. Copying an output takes too little time to be measured.
  struct Statistics {
    plat::Shared<int> txAverageUs = 0, txPeakUs = 0;
    void Reset() { txAverageUs = txPeakUs = 0; }
  };
  Statistics statistics;

  /// False when the board is full.
  [[nodiscard]] bool AddDevice(std::shared_ptr<ACC_DEV_PLC> device);
  /// The cycle may ask too.
  [[nodiscard]] const std::vector<std::shared_ptr<ACC_DEV_PLC>>& Devices() const { return devices_; }
  /// Forgets the devices. The last of them to go destroys the board.
  void Release() { devices_.clear(); }

  /// Finds the PLC, tells it the modules and waits until its field bus runs; answers as
  /// ACC_FIELDBUS::Connect. `position` counts the boards that connect. The `first` of them holds, for all,
  /// the toggles by which program and PLC show that they live. It must outlast the others' connections.
  [[nodiscard]] bool Start(int position, PLC& first);
  /// Also after a Start that failed or never was.
  void Disconnect();

  // Cycle thread, for a device that is connected.
  void WriteCommand(std::size_t offset, std::uint64_t value) { commandArea_.store(offset, value); }
  [[nodiscard]] std::uint64_t ReadStatus(std::size_t offset) const {
    return statusArea_.load<std::uint64_t>(offset);
  }

  // The devices' configuration blocks. Any thread.
  void SetConfig(std::size_t module, std::vector<std::uint8_t> block);
  void WriteConfig();

  [[nodiscard]] int ErrorUnitId() const override { return errorNoUnit; }
  [[nodiscard]] std::string ErrorUnitName() const override { return name; }
  [[nodiscard]] std::string ErrorAxisName(int) const override { return {}; }

 private:
  static constexpr const char* name = "softplc";
  static constexpr int SHMSTATE_RUN = 1;

  /// How a handshake ended. The operator sees the number.
  enum ConnectCode { connecting = 1, connected = 2, serviceNotRunning = 6, noAnswer = 7 };
  struct Sizes {
    std::size_t config = 0, command = 0, status = 0;
  };

  // The steps of Start.
  [[nodiscard]] bool FindPlc(int position);
  [[nodiscard]] ConnectCode Connect();
  [[nodiscard]] Sizes LayOut();
  [[nodiscard]] bool OpenAreas(int position, const Sizes& sizes);
  /// Looks once a second for a minute, and returns true even if that was in vain. False when the program is
  /// ending.
  [[nodiscard]] bool WaitForStatusAbove(PLC_STATUS status, const char* logText);
  [[nodiscard]] bool WaitFieldbus();

  // Any thread.
  stShmInfoVxRead ReadState();
  void WriteInfo();

  // The watchdog's thread.
  void WdcThreadMetodo(PLC& first);
  void WatchToggle(PLC& first);
  void DrainLog();

  const int number_;
  const int logChannel_;
  std::vector<std::shared_ptr<ACC_DEV_PLC>> devices_;
  plat::Shared<int> nShmConnesso_ = 0;

  // State, Info and Config each guard an area together with what is known of it, as several threads use them.
  struct State {
    plat::SharedMemory area;
    stShmInfoVxRead copy;
  };
  plat::Guarded<State> state_;
  struct Info {
    plat::SharedMemory area;
    stShmInfo record;
  };
  plat::Guarded<Info> info_;
  struct Config {
    struct Block {
      std::vector<std::uint8_t> bytes;
      std::size_t room = 0;
    };
    plat::SharedMemory area;
    std::array<Block, stShmInfo::maxModules> blocks;
  };
  plat::Guarded<Config> config_;

  plat::SharedMemory commandArea_, statusArea_;  ///< the cycle's
  plat::SharedMemory logArea_;                   ///< the watchdog's
  std::size_t logPosition_ = 0;

  /// What all watchdogs know of the PLC's toggle.
  struct Toggle {
    std::uint8_t last = 0;
    std::optional<std::int64_t> stillSinceMs;
    bool isLossReported = false;
  };
  plat::Guarded<Toggle> toggle_;
  plat::Event disconnected_{plat::Event::Reset::manual};
  plat::Thread watchdog_;
};
