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

/// The link to one board of the soft PLC, which is a PLC program in another process on this computer. Both
/// programs meet in six named areas of shared memory. No lock guards the areas. Each program has a byte
/// there, its toggle, which it changes again and again to show that it lives. All boards use the same six
/// areas, and each lays out its data from their beginning. So a machine should have only one board, because
/// two would overwrite each other's data. No present machine has such a board, only tests do.
///
/// The functions are for the thread that connects the buses, unless a comment names other threads.
class PLC : public TWFerrorUnit {
 public:
  /// The bytes that one object of process data takes in shared memory.
  static constexpr std::size_t pdoSize = sizeof(std::uint64_t);

  explicit PLC(int number);

  /// Returns the board's number, as the addresses of its devices name it. Any thread.
  [[nodiscard]] int Number() const { return number_; }
  /// How long it takes to send outputs, in µs. The monitors show these times and reset them. The times stay
  /// 0, because copying an output into shared memory takes too little time to be measured. Any thread.
  struct Statistics {
    plat::Shared<int> txAverageUs = 0, txPeakUs = 0;
    void Reset() { txAverageUs = txPeakUs = 0; }
  };
  Statistics statistics;

  /// Adds the device as the board's next module. Returns false when the board is full.
  [[nodiscard]] bool AddDevice(std::shared_ptr<ACC_DEV_PLC> device);
  /// Returns the devices in the order of their modules. The cycle may call this too.
  [[nodiscard]] const std::vector<std::shared_ptr<ACC_DEV_PLC>>& Devices() const { return devices_; }
  /// Forgets the devices. Without this call neither the board nor its devices would ever be destroyed,
  /// because each holds the other.
  void Release() { devices_.clear(); }

  /// Connects the board: finds the PLC, tells the PLC its modules, and waits until its field bus runs.
  /// Returns false when that failed. An error then tells why, unless the program is about to end.
  ///
  /// `position` is the board's place among the boards that connect, for the log. `first` is the first of
  /// these boards. It holds, for all boards, the toggles by which program and PLC show each other that they
  /// live. So `first` must not be destroyed before the others are disconnected.
  [[nodiscard]] bool Start(int position, PLC& first);
  /// Tells the PLC that there are no modules any more, and closes the areas. May also be called after a Start
  /// that has failed, or without a Start.
  void Disconnect();

  // These copy one object of process data: an output to the PLC, or an input from the PLC. `offset` is the
  // object's place in the area, in bytes. For the cycle, while the device is connected.
  void WriteCommand(std::size_t offset, std::uint64_t value) { commandArea_.store(offset, value); }
  [[nodiscard]] std::uint64_t ReadStatus(std::size_t offset) const {
    return statusArea_.load<std::uint64_t>(offset);
  }

  // Each device can have a configuration block, which holds settings for the PLC. Any thread may call these
  // two functions.
  /// Replaces the block of one device. `module` is the device's place in `Devices`.
  void SetConfig(std::size_t module, std::vector<std::uint8_t> block);
  /// Copies the configuration blocks of all devices into shared memory, where the PLC reads them.
  void WriteConfig();

  [[nodiscard]] int ErrorUnitId() const override { return errorNoUnit; }
  [[nodiscard]] std::string ErrorUnitName() const override { return name; }
  [[nodiscard]] std::string ErrorAxisName(int) const override { return {}; }

 private:
  static constexpr const char* name = "softplc";
  static constexpr int SHMSTATE_RUN = 1;  ///< the value of `nShmConnesso_` while the PLC is connected

  /// How an attempt to reach the PLC has ended. The operator sees the number in the error.
  enum ConnectCode { connecting = 1, connected = 2, serviceNotRunning = 6, noAnswer = 7 };
  /// The sizes in bytes of the areas that depend on the devices.
  struct Sizes {
    std::size_t config = 0, command = 0, status = 0;
  };

  // The steps of Start. Those that return a `bool` return false when Start can't go on.

