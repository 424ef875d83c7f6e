#include "frameworklib/automation/gateway/gateway.h"

#include <algorithm>
#include <utility>

#include "frameworklib/automation/gateway/function_block.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/error_flags.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/clock.h"
#include "platform/settings.h"

namespace {

/// Only the gateway's application serves the command port. The process-data port is also served by the
/// bootloader, which takes firmware there.
constexpr int commandPort = 50'000;
constexpr int processDataPort = 50'001;

/// The time that the gateway's application gets to start. When it still refuses connections after that time,
/// but the process-data port accepts one, only the bootloader is running.
constexpr std::int64_t applicationStartMs = 40'000;
/// The longest time for one attempt to connect, and the pause before the next one.
constexpr int connectMs = 3'000;
constexpr int refusedPauseMs = 500;

/// How long a command may wait for its reply. In the start-up it may take longer, because the gateway waits
/// for nodes that boot or do not answer.
constexpr int startUpTimeoutMs = 10'000;
constexpr int commandTimeoutMs = 500;
/// How long sending process data may take, and how long the gateway may be silent once heartbeats run.
constexpr int processDataTimeoutMs = 750;

/// The most values of process data that are sent at once. Together they have 4096 bytes.
constexpr std::size_t maxPdosOut = 256;

/// The most inputs that the gateway can report, because their index is sent as one byte.
constexpr std::size_t maxInputs = 255;

/// The text of a bus error. `sub2` is the error's second sub-code, or 0 where the text does not depend on it.
struct ErrorText {
  int code = 0, sub2 = 0;
  const char* text = "";
  unsigned flags = 0;
};

// In a text, $2 and $3 stand for the error's second and third sub-code. The sub-codes of accGatewayNoDevices
// count the CAN lines from 1, because 0 stands for no sub-code. But its texts count the lines from 0.
constexpr ErrorText errorTexts[] = {
    {accGatewayConnectFailed, 0, "<CPU connection failed>", errorNeedsRestart},
    {accGatewayCommandFailed, 0, "<CPU command failed>|<Can't get detailed error info>", errorNeedsRestart},
    {accGatewayNoDevices, 1, "<CAN:0 no devices found>", errorNeedsRestart},
    {accGatewayNoDevices, 2, "<CAN:1 no devices found>", errorNeedsRestart},
    {accGatewayNodeNotReady, 0, "<Node not ready>|CAN:$2 Node:$3", errorNeedsRestart | errorRecoveryButton},
    {accGatewayNodePreoperational, 0, "<Unexpected preoperational>|CAN:$2 Node:$3", errorNeedsRestart},
    {accGatewayNodeFailure, 0, "<Node general failure>|CAN:$2 Node:$3", errorNeedsRestart},
    {accGatewayEthernetFailure, 0, "<Ethernet failure>", errorNeedsRestart},
    {accGatewayPowerFailure, 0, "<Power failure>", errorNeedsRestart},
    {accGatewayUnknown, 0, "<Unknown IOB204 error>", errorNeedsRestart},
    {accGatewayLost, iobLostOurHeartbeat, "<Connection lost>|<Master heartbeat lost>", errorNeedsNewRun},
    {accGatewayLost, iobLostByException, "<Connection lost>|<Unhandled exception>", errorNeedsNewRun},
    {accGatewayLost, iobLostWriting, "<Connection lost>|<Heartbeat write failed>", errorNeedsNewRun},
    {accGatewayLost, iobLostReading, "<Connection lost>|<Heartbeat read failed>", errorNeedsNewRun},
    {accNodeGuardingFailed, 0, "<Nodeguard failure>|CAN:$2 Node:$3", 0},
    {accHeartbeatFailed, 0, "<Heartbeat failure>|CAN:$2 Node:$3", 0},
};

/// Sends `data`. Closes the connection when only a part of the data could be sent, because the gateway would
/// take the next data for the missing part.
[[nodiscard]] plat::TransferResult SendWhole(plat::TcpSocket& connection, std::span<const std::byte> data) {
  const plat::TransferResult result = connection.send(data);
  if (result.kind != plat::Transfer::data && result.size > 0) connection.close();
  return result;
}

/// Returns a request to read or write an object. The caller adds the length and the data.
[[nodiscard]] IOB_SDO RequestFor(int line, int node, int index, int subIndex) {
  IOB_SDO object;
  object.line = static_cast<std::uint8_t>(line);
  object.node = static_cast<std::uint8_t>(node);
  object.index = static_cast<std::uint16_t>(index);
  object.subIndex = static_cast<std::uint8_t>(subIndex);
  return object;
}

}  // namespace

