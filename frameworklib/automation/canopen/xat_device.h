#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "frameworklib/automation/bus/bus_errors.h"
#include "frameworklib/automation/bus/device.h"
#include "frameworklib/automation/canopen/cop_calls.h"
#include "platform/can/canopen.h"
#include "platform/threads/shared.h"

/// A CANopen node on the computer's own CAN interface, which is called "the board" here. The program uses one
/// board and one library that drives it. So the functions and members that concern the whole bus are static.
///
/// The time limits for nodes run in real time, also while a test moves the program's clock.
class ACC_DEV_XAT : public ACC_DEV {
 public:
  /// Returns the device for an address such as "ixxat_can:8", or null when no node can have this number. For
  /// an address that begins otherwise it returns a device that is on no bus.
  [[nodiscard]] static ACC_DEVptr Create(std::string_view address);

  bool TransmitPDOs() override;
  void StartNode() override;
  void EnterPreOperational() override;
  bool ReleaseNode() override;
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override;
  /// Reads as ACC_DEV says, but leaves the buffer as it was when the read fails.
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;
  bool RequestPDO(int number) override;
  /// Returns true when there is a package for this board that can be sent to it.
  bool PrepareFirmwareUpdate() override;
  /// Sends the package to the board. To be called while the CAN interface is closed.
  Update UpdateFirmware(const std::string& path) override;

  // These functions are for the whole bus, and for the thread that connects or disconnects it. `generation`
  // is that of the library. The first call loads the library, which then stays loaded until the program ends.
  /// Opens the board, initialises one node after the other and starts them all. Returns false when a step has
  /// failed. A board that was opened stays open then.
  [[nodiscard]] static bool ConnectBus(int generation);
  /// Stops all nodes and resets them, unless ACC_BUS::keepNodes is set.
  static void ShutdownBus();
  /// Frees the board for other users. Once it has returned, the library calls none of the callbacks below any
  /// more.
  static void CloseBus();
  /// Returns true when the board can't be opened. A board that could be opened stays open for ConnectBus.
  [[nodiscard]] static bool TryInitBoard(int generation);

 private:
  /// Returns the records with which a call names this node.
  [[nodiscard]] COPLIB_TARGET Target() const { return COPLIB_TARGET(boardHandle_, node); }
  /// Returns true when `result` is 0. Any other result becomes the pending bus error, with `error` as its
  /// code.
  static bool Check(int result, ACC_ERRORCODE error, int nodeId = 0);
  // These two return the result of the library.
  [[nodiscard]] int WritePdo(int number, std::uint64_t value) const;
  [[nodiscard]] int WriteObject(int index, int subIndex, std::span<const std::uint8_t> data) const;

  // The steps of ConnectBus, in xat_start.cpp. `watched` is false when the program was started with
  // "-no_guarding". The master and the nodes then do not watch each other.
  /// Returns false only for a generation of 0, which stands for no library.
  [[nodiscard]] static bool LoadLibrary(int generation);
  /// Tries up to `attempts` times to open the board, and returns the result of the last attempt. `selection`
  /// tells the library which board to open.
  [[nodiscard]] static int InitBoard(int attempts, std::uint8_t selection);
  /// Starts the board on the bus, and has the library call the callbacks below.
  [[nodiscard]] static bool InitInterface(bool watched);
  /// Makes the node known to the library, waits until the node answers, and has its driver initialise it.
  [[nodiscard]] bool ConnectNode(bool watched);
  /// Tells the library of the node, and how to watch it.
  [[nodiscard]] bool AddNode(bool watched) const;
  /// Tells the library of the process-data objects that the node sends and receives.
  [[nodiscard]] bool CreatePdos() const;
  /// Makes the messages to the node as long as the driver has mapped their objects.
  [[nodiscard]] bool FitOutputs() const;
  /// Defines one process-data object in the library. `direction` is that of CopPdoArgs, `index` counts the
  /// objects from 0, and `size` is in bytes.
  [[nodiscard]] bool CreatePdo(std::uint8_t direction, int index, int cobId, int size,
                               ACC_ERRORCODE error) const;
  /// Restarts the node's communication, and waits up to a second until the node tells that it has booted.
  void ResetCommunication();
  /// Asks the node for an answer. A node that is still booting when the bus is connected gets some seconds
  /// for it. Returns the library's result.
  [[nodiscard]] int Search() const;
  /// Writes into the node how the node and the master watch each other.
  [[nodiscard]] bool WriteSupervision(bool watched) const;

  // The library calls these on its own thread. Each function takes all items out of one of the library's
  // queues. They stand in xat_callbacks.cpp.
  static void OnPdo(std::uint16_t board);
  static void OnEmergency(std::uint16_t board);
  static void OnEvent(std::uint16_t board);
  static void OnSync(std::uint16_t board);

  static inline std::atomic<std::uint16_t> boardHandle_ = 0;  ///< 0 while the board is closed
  static inline plat::Shared<int> generation_ = 0;            ///< of the library
  static inline plat::Shared<bool> stopping_ = false;  ///< true from ShutdownBus to the next ConnectBus
  using Clock = plat::canopen::Clock;
  /// When all nodes should have booted after the bus was connected. A node that does not answer by then is
  /// missing.
  static inline Clock::time_point bootDeadline_;

  // These members are for the sending of process data, on the cycle thread.
  static inline Clock::time_point queueLastFull_;  ///< when the library's queue was last full
  /// True when a failed write has been reported and no write has succeeded since. It is then not reported
  /// again.
  static inline bool toldWriteFailure_ = false;
  Clock::time_point retryAt_;  ///< no output of this node is sent before this time
};
