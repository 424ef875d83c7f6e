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

/// The types of accessory bus. Each is a bit, so that several can be combined.
enum ACC_BUSTYPE : std::uint16_t {
  busNone = 0,
  busCanopen = 1,
  busGateway = 2,
  busModbus = 4,
  busSoftPlc = 8
};

/// One node of an accessory bus, as its driver sees it. Driver and bus manager share this object. After the
/// buses have been freed the object can still be read, but no longer reaches the node.
///
/// A node exchanges data with the program in two ways. Its process data are sent all the time, in objects of
/// eight bytes (PDOs). The automation cycle moves them between the bus and their images (ACC_IMAGE), which
/// any thread may read and write. All other objects of the node are its settings and values, each with an
/// index and a sub-index. They are read and written one by one (SDOs). Any thread may ask for them, and waits
/// for the answer meanwhile. But a Modbus PLC answers only while its driver initialises it, and a device of
/// the soft PLC has no such objects.
class ACC_DEV {
 public:
  static constexpr int maxPdos = 8;                  ///< in each direction
  static constexpr std::size_t longestObject = 128;  ///< in bytes

  ACC_DEV();
  virtual ~ACC_DEV();
  ACC_DEV(const ACC_DEV&) = delete;
  ACC_DEV& operator=(const ACC_DEV&) = delete;

