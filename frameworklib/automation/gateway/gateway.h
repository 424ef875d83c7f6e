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

/// How a gateway was lost. This is the second sub-code of the error accGatewayLost.
enum IOB_LOSS : int {
  iobLostByException = 91,   ///< The gateway has reported a failure of its own program.
  iobLostLine = 94,          ///< A CAN line has failed.
  iobLostOurHeartbeat = 95,  ///< The gateway misses the heartbeat of this program.
  iobLostWriting = 101,      ///< The heartbeat of this program could not be sent.
  iobLostReading = 102,      ///< The process-data connection has failed or fallen silent.
};

/// What the program was doing on a connection when a transfer failed.
enum class IOB_STEP { read, write };

/// The link to one IOB204 gateway, a board that connects two CAN lines to the Ethernet and runs function
/// blocks. The link has two connections: one carries commands and their replies, the other carries process
/// data both ways.
///
/// The thread that starts and stops the automation brings the gateway up and takes it down. In between the
/// link has two threads of its own: one receives process data, the other sends heartbeats. Any thread may
/// call the functions for objects and mappings. While the automation cycle runs, only the cycle sends process
/// data.
class IOB204_GATEWAY {
 public:
  IOB204_GATEWAY(int number, std::string name);
  ~IOB204_GATEWAY();
  IOB204_GATEWAY(const IOB204_GATEWAY&) = delete;
  IOB204_GATEWAY& operator=(const IOB204_GATEWAY&) = delete;

  // UseLine and AddBlock are called while the machine is built.
  /// Notes that CAN line `line` has a device.
  void UseLine(int line) { lineMask_ |= 1u << line; }
  /// Adds a function block, which each Initialize creates on the gateway. Returns the block's number, from 1.
  int AddBlock(std::shared_ptr<IOB_FB> block);

  // Start and end.
  /// How an Initialize has ended. `restart`: a node was given new firmware or settings, so the buses have to
  /// connect again. `ready`: all steps have succeeded. `unreachable`: the gateway's application could not be
  /// reached. `failed`: a later step has failed. The program uses only the names, not the numbers.
  enum Result { restart = 4, ready = 5, unreachable = 6, failed = 7 };
  /// Connects to the gateway, configures its lines and nodes, initialises their drivers, and creates the
  /// function blocks. Before that, it updates the gateway's firmware when there is a package of another
  /// version.
  [[nodiscard]] Result Initialize();
  /// Starts the threads that receive process data and send heartbeats. Returns false when the connection is
  /// gone already.
  [[nodiscard]] bool StartThreads();
  /// Tells the gateway to start the exchange of process data with its nodes.
  void SetOperational();
  /// Ends the heartbeats, and waits for their thread. From now on a broken connection is no error. The bus
  /// calls this for all gateways before it disconnects the first of them, because a connection may break
  /// while another gateway is being disconnected.
  void StopHeartbeat();
  /// How to disconnect: `withStop` first tells the gateway that the program is about to disconnect,
  /// `withoutStop` does not.
  enum class Parting { withStop, withoutStop };
  /// Calls StopHeartbeat. Then closes both connections, if they are open, and ends the thread that receives
  /// process data.
  void Disconnect(Parting parting);
  /// Sends the gateway its mode for powering down, with the parameter "TWF.IOB204.PowerDownTimeout" as the
  /// time-out. Only the gateway's firmware knows what this mode does, and the unit of the time-out. Only
  /// tests call this function.
  bool SetBoardModeTimeout();