void IOB_LogTransfer(int channel, IOB_STEP step, const plat::TransferResult& result) {
  // A read that timed out is logged in words, and any other failure by its error number. A transfer that
  // failed because the connection was closed has no error number, so nothing is logged for it.
  const bool timedOut = result.kind == plat::Transfer::timed_out;
  if (timedOut && step == IOB_STEP::read) {
    TWFlogger::Printf(channel, "Read timeout");
  } else if (const int error = timedOut ? plat::error_timed_out : result.error; error != 0) {
    TWFlogger::Printf(channel, "%s error code: %d", step == IOB_STEP::read ? "Read" : "Write", error);
  }
}

std::optional<plat::Endpoint> IOB_Endpoint(int gateway, int port) {
  // Gateway n has the address 2.1.1.n in the machine's network. The computer's settings can put another
  // network and other ports in place of these, for example those of simulated gateways.
  return plat::Endpoint::parse(plat::host_address("2.1.1." + std::to_string(gateway)), plat::host_port(port));
}

IOB204_GATEWAY::IOB204_GATEWAY(int number, std::string name)
    : number_(number),
      name_(std::move(name)),
      logChannel_(TWFlogger::RegisterChannel("IOB204[" + std::to_string(number) + "]")) {
  pdosOut_.reserve(maxPdosOut);
  RegisterErrorTexts();
}

IOB204_GATEWAY::~IOB204_GATEWAY() {
  Disconnect(Parting::withoutStop);
}

void IOB204_GATEWAY::RegisterErrorTexts() const {
  const std::string title = "FieldBus (" + name_ + ")|";
  for (const ErrorText& error : errorTexts) {
    ERR_Register2(error.code, number_, error.sub2, title + error.text, error.flags);
  }
  // The texts for the two CAN lines differ in the third sub-code, for which `errorTexts` has no column. This
  // sub-code counts the lines from 1.
  ERR_Register3(accGatewayLost, number_, iobLostLine, 1, title + "<Connection lost>|<CAN:0 error>",
                errorNeedsNewRun);
  ERR_Register3(accGatewayLost, number_, iobLostLine, 2, title + "<Connection lost>|<CAN:1 error>",
                errorNeedsNewRun);
}

int IOB204_GATEWAY::AddBlock(std::shared_ptr<IOB_FB> block) {
  const std::scoped_lock lock(blocksMutex_);
  blocks_.push_back(std::move(block));
  return static_cast<int>(blocks_.size());
}

std::vector<std::shared_ptr<IOB_FB>> IOB204_GATEWAY::Blocks() const {
  const std::scoped_lock lock(blocksMutex_);
  return blocks_;
}

void IOB204_GATEWAY::SetError(int code, int sub2, int sub3, std::string_view text) const {
  TheBus.SetError(ACC_BUS::kindGateway, code, number_, sub2, sub3, text);
}

// Connections

