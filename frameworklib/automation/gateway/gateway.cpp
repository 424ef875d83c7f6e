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

constexpr int commandPort = 50'000;
constexpr int processDataPort = 50'001;

/// How long the gateway's application may take to start before its bootloader is taken to be alone.
constexpr std::int64_t applicationStartMs = 40'000;
constexpr int connectMs = 3'000;
constexpr int refusedPauseMs = 500;

/// Commands of the start-up wait for nodes that boot or do not answer.
constexpr int startUpTimeoutMs = 10'000;
constexpr int commandTimeoutMs = 500;
constexpr int processDataTimeoutMs = 750;

/// What the gateway holds in one of its own buffers.
constexpr std::size_t maxPdosOut = 256;

constexpr std::size_t maxInputs = 255;

struct ErrorText {
  int code = 0, sub2 = 0;
  const char* text = "";
  unsigned flags = 0;
};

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

/// Closes the connection when only a part went out: the gateway would take all that follows it wrongly.
[[nodiscard]] plat::TransferResult SendWhole(plat::TcpSocket& connection, std::span<const std::byte> data) {
  const plat::TransferResult result = connection.send(data);
  if (result.kind != plat::Transfer::data && result.size > 0) connection.close();
  return result;
}

[[nodiscard]] IOB_SDO Object(int line, int node, int index, int subIndex) {
  IOB_SDO object;
  object.line = static_cast<std::uint8_t>(line);
  object.node = static_cast<std::uint8_t>(node);
  object.index = static_cast<std::uint16_t>(index);
  object.subIndex = static_cast<std::uint8_t>(subIndex);
  return object;
}

}  // namespace

void IOB_LogTransfer(int channel, IOB_STEP step, const plat::TransferResult& result) {
  const bool timedOut = result.kind == plat::Transfer::timed_out;
  if (timedOut && step == IOB_STEP::read) {
    TWFlogger::Printf(channel, "Read timeout");
  } else if (const int error = timedOut ? plat::error_timed_out : result.error; error != 0) {
    TWFlogger::Printf(channel, "%s error code: %d", step == IOB_STEP::read ? "Read" : "Write", error);
  }
}

std::optional<plat::Endpoint> IOB_Endpoint(int gateway, int port) {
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
  const std::int64_t end = plat::ticks_ms() + applicationStartMs;
  bool isRunning = commands->connect(*commandEnd, connectMs) == 0;
  while (!isRunning && plat::ticks_ms() < end) {
    if (TheBus.stopRequest.wait(refusedPauseMs)) return Answering::nothing;
    isRunning = commands->connect(*commandEnd, connectMs) == 0;
  }

  auto processData = std::make_unique<plat::TcpSocket>();
  connectError_ = processData->connect(*processDataEnd, connectMs);
  if (connectError_ != 0) return Answering::nothing;
  if (!isRunning) {
    TWFlogger::Printf(logChannel_, "Connected to bootloader");
    return Answering::bootloader;
  }

  processData->set_no_delay(true);
  processData->set_send_timeout(processDataTimeoutMs);
  commands->set_send_timeout(startUpTimeoutMs);
  commands->set_receive_timeout(startUpTimeoutMs);
  processData_ = std::move(processData);
  pdosOut_.clear();
  ending_ = false;
  {
    const std::scoped_lock lock(commandMutex_);
    commands_ = std::move(commands);
    owedBytes_ = 0;
    isStarting_ = true;
  }
  TWFlogger::Printf(logChannel_, "Connected to userproc");
  return Answering::application;
}

bool IOB204_GATEWAY::StartThreads() {
  if (processData_ == nullptr) {
    Fail(failed);
    return false;
  }
  {
    const std::scoped_lock lock(commandMutex_);
    commands_->set_send_timeout(commandTimeoutMs);
    commands_->set_receive_timeout(commandTimeoutMs);
    commands_->set_no_delay(true);
    isStarting_ = false;
  }
  callbackThread_ = plat::Thread("gateway", plat::Priority::time_critical, [this] { CallbackThread(); });
  if (TheApp->commandLine.Contains("-no_watchdog") || TheApp->commandLine.Contains("-no_heartbeat")) {
    return true;
  }
  stopHeartbeat_.reset();
  heartbeatThread_ = plat::Thread("heartbeat", plat::Priority::normal, [this] { HeartbeatThread(); });
  return true;
}

