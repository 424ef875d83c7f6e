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
  /// Returns the device for an address such as "ixxat_can:8", or null when no node can have this number. An
  /// address that begins otherwise gives a device that is on no bus, and so never gets connected.
  [[nodiscard]] static ACC_DEVptr Create(std::string_view address);

  /// Sends the node its process data that have changed. Returns false when a part of them could not be sent.
  /// When the library's queue was full a moment ago, returns false without trying to send.
  bool TransmitPDOs() override;
  /// StartNode lets the node exchange process data. EnterPreOperational ends that exchange, but the node can
  /// still be set up.
  void StartNode() override;
  void EnterPreOperational() override;
  bool ReleaseNode() override;
  /// Writes one of the node's objects. Returns false when that has failed. A failed transfer is also reported
  /// as a bus error. When the program runs without buses (`online` is false), the function writes nothing and
  /// returns true.
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override;
  /// Reads one of the node's objects into `buffer`. Returns the number of bytes read, or 0 when that has
  /// failed. The buffer then stays as it was. `failure` says whether a failed transfer is also reported as a
  /// bus error. When the program runs without buses (`online` is false), the function reads nothing and
  /// returns 1.
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;
  bool RequestPDO(int number) override;
  /// Returns true when there is a firmware package for this node that can be sent.
  bool PrepareFirmwareUpdate() override;
  /// Sends the firmware package in this file to the node. To be called while the CAN interface is closed.
  Update UpdateFirmware(const std::string& path) override;

  // These functions concern the whole bus, and are called by the thread that connects or disconnects it.
  // `generation` says which generation of the CANopen library is used. The library is loaded by the first
  // call with a generation other than 0, and then stays loaded until the program ends.
  /// Opens the board, initialises one node after the other and starts them all. Returns false when a step has
  /// failed. Even then an opened board stays open, until CloseBus.
  [[nodiscard]] static bool ConnectBus(int generation);
  /// Begins a disconnect: stops all nodes and resets them, unless ACC_BUS::keepNodes is set. CloseBus ends
  /// the disconnect.
  static void ShutdownBus();
  /// Frees the board for other users. Once this function has returned, the library calls none of the
  /// callbacks below any more.
  static void CloseBus();
  /// Tries to open the board. In spite of the name, the result is true when the board can't be opened. A
  /// board that could be opened stays open for ConnectBus.
  [[nodiscard]] static bool TryInitBoard(int generation);

 private:
  /// Returns the board and this node in the form in which the library's calls take them.
  [[nodiscard]] COPLIB_TARGET Target() const { return COPLIB_TARGET(boardHandle_, node); }
  /// Returns true when `result`, the result of a call of the library, is 0. Any other result is reported as
  /// the bus error `error`. `nodeId` is the node that the call was about, or 0.
  static bool Check(int result, ACC_ERRORCODE error, int nodeId = 0);
  /// Sends the process-data object with this number, counted from 1, to the node. Returns the library's
  /// result. With generation 6 of the library the call may wait some milliseconds.
  [[nodiscard]] int WritePdo(int number, std::uint64_t value) const;
  /// Writes one of the node's objects, and returns the library's result. Unlike SendSDO it reports no
  /// failure.
  [[nodiscard]] int WriteObject(int index, int subIndex, std::span<const std::uint8_t> data) const;

  // The steps of ConnectBus, in xat_start.cpp. `watched` is false when the program was started with
  // "-no_guarding". The master and the nodes then do not watch each other.
  /// Loads the CANopen library, unless that has been done before. Returns false only for a generation of 0,
  /// which stands for no library.
  [[nodiscard]] static bool LoadLibrary(int generation);
  /// Tries up to `attempts` times to open the board, and returns the result of the last attempt. 0 means that
  /// the board is open. `selection` tells the library which board to open.
  [[nodiscard]] static int InitBoard(int attempts, std::uint8_t selection);
  /// Starts the board on the bus, and makes the library call the callbacks below. `watched` says whether the
  /// master and the nodes are to watch each other.
  [[nodiscard]] static bool InitInterface(bool watched);
  /// Makes the node known to the library, waits until the node answers, and has its driver initialise it.
  /// `watched` says whether the library is to watch the node.
  [[nodiscard]] bool ConnectNode(bool watched);
  /// Tells the library of the node, and how to watch it. With `watched` false the library does not watch the
  /// node.
  [[nodiscard]] bool AddNode(bool watched) const;
  /// Tells the library of the process-data objects that the node sends and receives.
  [[nodiscard]] bool CreatePdos() const;
  /// Tells the library the final lengths of the process-data objects that go to the node. CreatePdos has
  /// defined each with 8 bytes, but the driver may have made some shorter while it initialised the node.
  [[nodiscard]] bool FitOutputs() const;
  /// Defines one process-data object in the library. `direction` is that of CopPdoArgs, `index` counts the
  /// objects from 0, `cobId` is the CAN identifier without the node's number, and `size` is in bytes. A
  /// failure is reported as `error`.
  [[nodiscard]] bool CreatePdo(std::uint8_t direction, int index, int cobId, int size,
                               ACC_ERRORCODE error) const;
  /// Restarts the node's communication, and waits up to a second until the node tells that it has booted.
  void ResetCommunication();
  /// Asks the node whether it is there, and returns the library's result. 0 means that the node has answered.
  /// A node that is still booting when the bus is connected gets some seconds for its answer.
  [[nodiscard]] int Search() const;
  /// Writes into the node how the node and the master watch each other, so that each notices when the other
  /// one has failed. With `watched` false the values switch that off. Does nothing for a node that uses
  /// neither heartbeats nor guarding.
  [[nodiscard]] bool WriteSupervision(bool watched) const;

  // The library calls these functions on its own thread, as soon as one of its queues has got something. Each
  // function takes all items out of its queue. The functions stand in xat_callbacks.cpp.
  /// Hands the process data that nodes have sent to the devices of these nodes.
  static void OnPdo(std::uint16_t board);
  /// Hands emergency messages, in which nodes report faults of their own, to the devices of these nodes.
  static void OnEmergency(std::uint16_t board);
  /// Acts on what has happened to a node or to the bus, such as a lost node.
  static void OnEvent(std::uint16_t board);
  static void OnSync(std::uint16_t board);

  static inline std::atomic<std::uint16_t> boardHandle_ = 0;  ///< 0 while the board is closed
  static inline plat::Shared<int> generation_ = 0;  ///< which generation of the CANopen library is used
  /// True from ShutdownBus to the next ConnectBus. Meanwhile a failed read of the library's events is no
  /// error.
  static inline plat::Shared<bool> stopping_ = false;
  using Clock = plat::canopen::Clock;
  /// The time by which all nodes should have booted, some seconds after the program has gone onto the bus.
  /// From then on a node that does not answer counts as missing.
  static inline Clock::time_point bootDeadline_;

  // These members are for the sending of process data, on the cycle thread.
  /// The time of the last write, to any node, that failed because the library's queue of messages to the bus
  /// was full.
  static inline Clock::time_point queueLastFull_;
  /// True when a failed write has been reported and no write has succeeded since. Further failed writes are
  /// then not reported.
  static inline bool toldWriteFailure_ = false;
  Clock::time_point retryAt_;  ///< a call of TransmitPDOs before this time sends nothing
};