IOB204_GATEWAY::Answering IOB204_GATEWAY::Connect() {
  TWFlogger::Printf(logChannel_, "Connect");
  const auto commandEnd = IOB_Endpoint(number_, commandPort);
  const auto processDataEnd = IOB_Endpoint(number_, processDataPort);
  if (!commandEnd || !processDataEnd) return Answering::nothing;

  auto commands = std::make_unique<plat::TcpSocket>();
  const std::int64_t deadline = plat::ticks_ms() + applicationStartMs;
  bool isApplicationRunning = commands->connect(*commandEnd, connectMs) == 0;
  while (!isApplicationRunning && plat::ticks_ms() < deadline) {
    if (TheBus.stopRequest.wait(refusedPauseMs)) return Answering::nothing;  // the program is about to end
    isApplicationRunning = commands->connect(*commandEnd, connectMs) == 0;
  }

  auto processData = std::make_unique<plat::TcpSocket>();
  // The bootloader serves only the port for process data. So when only this port accepts a connection, the
  // gateway is in its bootloader. `connectError_` is kept for ReachApplication, which reports it when all
  // attempts have failed.
  connectError_ = processData->connect(*processDataEnd, connectMs);
  if (connectError_ != 0) return Answering::nothing;
  if (!isApplicationRunning) {
    TWFlogger::Printf(logChannel_, "Connected to bootloader");
    return Answering::bootloader;
  }

  processData->set_no_delay(true);
  processData->set_send_timeout(processDataTimeoutMs);
  commands->set_send_timeout(startUpTimeoutMs);
  commands->set_receive_timeout(startUpTimeoutMs);
  processData_ = std::move(processData);
  pdosOut_.clear();
  ending_ = false;  // from now on a broken connection is an error
  {
    const std::scoped_lock lock(commandMutex_);
    commands_ = std::move(commands);
    owedBytes_ = 0;      // no reply is outstanding on the new connection
    isStarting_ = true;  // until StartThreads a missing reply ends the connection
  }
  TWFlogger::Printf(logChannel_, "Connected to userproc");
  return Answering::application;
}

bool IOB204_GATEWAY::StartThreads() {
  // Initialize has made the connection. It is missing only when the gateway was disconnected since then.
  if (processData_ == nullptr) {
    Fail(failed);
    return false;
  }
  {
    // The start-up is over, so commands need no longer wait for nodes that boot.
    const std::scoped_lock lock(commandMutex_);
    commands_->set_send_timeout(commandTimeoutMs);
    commands_->set_receive_timeout(commandTimeoutMs);
    // A heartbeat gets no reply. So without this setting it could hold up a command that follows.
    commands_->set_no_delay(true);
    isStarting_ = false;
  }
  callbackThread_ = plat::Thread("gateway", plat::Priority::time_critical, [this] { CallbackThread(); });
  // With one of these options the program sends no heartbeats. The gateway may then be silent for any time,
  // because only the thread for the heartbeats limits the wait for its data.
  if (TheApp->commandLine.Contains("-no_watchdog") || TheApp->commandLine.Contains("-no_heartbeat")) {
    return true;
  }
  stopHeartbeat_.reset();
  heartbeatThread_ = plat::Thread("heartbeat", plat::Priority::normal, [this] { HeartbeatThread(); });
  return true;
}

void IOB204_GATEWAY::SetOperational() {
  // A device's address may also name line 3 (see IOB_ADDRESS). But the program configures only the nodes on
  // the lines 0 and 1, so a gateway without such nodes has nothing to start.
  const bool hasDevicesOnLines0Or1 = (lineMask_ & 3) != 0;
  if (hasDevicesOnLines0Or1) Command(IOB_BLOCK(IOB_LCAN_OPERATIONAL));
}

bool IOB204_GATEWAY::SetBoardModeTimeout() {
  const int timeout = TWFparm::FindByName(TWFapp::powerDownTimeoutName).GetInt();
  return Command(IOB_BLOCK(IOB_SET_BOARD_MODE, IOB_WORDS<2>{iobPowerDownMode, timeout}));
}

void IOB204_GATEWAY::StopHeartbeat() {
  ending_ = true;
  stopHeartbeat_.set();
  if (heartbeatThread_.joinable()) heartbeatThread_.join();
}

/// This function is also called when a start has failed, so some or all of the threads may be missing.
void IOB204_GATEWAY::Disconnect(Parting parting) {
  StopHeartbeat();
  {
    const std::scoped_lock lock(commandMutex_);
    if (commands_ == nullptr) return;  // neither of the two connections is open
    // A start allows each command 10 s, which is too long for a disconnect.
    commands_->set_send_timeout(commandTimeoutMs);
    commands_->set_receive_timeout(commandTimeoutMs);
  }
  // This command tells the gateway that the program is about to disconnect.
  if (parting == Parting::withStop) Command(IOB_BLOCK(IOB_STOP_CONNECTION, iobStopConnection));
  TWFlogger::Printf(logChannel_, "Disconnect");
  {
    const std::scoped_lock lock(commandMutex_);
    commands_ = nullptr;
  }
  // Closing the connection also ends the callback thread's wait for data.
  processData_->close();
  if (callbackThread_.joinable()) callbackThread_.join();
  processData_ = nullptr;
}

