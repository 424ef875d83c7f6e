#include "frameworklib/automation/softplc/plc.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <utility>

#include "corelib/system/service_manager.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/softplc/plc_device.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/error_flags.h"
#include "frameworklib/core/log/logger.h"

namespace {

/// The service of this computer that runs the PLC's program.
constexpr const char* serviceName = "CODESYS Control RTE V3";

/// The text of an error, in which $1 stands for the number of the board and $2 for the second sub-code.
struct ErrorText {
  int code = 0;
  const char* text = "";
  unsigned flags = errorNeedsRestart;
};
constexpr ErrorText errorTexts[] = {
    {accPlcConnectFailed, "<PLC connection failed>|Connect error code=$2"},
    {accPlcLost, "<PLC connection LOST>|Plc:$1, nAdsState:$2"},
    {accPlcNotReady, "<PLC not ready>", errorNeedsRestart | errorRecoveryButton},
    {accPlcFieldbusFailure, "<EtherCAT general failure>"},
    {accPlcSharedMemoryFailure, "<SharedMemory general failure>"},
    {accPlcUnknown, "<Unknown PLC error>"},
    {accPlcDeviceNotConnected, "<EtherCAT: device not connected>"},
    {accPlcPdoWriteFailed, "SHM|<PDO write failure> Errcode:$2, Plc:$1"},
    {accPlcPdoReadFailed, "SHM|<PDO read failure> Errcode:$2, Plc:$1"},
    {accPlcSdoWriteFailed, "SHM|<sDO write failure> Errcode:$2, Plc:$1"},
    {accPlcSdoReadFailed, "SHM|<sDO read failure> Errcode:$2, Plc:$1"},
    {accPlcInfoWriteFailed, "SHM|<ShmInfo write failure> Errcode:$2, Plc:$1"},
    {accPlcWrongInfoVersion, "SHM|<ShmInfo wrong info structure version>",
     errorNeedsRestart | errorContinueButton},
};

/// Opens a shared area, or makes it when it is missing. Returns 0 or the error number. An area of size 0 is
/// not made, because nothing has to lie there.
[[nodiscard]] int OpenArea(const char* name, std::size_t size, plat::SharedMemory& area) {
  if (size > 0) return area.open_or_create(name, size);
  const int error = area.open(name);
  return error == plat::error_area_not_found ? 0 : error;
}

/// Waits for `ms` milliseconds. Returns false at once when the program is about to end.
[[nodiscard]] bool Pause(int ms) {
  return !TheBus.stopRequest.wait(ms);
}

}  // namespace

PLC::PLC(int number)
    : number_(number), logChannel_(TWFlogger::RegisterChannel(fmt::format("PLC[{}]", number))) {
  for (const ErrorText& error : errorTexts) ERR_Register1(error.code, number, error.text, error.flags);
  // A failed connect has a text of its own for the connect code `serviceNotRunning`, and the text in
  // `errorTexts` for all other connect codes. The registry looks for the text whose sub-codes agree best with
  // those of the error. With another connect code both texts agree only in the board's number, and the
  // registry takes the one that was registered first. So the special text is registered last.
  ERR_Register2(accPlcConnectFailed, number, serviceNotRunning,
                "<PLC connection failed>|PLC service not in run", errorNeedsRestart);
}

bool PLC::AddDevice(std::shared_ptr<ACC_DEV_PLC> device) {
  if (devices_.size() == stShmInfo::maxModules) return false;
  devices_.push_back(std::move(device));
  return true;
}

