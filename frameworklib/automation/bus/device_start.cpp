// What happens to a device while its bus connects: its driver's initialisation, and new firmware.

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/device.h"
#include "frameworklib/automation/bus/firmware_file.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"

namespace {

/// A result of InitDevice (TWFinitResult), and the error that is raised for it.
struct InitError {
  int result = initReady;
  ACC_ERRORCODE code = accInitFailed;
};
constexpr InitError initErrors[] = {
    {initNoConfiguration, accMissingConfigurationFile},
    {initDeviceConfigurationInvalid, accInvalidDeviceConfiguration},
    {initFirmwareInvalid, accInvalidFirmware},
    {initConfigurationDataInvalid, accInvalidConfigurationData},
    {initUpgradeFailed, accUpgradeFailed},
    {initFailed, accInitFailed},
    {initDeviceMismatch, accDeviceMismatch},
};

/// Returns the error for a result of InitDevice; null when the result is no error.
[[nodiscard]] const InitError* ErrorOf(int result) {
  const auto found = std::ranges::find(initErrors, result, &InitError::result);
  return found != std::end(initErrors) ? found : nullptr;
}

/// Returns a name for a firmware package on this board. The name stays valid when the machine restarts and
/// the board gets another ACC_DEV.
[[nodiscard]] std::string Installation(const ACC_DEV& device, const std::string& path) {
  return fmt::format("{}/{}/{}/{} {}", static_cast<int>(device.busType), device.gateway, device.line,
                     device.node, path);
}

}  // namespace

int ACC_DEV::Initialize() {
  // InitDevice can read and write the node's objects only while `connected` is true.
  connected = true;
  TheBus.ShowProgress(fmt::format("<Initializing {}>...", name));
  // `driver` is null once the driver has been destroyed. Then there is nothing to initialise.
  TWFdrv* const owner = driver;
  const int result = owner != nullptr ? owner->InitDevice() : initReady;
  if (result == initRestartBus) {
    RequestRestart();
  } else if (result != initReady) {
    // The start ends here, so the operator has to be told a reason, even if the result stands for no error.
    SetInitError(ErrorOf(result) != nullptr ? result : initFailed);
  }
  return result;
}

void ACC_DEV::RequestRestart() {
  // An error that is already pending, such as that of a silent node, would hide the request. If the error's
  // cause remains, the next connect reports it again.
  TheBus.ClearError();
  SetInitError(initRestartBus);
}

void ACC_DEV::SetInitError(int result) {
  if (result == initRestartBus) TheBus.SetError(ACC_BUS::kindNone, accRestartRequired, 0, node);
  TWFdrv* const owner = driver;
  const InitError* const error = ErrorOf(result);
  if (owner != nullptr && error != nullptr) owner->RaiseError(error->code, 0, 0, 0, {});
}

int ACC_DEV::FindFirmwareFile(std::string* path) const {
  return TheApp->FindUpdatePackage(firmwareName, accFirmwareExtension, path);
}

int ACC_DEV::UpgradeFirmware(int version, Packages wanted, const Installer& installer) {
  std::string path;
  const int offered = FindFirmwareFile(&path);
  const bool isWanted = wanted == Packages::newer ? offered > version : offered != version;
  if (offered == 0 || !isWanted) return initReady;
  if (!TheBus.triedFirmware.contains(Installation(*this, path))) return InstallFirmware(path, installer);
  // The board has already taken or refused this package, and still tells another version. If the package were
  // sent again, the update would begin anew after each restart of the buses.
  TWFlogger::Printf(logChannel, "%s: version %d after the update to %d", name.c_str(), version, offered);
  return initReady;
}

int ACC_DEV::InstallFirmware(const std::string& path, const Installer& installer) {
  // An installer needs no preparation by the bus. A board that can't be updated over its bus keeps its
  // firmware.
  if (!installer && !PrepareFirmwareUpdate()) return initReady;
  // The update makes a connection of its own to the CAN interface or to the gateway. So the buses are
  // disconnected first.
  TheBus.Disconnect();
  // While updates are counted here, a program that is about to end gives them time.
  TheBus.firmwareUpdates.fetch_add(1);
  const int result = installer ? installer(path) : InstallOverBus(path);
  TheBus.firmwareUpdates.fetch_add(-1);
  // The board has taken or refused the package, so UpgradeFirmware does not send this package again.
  if (result == initRestartBus) TheBus.triedFirmware.insert(Installation(*this, path));
  return result;
}

int ACC_DEV::InstallOverBus(const std::string& path) {
  // The buses were disconnected for the update. The result initRestartBus has them connected again, also when
  // the board has refused the package.
  switch (UpdateFirmware(path)) {
    case Update::done:
      return initRestartBus;
    case Update::refused:
      TWFlogger::Printf(logChannel, "%s refuses %s and keeps its firmware", name.c_str(), path.c_str());
      return initRestartBus;
    case Update::failed:
      break;
  }
  return initUpgradeFailed;
}
