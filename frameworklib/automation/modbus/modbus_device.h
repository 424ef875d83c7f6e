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

/// A PLC that is reached over Modbus/TCP and takes part in the automation cycle like a CANopen node. Each of
/// its process-data objects is a block of four registers in the PLC. The cycle writes the outputs and polls
/// the inputs, without waiting for the PLC. A thread of the device takes the answers. The driver of such a
/// device has to be a MODBUS_LINK, which owns the connection.
///
/// One request is under way at a time. A PLC can take most of a second for each request, so an output that
/// stood in line behind others at the PLC would come seconds late. Outputs and polls take turns. A request
/// that stays unanswered holds the next one back for a second.
///
/// An output that the PLC refuses is sent again. When the PLC refuses the same object six times in a row,
/// that is an error. Outputs in which nothing was ever set and inputs that have never answered are
/// exceptions, because the PLC may lack the I/O modules to which they belong. But when no input answers at
/// all, six refused polls in a row are an error too.
///
/// A request that gets no answer is repeated once the PLC has answered a later request for another object.
/// The PLC counts as lost when the connection ends, when its answers make no sense, or when it stops
/// answering, altogether or for one object. A lost PLC may still obey, so it goes on getting its outputs,
/// once a second, as long as the connection is open.
///
/// The driver describes the requests through ConfigurePDOs. The event time of an input is its poll period in
/// ms. The mapping of each object has two entries, as in this example:
///
///     0xE100'FF03   transaction (0xE100), unit (0xFF), function (3)
///     0x0000'0004   first register (0), number of registers (4)
///
/// The first digit of the transaction is E or F, and the second digit is the object's number. The PLC repeats
/// the transaction in its answer, and so tells which object the answer belongs to.
///
/// Every input must have the flag `latestValue`, otherwise its values are dropped. ReadSDO reads registers of
/// the PLC, from the register `index` on. It can do so only while the driver initialises the device.
class ACC_DEV_MODBUS : public ACC_DEV {
 public:
  /// `plcNumber` is the last number of the PLC's IP address.
  explicit ACC_DEV_MODBUS(int plcNumber);

  /// Sends one request that is due, an output or a poll. Sends nothing while the last request waits for its
  /// answer, but that wait ends after a second. Returns false when the connection is closed or has failed.
  bool TransmitPDOs() override;
  /// Sends the outputs that are due, even while another request is unanswered, and even if the PLC has just
  /// refused them. Called before the connection is closed, because without these outputs the PLC would obey
  /// its former outputs for some seconds more. The result is not used.
  bool Shutdown() override;
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override;
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;
  /// Sends the next request that is due, whichever object it is for. So `number` does not matter.
  bool RequestPDO(int /*number*/) override { return connected && TransmitPDOs(); }
  [[nodiscard]] bool HasCobIds() const override { return false; }

  // These functions are for the bus (MODBUS_BUS), which calls Disconnect before it gives the device up.
  /// Connects to the PLC, has the driver initialise the device, and sends the first output. Returns false
  /// when the connection or the initialisation has failed.
  [[nodiscard]] bool Connect();
  /// Starts the thread that takes the PLC's answers. From now on a PLC that does not answer can count as
  /// lost.
  void Listen();
  /// Closes the connection once the PLC has answered its last outputs, but at the latest a second after
  /// Shutdown.
  void Disconnect();

 private:
  /// The two entries of an object's mapping, from which each request for the object is made. They hold the
  /// transaction, the unit and the function, and the object's registers in the PLC.
  using Header = std::array<plat::Shared<std::uint32_t>, 2>;
  /// A process-data object, as this device exchanges it with the PLC.
  struct Object {
    Header header;
    MODBUS_EXCHANGE exchange;
    /// True once something was set in the output, or the input has answered. Only then are the PLC's refusals
    /// counted in `refusals`. The PLC may lack the I/O modules of all other objects, and so refuse these
    /// objects for good.
    plat::Shared<bool> isUsed = false;
    /// How many requests in a row the PLC has refused, and how many it has left unanswered. Receive thread.
    int refusals = 0, losses = 0;
  };
  struct Input : Object {
    plat::Shared<std::uint32_t> periodMs = 100;  ///< between two polls
  };
  /// An error of this PLC. The PLC's number becomes the error's first sub-code, and `detail` the second.
  struct Trouble {
    std::int32_t code = 0, detail = 0;
  };
  /// What the sender of the requests remembers. Each connection begins with a new object.
  struct Sending {
    std::array<IntervalTimer, maxPdos> pollTimers;
    /// Measures the time since the first output was last sent. The PLC must get this output every second,
    /// because it tells the PLC that the program lives.
    IntervalTimer aliveTimer;
    /// True when a second has passed since the first output was last sent. This output is then sent even if
    /// it has not changed.
    bool isFirstOutputDue = false;
    /// How many outputs were sent since the last turn of the polls. The next turn of the polls comes after
    /// one or two outputs, or when no output is due. With the 1 at the beginning the polls have the first
    /// turn, in which their timers start.
    int outputsInARow = 1;
    /// The objects at which the search for the next due output and the next due poll begins.
    int nextOutput = 0, nextInput = 0;
    const Object* lastAsked = nullptr;     ///< the object of the last request; null before the first
    MODBUS_EXCHANGE::Number requests = 0;  ///< the number of the last request
    // Each of these is true once a trouble has been reported or logged, so that it is not told again while it
    // lasts. The troubles are: the connection is closed, it takes no data just now, or sending has failed.
    bool toldClosed = false, toldFull = false, toldSendError = false;
  };
  /// What has become of a request: it was sent, nothing was sent, or the connection has failed. `nothing`
  /// means that nothing was due, or that the connection takes no data just now.
  enum class Sent { whole, nothing, failed };