bool PLC::Start(int position, PLC& first) {
  if (!FindPlc(position) || !OpenAreas(position, LayOut())) return false;

  const stShmInfoVxRead state = state_.with([](const State& known) { return known.copy; });
  TheApp->SetVersion("PLC SW", fmt::format("{}.{}.{}", state.Version[0], state.Version[1], state.Version[2]));
  // Records of another version are reported as an error, but the program goes on with them.
  if (state.ShmVers != stShmInfoVxRead::knownVersion) {
    TheBus.SetError(ACC_BUS::kindSoftPlc, accPlcWrongInfoVersion, number_);
  }
  // The PLC is told its modules once it is ready, or after a minute in any case.
  if (!WaitForStatusAbove(plcNotReady, "stShmInfoVxRead.MachieStatus > 0.  ")) return false;
  WriteInfo();

  // The watchdog's thread shows the PLC that the program lives, and reports a PLC that no longer lives.
  // FindPlc has seen a version other than 0. If the version is 0 now, no PLC writes its state any more, so
  // there is nothing to watch.
  if (ReadState().ShmVers != 0) {
    toggle_.set({});
    disconnected_.reset();
    watchdog_ =
        plat::Thread("plc watchdog", plat::Priority::normal, [this, &first] { WdcThreadMetodo(first); });
  }
  // A status from before the PLC knew its modules could end the wait for the field bus at once. The PLC has
  // these 100 ms to replace such a status.
  return Pause(100) && WaitFieldbus();
}

bool PLC::FindPlc(int position) {
  constexpr int pauseWithoutServiceMs = 2000, pauseWithoutAnswerMs = 4000;
  ConnectCode code = connecting;
  int areaError = 0;
  for (int attempt = 0; attempt <= TheBus.gatewayAttempts; ++attempt) {
    plat::SharedMemory area;
    areaError = OpenArea("_CODESYS_SM_InfoVxRead", sizeof(stShmInfoVxRead), area);
    if (areaError != 0) {
      TWFlogger::Printf(logChannel_, "plc_boards[%d] CreateSM( VxRead ) returns 0x%X (%d), retry=%d",
                        position, areaError, areaError, attempt);
      code = noAnswer;
      // The next attempt follows at once. The pauses below give the PLC time to start, but OpenArea needs no
      // PLC, because it creates a missing area.
      continue;
    }
    area.clear(sizeof(stShmInfoVxRead));
    // `area` gets what an earlier attempt has opened, and closes it at the end of the loop's body.
    state_.with([&](State& state) { std::swap(state.area, area); });

    code = Connect();
    if (code == connected) return true;
    TWFlogger::Printf(logChannel_, "plc_boards[%d] returns 0x%X (%d) , retry=%d", position, code, code,
                      attempt);
    if (!Pause(code == serviceNotRunning ? pauseWithoutServiceMs : pauseWithoutAnswerMs)) return false;
  }
  TheBus.SetError(ACC_BUS::kindSoftPlc, accPlcConnectFailed, number_, code, areaError);
  return false;
}

PLC::ConnectCode PLC::Connect() {
  // The version is cleared, and a PLC that lives writes it again within the 100 ms below. Without that, a
  // version that a hanging PLC has left would look like an answer.
  state_.with([](State& state) {
    state.copy.ShmVers = 0;
    state.area.write(0, std::as_bytes(std::span(&state.copy, 1)));
  });
  const auto service = tw::system::ServiceManager(serviceName, "").getStatus();
  if (!std::cmp_equal(service.value, static_cast<int>(plat::ServiceState::running))) return serviceNotRunning;

  if (!Pause(100) || ReadState().ShmVers == 0) return noAnswer;
  TWFlogger::Printf(logChannel_, "PLC::Connect() ok: PLC detected");
  nShmConnesso_ = SHMSTATE_RUN;  // The error of a lost PLC shows this number.
  return connected;
}