void IOB204_GATEWAY::HeartbeatThread() {
  constexpr int periodMs = 250;
  constexpr std::int64_t lateMs = 500;  // A longer time between two heartbeats is logged.
  TWFlogger::Printf(logChannel_, "Heartbeat Thread Started");
  // Sends a heartbeat with the given numbers: iobWatchdogOn, or iobWatchdogOff in the last heartbeat. Only
  // the gateway's firmware knows what each number means.
  const auto send = [this](const IOB_WORDS<3>& times) {
    const std::scoped_lock lock(commandMutex_);
    return SendBlock(IOB_BLOCK(IOB_ETH_WATCHDOG, times)).kind == plat::Transfer::data;
  };
  bool stopping = false;
  while (!stopping) {
    const std::int64_t begin = plat::ticks_ms();
    if (!send(iobWatchdogOn)) {
      TWFlogger::Printf(logChannel_, "Master Heartbeat Write failed!");
      // While the program disconnects, a failed heartbeat is no error.
      if (!ending_) SetError(accGatewayLost, iobLostWriting);
      return;
    }
    // From now on the gateway has to send heartbeats of its own, over the process-data connection. When
    // nothing arrives there for 750 ms, the callback thread reports the gateway as lost. The time-out is
    // needed after the first heartbeat, and setting it again does no harm.
    processData_->set_receive_timeout(processDataTimeoutMs);
    stopping = stopHeartbeat_.wait(periodMs);
    if (const std::int64_t took = plat::ticks_ms() - begin; took > lateMs) {
      TWFlogger::Printf(logChannel_, "Master Heartbeat Delayed (%d ms)", static_cast<int>(took));
    }
  }
  send(iobWatchdogOff);
  TWFlogger::Printf(logChannel_, "Heartbeat Thread Ended");
}

// Commands

bool IOB204_GATEWAY::Command(const IOB_BLOCK& block) {
  IOB_REPLY reply;
  return Command(block, reply);
}

bool IOB204_GATEWAY::Command(const IOB_BLOCK& block, IOB_REPLY& reply) {
  const char* const name = iobCommandNames[block.code];
  const bool isQuiet = *name == '#';  // marks a command that is not logged when it is sent
  if (logLevel > 2 && !isQuiet) TWFlogger::Printf(logChannel_, "%s", name);

  if (const auto failure = Exchange(block, reply)) {
    IOB_LogTransfer(logChannel_, failure->step, failure->result);
    TWFlogger::Printf(logChannel_, "cmd code=%d (%s) %s failed!", static_cast<int>(block.code), name,
                      failure->step == IOB_STEP::write ? "write" : "read");
    return false;
  }
  if (reply.result == 0) return true;

  // The names of these two commands begin with a '#', which `name + 1` leaves out.
  if (block.code == IOB_READ_SDO || block.code == IOB_WRITE_SDO) {
    const auto object = block.As<IOB_SDO>();
    TWFlogger::Printf(logChannel_, "%s can_id=%d node_id=%d COB=%X:%02X error!", name + 1, object.line,
                      object.node, object.index, object.subIndex);
  } else {
    TWFlogger::Printf(logChannel_, "%s error!", name);
  }
  // CheckError itself asks for the lines' status and the error details. So it is not called when one of these
  // two questions fails. And after IOB_STOP_CONNECTION the program leaves the gateway, so it no longer
  // matters what is wrong there.
  const bool asksForErrors = block.code == IOB_LCAN_GET_STATUS || block.code == IOB_LCAN_GET_ERROR_DETAILS;
  if (!asksForErrors && block.code != IOB_STOP_CONNECTION) CheckError();
  return false;
}

plat::TransferResult IOB204_GATEWAY::SendBlock(const IOB_BLOCK& block) {
  if (commands_ == nullptr) return {plat::Transfer::closed};
  return SendWhole(*commands_, std::as_bytes(std::span(&block, 1)));
}