  // Objects and mappings. An object is a setting or value of a node or function block, with an index and a
  // sub-index. A mapping tells the gateway which process data to report or to copy. Each of these calls waits
  // for the gateway's reply.
  /// Reads an object of a node or function block. Returns the number of bytes read, and fills the rest of the
  /// buffer with 0. Returns 0 after a failure.
  int ReadSdo(int line, int node, int index, int subIndex, std::span<std::uint8_t> buffer);
  /// Writes an object of a node or function block, of 52 bytes at most.
  bool WriteSdo(int line, int node, int index, int subIndex, std::span<const std::uint8_t> data);
  /// What the gateway is to report. `objectsOrInputs`: process-data objects of a node, or the input words of
  /// a function block. `blockResults`: the result words of a function block.
  enum InputKind : std::uint8_t { objectsOrInputs = 0, blockResults = 1 };
  /// The way in which the gateway reports an input.
  struct Reports {
    bool enabled = true;
    int interval = 0;  ///< the shortest time between two reports, in ms
  };
  /// Given as `pdo`, this number stands for all process-data objects of a node, or all words of a function
  /// block. The gateway's own number for them is iobAllPdos, which is sent in its place.
  static constexpr int allPdos = 15;
  /// Tells the gateway how to report a process-data object of a node, or a word of a function block. `pdo` is
  /// the number of this object or word, from 1, or `allPdos`. Returns the index under which the gateway keeps
  /// this input, or 0 after a failure.
  int MapIn(int line, int node, InputKind kind, int pdo, Reports reports);
  /// Changes which object or word an input reports, and how often. `index` is what MapIn has returned.
  bool UpdateMapIn(int index, int pdo, Reports reports);
  /// Makes the gateway copy a function block's result into process data of a node from now on. Both places
  /// are given as the mapping words of function_block.cpp.
  bool MapPdoToPdo(std::uint32_t source, std::uint32_t destination);
  /// Creates a function block of kind IOB_FB_KIND::type on the gateway. Returns the block's number there, or
  /// 0 after a failure.
  int CreateBlock(int type);

  // Process data to the gateway.
  /// Adds a value to those that the next FlushPdos sends. `number` is that of the node's process-data object
  /// or of the function block's input word, from 1.
  void AddPdo(int line, int node, int number, std::uint64_t value);
  /// Sends all values that were added.
  void FlushPdos();
  /// Adds the changed inputs of the function blocks, and sends all values that were added. Called once per
  /// automation cycle.
  void TransmitPdos();

  // Firmware.
  /// The part whose firmware is updated: the gateway's processor, its CAN controller, or a node. Each number
  /// is the code that opens the transfer of such a firmware.
  enum class Target : std::uint32_t { cpu = 14, can = 42, node = 48 };
  /// Restarts the gateway into its bootloader, which then waits for an update. Disconnects, and returns after
  /// 15 s. Returns false when the gateway has refused or the program ends.
  bool PrepareFirmwareUpdate();
  /// Sends firmware to the gateway's bootloader. `label` is the name of the updated part in the progress
  /// text. `line` and `node` say which node gets the firmware, and are needed for Target::node only. The
  /// result is `refused` when the bootloader has refused before any firmware was sent.
  ACC_DEV::Update UpdateFirmware(std::string_view label, const IOB204_FIRMWARE& firmware, Target target,
                                 int line = 0, int node = 0);

  /// The figures that the gateway monitor shows, in its order. The figures of the two CAN lines tell their
  /// load. Only the gateway's firmware knows their units, and what "CounterHigh" counts.
  enum Statistic {
    temperature,      ///< degrees
    loopTime,         ///< µs that the gateway's own cycle takes
    maxLoopTime,      ///< the longest such time, in µs
    maxPdosSent,      ///< the most values in one transmission to the gateway
    maxPdosReceived,  ///< the most values in one packet from the gateway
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
  /// Returns all function blocks of this gateway. Any thread may ask, also while the machine is built.
  [[nodiscard]] std::vector<std::shared_ptr<IOB_FB>> Blocks() const;

  /// When this level is above 2, each command is logged as it is sent, except those whose name in
  /// iobCommandNames has a '#'. No code raises this level, so that takes a debugger.
  plat::Shared<int> logLevel = 2;

 private:
  using Connection = std::unique_ptr<plat::TcpSocket>;