PLC::Sizes PLC::LayOut() {
  stShmInfo record;
  // The PLC is told of three options of the command line: "-ibrida", "-plc_simulation" and "-VAVE=".
  record.variant = TheApp->commandLine.Contains("-ibrida") ? stShmInfo::hybridVariant : 0;
  record.simulation = TheApp->plcSimulation;
  record.vaveMode = static_cast<std::uint16_t>(TheApp->vaveMode);

  // In each of the areas for outputs (command), inputs (status) and configuration, the data of the devices
  // lie one behind the other.
  Sizes sizes;
  for (const auto& device : devices_) {
    const int index = record.moduleCount++;
    const stShmInfo::Module module = {.isUsed = 1,
                                      .node = static_cast<std::uint8_t>(device->node),
                                      .txOffset = static_cast<std::uint16_t>(sizes.command),
                                      .rxOffset = static_cast<std::uint16_t>(sizes.status),
                                      .configOffset = static_cast<std::uint16_t>(sizes.config)};
    record.modules[index] = module;
    device->commandPlace = {sizes.command, device->txCount * pdoSize};
    device->statusPlace = {sizes.status, device->rxCount * pdoSize};
    sizes.command += device->commandPlace.size;
    sizes.status += device->statusPlace.size;
    sizes.config += config_.with([&](Config& config) {
      Config::Block& block = config.blocks[index];
      return block.room = block.bytes.size();
    });
    // Tells the driver that the process data of its device have got their place.
    if (TWFdrv* const owner = device->driver) owner->OnShmLayout();
    TWFlogger::Printf(logChannel_, "Shm dev id:%2d POS Tx:%4d,Rx:%4d,Cfg:%4d", index, module.txOffset,
                      module.rxOffset, module.configOffset);
  }
  info_.with([&](Info& info) { info.record = record; });
  return sizes;
}

bool PLC::OpenAreas(int position, const Sizes& sizes) {
  // Only this much of the PLC's log is cleared, so only its first two entries count as empty. The other
  // entries stay, and texts that the PLC has left there before this connect can still get into the program's
  // log.
  constexpr std::size_t clearedOfLog = 384;  // in bytes
  plat::SharedMemory configArea, infoArea;
  const struct {
    const char* name;
    std::size_t size, cleared;  // in bytes
    plat::SharedMemory& area;
    const char* nameInLog;
  } areas[] = {
      // In the log this area has the same name as the one that FindPlc opens.
      {"_CODESYS_SM_PlcLog", PLC_LOGENTRY::count * sizeof(PLC_LOGENTRY), clearedOfLog, logArea_,
       "CreateSM( VxRead )"},
      {"_CODESYS_SM_Config", sizes.config, sizes.config, configArea, "LocalSysCreateNamedShm()"},
      {"_CODESYS_SM_Info", sizeof(stShmInfo), sizeof(stShmInfo), infoArea, "CreateSM( Info )"},
      {"_CODESYS_SM_Cmd", sizes.command, sizes.command, commandArea_, "CreateSM( _CODESYS_SM_Cmd )"},
      {"_CODESYS_SM_Status", sizes.status, sizes.status, statusArea_, "CreateSM( _CODESYS_SM_Status )"},
  };
  for (const auto& row : areas) {
    if (const int error = OpenArea(row.name, row.size, row.area); error != 0) {
      TWFlogger::Printf(logChannel_, "plc_boards[%d] %s returns 0x%X (%d)", position, row.nameInLog, error,
                        error);
      TheBus.SetError(ACC_BUS::kindSoftPlc, accPlcSharedMemoryFailure, number_, error);
      return false;
    }
    row.area.clear(row.cleared);
  }
  // Any thread may use the areas for configuration and info, so they are put in place under their locks.
  config_.with([&](Config& config) { std::swap(config.area, configArea); });
  info_.with([&](Info& info) { std::swap(info.area, infoArea); });
  return true;
}

bool PLC::WaitForStatusAbove(PLC_STATUS status, const char* logText) {
  constexpr int mostLooks = 60;  // one a second
  for (int i = 0; i < mostLooks; ++i) {
    const int present = ReadState().MachieStatus;
    if (present > status) break;
    if (!Pause(1000)) return false;
    TWFlogger::Printf(logChannel_, "%sMachieStatus=%d", logText, present);
  }
  return true;
}