  /// Tries to reach the PLC until an attempt succeeds. After one attempt more than ACC_BUS::gatewayAttempts
  /// it gives up, and the failure becomes the pending bus error. Also returns false, but without an error,
  /// when the program is about to end.
  [[nodiscard]] bool FindPlc(int position);
  /// Makes one attempt to reach the PLC: its service has to run, and the PLC has to write its state.
  [[nodiscard]] ConnectCode Connect();
  /// Gives each device its place in the areas for outputs, inputs and configuration. Also fills the record
  /// that tells the PLC about these places. Returns the sizes that the three areas need.
  [[nodiscard]] Sizes LayOut();
  /// Opens the five areas that FindPlc has not opened yet.
  [[nodiscard]] bool OpenAreas(int position, const Sizes& sizes);
  /// Waits until the PLC's status is above `status`, but not longer than a minute. Returns true in both
  /// cases, and false when the program is about to end. `logText` begins the line that the log gets in each
  /// second of the wait.
  [[nodiscard]] bool WaitForStatusAbove(PLC_STATUS status, const char* logText);
  /// Waits until the PLC's field bus runs, but not longer than a minute, and marks the devices as connected.
  /// Returns false when the field bus does not run then, or when the program is about to end.
  [[nodiscard]] bool WaitFieldbus();

  // Any thread may call ReadState and WriteInfo.
  /// Reads the PLC's state from shared memory, keeps a copy in `state_`, and returns it.
  stShmInfoVxRead ReadState();
  /// Writes the record of `info_` into shared memory, where the PLC reads it.
  void WriteInfo();

  // The watchdog's thread runs the following functions. `first` is the board that holds the toggles for all
  // boards.
  /// The body of the watchdog's thread. Program and PLC each change a byte, their toggle, to show that they
  /// live. Until the board is disconnected, the thread changes the program's toggle, watches the PLC's
  /// toggle, and copies the PLC's texts into the log.
  void WdcThreadMetodo(PLC& first);
  /// Reports that the PLC is lost when its toggle has not changed for three seconds. The toggle is a byte
  /// that the PLC changes again and again to show that it lives.
  void WatchToggle(PLC& first);
  /// Writes the new texts of the PLC into the program's log.
  void DrainLog();

  const int number_;
  const int logChannel_;
  std::vector<std::shared_ptr<ACC_DEV_PLC>> devices_;
  /// SHMSTATE_RUN from the moment when the PLC has answered until the disconnect, otherwise 0. The error of a
  /// lost PLC shows the number.
  plat::Shared<int> nShmConnesso_ = 0;

  // State, Info and Config each hold one area of shared memory together with the program's own copy of its
  // content. Several threads use them, so each has a lock.

  /// What the PLC tells the program.
  struct State {
    plat::SharedMemory area;
    stShmInfoVxRead copy;
  };
  plat::Guarded<State> state_;
  /// What the program tells the PLC.
  struct Info {
    plat::SharedMemory area;
    stShmInfo record;
  };
  plat::Guarded<Info> info_;
  /// The configuration blocks of the devices. In the area they lie one behind the other.
  struct Config {
    struct Block {
      std::vector<std::uint8_t> bytes;
      std::size_t room = 0;  ///< the block's size in the area, as it was when the area was opened
    };
    plat::SharedMemory area;
    std::array<Block, stShmInfo::maxModules> blocks;
  };
  plat::Guarded<Config> config_;

  plat::SharedMemory commandArea_, statusArea_;  ///< the outputs and the inputs. For the cycle.
  plat::SharedMemory logArea_;                   ///< texts of the PLC for the log. For the watchdog.
  std::size_t logPosition_ = 0;                  ///< the entry of `logArea_` at which DrainLog begins

  /// What the watchdogs of all boards know of the PLC's toggle, the byte by which the PLC shows that it
  /// lives. All watchdogs use the `toggle_` of the first board.
  struct Toggle {
    std::uint8_t last = 0;  ///< the toggle's value when a watchdog last looked
    /// When a watchdog first found the toggle unchanged, on plat::ticks_ms(). Nothing while it changes.
    std::optional<std::int64_t> stillSinceMs;
    bool isLossReported = false;
  };
  plat::Guarded<Toggle> toggle_;
  plat::Event disconnected_{plat::Event::Reset::manual};  ///< ends the watchdog
  plat::Thread watchdog_;
};