  /// Registers the texts of this gateway's errors, which contain its name.
  void RegisterErrorTexts() const;

  // Connections.
  /// Which program of the gateway has answered.
  enum class Answering { nothing, application, bootloader };
  /// Connects to the gateway's application, for which it waits up to 40 s. When only the bootloader answers,
  /// no connection stays open, because UpdateFirmware makes its own.
  [[nodiscard]] Answering Connect();
  /// Sends a command and waits for the reply. Returns true when the gateway has carried the command out. Logs
  /// a failure. When the gateway has refused the command, CheckError looks for the reason, unless the command
  /// was one of CheckError's own questions or has announced the end of the connection. The second form is for
  /// callers that do not need the reply.
  bool Command(const IOB_BLOCK& block, IOB_REPLY& reply);
  bool Command(const IOB_BLOCK& block);
  /// Says at which step a command has failed, and how that transfer has ended.
  struct Failure {
    IOB_STEP step = IOB_STEP::write;
    plat::TransferResult result;
  };
  /// Sends a command and receives the reply. Returns nothing when both have worked, also when the reply is a
  /// refusal.
  [[nodiscard]] std::optional<Failure> Exchange(const IOB_BLOCK& block, IOB_REPLY& reply);
  /// Sends a command without waiting for a reply. To be called under commandMutex_.
  [[nodiscard]] plat::TransferResult SendBlock(const IOB_BLOCK& block);
  /// Called when the gateway has refused a command. Asks the gateway what is wrong on its CAN lines, and
  /// reports a failure there as a bus error.
  void CheckError();
  /// Returns the name of the device at that line and node, in brackets, as errors add it to their text.
  [[nodiscard]] std::string NodeText(int line, int node) const;

  /// An input that the gateway reports, with the arguments of MapIn.
  struct MappedInput {
    std::uint8_t line = 0, node = 0;
    InputKind kind = objectsOrInputs;
    std::uint8_t pdo = 0;

    friend bool operator==(const MappedInput&, const MappedInput&) = default;
  };
  /// Tells the gateway what the input of that index is and how to report it.
  [[nodiscard]] bool ConfigureInput(int index, const MappedInput& input, Reports reports);

  // Start-up.
  /// Reports that the gateway's start has failed, unless another error already tells why or the program ends.
  /// Returns `result`.
  Result Fail(Result result) const;
  /// Connects to the gateway's application. Before that, updates the gateway's firmware until there is
  /// nothing left to update. Fails when three updates were not enough.
  [[nodiscard]] Result ReachApplication();
  /// A firmware package for a part of the gateway.
  struct Update {
    const char* part = "";  ///< the part's name in the log and the progress text
    Target target = Target::cpu;
    std::string path;
    IOB204_FIRMWARE firmware;
  };
  /// Returns the newest package for a part of the gateway, or nothing when there is no sound package or the
  /// part needs none. A part needs none when its firmware has the package's version or is under development,
  /// or when the gateway has refused the package before. `version` is what the part's firmware reports. It is
  /// missing when only the bootloader works, and then any package will do.
  [[nodiscard]] std::optional<Update> FindUpdate(const char* part, Target target,
                                                 std::optional<int> version) const;
  /// Makes the gateway initialise its CAN lines anew, and tells it which lines are used, and their bit rate.
  [[nodiscard]] bool ConfigureLines();
  /// Gives the expected nodes time to boot, and then looks for them on one CAN line after the other. Returns
  /// false as soon as ScanLine has tried to give a silent node new firmware, because the buses then have to
  /// connect again.
  [[nodiscard]] bool ScanNetwork();
  /// Asks each node that is expected on this line, and logs which of them answer. Returns false after an
  /// attempt to give a silent node new firmware, because the buses then have to connect again.
  [[nodiscard]] bool ScanLine(int line);
  /// Tries to bring a silent node back by new firmware. Returns false when there is no package for the node,
  /// or when the update could not begin. Otherwise the buses are disconnected now, and have to connect again.
  [[nodiscard]] bool Recover(ACC_DEV& device);
  /// Tells the gateway of all nodes, and waits until it is ready to work with them.
  [[nodiscard]] bool ConfigureNodes();
  /// Tells the gateway which type of board one node is, and how to watch over this node.
  [[nodiscard]] bool ConfigureNode(const ACC_DEV& device);
  /// Waits until the gateway has initialised the nodes. Returns false when the gateway reports a failure, or
  /// after a minute.
  [[nodiscard]] bool WaitForNodes();
  /// Initialises a device's driver, and makes the gateway report the device's inputs. Then adds the device's
  /// first outputs to the values that the next FlushPdos sends.
  [[nodiscard]] Result InitDevice(ACC_DEV& device);
  /// Notes the names of the devices behind this gateway, which errors show in their texts.
  void NoteNodeNames();
  /// Returns the gateway's devices on CAN lines 0 and 1 that are online and have a driver.
  [[nodiscard]] std::vector<ACC_DEVptr> Devices() const;