bool PLC::WaitFieldbus() {
  stShmInfoVxRead state = ReadState();
  TWFlogger::Printf(logChannel_, "plc[%d] %s, version: %d.%d.%d.  ShmVers:%d", number_, name,
                    state.Version[0], state.Version[1], state.Version[2], state.ShmVers);
  if (!WaitForStatusAbove(plcFieldbusWaiting, "Waiting Ethercat fieldbus initilizing. ")) return false;
  // This is the state that the wait has seen last.
  state = state_.with([](const State& known) { return known.copy; });
  // Whatever the status is, the PLC gets the configuration, and the devices count as connected. When this
  // connect fails, a disconnect follows and releases them.
  WriteConfig();
  for (const auto& device : devices_) device->connected = true;
  TWFlogger::Printf(logChannel_, ">>>stShmInfoVxRead.MachieStatus=%d, stShmInfoVxRead.MachineError=%d",
                    state.MachieStatus, state.MachineError);

  if (state.MachieStatus <= plcFieldbusWaiting) {
    // This error is raised at once, with the PLC's name in its text. The errors below become the pending bus
    // error, which TWFauto::ConnectBuses reports or answers with a new connect.
    TWFauto_RaiseDriverError(*this, errorNoAxis, accInitFailed, 0, 0, 0, {});
  } else if (state.MachieStatus == plcRestartRequired) {
    // The PLC asks for a restart of the buses. An error that is still pending would keep this request out. So
    // that error is dropped. It is of no use any more, because all buses are about to be connected anew.
    TheBus.ClearError();
    TheBus.SetError(ACC_BUS::kindNone, accRestartRequired, 0, number_);
  } else if (state.MachieStatus > plcLastRunning) {
    TheBus.SetError(ACC_BUS::kindSoftPlc, accPlcUnknown, number_, state.MachieStatus);
  }
  return state.MachieStatus >= plcFirstRunning && state.MachieStatus <= plcLastRunning;
}

void PLC::Disconnect() {
  for (const auto& device : devices_) device->ReleaseNode();
  // From now on the PLC sees no modules.
  info_.with([](Info& info) { info.record.moduleCount = 0; });
  WriteInfo();
  nShmConnesso_ = 0;
  TWFlogger::Printf(0, "Disconnect");  // 0 is the log channel "TWF"
  disconnected_.set();
  // The watchdog uses the areas until it has ended.
  if (watchdog_.joinable()) watchdog_.join();

  state_.with([](State& state) { state.area.close(); });
  logArea_.close();
  config_.with([](Config& config) { config.area.close(); });
  info_.with([](Info& info) { info.area.close(); });
  commandArea_.close();
  statusArea_.close();
}

stShmInfoVxRead PLC::ReadState() {
  return state_.with([](State& state) {
    state.area.read(0, std::as_writable_bytes(std::span(&state.copy, 1)));
    return state.copy;
  });
}

void PLC::WriteInfo() {
  const bool isWritten = info_.with([](Info& info) {
    // The number of modules is the record's first member, but is written last. So the PLC never counts a
    // module whose entry is not there yet.
    constexpr std::size_t afterCount = offsetof(stShmInfo, modules);
    info.area.write(afterCount, std::as_bytes(std::span(&info.record, 1)).subspan(afterCount));
    info.area.store(0, info.record.moduleCount);
    return info.area.is_open();
  });
  // 0 is the log channel "TWF".
  if (!isWritten) TWFlogger::Printf(0, "bytebufferInfo==NULL");
}

void PLC::SetConfig(std::size_t module, std::vector<std::uint8_t> block) {
  // The old block is freed after the lock, with the argument.
  config_.with([&](Config& config) { config.blocks[module].bytes.swap(block); });
}

void PLC::WriteConfig() {
  config_.with([](Config& config) {
    // A block that has grown since the areas were opened is cut, so that it does not run into the next one.
    for (std::size_t offset = 0; const Config::Block& block : config.blocks) {
      config.area.write(
          offset, std::as_bytes(std::span(block.bytes)).first(std::min(block.bytes.size(), block.room)));
      offset += block.room;
    }
  });
}
