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

/// A CANopen node on the computer's own CAN interface, "the board". The program has one board and one
/// library that drives it, so what concerns the whole bus is static.
///
/// Times that a node has to keep are real, also while a test moves the program's clock.
class ACC_DEV_XAT : public ACC_DEV {
 public:
  /// The device for an address such as "ixxat_can:8"; null when there can be no such node. An address that
  /// begins otherwise gives a device on no bus.
  [[nodiscard]] static ACC_DEVptr Create(std::string_view address);

  bool TransmitPDOs() override;
  void StartNode() override;
  void EnterPreOperational() override;
  bool ReleaseNode() override;
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override;
  /// After a failure the buffer is as it was.
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;
  bool RequestPDO(int number) override;
  bool PrepareFirmwareUpdate() override;
  /// To be called while the board is closed.
  Update UpdateFirmware(const std::string& path) override;

  // The whole bus, for the thread that connects or disconnects. `generation`: of the library, which the
  // first call loads for the rest of the program's life.
  /// Opens the board, initialises one node after the other and starts them all. After a failure the board
  /// stays open.
  [[nodiscard]] static bool ConnectBus(int generation);
  /// Stops and resets the nodes, unless ACC_BUS::keepNodes is set.
  static void ShutdownBus();
  /// Frees the board for other users. No callback runs afterwards.
  static void CloseBus();
  /// True when the board could not be opened; else it stays open for ConnectBus.
  [[nodiscard]] static bool TryInitBoard(int generation);

 private:
  /// The records of a call about this node.
  [[nodiscard]] COPLIB_TARGET Target() const { return COPLIB_TARGET(boardHandle_, node); }
  /// True for a result of 0. Any other becomes the pending bus error.
  static bool Check(int result, ACC_ERRORCODE error, int nodeId = 0);
  [[nodiscard]] int WritePdo(int number, std::uint64_t value) const;
  [[nodiscard]] int WriteObject(int index, int subIndex, std::span<const std::uint8_t> data) const;

  // The steps of ConnectBus, in xat_start.cpp. `watched`: the program runs without "-no_guarding".
  [[nodiscard]] static bool LoadLibrary(int generation);
  /// The result of the last attempt. `selection` fills the block that tells the library which board.
  [[nodiscard]] static int InitBoard(int attempts, std::uint8_t selection);
  [[nodiscard]] static bool InitInterface(bool watched);
  [[nodiscard]] bool ConnectNode(bool watched);
  [[nodiscard]] bool AddNode(bool watched) const;
  [[nodiscard]] bool CreatePdos() const;
  /// Gives the messages to the node the length that the driver has mapped.
  [[nodiscard]] bool FitOutputs() const;
  [[nodiscard]] bool CreatePdo(std::uint8_t direction, int index, int cobId, int size,
                               ACC_ERRORCODE error) const;
  void ResetCommunication();
  /// Also finds a node that still boots when the bus is connected.
  [[nodiscard]] int Search() const;
  [[nodiscard]] bool WriteSupervision(bool watched) const;

  // The library's thread, in xat_callbacks.cpp. Each empties a queue.
  static void OnPdo(std::uint16_t board);
  static void OnEmergency(std::uint16_t board);
  static void OnEvent(std::uint16_t board);
  static void OnSync(std::uint16_t board);

  static inline std::atomic<std::uint16_t> boardHandle_ = 0;  ///< 0: the board is closed
  static inline plat::Shared<int> generation_ = 0;
  static inline plat::Shared<bool> stopping_ = false;  ///< from ShutdownBus to the next ConnectBus
  using Clock = plat::canopen::Clock;
  static inline Clock::time_point allBootedAt_;  ///< at the latest

  // Process data to the nodes. Cycle thread.
  static inline Clock::time_point lastFull_;     ///< when the library's queue was last full
  static inline bool toldWriteFailure_ = false;  ///< and no write has succeeded since
  Clock::time_point retryAt_;
};
