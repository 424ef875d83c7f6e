#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/gateway/gateway_firmware.h"
#include "frameworklib/automation/gateway/gateway_wire.h"
#include "platform/network/socket.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

class IOB_FB;

/// How a gateway was lost: the second sub-code of accGatewayLost.
enum IOB_LOSS : int {
  iobLostByException = 91,
  iobLostLine = 94,
  iobLostOurHeartbeat = 95,
  iobLostWriting = 101,
  iobLostReading = 102,
};

enum class IOB_STEP { read, write };

/// The link to one IOB204 gateway, which carries two CAN lines over Ethernet and runs function blocks. One
/// connection takes commands, each with its reply; the other carries process data both ways.
///
/// The gateway is brought up, and taken down, by the thread that starts and stops the automation. In between
/// two threads of its own live: one receives process data, the other sends heartbeats. Objects and mappings
/// may be asked for by any thread. The process data to the gateway belong to the automation cycle.
class IOB204_GATEWAY {
 public:
  IOB204_GATEWAY(int number, std::string name);
  ~IOB204_GATEWAY();
  IOB204_GATEWAY(const IOB204_GATEWAY&) = delete;
  IOB204_GATEWAY& operator=(const IOB204_GATEWAY&) = delete;

  // While the machine is built.
  void UseLine(int line) { lineMask_ |= 1u << line; }
  /// Returns the block's number, from 1.
  int AddBlock(std::shared_ptr<IOB_FB> block);

  // Start and end.
  enum Result { restart = 4, ready = 5, unreachable = 6, failed = 7 };
  /// Brings the gateway from a closed connection to configured nodes, ready drivers and running function
  /// blocks. Updates its firmware where a package differs.
  [[nodiscard]] Result Initialize();
  /// False when the connection is gone already.
  [[nodiscard]] bool StartThreads();
  void SetOperational();
  /// Ends the heartbeats; done for all gateways before the first is disconnected. What breaks from now on is
  /// no error.
  void StopHeartbeat();
  /// Whether the gateway is told to stop first.
  enum class Parting { withStop, withoutStop };
  void Disconnect(Parting parting);
  /// Sets the board's mode with the time-out of the parameter "TWF.IOB204.PowerDownTimeout".
  bool SetBoardModeTimeout();

  // Objects and mappings. Each waits for the gateway.
  /// The number of bytes read, 0 when that failed. What the object does not fill is 0.
  int ReadSdo(int line, int node, int index, int subIndex, std::span<std::uint8_t> buffer);
  bool WriteSdo(int line, int node, int index, int subIndex, std::span<const std::uint8_t> data);
  enum InputKind : std::uint8_t { objectsOrInputs = 0, blockResults = 1 };
  struct Reports {
    bool enabled = true;
    int interval = 0;  ///< ms between two reports at least
  };
  static constexpr int allPdos = 15;
  /// Has the gateway report a process-data object of a node, a word of a function block, or `allPdos`.
  /// Returns the input's index, 0 when it failed.
  int MapIn(int line, int node, InputKind kind, int pdo, Reports reports);
  /// Changes the PDO number and the reports of an input.
  bool UpdateMapIn(int index, int pdo, Reports reports);
  /// Copies a function block's result into process data of a node.
  bool MapPdoToPdo(std::uint32_t source, std::uint32_t destination);
  /// Returns the new function block's number on the gateway, 0 when it failed.
  int CreateBlock(int type);

  // Process data to the gateway.
  /// `number`: of the object or the block's word, from 1.
  void AddPdo(int line, int node, int number, std::uint64_t value);
  void FlushPdos();
  /// Once per cycle: sends what the function blocks need, and all that was added.
  void TransmitPdos();

  // Firmware.
  enum class Target : std::uint32_t { cpu = 14, can = 42, node = 48 };
  /// Restarts the gateway, whose bootloader then waits for an update.
  bool PrepareFirmwareUpdate();
  /// Sends firmware to the bootloader; `label` names what is updated. The bootloader may refuse before any of
  /// it is sent.
  ACC_DEV::Update UpdateFirmware(std::string_view label, const IOB204_FIRMWARE& firmware, Target target,
                                 int line = 0, int node = 0);

  /// For the monitors, in their order.
  enum Statistic {
    temperature,
    loopTime,     ///< µs
    maxLoopTime,  ///< µs
    maxPdosSent,  ///< in one cycle
    maxPdosReceived,
    can0Rate,
    can0CounterHigh,
    can0MaxRate,
    can0MaxInstantRate,
    can1Rate,
    can1CounterHigh,
    can1MaxRate,
    can1MaxInstantRate,
    statisticCount
  };
  std::array<plat::Shared<std::int32_t>, statisticCount> statistics{};