void IOB204_GATEWAY::SetOperational() {
  if ((lineMask_ & 3) != 0) Command(IOB_BLOCK(IOB_LCAN_OPERATIONAL));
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

void IOB204_GATEWAY::Disconnect(Parting parting) {
  StopHeartbeat();
  {
    const std::scoped_lock lock(commandMutex_);
    if (commands_ == nullptr) return;
    commands_->set_send_timeout(commandTimeoutMs);
    commands_->set_receive_timeout(commandTimeoutMs);
  }
  if (parting == Parting::withStop) Command(IOB_BLOCK(IOB_STOP_CONNECTION, iobStopConnection));
  TWFlogger::Printf(logChannel_, "Disconnect");
  {
    const std::scoped_lock lock(commandMutex_);
    commands_ = nullptr;
  }
  processData_->close();
  if (callbackThread_.joinable()) callbackThread_.join();
  processData_ = nullptr;
}

void IOB204_GATEWAY::HeartbeatThread() {
  constexpr int periodMs = 250;
  constexpr std::int64_t lateMs = 500;
  TWFlogger::Printf(logChannel_, "Heartbeat Thread Started");
  const auto send = [this](const IOB_WORDS<3>& times) {
    const std::scoped_lock lock(commandMutex_);
    return SendBlock(IOB_BLOCK(IOB_ETH_WATCHDOG, times)).kind == plat::Transfer::data;
  };
  bool stopping = false;
  while (!stopping) {
    const std::int64_t begin = plat::ticks_ms();
    if (!send(iobWatchdogOn)) {
      TWFlogger::Printf(logChannel_, "Master Heartbeat Write failed!");
      if (!ending_) SetError(accGatewayLost, iobLostWriting);
      return;
    }
    // The gateway sends heartbeats of its own from now on.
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
  const bool isQuiet = *name == '#';
  if (logLevel > 2 && !isQuiet) TWFlogger::Printf(logChannel_, "%s", name);

  if (const auto failure = Exchange(block, reply)) {
    IOB_LogTransfer(logChannel_, failure->step, failure->result);
    TWFlogger::Printf(logChannel_, "cmd code=%d (%s) %s failed!", static_cast<int>(block.code), name,
                      failure->step == IOB_STEP::write ? "write" : "read");
    return false;
  }
  if (reply.result == 0) return true;

  if (block.code == IOB_READ_SDO || block.code == IOB_WRITE_SDO) {
    const auto object = block.As<IOB_SDO>();
    TWFlogger::Printf(logChannel_, "%s can_id=%d node_id=%d COB=%X:%02X error!", name + 1, object.line,
                      object.node, object.index, object.subIndex);
  } else {
    TWFlogger::Printf(logChannel_, "%s error!", name);
  }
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

  // Replies come in the order of the commands. What is owed beyond the last one belongs to commands that
  // were given up: it is read and dropped.
  const std::span own = std::as_writable_bytes(std::span(&reply, 1));
  owedBytes_ += own.size();
  while (owedBytes_ > 0) {
    const std::size_t late = owedBytes_ > own.size() ? owedBytes_ - own.size() : 0;
    const auto rest = late > 0 ? own.first(std::min(late, own.size())) : own.last(owedBytes_);
    const plat::TransferResult received = commands_->receive(rest);
    if (received.kind != plat::Transfer::data) {
      // The start has hundreds of commands, and each would wait as long for a gateway that stalls.
      if (isStarting_) commands_->close();
      return Failure{IOB_STEP::read, received};
    }
    owedBytes_ -= received.size;
  }
  return std::nullopt;
}

void IOB204_GATEWAY::CheckError() {
  constexpr std::uint32_t noDevices = 0x4, nodeNotReady = 0x400;
  IOB_REPLY reply;
  if (!Command(IOB_BLOCK(IOB_LCAN_GET_STATUS), reply)) return SetError(accGatewayCommandFailed);
  const auto lines = reply.As<IOB_STATUS>().lines;
  const auto failed =
      std::ranges::find_if(lines, [](std::uint32_t line) { return (line & IOB_STATUS::lineFailed) != 0; });
  if (failed == lines.end()) return;

  const int line = static_cast<int>(failed - lines.begin());
  if (!Command(IOB_BLOCK(IOB_LCAN_GET_ERROR_DETAILS, line), reply)) {
    return SetError(accGatewayCommandFailed, line + 1);
  }
  const auto details = reply.As<IOB_ERROR_DETAILS>();
  if ((details.level[1] & noDevices) != 0) return SetError(accGatewayNoDevices, line + 1);
  if ((details.level[1] & nodeNotReady) != 0) {
    return SetError(accGatewayNodeNotReady, line, details.node, NodeText(line, details.node));
  }
  SetError(accGatewayUnknown);
}

std::string IOB204_GATEWAY::NodeText(int line, int node) const {
  return nodeNames_.with([&](const auto& names) {
    const auto found = names.find({line, node});
    return " (" + (found != names.end() ? found->second : "Unknown Node") + ")";
  });
}

// Objects and mappings

int IOB204_GATEWAY::ReadSdo(int line, int node, int index, int subIndex, std::span<std::uint8_t> buffer) {
  IOB_SDO object = Object(line, node, index, subIndex);
  IOB_REPLY reply;
  object.length = static_cast<std::uint8_t>(std::min(buffer.size(), reply.data.size()));
  if (!Command(IOB_BLOCK(IOB_READ_SDO, object), reply) || reply.value > reply.data.size()) return 0;

  const std::size_t length = std::min<std::size_t>(reply.value, buffer.size());
  std::ranges::fill(std::ranges::copy_n(reply.data.begin(), length, buffer.begin()).out, buffer.end(), 0);
  return static_cast<int>(length);
}

bool IOB204_GATEWAY::WriteSdo(int line, int node, int index, int subIndex,
                              std::span<const std::uint8_t> data) {
  IOB_SDO object = Object(line, node, index, subIndex);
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
  request.option = static_cast<std::uint16_t>(reports.interval);
  return Command(IOB_BLOCK(IOB_CONF_MAPPED_IN, request));
}

bool IOB204_GATEWAY::MapPdoToPdo(std::uint32_t source, std::uint32_t destination) {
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
  if (!sent && !ending_) SetError(accGatewayLost, iobLostReading);
}

void IOB204_GATEWAY::TransmitPdos() {
  if (processData_ == nullptr) return;
  for (const auto& block : blocks_) block->TransmitInputs(*this);
  FlushPdos();
}