  // Each kind of bus overrides those of the following functions for which it has work to do.
  /// Sends the outputs that have changed, or hands them to a bus that sends them all together. Returns false
  /// when that failed. Called by the cycle, and by the bus while it connects.
  virtual bool TransmitPDOs() { return true; }
  /// StartNode lets a node on the CANopen interface exchange process data, EnterPreOperational keeps the node
  /// from doing so. Other nodes ignore both.
  virtual void StartNode() {}
  virtual void EnterPreOperational() {}
  /// Called as the first step of a disconnect, so that the device can still get its last outputs. The result
  /// is not used.
  virtual bool Shutdown() { return true; }
  /// Ends the exchange with the node, which then counts as not connected. The result is not used.
  virtual bool ReleaseNode();
  /// Writes one of the node's objects. Returns false when that failed. WriteSdo and ReadSdo below do the same
  /// and also count the access.
  virtual bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) = 0;
  /// Gives the soft PLC the settings that the driver has changed since the connect (ACC_DEV_PLC::SetConfig).
  /// Other buses do nothing. Only tests call this function.
  virtual void CommitOutputs() {}
  /// Tells ReadSDO whether its failure becomes the pending bus error.
  enum class Failure { reported, unreported };
  /// Reads one of the node's objects. Returns the number of bytes read, or 0 when that failed. The bytes of
  /// the buffer that the object does not fill become 0. Where nothing has to be read, as for a device that is
  /// not online, the function returns a number above 0 all the same.
  virtual int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) = 0;
  /// Asks the node for the process-data object with this number, counted from 1. The result is not used.
  virtual bool RequestPDO(int /*number*/) { return false; }
  /// Returns true when the node's process-data objects have CAN identifiers (COB ids). Such an object can be
  /// switched off by its identifier.
  [[nodiscard]] virtual bool HasCobIds() const { return true; }
  /// Makes the board ready for new firmware. Returns false when there is no usable package, or the bus can't
  /// update this board.
  virtual bool PrepareFirmwareUpdate() { return false; }
  enum class Update { done, refused, failed };
  /// Sends the package in this file to the board. `refused` means that the board has taken nothing of the
  /// package, and runs on as it was.
  virtual Update UpdateFirmware(const std::string& /*path*/) { return Update::failed; }

  // The driver declares the process data that it wants to exchange, before the buses connect.

  /// Adds the next process-data object that the node sends to the program. `data` is the driver's image of
  /// the object; null lets the device use an image of its own. `cobId` is the object's CAN identifier without
  /// the node's number; 0 stands for the default, which only the first four objects have. `flags` are those
  /// of ACC_RXPDO.
  void AddRxPDO(ACC_IMAGE* data = nullptr, int cobId = 0, std::uint8_t flags = 0);
  /// Adds the next process-data object that the program sends to the node. The parameters mean the same as
  /// those of AddRxPDO.
  void AddTxPDO(ACC_IMAGE* data = nullptr, int cobId = 0);

  // GetInput reads a field of the objects that the node sends, SetOutput writes a field of the objects that
  // the node receives. The field's offset counts through all objects of a direction, so bit 64 is the first
  // bit of object 2. A field beyond the last object reads 0 and takes no value. To be called only while the
  // driver lives, because the objects' images may be the driver's own.
  [[nodiscard]] std::int64_t GetInput(ACC_FIELD field) const;
  void SetOutput(ACC_FIELD field, std::int64_t value);

  /// Says how the node is to exchange one of its process-data objects. A value below 0 leaves the node's
  /// setting as it is.
  struct PdoCommunication {
    enum Kind { nodeReceives = 1, nodeTransmits = 2 };
    Kind kind = nodeReceives;
    int number = 1;  ///< of the object, counted from 1
    int cobId = 0;   ///< the CAN identifier without the node's number; 0 switches the object off
    /// `transmissionType` is the CANopen code that says on what occasion the node sends the object.
    /// `inhibitTime` is the shortest time between two messages, in 100 µs. After `eventTime`, in ms, the node
    /// sends the object in any case.
    int transmissionType = -1, inhibitTime = -1, eventTime = -1;
  };
  /// Says what one process-data object consists of: objects of the node, one behind the other.
  struct PdoMapping {
    PdoCommunication::Kind kind = PdoCommunication::nodeReceives;
    int number = 1;
    /// Each entry holds an object's index (16 bits), its sub-index (8) and its length in bits (8). An entry
    /// of 0 ends the list. For a Modbus PLC the first two entries describe a request instead (see
    /// ACC_DEV_MODBUS).
    std::array<std::uint32_t, 8> entries{};
  };
  /// Sets up which process data the node exchanges, and how. Each object whose identifier or mapping changes
  /// is switched off meanwhile. Returns false when the node has refused a mapping or an identifier, because
  /// it would then exchange something else than the driver expects.
  bool ConfigurePDOs(std::span<const PdoCommunication> communication,
                     std::span<const PdoMapping> mapping = {});

  // The following functions read and write the node's objects, and count in the statistics of the cycle.
  // `pattern` is for devices that send the highest byte of a number first. It has a digit for each field of
  // the object, with the field's length in bytes ("442": two fields of 4 bytes, one of 2). The bytes of each
  // field are then reversed.

  /// Reads an object into the buffer. Returns the number of bytes read, or 0 when the read has failed. Where
  /// nothing has to be read, the result is above 0 all the same.
  int ReadSdo(int index, int subIndex, std::span<std::uint8_t> buffer, std::string_view pattern = {});
  /// Writes `data` into an object. Returns false when the write has failed.
  bool WriteSdo(int index, int subIndex, std::span<const std::uint8_t> data, std::string_view pattern = {});
  /// Writes the lowest `length` bytes of `value` into an object. Returns false when the write has failed.
  bool WriteSdoValue(int index, int subIndex, int length, std::uint64_t value, std::string_view pattern = {});
  /// One object with the value that it is to get. `length` is in bytes. A row with `skip` is left out.
  struct SdoWrite {
    int index = 0, subIndex = 0, length = 0;
    std::uint64_t value = 0;
    const char* pattern = "";
    bool skip = false;
  };
  /// Writes all objects of the list, also after one has failed. Returns false when at least one has failed.
  bool SendSdoList(std::span<const SdoWrite> list);

  // Firmware updates, for the InitDevice of a driver.
  /// Finds the newest update package for `firmwareName`. Returns the package's version and puts its path into
  /// `path`. Returns 0 when there is no package.
  int FindFirmwareFile(std::string* path) const;
  /// Says which packages an update takes: only those with a higher version than the board's, or any other
  /// version.
  enum class Packages { newer, different };
  /// Sends a package to a board by other means than the board's bus, and returns a result for InitDevice.
  using Installer = std::function<int(const std::string& path)>;
  /// Installs the newest package if the board needs it. `version` is what the board has now. A package that
  /// the board has already taken or refused since the program began is not installed again. Returns initReady
  /// when nothing was done. Otherwise the buses are disconnected, and InitDevice must return this function's
  /// result. The result is initRestartBus after a good update, and also when the board has refused the
  /// package and runs on as it was. Any other result means that the update has failed.
  [[nodiscard]] int UpgradeFirmware(int version, Packages wanted, const Installer& installer = {});
  /// Installs the package in this file, whatever version the board has. Returns the same results as
  /// UpgradeFirmware.
  [[nodiscard]] int InstallFirmware(const std::string& path, const Installer& installer = {});

  // These are set when the device is made. Only `driver` changes later.
  std::string name;  ///< the driver's name
  ACC_BUSTYPE busType = busNone;
  /// Where the device is on its bus. Gateway and line are 0 on a bus that has none. For a device of the soft
  /// PLC, `gateway` is the number of the PLC's board.
  int gateway = 0, line = 0, node = 0;
  /// The driver of this device; null when the driver has been destroyed.
  std::atomic<TWFdrv*> driver = nullptr;

  // Set by the driver before the buses connect.
  std::string firmwareName;  ///< the first part of the names of the board's firmware packages
  /// Options of a node. `resetAtConnect` restarts the node's communication when the node is connected. With
  /// `nodeGuarding` the bus watches the node by regular questions, and with `heartbeat` by the messages that
  /// the node sends by itself.
  enum Option : std::uint8_t { resetAtConnect = 0x04, nodeGuarding = 0x10, heartbeat = 0x20 };
  std::uint8_t nodeOptions = 0;
  /// What a gateway is told about the board: the board's code, or one code for each of its modules. Without
  /// this value the gateway takes the board for a plain CANopen node.
  std::optional<std::array<std::uint8_t, 8>> boardCode;

  /// False when the program runs without buses ("-debug_auto"), and for a device that is on no bus. Accesses
  /// to the device's objects then succeed without doing anything. Each cycle takes over what somebody, such
  /// as a test, has written into `latest` of the received objects.
  bool online = true;
  plat::Shared<bool> connected = false;   ///< the node has answered, and has not been lost since
  plat::Shared<bool> bootupSeen = false;  ///< the node has told the CANopen interface that it has booted

  // The process data. Only the first `rxCount` and `txCount` objects are in use.
  std::array<ACC_RXPDO, maxPdos> rxPdos;
  std::array<ACC_TXPDO, maxPdos> txPdos;
  int rxCount = 0, txCount = 0;
  /// Shows which received objects have new data in this cycle: bit 0 stands for object 1. Cycle thread.
  std::uint32_t rxChanged = 0;
  ACC_RXQUEUE rxQueue;  ///< what the bus has received and the cycle has not yet taken

  /// The last emergency message of the node, in which it reports a fault of its own. A code of 0 means no
  /// fault.
  struct Emergency {
    std::uint16_t code = 0;
    std::uint8_t errorRegister = 0;
    std::array<std::uint8_t, 5> data{};
  };
  plat::Guarded<Emergency> emergency;

  // The monitors show these counters, and switch the logging of process data on and off.
  plat::Shared<std::uint32_t> rxMessages = 0, txMessages = 0;
  plat::Shared<bool> logRx = false, logTx = false;
  plat::Shared<int> logChannel = 0;

  // The following functions are for the device's bus.
  /// To be called once the node answers. Marks the device as connected, tells the operator, runs the
  /// InitDevice of the driver, and returns its result. After any result but initReady the bus has to end its
  /// connect. The reason was then reported already, or the buses were asked to connect again.
  [[nodiscard]] int Initialize();
  /// Raises the error that a result of InitDevice stands for, as an error of the driver. For initRestartBus
  /// hands accRestartRequired to ACC_BUS::SetError instead. Does nothing for a result that stands for no
  /// error.
  void SetInitError(int result);
  /// Asks for the buses to be connected again. Drops another error that is pending, because it would hide the
  /// request. But an error that ends the cycle stays, and then the buses are not connected again.
  void RequestRestart();
  /// Says which received values are logged while `logRx` is on: all, or only those that differ from the value
  /// that was last logged for the same object.
  enum class Trace { all, changes };
  /// Takes a value that has arrived for a process-data object, and wakes the cycle. `number` is that of the
  /// object, counted from 1. Objects that the driver has not declared are dropped. `trace` only matters for
  /// the log. Only one thread at a time may call this.
  void ReceivePDO(int number, std::uint64_t value, Trace trace = Trace::all);
  void LogEmergency(const Emergency& raised) const;
  /// Returns true when the node's objects can be read and written. Otherwise "not connected" becomes the
  /// pending bus error, unless the device has left its bus for good.
  [[nodiscard]] bool IsReachable() const;
  /// Returns true when an object of this length can be transferred, which means that it is not longer than
  /// `longestObject`. Logs an object that is too long.
  [[nodiscard]] bool CanTransfer(int index, int subIndex, std::size_t length) const;

  // The following functions are for the bus manager, and LeaveDriver for the driver.
  /// Puts the process data that have arrived into the driver's images, and notes in `rxChanged` which objects
  /// have new data. Cycle thread.
  void TakeInputs();
  /// Drops the changed outputs of a device that is not connected, and counts them. None gets lost, because
  /// the next connect sends all outputs. Cycle thread.
  void DropOutputs();
  /// Called when the device leaves its bus for good. The driver may still hold the device.
  void LeaveBus();
  /// Called when the driver is destroyed. The device then uses its own images, because those of the driver go
  /// too.
  void LeaveDriver();

 protected:
  /// Returns the value of an output if it has to be sent, and nothing otherwise. The value then counts as
  /// sent. `index` is counted from 0.
  [[nodiscard]] std::optional<std::uint64_t> TakeOutput(int index);
  /// Does what ReceivePDO does besides keeping the value: logs and counts the value, and wakes the cycle. For
  /// a kind of device that keeps its values itself.
  void NoteArrival(int number, std::uint64_t value, Trace trace = Trace::all);
  /// Returns false when the device has left its bus for good.
  [[nodiscard]] bool IsOnBus() const { return onBus_; }

 private:
  /// Sends a package to the board over its own bus, and returns a result for InitDevice.
  [[nodiscard]] int InstallOverBus(const std::string& path);
  /// Reports that the cycle does not take the received values fast enough, and logs the newest values in the
  /// full queue. `number` is that of the object whose value found no room, counted from 1.
  void ReportFullQueue(int number);
  /// Does the work of the object's watch (TWFdrv::SetPdoWatch), which logs certain values with the time since
  /// the last such value. The watched bits of the value have to lie between the two bounds of the watch. The
  /// time has to be longer than the shortest interval of the watch, and shorter than a second.
  void Watch(int number, std::uint64_t value);

  std::atomic<bool> onBus_ = true;
};

/// A device that is on no bus. Every access to its objects succeeds. Its inputs are what somebody writes into
/// `latest` of the received objects.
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

/// Returns the length of all fields of a pattern together, in bytes.
[[nodiscard]] std::size_t ACC_PatternLength(std::string_view pattern);