  [[nodiscard]] int Number() const { return number_; }
  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] int LogChannel() const { return logChannel_; }
  /// Any thread, also while the machine is built.
  [[nodiscard]] std::vector<std::shared_ptr<IOB_FB>> Blocks() const;

  plat::Shared<int> logLevel = 2;  ///< above 2 each command is logged

 private:
  using Connection = std::unique_ptr<plat::TcpSocket>;

  void RegisterErrorTexts() const;

  // Connections.
  enum class Answering { nothing, application, bootloader };
  [[nodiscard]] Answering Connect();
  bool Command(const IOB_BLOCK& block, IOB_REPLY& reply);
  bool Command(const IOB_BLOCK& block);
  struct Failure {
    IOB_STEP step = IOB_STEP::write;
    plat::TransferResult result;
  };
  [[nodiscard]] std::optional<Failure> Exchange(const IOB_BLOCK& block, IOB_REPLY& reply);
  /// To be called under commandMutex_.
  [[nodiscard]] plat::TransferResult SendBlock(const IOB_BLOCK& block);
  /// After a refused command: asks what is wrong and reports it.
  void CheckError();
  /// The name of the device at that line and node, as errors add it to their text.
  [[nodiscard]] std::string NodeText(int line, int node) const;

  struct MappedInput {
    std::uint8_t line = 0, node = 0;
    InputKind kind = objectsOrInputs;
    std::uint8_t pdo = 0;

    friend bool operator==(const MappedInput&, const MappedInput&) = default;
  };
  [[nodiscard]] bool ConfigureInput(int index, const MappedInput& input, Reports reports);

  // Start-up.
  /// Notes that something failed, unless a better reason is known, and returns the result.
  Result Fail(Result result) const;
  /// Connects, and updates the gateway's own firmware until nothing is left to update.
  [[nodiscard]] Result ReachApplication();
  struct Update {
    const char* part = "";
    Target target = Target::cpu;
    std::string path;
    IOB204_FIRMWARE firmware;
  };
  /// The newest package, when it differs from the `version` that the gateway has, and was not refused. No
  /// `version`: the gateway has nothing that works.
  [[nodiscard]] std::optional<Update> FindUpdate(const char* part, Target target,
                                                 std::optional<int> version) const;
  [[nodiscard]] bool ConfigureLines();
  /// False when a silent node was given new firmware: the buses have to connect again.
  [[nodiscard]] bool ScanNetwork();
  [[nodiscard]] bool ScanLine(int line);
  [[nodiscard]] bool Recover(ACC_DEV& device);
  [[nodiscard]] bool ConfigureNodes();
  [[nodiscard]] bool ConfigureNode(const ACC_DEV& device);
  [[nodiscard]] bool WaitForNodes();
  [[nodiscard]] Result InitDevice(ACC_DEV& device);
  void NoteNodeNames();
  /// The gateway's devices on lines 0 and 1 that are online and have a driver.
  [[nodiscard]] std::vector<ACC_DEVptr> Devices() const;

  enum class Transfer { done, refused, failed, again };
  [[nodiscard]] Transfer SendFirmware(plat::TcpSocket& socket, std::string_view label,
                                      const IOB204_FIRMWARE& firmware, Target target, int line, int node);

  // Threads.
  void HeartbeatThread();
  void CallbackThread();
  enum class PacketPart { length, body };
  [[nodiscard]] bool ReceiveAll(std::span<std::uint8_t> data, PacketPart part);
  /// False when the packet broke off before any known message, and so made no sense.
  bool HandlePacket(std::span<const std::uint8_t> packet);
  void LogUnknown(std::span<const std::uint8_t> message) const;
  /// False when the message is too short for its code.
  [[nodiscard]] bool HandleMessage(std::span<const std::uint8_t> message, bool log);
  [[nodiscard]] bool OnHeartbeat(std::span<const std::uint8_t> message, bool log);
  [[nodiscard]] bool OnLineState(std::span<const std::uint8_t> message);
  void OnLineFailure(int line, const IOB_ERROR_DETAILS& details);
  [[nodiscard]] bool OnBridgeState(std::span<const std::uint8_t> message);
  [[nodiscard]] bool OnEmergency(std::span<const std::uint8_t> message, bool log);
  [[nodiscard]] bool OnPdo(std::span<const std::uint8_t> message, bool log);
  [[nodiscard]] bool OnBlockWords(const IOB_PDO& pdo, std::span<const std::uint8_t> message);
  void CheckJitter(std::uint32_t timestamp, const ACC_DEV& device, int pdo);

  void SetError(int code, int sub2 = 0, int sub3 = 0, std::string_view text = {}) const;

  const int number_;
  const std::string name_;
  const int logChannel_;
  unsigned lineMask_ = 0;  ///< bit i: there are devices on CAN line i
  /// Grows only while no thread of the buses runs, so that these read it without the lock.
  std::vector<std::shared_ptr<IOB_FB>> blocks_;
  mutable plat::Mutex blocksMutex_;

  /// One command and its reply at a time.
  plat::Mutex commandMutex_;
  Connection commands_;        ///< under commandMutex_
  std::size_t owedBytes_ = 0;  ///< of replies that came too late; under commandMutex_
  bool isStarting_ = false;    ///< no threads watch the gateway yet; under commandMutex_

  /// The devices' names by line and node, for the texts of errors. Any thread may have a command refused,
  /// even while the bus drops its devices.
  plat::Guarded<std::map<std::pair<int, int>, std::string>> nodeNames_;

  int connectError_ = 0;  ///< of the last attempt

  Connection processData_;  ///< stays the same while threads run
  std::vector<IOB_WR_PDO> pdosOut_;

  /// Inputs that the gateway reports; the first has index 1. They keep their places for the next connect.
  plat::Mutex inputsMutex_;
  std::vector<MappedInput> inputs_;

  std::atomic<bool> ending_ = false;
  plat::Event stopHeartbeat_{plat::Event::Reset::manual};
  plat::Thread heartbeatThread_;
  plat::Thread callbackThread_;

  // Callback thread only.
  bool toldResetCounter_ = false;
  /// How far the gateway's timestamps drift from the time of their arrival.
  struct Jitter {
    std::int64_t firstArrival = 0;  ///< ms, on plat::ticks_ms(); 0: none yet
    std::uint32_t firstTimestamp = 0;
    std::int64_t average = 0;
    int samples = 0;
  };
  Jitter jitter_;
};

/// Where a gateway's port is to be found.
[[nodiscard]] std::optional<plat::Endpoint> IOB_Endpoint(int gateway, int port);
/// Logs why a step ended early.
void IOB_LogTransfer(int channel, IOB_STEP step, const plat::TransferResult& result);