  /// How one attempt to send firmware has ended. `refused`: the bootloader has refused before any firmware
  /// was sent. `failed`: the transfer broke off. `again`: another attempt may help.
  enum class Transfer { done, refused, failed, again };
  /// Makes one attempt to send firmware over a new connection to the bootloader.
  [[nodiscard]] Transfer SendFirmware(plat::TcpSocket& socket, std::string_view label,
                                      const IOB204_FIRMWARE& firmware, Target target, int line, int node);

  // Threads.
  /// Tells the gateway every 250 ms that the program lives, until StopHeartbeat is called or sending fails.
  void HeartbeatThread();
  /// Receives packets and handles their messages until the connection fails or what arrives makes no sense
  /// any more. Reports this as a bus error, unless the program is disconnecting.
  void CallbackThread();
  /// The two parts of a packet, which the callback thread receives one after the other.
  enum class PacketPart { length, body };
  /// Fills `data` with the given part of a packet. Returns false when the connection fails or stays silent.
  [[nodiscard]] bool ReceiveAll(std::span<std::uint8_t> data, PacketPart part);
  /// Handles all messages of a packet. Returns false when the packet made no sense, which means that it had a
  /// message of an impossible size and no message of a known code before that.
  bool HandlePacket(std::span<const std::uint8_t> packet);
  /// Logs a message whose code is not in IOB_MESSAGE. The program ignores such a message.
  void LogUnknown(std::span<const std::uint8_t> message) const;
  /// Handles one message of a known code. Returns false when the message is too short for its code. With
  /// `log` also the frequent messages are logged. For each code there is one of the functions `On...` below,
  /// whose result is returned.
  [[nodiscard]] bool HandleMessage(std::span<const std::uint8_t> message, bool log);
  /// Stores the figures of the gateway's heartbeat for the monitors. When the gateway's own program has
  /// failed, the message tells this instead, and becomes a bus error.
  [[nodiscard]] bool OnHeartbeat(std::span<const std::uint8_t> message, bool log);
  /// Logs that the state of a CAN line has changed. When a line has failed, asks the gateway what is wrong
  /// there, and passes the answer to OnLineFailure. A missing answer is reported as a bus error too.
  [[nodiscard]] bool OnLineState(std::span<const std::uint8_t> message);
  /// Logs what has failed on a CAN line. Reports a bus error when the whole line has failed or one of its
  /// nodes.
  void OnLineFailure(int line, const IOB_ERROR_DETAILS& details);
  /// Logs that the state of the gateway itself has changed, and reports a failure as a bus error.
  [[nodiscard]] bool OnBridgeState(std::span<const std::uint8_t> message);
  /// Logs a node's emergency message, by which the node reports a fault of its own, and keeps it for the
  /// node's driver.
  [[nodiscard]] bool OnEmergency(std::span<const std::uint8_t> message, bool log);
  /// Hands process data to the device that has sent them, or to the function block that they belong to.
  [[nodiscard]] bool OnPdo(std::span<const std::uint8_t> message, bool log);
  /// Hands the input or result words in a message to the function block that they belong to.
  [[nodiscard]] bool OnBlockWords(const IOB_PDO& pdo, std::span<const std::uint8_t> message);
  /// Compares the timestamps of process data, which come from the gateway's clock, with this computer's
  /// clock. Logs when the gateway's clock has gained more than 10 s. Process data that come late are not
  /// logged, because they make the gateway's clock seem to have lost time. `device` and `pdo` tell which
  /// process data came with this timestamp.
  void CheckJitter(std::uint32_t timestamp, const ACC_DEV& device, int pdo);

