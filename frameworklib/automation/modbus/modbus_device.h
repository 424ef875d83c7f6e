#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "frameworklib/automation/bus/device.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/modbus/modbus_exchange.h"
#include "frameworklib/automation/modbus/modbus_link.h"
#include "frameworklib/automation/modbus/modbus_reader.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"

/// A PLC behind Modbus/TCP that takes part in the cycle like a node: each process-data object is a block of
/// four registers. The cycle writes the outputs and polls the inputs, without waiting; a thread of the device
/// takes the answers. Its driver is a MODBUS_LINK.
///
/// One request is under way at a time: a PLC can take most of a second for each, and what stood in line there
/// would come as much later. Outputs go first, but after each of them a poll that is due has its turn. A
/// request that stays unanswered holds the next one back for a second, and so does each that follows it.
///
/// An output that the PLC refuses stays due. When the PLC goes on refusing it, that is an error, unless
/// nothing was ever set there. So it is with an input, unless that has never answered, and when the PLC
/// refuses all inputs.
///
/// A request without an answer is made anew once the PLC has answered a later request of another object. A
/// PLC that answers no request any more, or none of one object, is lost. It may still obey, so it goes on
/// being told its outputs, once a second.
///
/// The driver describes the requests through ConfigurePDOs. The event time of an input is its poll period,
/// and each object is mapped to two entries:
///
///     0xE100'FF'03   transaction, unit, function
///     0x0000'0004    first register, number of registers
///
/// The transaction begins with E or F and the object's number.
///
/// Inputs must have the flag `latestValue`. Objects are registers, and can be read in InitDevice only.
class ACC_DEV_MODBUS : public ACC_DEV {
 public:
  explicit ACC_DEV_MODBUS(int unit);

  bool TransmitPDOs() override;
  /// Sends the outputs that are due, whatever is under way: the PLC would obey the former ones for some
  /// seconds more.
  bool Shutdown() override;
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override;
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;
  bool RequestPDO(int /*number*/) override { return connected && TransmitPDOs(); }
  [[nodiscard]] bool HasCobIds() const override { return false; }

  // For the bus, which disconnects the device before it lets go of it.
  /// Connects the PLC, initialises the driver and sends the first outputs.
  [[nodiscard]] bool Connect();
  /// From now on the PLC's answers are taken, and their absence counts as its loss.
  void Listen();
  /// Closes the connection once the PLC has answered its last outputs, or a second after Shutdown.
  void Disconnect();

 private:
  /// The two entries of an object's mapping.
  using Header = std::array<plat::Shared<std::uint32_t>, 2>;
  struct Object {
    Header header;
    MODBUS_EXCHANGE exchange;
    /// Something was set in the output, or the input has answered. The PLC may lack the modules of all other
    /// objects, and refuse them for good.
    plat::Shared<bool> isUsed = false;
    // In a row. Receive thread.
    int refusals = 0, losses = 0;
  };
  struct Input : Object {
    plat::Shared<std::uint32_t> periodMs = 100;
  };
  struct Trouble {
    std::int32_t code = 0, detail = 0;
  };
  /// What the cycle keeps of one connection.
  struct Turns {
    std::array<IntervalTimer, maxPdos> pollTimers;
    IntervalTimer forceTimer;
    bool isForced = false;  ///< the first output is due, changed or not
    int outputsInARow = 1;  ///< since the polls had their turn
    int nextOutput = 0, nextInput = 0;
    const Object* lastAsked = nullptr;
    MODBUS_EXCHANGE::Number requests = 0;
    // What has been told, and is not told again while it lasts.
    bool toldClosed = false, toldFull = false, toldSendError = false;
  };
  enum class Sent { whole, later, failed };

  /// Null when the driver is gone.
  [[nodiscard]] MODBUS_LINK* Link() const;
  void SetReceiveTimeout();
  void ForEachObject(auto&& visit);

  // Cycle thread.
  // `later` when no input or output is due.
  [[nodiscard]] Sent PollNextInput();
  [[nodiscard]] Sent WriteNextOutput();
  [[nodiscard]] Sent Ask(Object& object, std::span<const std::uint8_t> frame);
  [[nodiscard]] Sent Send(std::span<const std::uint8_t> frame);
  void ReportClosed();

  /// For the thread that disconnects the buses.
  [[nodiscard]] bool IsToldItsOutputs();

  // Receive thread.
  void ReceiveThread();
  [[nodiscard]] bool HasWaitedInVain();
  /// False for an answer that makes no sense.
  [[nodiscard]] bool TakeAnswer(const MODBUS_ANSWER& answer);
  /// Counts the requests that were made before the answered one, and are lost.
  void CountLosses(MODBUS_EXCHANGE::Number answered);
  [[nodiscard]] bool TakeRegisters(const MODBUS_ANSWER& answer);
  void TakeRefusal(const MODBUS_ANSWER& answer, int* inARow);

  /// Either thread.
  void Report(Trouble trouble);

  std::array<Input, maxPdos> inputs_;
  std::array<Object, maxPdos> outputs_;

  /// Null until the first connect, and always the same socket from then on.
  std::shared_ptr<TWFsocket> socket_;
  plat::Shared<int> socketChannel_ = 0;
  Turns turns_;
  plat::Shared<std::int64_t> answerLimitMs_ = 0;  ///< how long a request may stay unanswered
  plat::Shared<std::int64_t> lastExchange_ = 0;   ///< in ticks: a request or an answer
  std::int64_t shutdownAt_ = 0;                   ///< in ticks

  enum class Stage : std::uint8_t { apart, initializing, exchanging, lost, leaving };
  std::atomic<Stage> stage_ = Stage::apart;
  plat::Shared<Trouble> unreported_;  ///< waits until no other error is pending
  int refusedReads_ = 0;              ///< in a row, of all inputs that are not used. Receive thread.
  plat::Thread thread_;
};