std::optional<IOB204_GATEWAY::Failure> IOB204_GATEWAY::Exchange(const IOB_BLOCK& block, IOB_REPLY& reply) {
  const std::scoped_lock lock(commandMutex_);
  if (const auto sent = SendBlock(block); sent.kind != plat::Transfer::data) {
    return Failure{IOB_STEP::write, sent};
  }

  // The gateway replies in the order of the commands. When an earlier reply did not come in time, its missing
  // bytes come first. `owedBytes_` counts all bytes that are still to come, and `earlier` only those of
  // earlier replies.
  const std::span replyBytes = std::as_writable_bytes(std::span(&reply, 1));
  owedBytes_ += replyBytes.size();
  while (owedBytes_ > 0) {
    const std::size_t earlier = owedBytes_ > replyBytes.size() ? owedBytes_ - replyBytes.size() : 0;
    // `rest` is the part of `reply` that takes the next bytes. Bytes of earlier replies go to the beginning,
    // and are overwritten later. Those of this reply go behind its bytes that have already come.
    const auto rest =
        earlier > 0 ? replyBytes.first(std::min(earlier, replyBytes.size())) : replyBytes.last(owedBytes_);
    const plat::TransferResult received = commands_->receive(rest);
    if (received.kind != plat::Transfer::data) {
      // A start has many commands, and with a gateway that stalls each of them would wait for 10 s. Once the
      // connection is closed, they fail at once.
      if (isStarting_) commands_->close();
      return Failure{IOB_STEP::read, received};
    }
    owedBytes_ -= received.size;
  }
  return std::nullopt;
}

void IOB204_GATEWAY::CheckError() {
  // The gateway describes what is wrong on a line in three levels. These are bits of the second level.
  constexpr std::uint32_t noDevices = 0x4, nodeNotReady = 0x400;
  IOB_REPLY reply;
  if (!Command(IOB_BLOCK(IOB_LCAN_GET_STATUS), reply)) return SetError(accGatewayCommandFailed);
  const auto lines = reply.As<IOB_STATUS>().lines;
  const auto failed =
      std::ranges::find_if(lines, [](std::uint32_t line) { return (line & IOB_STATUS::lineFailed) != 0; });
  // No line has failed, so the gateway has no more to tell about the refused command.
  if (failed == lines.end()) return;

  // The errors of a whole line count the lines from 1, because there a sub-code of 0 stands for no line. The
  // error of a node always has a line. It counts from 0, because its text shows the number, as in "CAN:0".
  const int line = static_cast<int>(failed - lines.begin());
  if (!Command(IOB_BLOCK(IOB_LCAN_GET_ERROR_DETAILS, line), reply)) {
    return SetError(accGatewayCommandFailed, line + 1);
  }
  const auto details = reply.As<IOB_ERROR_DETAILS>();
  if ((details.level[1] & noDevices) != 0) return SetError(accGatewayNoDevices, line + 1);
  if ((details.level[1] & nodeNotReady) != 0) {
    return SetError(accGatewayNodeNotReady, line, details.node, NodeText(line, details.node));
  }
  SetError(accGatewayUnknown);  // The line has failed in another way.
}

std::string IOB204_GATEWAY::NodeText(int line, int node) const {
  return nodeNames_.with([&](const auto& names) {
    const auto found = names.find({line, node});
    return " (" + (found != names.end() ? found->second : "Unknown Node") + ")";
  });
}

// Objects and mappings

int IOB204_GATEWAY::ReadSdo(int line, int node, int index, int subIndex, std::span<std::uint8_t> buffer) {
  IOB_SDO object = RequestFor(line, node, index, subIndex);
  IOB_REPLY reply;
  object.length = static_cast<std::uint8_t>(std::min(buffer.size(), reply.data.size()));
  // The reply's `value` is the number of bytes read.
  if (!Command(IOB_BLOCK(IOB_READ_SDO, object), reply) || reply.value > reply.data.size()) return 0;

  const std::size_t length = std::min<std::size_t>(reply.value, buffer.size());
  // The object's bytes are copied to the buffer, and the rest of the buffer becomes 0.
  std::ranges::fill(std::ranges::copy_n(reply.data.begin(), length, buffer.begin()).out, buffer.end(), 0);
  return static_cast<int>(length);
}