  /// Reports a bus error whose first sub-code is this gateway's number.
  void SetError(int code, int sub2 = 0, int sub3 = 0, std::string_view text = {}) const;

  const int number_;
  const std::string name_;
  const int logChannel_;
  unsigned lineMask_ = 0;  ///< Bit i is set when CAN line i has a device.
  /// The function blocks. New ones are added only while no thread of the buses runs. So these threads read
  /// the list without the lock, and only others need it.
  std::vector<std::shared_ptr<IOB_FB>> blocks_;
  mutable plat::Mutex blocksMutex_;

  /// Held for one command and its reply, so that each caller gets the reply to his own command.
  plat::Mutex commandMutex_;
  Connection commands_;  ///< The command connection, or null. Under commandMutex_.
  /// The number of bytes that the gateway still has to send as replies. There can be some while no command is
  /// under way, because a reply did not come in time. Under commandMutex_.
  std::size_t owedBytes_ = 0;
  /// True from Connect to StartThreads. A missing reply then ends the connection. Otherwise each of the many
  /// commands of a start would wait for a gateway that stalls. Under commandMutex_.
  bool isStarting_ = false;

  /// The devices' names by line and node, for the texts of errors. This is a copy, because any thread may
  /// need a name, even while the bus drops its devices.
  plat::Guarded<std::map<std::pair<int, int>, std::string>> nodeNames_;

  int connectError_ = 0;  ///< the error number of the last attempt to connect the process data, or 0

  Connection processData_;  ///< The process-data connection, or null. Stays the same while threads run.
  std::vector<IOB_WR_PDO> pdosOut_;  ///< the values that the next FlushPdos sends

  plat::Mutex inputsMutex_;  ///< guards inputs_
  /// The inputs that the gateway reports; the first has index 1. The list outlives a connection, so MapIn
  /// finds the inputs of an earlier connection again.
  std::vector<MappedInput> inputs_;

  /// True from StopHeartbeat until the gateway is connected again. A broken connection is no error meanwhile.
  std::atomic<bool> ending_ = false;
  plat::Event stopHeartbeat_{plat::Event::Reset::manual};
  plat::Thread heartbeatThread_;
  plat::Thread callbackThread_;

  // Only the callback thread uses what follows.
  /// True once the gateway's reset counter, which comes with each heartbeat, was logged for this connection.
  bool toldResetCounter_ = false;
  /// What CheckJitter remembers of the gateway's timestamps. All times are in ms.
  struct Jitter {
    std::int64_t firstArrival = 0;  ///< when the first timestamp came, on plat::ticks_ms(); 0: none has come
    std::uint32_t firstTimestamp = 0;  ///< on the gateway's clock
    /// By how much the gateway's clock was ahead of this computer's clock in the first timestamps.
    std::int64_t average = 0;
    int samples = 0;  ///< how many timestamps the average includes
  };
  Jitter jitter_;
};

/// Returns the network address of a gateway's port, or nothing when the computer's settings give no valid
/// one.
[[nodiscard]] std::optional<plat::Endpoint> IOB_Endpoint(int gateway, int port);
/// Logs why a transfer failed: by a time-out, or with an error number.
void IOB_LogTransfer(int channel, IOB_STEP step, const plat::TransferResult& result);