  /// Returns the driver as the owner of the connection; null when the driver is gone or is no MODBUS_LINK.
  [[nodiscard]] MODBUS_LINK* Link() const;
  /// Makes the socket's receive time-out, and with it `answerLimitMs_`, fit the longest poll period.
  void SetReceiveTimeout();
  /// Calls `visit` for each input and then for each output, whether the driver uses them or not.
  void ForEachObject(auto&& visit);

  // The next functions run on the cycle thread, or on another thread while no cycle runs.
  /// Asks the PLC for the next input whose poll is due. Sends nothing when no poll is due.
  [[nodiscard]] Sent PollNextInput();
  /// Sends the PLC the next output that is due. An output is due when it has changed, or when its last
  /// request has failed. The first output is also due every second. Sends nothing when no output is due.
  [[nodiscard]] Sent WriteNextOutput();
  /// Sends a request for this object, and notes that it is under way.
  [[nodiscard]] Sent SendRequest(Object& object, std::span<const std::uint8_t> frame);
  /// Sends the frame of a request without waiting. Closes the connection when only a part of the frame was
  /// sent.
  [[nodiscard]] Sent SendFrame(std::span<const std::uint8_t> frame);
  /// Reports, once for each connection, that the connection is closed.
  void ReportClosed();

  /// Returns true when the PLC has answered all outputs, or when their answers can't arrive any more. For the
  /// thread that disconnects the buses.
  [[nodiscard]] bool HasAnsweredOutputs();

  // The next functions run on the receive thread.
  /// Takes the PLC's answers until the connection ends or the PLC counts as lost.
  void ReceiveThread();
  /// Returns true when a request has waited too long for its answer, or when too many requests for one object
  /// were lost. The PLC then counts as lost.
  [[nodiscard]] bool HasStoppedAnswering();
  /// Deals with an answer: takes the values of an input, or counts a refusal. Returns false for an answer
  /// that makes no sense.
  [[nodiscard]] bool TakeAnswer(const MODBUS_ANSWER& answer);
  /// Marks the requests as lost that were sent before the request `answered` and are still unanswered. The
  /// PLC answers one request after the other, so their answers will not come any more.
  void CountLosses(MODBUS_EXCHANGE::Number answered);
  /// Takes the registers that a PLC has sent for an input. Returns false when the answer fits no input.
  [[nodiscard]] bool TakeRegisters(const MODBUS_ANSWER& answer);
  /// Logs a refusal, and reports an error when the PLC goes on refusing. `inARow` is the counter of refusals
  /// to which this one belongs; null when it does not count.
  void TakeRefusal(const MODBUS_ANSWER& answer, int* inARow);

  /// Makes the trouble the pending bus error, or keeps it in `unreported_` while another error is pending.
  /// Called by the cycle thread and by the receive thread.
  void Report(Trouble trouble);

  std::array<Input, maxPdos> inputs_;
  std::array<Object, maxPdos> outputs_;

  /// The connection, which belongs to the driver. Null until the first connect, and the same socket from then
  /// on.
  std::shared_ptr<TWFsocket> socket_;
  plat::Shared<int> socketChannel_ = 0;  ///< the log channel of the connection
  Sending sending_;
  plat::Shared<std::int64_t> answerLimitMs_ = 0;  ///< how long a request may stay unanswered
  /// When the last request was sent or the last answer came, on plat::ticks().
  plat::Shared<std::int64_t> lastExchangeAt_ = 0;
  std::int64_t shutdownAt_ = 0;  ///< when Shutdown began, on plat::ticks()

  enum class Stage : std::uint8_t {
    disconnected,
    initializing,  ///< the driver initialises the device, and can read registers
    exchanging,
    lost,    ///< the thread that takes the answers has given up
    leaving  ///< Shutdown sends the last outputs, or has sent them
  };
  std::atomic<Stage> stage_ = Stage::disconnected;
  /// A trouble that could not be reported, because another error was pending. The cycle reports it later. A
  /// code of 0 means none.
  plat::Shared<Trouble> unreported_;
  /// How many polls the PLC has refused in a row, counted together for all inputs that have never answered.
  /// Six are an error, because then it seems that no input answers at all. When any input answers, this
  /// begins at 0 again. Receive thread.
  int refusedReads_ = 0;
  plat::Thread thread_;
};
