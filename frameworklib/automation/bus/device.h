#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "frameworklib/automation/bus/process_data.h"
#include "platform/threads/shared.h"

class TWFdrv;

/// The kinds of accessory bus, as bits.
enum ACC_BUSTYPE : std::uint16_t {
  busNone = 0,
  busCanopen = 1,
  busGateway = 2,
  busModbus = 4,
  busSoftPlc = 8
};

/// One node of an accessory bus, and one driver's view of it. The driver and the bus manager share it: when
/// the buses are freed it stays readable and answers every access with "not connected".
///
/// The automation cycle moves the process data between the bus and their images, which any thread may read
/// and write. Objects may be read and written by any thread too, and each access waits for the device.
class ACC_DEV {
 public:
  static constexpr int maxPdos = 8;
  static constexpr std::size_t longestObject = 128;

  ACC_DEV();
  virtual ~ACC_DEV();
  ACC_DEV(const ACC_DEV&) = delete;
  ACC_DEV& operator=(const ACC_DEV&) = delete;

  // What each kind of bus does in its own way.
  /// Sends what changed; false when that failed. Cycle thread.
  virtual bool TransmitPDOs() { return true; }
  virtual void StartNode() {}
  virtual void EnterPreOperational() {}
  virtual bool Shutdown() { return true; }
  virtual bool ReleaseNode();
  /// Writes an object. SendSDO and ReadSDO ask IsReachable first, unless the bus answers the object by
  /// itself.
  virtual bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) = 0;
  /// Gives a soft PLC what the driver has configured since the connect.
  virtual void CommitOutputs() {}
  /// Whether a failure becomes the pending bus error.
  enum class Failure { reported, unreported };
  /// The number of bytes read, 0 when that failed. What the object does not fill of the buffer is 0.
  virtual int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) = 0;
  virtual bool RequestPDO(int /*number*/) { return false; }
  /// Whether its process data have the identifiers of a CAN bus, which can be read and switched off.
  [[nodiscard]] virtual bool HasCobIds() const { return true; }
  /// Readies the board for an update; false when this bus cannot update it.
  virtual bool PrepareFirmwareUpdate() { return false; }
  enum class Update { done, refused, failed };
  /// Refused: the board has not taken any of the package, and runs on as it was.
  virtual Update UpdateFirmware(const std::string& /*path*/) { return Update::failed; }

  // Declared by the driver.
  /// `data` null: an image of the device's own. `cobId` 0: the default of its number.
  void AddRxPDO(ACC_IMAGE* data = nullptr, int cobId = 0, std::uint8_t flags = 0);
  void AddTxPDO(ACC_IMAGE* data = nullptr, int cobId = 0);

  // Fields counted through all objects of a direction: bit 64 is the first of object 2. A field beyond them
  // reads 0 and takes no value. Only for whoever holds the driver, as the images may be its own.
  [[nodiscard]] std::int64_t GetInput(ACC_FIELD field) const;
  void SetOutput(ACC_FIELD field, std::int64_t value);

  /// A row of the node's process-data set-up: which object, and what to write into it (below 0: leave it).
  struct PdoCommunication {
    enum Kind { nodeReceives = 1, nodeTransmits = 2 };
    Kind kind = nodeReceives;
    int number = 1;
    int cobId = 0;  ///< 0: off
    int transmissionType = -1, inhibitTime = -1, eventTime = -1;
  };
  struct PdoMapping {
    PdoCommunication::Kind kind = PdoCommunication::nodeReceives;
    int number = 1;
    std::array<std::uint32_t, 8> entries{};  ///< up to the first that is 0
  };
  /// Sets up the node's process data. An object that gets another identifier or mapping is switched off
  /// meanwhile. False when the node refused a mapping or an identifier, so that it would not exchange what
  /// the driver means.
  bool ConfigurePDOs(std::span<const PdoCommunication> communication,
                     std::span<const PdoMapping> mapping = {});

  // Objects, counted in the cycle's statistics. A pattern tells the fields of the object ("442": two of 4
  // bytes, one of 2), whose bytes are then reversed.
  int ReadSdo(int index, int subIndex, std::span<std::uint8_t> buffer, std::string_view pattern = {});
  bool WriteSdo(int index, int subIndex, std::span<const std::uint8_t> data, std::string_view pattern = {});
  bool WriteSdoValue(int index, int subIndex, int length, std::uint64_t value, std::string_view pattern = {});
  struct SdoWrite {
    int index = 0, subIndex = 0, length = 0;
    std::uint64_t value = 0;
    const char* pattern = "";
    bool skip = false;
  };
  /// Writes all of them; false when one failed.
  bool SendSdoList(std::span<const SdoWrite> list);

  // Firmware, for a driver's InitDevice.
  /// The version of the newest update package of `firmwareName`; 0 when there is none.
  int FindFirmwareFile(std::string* path) const;
  enum class Packages { newer, different };
  /// Brings a package into a board by other means than its bus, and answers as InitDevice does.
  using Installer = std::function<int(const std::string& path)>;
  /// Installs the newest package if the board, which reports `version`, wants it and has not been given it
  /// since the program began. Answers initReady when nothing was done. Otherwise the buses are disconnected,
  /// and InitDevice returns the answer: initRestartBus after a good update, or when the board refused it.
  [[nodiscard]] int UpgradeFirmware(int version, Packages wanted, const Installer& installer = {});
  /// Installs the given package, whatever version the board has. Answers as UpgradeFirmware does.
  [[nodiscard]] int InstallFirmware(const std::string& path, const Installer& installer = {});

  // Fixed once the device is made.
  std::string name;  ///< of the driver
  ACC_BUSTYPE busType = busNone;
  int gateway = 0, line = 0, node = 0;
  /// The driver; null when it is gone.
  std::atomic<TWFdrv*> driver = nullptr;

  // Set by the driver before the buses connect.
  std::string firmwareName;
  enum Option : std::uint8_t { resetAtConnect = 0x04, nodeGuarding = 0x10, heartbeat = 0x20 };
  std::uint8_t nodeOptions = 0;
  /// What a gateway is told of the board: its code, or one for each of its modules. None: a plain node.
  std::optional<std::array<std::uint8_t, 8>> boardCode;

  /// False in a program that runs without buses ("-debug_auto"), and for a device that has none: objects then
  /// answer without traffic, and `latest` of each received object is taken in every cycle.
  bool online = true;
  plat::Shared<bool> connected = false;
  plat::Shared<bool> bootupSeen = false;  ///< set by a bus that hears the node boot

  std::array<ACC_RXPDO, maxPdos> rxPdos;
  std::array<ACC_TXPDO, maxPdos> txPdos;
  int rxCount = 0, txCount = 0;
  std::uint32_t rxChanged = 0;  ///< bit n: received object n + 1 arrived in this cycle. Cycle thread.
  ACC_RXQUEUE rxQueue;

  /// The node's last emergency message; code 0: none.
  struct Emergency {
    std::uint16_t code = 0;
    std::uint8_t errorRegister = 0;
    std::array<std::uint8_t, 5> data{};
  };
  plat::Guarded<Emergency> emergency;

  // Shown and switched by the monitors.
  plat::Shared<std::uint32_t> rxMessages = 0, txMessages = 0;
  plat::Shared<bool> logRx = false, logTx = false;
  plat::Shared<int> logChannel = 0;

  // For the device's bus.
  /// Once the node answers: marks it connected, shows the progress and runs the driver's InitDevice, whose
  /// result it returns. Any result but initReady has become an error and ends the connect.
  [[nodiscard]] int Initialize();
  /// Turns the result of a driver's InitDevice into an error.
  void SetInitError(int result);
  /// Has the buses connect again, whatever else went wrong in this connect.
  void RequestRestart();
  /// Which received values are logged while `logRx` is on.
  enum class Trace { all, changes };
  /// Takes the value of received object `number`, from 1, and wakes the cycle; one that the driver has not
  /// declared is dropped. One thread at a time.
  void ReceivePDO(int number, std::uint64_t value, Trace trace = Trace::all);
  void LogEmergency(const Emergency& raised) const;
  /// Whether an object can be asked for; says "not connected" as the pending bus error when it cannot.
  [[nodiscard]] bool IsReachable() const;
  /// False, after a line in the log, for an object above `longestObject`.
  [[nodiscard]] bool HasRoomFor(int index, int subIndex, std::size_t length) const;

  // For the bus manager and the driver's end.
  /// Cycle thread: puts what arrived into the driver's images.
  void TakeInputs();
  /// Cycle thread: counts the changed outputs of a device that is not connected as sent.
  void DropOutputs();
  /// The device has left its bus for good.
  void LeaveBus();
  /// The driver is being destroyed, and its images with it.
  void LeaveDriver();

 protected:
  /// The value of a transmitted object (index from 0) when it has to be sent; logs and counts it as sent.
  [[nodiscard]] std::optional<std::uint64_t> TakeOutput(int index);
  /// All of ReceivePDO but keeping the value.
  void NoteArrival(int number, std::uint64_t value, Trace trace = Trace::all);
  /// False once the buses were freed.
  [[nodiscard]] bool IsOnBus() const { return onBus_; }

 private:
  [[nodiscard]] int InstallOverBus(const std::string& path);
  void ReportFullQueue(int number);
  void Watch(int number, std::uint64_t value);

  std::atomic<bool> onBus_ = true;
};

/// A device that is on no bus: every access succeeds, and inputs are what somebody writes into `latest`.
class ACC_DEV_VIRTUAL : public ACC_DEV {
 public:
  ACC_DEV_VIRTUAL() { online = false; }
  bool SendSDO(int, int, std::span<const std::uint8_t>) override { return true; }
  int ReadSDO(int, int, std::span<std::uint8_t> buffer, Failure) override {
    return static_cast<int>(buffer.size());
  }
  bool RequestPDO(int) override { return true; }
};

using ACC_DEVptr = std::shared_ptr<ACC_DEV>;

/// The bytes that the fields of a pattern add up to.
[[nodiscard]] std::size_t ACC_PatternLength(std::string_view pattern);