bool IOB204_GATEWAY::WriteSdo(int line, int node, int index, int subIndex,
                              std::span<const std::uint8_t> data) {
  IOB_SDO object = RequestFor(line, node, index, subIndex);
  if (data.size() > object.data.size()) return false;
  object.length = static_cast<std::uint8_t>(data.size());
  std::ranges::copy(data, object.data.begin());
  return Command(IOB_BLOCK(IOB_WRITE_SDO, object));
}

int IOB204_GATEWAY::MapIn(int line, int node, InputKind kind, int pdo, Reports reports) {
  const MappedInput wanted = {static_cast<std::uint8_t>(line), static_cast<std::uint8_t>(node), kind,
                              static_cast<std::uint8_t>(pdo)};
  int index = 0;
  {
    const std::scoped_lock lock(inputsMutex_);
    // The list outlives a connection. So an input that was mapped before gets its former index again. If
    // UpdateMapIn has changed its `pdo` meanwhile, it gets a new index, and the former one stays unused. A
    // restart of the machine makes a new link to the gateway, with an empty list.
    const auto known = std::ranges::find(inputs_, wanted);
    if (known == inputs_.end() && inputs_.size() == maxInputs) return 0;
    index = static_cast<int>(known - inputs_.begin()) + 1;
    if (known == inputs_.end()) inputs_.push_back(wanted);
  }
  return ConfigureInput(index, wanted, reports) ? index : 0;
}

bool IOB204_GATEWAY::UpdateMapIn(int index, int pdo, Reports reports) {
  MappedInput input;
  {
    const std::scoped_lock lock(inputsMutex_);
    if (index < 1 || static_cast<std::size_t>(index) > inputs_.size()) return false;
    inputs_[index - 1].pdo = static_cast<std::uint8_t>(pdo);
    input = inputs_[index - 1];
  }
  return ConfigureInput(index, input, reports);
}

bool IOB204_GATEWAY::ConfigureInput(int index, const MappedInput& input, Reports reports) {
  IOB_MAPPED_IN request;
  request.index = static_cast<std::uint8_t>(index);
  request.enable = reports.enabled ? 1 : 0;
  request.line = input.line;
  request.node = input.node;
  request.pdo = input.pdo == allPdos ? iobAllPdos : input.pdo;
  request.kind = input.kind;
  // `option` is the shortest time between two reports, in ms.
  request.option = static_cast<std::uint16_t>(reports.interval);
  return Command(IOB_BLOCK(IOB_CONF_MAPPED_IN, request));
}

bool IOB204_GATEWAY::MapPdoToPdo(std::uint32_t source, std::uint32_t destination) {
  // This command always begins with the numbers 1 and 0, whose meaning only the gateway's firmware knows. The
  // two mapping words follow.
  return Command(IOB_BLOCK(IOB_PDO_TO_PDO_MAP, std::array<std::uint32_t, 4>{1, 0, source, destination}));
}

int IOB204_GATEWAY::CreateBlock(int type) {
  IOB_REPLY reply;
  return Command(IOB_BLOCK(IOB_FB_NEW, type), reply) ? reply.value : 0;
}

// Process data to the gateway

void IOB204_GATEWAY::AddPdo(int line, int node, int number, std::uint64_t value) {
  if (pdosOut_.size() == maxPdosOut) FlushPdos();
  pdosOut_.push_back({.line = static_cast<std::uint8_t>(line),
                      .node = static_cast<std::uint8_t>(node),
                      .number = static_cast<std::uint8_t>(number),
                      .value = value});
}

void IOB204_GATEWAY::FlushPdos() {
  if (pdosOut_.empty()) return;
  auto& most = statistics[maxPdosSent];
  most = std::max<std::int32_t>(most, static_cast<std::int32_t>(pdosOut_.size()));
  const bool sent = processData_ != nullptr &&
                    SendWhole(*processData_, std::as_bytes(std::span(pdosOut_))).kind == plat::Transfer::data;
  pdosOut_.clear();
  // A failure of the process-data connection has this sub-code whether it shows in reading or in writing.
  if (!sent && !ending_) SetError(accGatewayLost, iobLostReading);
}

void IOB204_GATEWAY::TransmitPdos() {
  if (processData_ == nullptr) return;
  for (const auto& block : blocks_) block->TransmitInputs(*this);
  FlushPdos();
}
